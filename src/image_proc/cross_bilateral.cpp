// The guide's values are cut into a few levels. For each, the source is weighted by how near the guide comes
// to that level, and both the weighted values and the weights are blurred. A pixel takes its share of the two
// levels around its own guide value; the result is the quotient of what it has gathered.
#include <cfloat>
#include <cstdlib>

#include "concurrent/bands.h"
#include "core/numbers.h"
#include "image_proc/arithmetic.h"
#include "image_proc/filters.h"
#include "image_proc/planes.h"
#include "image_proc/running_sums.h"
#include "image_proc/to_bytes.h"
#include "math/raw_double.h"

namespace KAV_ENGINE {

namespace {

// Weighted values, and their weights.
struct Weighted {
    explicit Weighted(Heap2* heap) : values(heap), weights(heap) {}

    Status init(int32_t width, int32_t height) {
        const Status status = values.init(kFloat, width, height);
        return status != kOk ? status : weights.init(kFloat, width, height);
    }

    ScopedImage values, weights;
};

// 255 times a Gaussian of the distance between guide values.
class RangeCurve {
  public:
    explicit RangeCurve(double sigma) {
        const auto single = static_cast<float>(sigma);
        steepness_ = std::min(1 / ((single + single) * single), FLT_MAX);
    }
    double operator()(int32_t distance) const {
        return 255 * RawDouble_exp(-(distance * distance) * steepness_);
    }

  private:
    double steepness_;
};

using BoxSum = Status (*)(ImageProc* proc, Image* dst, const Image* src, int32_t size);

// ImageProc_boxSum of floats, with running sums in double precision. A finished sum may be a float again: its
// rounding is small beside itself, and reaches no other.
Status preciseBoxSum(ImageProc* proc, Image* dst, const Image* src, int32_t size) {
    const Window window = {size / 2};
    ScopedImage work(proc->heap);
    Status status = work.init(kFloat, src->width, src->height);
    if (status == kOk) status = sumRows<float, double, float>(proc->executor, work, src, window);
    return status != kOk ? status : sumColumns<float, double, float>(proc->executor, dst, work, window);
}

// The sums of `size` samples along each row. The result lies on its side, so a second call sums the columns.
Status addUpRows(ImageProc* proc, Image* dst, const Image* src, int32_t size) {
    return forBands(proc->executor, src->height, [&](Band band) {
        HeapBlock<double> ends(proc->heap, size);
        if (!ends) return kOutOfMemory;
        for (int32_t y = band.begin; y < band.end; ++y) {
            const Stored<float>* row = samplesOf<float>(src, y);
            const auto at = [&](int32_t x) { return double{row[std::clamp(x, 0, src->width - 1)]}; };
            // Each window is the end of one block of its size and the start of the next.
            for (int32_t block = -(size / 2), x = 0; x < src->width; block += size) {
                double sum = 0;
                for (int32_t i = size - 1; i >= 0; --i) ends[i] = sum += at(block + i);
                sum = 0;
                for (int32_t i = 0; i < size && x < src->width; ++i, ++x) {
                    samplesOf<float>(dst, x)[y] = static_cast<float>(ends[i] + sum);
                    sum += at(block + size + i);
                }
            }
        }
        return kOk;
    });
}

// ImageProc_boxSum of floats by additions alone: nothing stays behind of samples that have left the window.
Status tracelessBoxSum(ImageProc* proc, Image* dst, const Image* src, int32_t size) {
    ScopedImage turned(proc->heap);
    Status status = turned.init(kFloat, src->height, src->width);
    if (status == kOk) status = addUpRows(proc, turned, src, size);
    return status != kOk ? status : addUpRows(proc, dst, turned, size);
}

// A scheme tells where its levels lie and how they are blurred; the weight and the share at a distance from a
// level; the weighted value and weight of a cell of the level images; and what a pixel reads back from them.
//
// Below kLeastSigmaForFloatSums the weights of one level lie so far apart that what rounding leaves of the
// large ones in a running float sum outweighs the small ones.

// A cell for each pixel, under a triangular kernel.
struct FullSize {
    static constexpr int32_t kLevelSpacing = 32, kCellSide = 1, kBoxSums = 2;
    static constexpr double kLeastSigmaForFloatSums = 4;
    static constexpr BoxSum kBoxSumBelow = preciseBoxSum;
    static constexpr double kTrace = 1e-9;  // keeps the sums of weights above 0

