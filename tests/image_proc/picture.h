// Images for tests: each plane is a block of exactly the bytes that it needs, or has guarded gaps between its
// rows.
#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "concurrent/parallel_executor.h"
#include "image_proc/image_proc.h"
#include "support/test_env.h"

namespace KAV_ENGINE {

// Owns the pixel memory in planes_, while image_ only points into it, so an Image* taken from a
// Picture is good only as long as the Picture lives. The accessors work on pixel bytes without the
// gaps, which makes pictures of different pitch comparable.
class Picture {
  public:
    Picture(ImageFormat format, int32_t width, int32_t height, int32_t gap = 0) : gap_(gap) {
        const ImageFormatLayout& layout = formatLayout(format);
        void* slots[6] = {};
        const int32_t count = planeCount(layout);
        for (int32_t p = 0; p < count; ++p) {
            const PlaneLayout& plane = layout.planes[p];
            // Subsampled sizes round up: a width of 7 with a shift of 1 gives 4 units, or 8 bytes
            // for interleaved chroma of 2 bytes each.
            const int32_t units = (width + (1 << plane.xShift) - 1) >> plane.xShift;
            rowBytes_[p] = units * plane.bytes;
            rows_[p] = (height + (1 << plane.yShift) - 1) >> plane.yShift;
            // The guard value fills pixels and gaps alike, and the last row has a gap too.
            planes_[p].assign(static_cast<size_t>(rowBytes_[p] + gap) * rows_[p], kGuard);
            slots[p] = planes_[p].data();
            // Pitches follow directly after the pointers in use: two planes take slots 0 and 1 for
            // data and 2 and 3 for pitches.
            slots[count + p] = pitchSlot(rowBytes_[p] + gap);
        }
        construct_Image(&image_, nullptr);
        EXPECT_EQ(kOk, Image_initWithPitch(&image_, width, height, slots, format));
    }
    // A copied image_ would still point into the planes of the original.
    Picture(const Picture&) = delete;

    operator Image*() { return &image_; }
    Image* operator->() { return &image_; }

    // Different pixels for each seed, equal for equal sizes whatever the gaps. Samples stay below `limit`.
    Picture& fill(uint32_t seed, uint32_t limit = 256) {
        // Gaps are passed over without advancing the seed, which keeps the sequence independent of
        // pitch. The upper bits are used because the low bits of such a generator repeat quickly.
        // The limit must not be zero.
        forEachByte([&](uint8_t& byte) {
            seed = seed * 1664525 + 1013904223;
            byte = static_cast<uint8_t>((seed >> 16) % limit);
        });
        return *this;
    }
    // Samples are packed without gaps and must cover the whole plane; the gaps keep their guards.
    template <class Sample>
    Picture& set(const std::vector<Sample>& samples, int32_t plane = 0) {
        const auto* next = reinterpret_cast<const uint8_t*>(samples.data());
        for (int32_t y = 0; y < rows_[plane]; ++y, next += rowBytes_[plane]) {
            std::memcpy(rowOf(&image_, y, plane), next, rowBytes_[plane]);
        }
        return *this;
    }

    // A plane that the format lacks has zero rows and comes back empty. The row's bytes must be a
    // multiple of the sample size.
    template <class Sample = uint8_t>
    std::vector<Sample> plane(int32_t p = 0) const {
        std::vector<Sample> samples(rowBytes_[p] / sizeof(Sample) * rows_[p]);
        for (int32_t y = 0; y < rows_[p]; ++y) {
            std::memcpy(reinterpret_cast<uint8_t*>(samples.data()) + y * rowBytes_[p], rowOf(&image_, y, p),
                        rowBytes_[p]);
        }
        return samples;
    }
    std::vector<uint8_t> bytes() const {
        std::vector<uint8_t> all;
        for (int32_t p = 0; p < 3; ++p) {
            const std::vector<uint8_t> samples = plane(p);
            all.insert(all.end(), samples.begin(), samples.end());
        }
        return all;
    }
    bool gapsAreIntact() const {
        for (int32_t p = 0; p < 3; ++p) {
            for (int32_t y = 0; y < rows_[p]; ++y) {
                for (int32_t x = 0; x < gap_; ++x) {
                    if (rowOf(&image_, y, p)[rowBytes_[p] + x] != kGuard) return false;
                }
            }
        }
        return true;
    }

  private:
    static constexpr uint8_t kGuard = 0xA5;

    template <class Body>
    void forEachByte(const Body& body) {
        for (int32_t p = 0; p < 3; ++p) {
            for (int32_t y = 0; y < rows_[p]; ++y) {
                for (int32_t x = 0; x < rowBytes_[p]; ++x) body(rowOf(&image_, y, p)[x]);
            }
        }
    }

    Image image_;
    const int32_t gap_;
    // Zeros for absent planes let the loops over three planes run for any format.
    int32_t rowBytes_[3] = {}, rows_[3] = {};
    std::vector<uint8_t> planes_[3];
};

// An ImageProc on the calling thread, and one whose bands run on workers.
class ImageProcTest : public testing::Test {
  protected:
    ImageProcTest() {
        construct_ImageProc(&proc_, env_.heap());
        construct_ImageProc(&parallel_, env_.heap());
        construct_ParallelExecutor(&executor_, env_);
        executor_.callerParticipates = 1;
        EXPECT_EQ(kOk, ParallelExecutor_init(&executor_, 3, 64));
        ImageProc_setParallelExecutor(&parallel_, &executor_);
    }
    // The executor is torn down here, before the members are destroyed, so env_ is still alive at
    // that point.
    ~ImageProcTest() override { destruct_ParallelExecutor(&executor_); }

    TestEnv env_;
    ParallelExecutor executor_;
    ImageProc proc_, parallel_;
};

}  // namespace KAV_ENGINE
