#include "qpanorama4/closure/poles.h"

#include <algorithm>
#include <cstring>

#include "concurrent/bands.h"
#include "core/env.h"
#include "core/numbers.h"
#include "image_proc/image_proc.h"
#include "image_proc/planes.h"
#include "math/raw_double.h"

namespace KAV_ENGINE {

namespace {

// Mixes `middle` with `src` blurred, which takes over towards the borders. `decay` says how soon.
Status blurBorders(ImageProc* proc, Image* dst, const Image* middle, const Image* src, double sigma,
                   double decay) {
    constexpr int32_t kCentre = 16, kSize = 2 * kCentre + 1;
    ScopedImage spot(proc->heap), weights(proc->heap), blurred(proc->heap);
    Status status = spot.init(kUint8, kSize, kSize);
    if (status == kOk) status = weights.init(kUint8, src->width, src->height);
    if (status == kOk) status = blurred.init(src->format, src->width, src->height);
    if (status != kOk) return status;
    for (int32_t i = 0; i < kSize * kSize; ++i) {
        const int32_t x = i % kSize - kCentre, y = i / kSize - kCentre;
        rowOf(spot, i / kSize)[i % kSize] =
            static_cast<uint8_t>(128.0 * RawDouble_exp(-(x * x + y * y) * decay));
    }
    status = ImageProc_resizeImage(proc, weights, spot);
    status |= ImageProc_pgaussBlur(proc, blurred, src, sigma);
    return status == kOk ? ImageProc_blend(proc, dst, middle, blurred, weights) : status;
}

constexpr double kSoon = 1.0 / 32.0, kLate = 1.0 / 256.0;

// The mean of neighbouring samples of a row that goes all the way round.
class RingMeans {
  public:
    // `row` has `count` samples of `channels` bytes.
    RingMeans(Heap2* heap, int32_t count, int32_t channels)
        : count_(count), channels_(channels), sums_(heap, (3 * int64_t{count} + 1) * channels) {}
    explicit operator bool() const { return static_cast<bool>(sums_); }

    void load(const uint8_t* row) {
        std::fill_n(sums_.get(), channels_, 0);
        const int32_t length = count_ * channels_;
        for (int32_t i = 0; i < 3 * length; ++i) sums_[i + channels_] = sums_[i] + row[i % length];
    }

    // Of `window` samples around each of the first `columns`.
    void write(uint8_t* out, int32_t columns, int32_t window) const {
        const int32_t half = window / 2;
        const int32_t* begin = &sums_[(count_ - half) * channels_];
        const int32_t* end = begin + window * channels_;
        for (int32_t i = 0; i < columns * channels_; ++i) {
            out[i] = static_cast<uint8_t>((end[i] - begin[i] + half) / window);
        }
    }

  private:
    int32_t count_, channels_;
    HeapBlock<int32_t> sums_;
};

// Means of 2 * radius + 1 samples, in Q15.
constexpr uint8_t boxMean(int32_t sum, int32_t radius) {
    return static_cast<uint8_t>((sum * (32768 / (2 * radius + 1)) + 16384) >> 15);
}

// Blurs a row of `count` samples that goes all the way round. `copy` has room for 2 * radius samples more.
void blurRing(uint8_t* row, int32_t count, int32_t channels, int32_t radius, uint8_t* copy) {
    const int32_t length = count * channels, lead = radius * channels;
    const int32_t start = (length - lead % length) % length;
    for (int32_t i = 0; i < length + 2 * lead; ++i) copy[i] = row[(start + i) % length];
    for (int32_t channel = 0; channel < channels; ++channel) {
        int32_t sum = 0;
        for (int32_t i = 0; i < 2 * radius; ++i) sum += copy[i * channels + channel];
        for (int32_t i = channel; i < length; i += channels) {
            sum += copy[i + 2 * lead];
            row[i] = boxMean(sum, radius);
            sum -= copy[i];
        }
    }
}

// The empty rows on one side of the picture.
struct BlankRows {
    int32_t begin, end;
    bool isBelow;
    int32_t edge, chromaEdge;  // the rows of the picture that are continued

    // How much of a row the mean is taken of: more towards the pole, all of it from half-way on.
    double spread(int32_t y) const {
        const int32_t distance = isBelow ? y - begin : end - y, last = end - begin - 1;
        return last > 0 ? std::min(2.0 * distance / last, 1.0) : 1.0;
    }
};

class BlankFiller {
  public:
    BlankFiller(Pel* pel, Heap2* heap, Image* image)
        : pel_(pel),
          image_(image),
          pairs_((image->width + 1) / 2),
          luma_(heap, image->width, 1),
          chroma_(heap, pairs_, 2),
          columnSums_(heap, image->width),
          ring_(heap, int64_t{kRingRows} * image->width),
          copies_(heap, int64_t{kMaxBands} * copyBytes()) {}

    explicit operator bool() const { return luma_ && chroma_ && columnSums_ && ring_ && copies_; }

    Status fill(const BlankRows& rows, int32_t columns) {
        luma_.load(rowOf(image_, rows.edge));
        chroma_.load(rowOf(image_, rows.chromaEdge, 1));
        Status status = continuePicture(rows, columns);
        for (int32_t pass = 0; pass < 2; ++pass) status |= blurColumns(rows) | blurRows(rows);
        return status;
    }

  private:
    static constexpr int32_t kRingRows = 64;
    static constexpr int32_t kColumnRadius = 15, kRowRadius = 31, kChromaRadius = 15;

    int32_t copyBytes() const { return 2 * pairs_ + 2 * kRowRadius; }