    static int64_t squaredExtent(int64_t width, int64_t height) { return width * height; }
    static float weight(const RangeCurve& curve, int32_t distance) {
        return static_cast<float>(curve(distance) + kTrace);
    }
    static float share(int32_t distance) {
        return static_cast<float>(std::max<double>(kLevelSpacing - distance, kTrace));
    }

    template <class Add>
    static void forPixelsOfCell(const Image*, int32_t x, int32_t y, const Add& add) {
        add(x, y);
    }

    struct Place {
        Place(const Image*, int32_t x, int32_t y) : x(x), y(y) {}
        float read(const Image* cells) const { return samplesOf<float>(cells, y)[x]; }

        int32_t x, y;
    };
};

// Cells of 4 x 4 pixels, under a kernel that is nearly a Gaussian.
struct Grid {
    static constexpr int32_t kLevelSpacing = 42, kCellSide = 4, kBoxSums = 6;
    static constexpr double kLeastSigmaForFloatSums = 7;  // below, some guides have no weight at all
    static constexpr BoxSum kBoxSumBelow = tracelessBoxSum;
    // Six box sums multiply by the twelfth power of their size, which would overflow from a size of 400 on. A
    // power of two changes no rounding, and cancels in the quotient.
    static constexpr float kHeadroom = 0x1p-100f;

    static int64_t squaredExtent(int64_t width, int64_t height) { return width * width + height * height; }
    // Six bits, on a straight line between every eighth distance.
    static float weight(const RangeCurve& curve, int32_t distance) {
        const int32_t part = distance & 7;
        const int32_t nearer = toInt32(curve(distance - part)), further = toInt32(curve(distance - part + 8));
        return static_cast<float>((nearer * (8 - part) + further * part) >> 5) * kHeadroom;
    }
    static float share(int32_t distance) { return static_cast<float>(std::max(kLevelSpacing - distance, 0)); }

    // Cells go in groups of four; those behind the last group take their first column four times.
    template <class Add>
    static void forPixelsOfCell(const Image* image, int32_t x, int32_t y, const Add& add) {
        const int32_t step = x < (((image->width + 3) / 4) & ~3) ? 1 : 0;
        for (int32_t row = 0; row < 4; ++row) {
            for (int32_t column = 0; column < 4; ++column) {
                add(std::min(4 * x + column * step, image->width - 1),
                    std::min(4 * y + row, image->height - 1));
            }
        }
    }

    // Whole blocks of 8 x 4 pixels from (2, 2) on, where the first cell's centre has been passed, lie between
    // four cells. Other pixels, and the last two rows, take one cell.
    class Place {
      public:
        Place(const Image* image, int32_t x, int32_t y) {
            const int32_t right = std::max(x - 2, 0), down = std::max(y - 2, 0);
            const int32_t blocksWidth = std::max(image->width - 2, 0) & ~7;
            const bool isInBlockRow = y >= 2 && (down & ~3) + 8 <= image->height;
            column_ = (isInBlockRow ? std::min(right, blocksWidth) : right) / 4;
            row_ = (y >= image->height - 2 ? std::max(image->height - 2, 0) : down) / 4;
            isBetween_ = isInBlockRow && x >= 2 && right < blocksWidth;
            towardsRight_ = static_cast<float>(2 * (right & 3) + 1) / 8;
            towardsBottom_ = static_cast<float>(2 * (down & 3) + 1) / 8;
        }

