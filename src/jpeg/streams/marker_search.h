// Finds the markers in entropy-coded data.
#pragma once

#include <algorithm>
#include <cstdint>
#include <cstring>

#include "jpeg/streams/streams.h"

namespace KAV_ENGINE {

class MarkerSearch {
  public:
    explicit MarkerSearch(IStream* stream) : stream_(stream), base_(stream->tell(stream->self)) {}

    // The code of the next marker; -1 at the end of the stream.
    int32_t next() {
        while (true) {
            const void* found = std::memchr(buffer_ + next_, 0xFF, size_ - next_);
            next_ = found ? static_cast<int32_t>(static_cast<const uint8_t*>(found) - buffer_) : size_;
            // Both bytes of a marker must stand in the buffer.
            if (next_ + 1 >= size_) {
                if (!refill()) return -1;
                continue;
            }
            const uint8_t code = buffer_[next_ + 1];
            next_ += code == 0xFF ? 1 : 2;  // the first of two FF is a fill byte
            if (code != 0 && code != 0xFF) return code;
        }
    }

    // The stream position behind the marker.
    int32_t position() const { return base_ + next_; }

  private:
    // Keeps the bytes from next_ on and reads more behind them.
    bool refill() {
        const int32_t kept = size_ - next_;
        std::memmove(buffer_, buffer_ + next_, kept);
        base_ += next_;
        next_ = 0;
        const int32_t read = stream_->read(stream_->self, buffer_ + kept, kSize - kept);
        size_ = kept + std::max(read, 0);
        return read > 0;
    }

    static constexpr int32_t kSize = 4096;

    IStream* stream_;
    int32_t base_;  // stream position of the buffer
    int32_t next_ = 0;
    int32_t size_ = 0;
    uint8_t buffer_[kSize];
};

}  // namespace KAV_ENGINE