    Status continuePicture(const BlankRows& rows, int32_t columns) {
        return forItems(pel_, rows.end - rows.begin, [&](int32_t i) {
            const int32_t y = rows.begin + i;
            const auto window = static_cast<int32_t>(image_->width * rows.spread(y));
            luma_.write(rowOf(image_, y), columns, std::max(window, 1));
            if (y % 2 == 0) {
                chroma_.write(rowOf(image_, y / 2, 1), (columns + 1) / 2, std::max(window / 2, 1));
            }
            return kOk;
        });
    }

    // In place: the ring keeps the rows as they were as long as they are needed.
    Status blurColumns(const BlankRows& rows) {
        return forBands(pel_, Bands{image_->width, 8, 8}, [&](Band columns) {
            const int32_t width = image_->width, lastRow = image_->height - 1;
            const auto original = [&](int32_t y) {
                y = std::clamp(y, 0, lastRow);
                return y < rows.begin ? rowOf(image_, y) : &ring_[int64_t{y % kRingRows} * width];
            };
            int32_t* sums = columnSums_.get();
            const auto add = [&](const uint8_t* row, int32_t sign) {
                for (int32_t x = columns.begin; x < columns.end; ++x) sums[x] += sign * row[x];
            };
            std::fill(sums + columns.begin, sums + columns.end, 0);
            for (int32_t y = rows.begin - kColumnRadius; y < rows.begin + kColumnRadius; ++y) {
                add(rowOf(image_, std::clamp(y, 0, lastRow)), 1);
            }
            for (int32_t y = rows.begin; y < rows.end; ++y) {
                uint8_t* row = rowOf(image_, y);
                add(rowOf(image_, std::min(y + kColumnRadius, lastRow)), 1);
                std::copy(row + columns.begin, row + columns.end,
                          &ring_[int64_t{y % kRingRows} * width + columns.begin]);
                for (int32_t x = columns.begin; x < columns.end; ++x)
                    row[x] = boxMean(sums[x], kColumnRadius);
                add(original(y - kColumnRadius), -1);
            }
            return kOk;
        });
    }

    Status blurRows(const BlankRows& rows) {
        return forBands(pel_, rows.end - rows.begin, [&](Band band) {
            uint8_t* copy = &copies_[int64_t{band.index} * copyBytes()];
            for (int32_t y = rows.begin + band.begin; y < rows.begin + band.end; ++y) {
                blurRing(rowOf(image_, y), image_->width, 1, kRowRadius, copy);
                if (y % 2 == 0) blurRing(rowOf(image_, y / 2, 1), pairs_, 2, kChromaRadius, copy);
            }
            return kOk;
        });
    }

    Pel* pel_;
    Image* image_;
    int32_t pairs_;
    RingMeans luma_, chroma_;
    HeapBlock<int32_t> columnSums_;
    HeapBlock<uint8_t> ring_, copies_;
};

struct Picture {
    int32_t top, bottom, columns;
};

// Looks for the rows that are not empty.
Picture findPicture(const Image* image) {
    const auto isCovered = [&](int32_t y) {
        const uint8_t* row = rowOf(image, y);
        int32_t sum = 0;
        for (int32_t x = 0; x < image->width; ++x) sum += row[x];
        return sum >= image->width;
    };
    int32_t top = 0;
    while (top < image->height && !isCovered(top)) top += 2;
    int32_t bottom = top;
    while (bottom < image->height && isCovered(bottom)) bottom += 2;
    return {top, bottom, image->width};
}

}  // namespace

Status poleblur(ParallelExecutor* executor, const void*, Env* env, Image* dst, const Image* src,
                float sigmaOuter, float sigmaInner) {
    ImageProc proc = {&env->heap, executor};
    ScopedImage middle(env);
    Status status = middle.init(src->format, src->width, src->height);
    if (status == kOk) status = ImageProc_pgaussBlur(&proc, middle, src, sigmaInner);
    return status == kOk ? blurBorders(&proc, dst, middle, src, sigmaOuter, kSoon) : status;
}

Status poleblur2(ParallelExecutor* executor, const void*, Env* env, Image* dst, const Image* src,
                 float sigmaOuter, float sigmaInner) {
    ImageProc proc = {&env->heap, executor};
    ScopedImage middle(env);
    Status status = middle.init(src->format, src->width, src->height);
    if (status == kOk) status = poleblur(executor, nullptr, env, middle, src, sigmaOuter, sigmaInner);
    return status == kOk ? blurBorders(&proc, dst, middle, src, sigmaOuter * 0.5, kLate) : status;
}

Status QPanorama4Util_panorama360fillBlank2(const void*, Pel* pel, Env* env, const int32_t* content,
                                            Image* image) {
    if (!isSemiplanar420(image->format)) return kUnsupported;
    const Picture picture =
        content ? Picture{std::max(content[kTop], 0), std::min(content[kBottom], image->height),
                          std::clamp(content[kRight], 0, image->width)}
                : findPicture(image);
    if (picture.top >= picture.bottom) return kOk;
    BlankFiller filler(pel, &env->heap, image);
    if (!filler) return kOutOfMemory;
    Status status = kOk;
    if (picture.top > 0) {
        status |= filler.fill({0, picture.top, false, picture.top, picture.top / 2}, picture.columns);
    }
    if (picture.bottom < image->height - 1) {
        const int32_t last = picture.bottom - 1;
        status |= filler.fill({picture.bottom, image->height, true, last, std::max(last - 1, 0) / 2},
                              picture.columns);
    }
    return status;
}

Status QPanorama4Util_panorama360fillBlank(ParallelExecutor*, Pel*, Env*, const int32_t*, Image*, int32_t,
                                           double, double) {
    return kUnsupported;
}

}  // namespace KAV_ENGINE