        float read(const Image* cells) const {
            const Stored<float>* upper = samplesOf<float>(cells, row_) + column_;
            if (!isBetween_) return upper[0];
            const Stored<float>* lower = samplesOf<float>(cells, row_ + 1) + column_;
            const auto mix = [](float a, float b, float part) { return a * (1 - part) + b * part; };
            return mix(mix(upper[0], lower[0], towardsBottom_), mix(upper[1], lower[1], towardsBottom_),
                       towardsRight_);
        }

      private:
        int32_t column_, row_;
        bool isBetween_;
        float towardsRight_, towardsBottom_;
    };
};

template <class Scheme>
class LevelFilter {
  public:
    LevelFilter(ImageProc* proc, const Image* src, const Image* guide)
        : proc_(proc), src_(*src), guide_(*guide), cells_(proc->heap), gathered_(proc->heap) {}

    Status run(Image* dst, int32_t reach, double sigma) {
        const auto cellsOver = [](int32_t pixels) { return (pixels - 1) / Scheme::kCellSide + 1; };
        const int32_t columns = cellsOver(src_.width), rows = cellsOver(src_.height);
        const int32_t extent = isqrt(toInt32(static_cast<double>(Scheme::squaredExtent(columns, rows))));
        const int64_t boxSize = ((int64_t{reach} * extent >> 15) + 1) | 1;
        if (boxSize > kLargestBox) return kInvalidArgument;
        const BoxSum boxSum =
            sigma < Scheme::kLeastSigmaForFloatSums ? Scheme::kBoxSumBelow : ImageProc_boxSum;

        Status status = cells_.init(columns, rows);
        if (status == kOk) status = gathered_.init(src_.width, src_.height);
        if (status == kOk) status = ImageProc_clearY(proc_, gathered_.values, 0);
        if (status == kOk) status = ImageProc_clearY(proc_, gathered_.weights, 0);
        for (int32_t level = 0; level <= 256 && status == kOk; level += Scheme::kLevelSpacing) {
            status = addLevel(level, RangeCurve(sigma), boxSum, static_cast<int32_t>(boxSize));
        }
        if (status == kOk)
            status = ImageProc_div(proc_, gathered_.values, gathered_.values, gathered_.weights);
        return status != kOk ? status : ImageProc_ImageFloat_toUint8(proc_, dst, gathered_.values, 0, 255);
    }

  private:
    static constexpr int32_t kLargestBox = 65535;  // beyond it even the grid's headroom runs out

    Status addLevel(int32_t level, const RangeCurve& curve, BoxSum boxSum, int32_t boxSize) {
        for (int32_t value = 0; value < 256; ++value) {
            weightOf_[value] = Scheme::weight(curve, std::abs(value - level));
            shareOf_[value] = Scheme::share(std::abs(value - level));
        }
        Status status = forRows(cells_.values->height, &LevelFilter::weighRow);
        for (Image* image : {static_cast<Image*>(cells_.values), static_cast<Image*>(cells_.weights)}) {
            for (int32_t i = 0; i < Scheme::kBoxSums && status == kOk; ++i) {
                status = boxSum(proc_, image, image, boxSize);
            }
        }
        return status != kOk ? status : forRows(src_.height, &LevelFilter::gatherRow);
    }

    Status forRows(int32_t height, void (LevelFilter::*doRow)(int32_t)) {
        return forBands(proc_->executor, height, [&](Band band) {
            for (int32_t y = band.begin; y < band.end; ++y) (this->*doRow)(y);
            return kOk;
        });
    }

    void weighRow(int32_t y) {
        const Image src = src_, guide = guide_;  // copies, which no store can change
        Stored<float>* values = samplesOf<float>(cells_.values, y);
        Stored<float>* weights = samplesOf<float>(cells_.weights, y);
        for (int32_t x = 0, width = cells_.values->width; x < width; ++x) {
            float valueSum = 0, weightSum = 0;
            Scheme::forPixelsOfCell(&src, x, y, [&](int32_t column, int32_t row) {
                const float weight = weightOf_[rowOf(&guide, row)[column]];
                valueSum += weight * rowOf(&src, row)[column];
                weightSum += weight;
            });
            values[x] = valueSum;
            weights[x] = weightSum;
        }
    }

    void gatherRow(int32_t y) {
        const Image src = src_, cellValues = *cells_.values, cellWeights = *cells_.weights;
        const uint8_t* guide = rowOf(&guide_, y);
        Stored<float>* values = samplesOf<float>(gathered_.values, y);
        Stored<float>* weights = samplesOf<float>(gathered_.weights, y);
        for (int32_t x = 0; x < src.width; ++x) {
            const float share = shareOf_[guide[x]];
            if (share == 0) continue;
            const typename Scheme::Place place(&src, x, y);
            values[x] = values[x] + share * place.read(&cellValues);
            weights[x] = weights[x] + share * place.read(&cellWeights);
        }
    }

    ImageProc* proc_;
    const Image src_, guide_;
    Weighted cells_, gathered_;
    float weightOf_[256], shareOf_[256];  // at the present level, by the guide's value
};

// Plane 0 as bytes, over the area of another image.
Image bytesOf(const Image* image, const Image* area) {
    Image view = *image;
    view.width = area->width;
    view.height = area->height;
    view.format = kUint8;
    view.external = 1;
    return view;
}

template <class Scheme>
Status filterByLevels(ImageProc* proc, Image* dst, const Image* src, const Image* guide, int32_t reach,
                      double sigma) {
    return LevelFilter<Scheme>(proc, src, guide).run(dst, reach, sigma);
}

template <int32_t kDivisor>
Status filterReduced(ImageProc* proc, Image* dst, const Image* src, const Image* guide, int32_t reach,
                     double sigma) {
    const auto reduce = [=](ScopedImage& small, const Image* image) {
        const Image bytes = bytesOf(image, src);
        const Status status =
            small.init(kUint8, std::max(src->width / kDivisor, 1), std::max(src->height / kDivisor, 1));
        return status != kOk ? status : ImageProc_resizeImage(proc, small, &bytes);
    };
    ScopedImage small(proc->heap), smallGuide(proc->heap);
    Image result = bytesOf(dst, src);
    Status status = reduce(small, src);
    if (status == kOk) status = reduce(smallGuide, guide);
    if (status == kOk) status = filterByLevels<FullSize>(proc, small, small, smallGuide, reach, sigma);
    return status != kOk ? status : ImageProc_resizeImage(proc, &result, small);
}

template <auto kFilter>
Status checked(ImageProc* proc, Image* dst, const Image* src, const Image* guide, int32_t reach,
               double sigma) {
    if (reach < 0 || !(sigma > 0)) return kInvalidArgument;
    if (isEmpty(*src)) return kOk;
    if (!haveOneSize(dst, src) || !covers(guide, src)) return kInvalidArgument;
    return kFilter(proc, dst, src, guide, reach, sigma);
}

}  // namespace

Status ImageProc_CrossBilateral(ImageProc* proc, Image* dst, const Image* src, const Image* guide,
                                int32_t reach, double sigma) {
    return checked<filterByLevels<FullSize>>(proc, dst, src, guide, reach, sigma);
}

Status ImageProc_fastCrossBilateral(ImageProc* proc, Image* dst, const Image* src, const Image* guide,
                                    int32_t reach, double sigma) {
    return checked<filterByLevels<Grid>>(proc, dst, src, guide, reach, sigma);
}

Status ImageProc_fastCrossBilateral2(ImageProc* proc, Image* dst, const Image* src, const Image* guide,
                                     int32_t reach, double sigma) {
    return checked<filterReduced<3>>(proc, dst, src, guide, reach, sigma);
}

Status ImageProc_fastCrossBilateral3(ImageProc* proc, Image* dst, const Image* src, const Image* guide,
                                     int32_t reach, double sigma) {
    return checked<filterReduced<2>>(proc, dst, src, guide, reach, sigma);
}

}  // namespace KAV_ENGINE
