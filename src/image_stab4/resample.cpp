#include "image_stab4/resample.h"

#include <limits>

#include "core/heap.h"
#include "image_proc/image_proc.h"
#include "image_proc/image_warp.h"
#include "image_proc/resample.h"
#include "motion/motion_matrix.h"
#include "qpanorama4/canvas/box_shrink.h"

namespace KAV_ENGINE {
namespace {

// The image without the last row of an odd height.
Image wholeRowPairs(const Image* image) {
    Image view = *image;
    view.height &= ~1;
    return view;
}

bool isSupported(ImageFormat format) {
    return format == kUint8 || isSemiplanar420(format);
}

// Any step along the row forms groups.
constexpr WarpRules kWarpRules{.chunk = 256,
                               .leastStep = std::numeric_limits<int32_t>::min(),
                               .lumaStepLimit = std::numeric_limits<int32_t>::max(),
                               .chromaStepLimit = std::numeric_limits<int32_t>::max(),
                               .groupMargin = 8};

constexpr WarpRules blendingRules(bool innerGroups) {
    WarpRules rules = kWarpRules;
    rules.innerGroups = innerGroups;
    rules.testsRows = false;
    rules.quickBorder = true;
    return rules;
}

// A map stretched to the width of an image, whose rows are mixed where they are needed.
class StretchedMap {
  public:
    StretchedMap(Heap2* heap, const Image* map, const Image* image)
        : heap_(heap),
          map_(map),
          width_(image->width),
          height_(image->height),
          lines_(heap, int64_t{width_} * map->height) {}

    template <class Workers>
    Status init(Workers* workers) {
        const auto isValid = [](int32_t size) { return size >= 1 && size <= Stretch::kLargest; };
        if (!isValid(map_->width) || !isValid(map_->height) || !isValid(width_) || !isValid(height_)) {
            return kInvalidArgument;
        }
        const Stretch stretch(map_->width, width_);
        const GroupPlaces<Bytes<1>> places(heap_, stretch);
        if (!lines_ || !places) return kOutOfMemory;
        return forBands(workers, map_->height, [&](Band band) {
            for (int32_t y = band.begin; y < band.end; ++y)
                stretchRow<Bytes<1>>(line(y), rowOf(map_, y), stretch, places);
            return kOk;
        });
    }

    // The map along row `y` of the image.
    class Row {
      public:
        Row(const StretchedMap& map, int32_t y) : Row(map, RowPair(y, map.map_->height, map.height_)) {}

        int32_t at(int32_t x) const { return (upper_[x] * (128 - weight_) + lower_[x] * weight_ + 64) >> 7; }

        // `old` and `value` mixed as the map says for column x.
        uint8_t blend(uint8_t old, int32_t value, int32_t x) const {
            const int32_t share = std::min(at(x), 128);
            return static_cast<uint8_t>((share * old + (128 - share) * value + 64) >> 7);
        }

      private:
        Row(const StretchedMap& map, const RowPair& rows)
            : upper_(map.line(rows.upper)), lower_(map.line(rows.lower)), weight_((rows.weight + 128) >> 8) {}

        const uint8_t *upper_, *lower_;
        int32_t weight_;
    };

  private:
    uint8_t* line(int32_t y) const { return lines_.get() + int64_t{y} * width_; }

    Heap2* heap_;
    const Image* map_;
    int32_t width_, height_;
    HeapBlock<uint8_t> lines_;
};

// Blends a warped pair of rows into those that are there.
struct BlendingWriter {
    StretchedMap::Row map;
    uint8_t* lumaRows[2];
    uint8_t* chromaRow;

    void luma(int32_t row, int32_t x, uint8_t value) const {
        lumaRows[row][x] = map.blend(lumaRows[row][x], value, x);
    }
    void noLuma(int32_t, int32_t) const {}
    void chroma(int32_t x, uint8_t first, uint8_t second) const {
        chromaRow[x] = map.blend(chromaRow[x], first, x);
        chromaRow[x + 1] = map.blend(chromaRow[x + 1], second, x);
    }
    // Here each byte has the weight of its own column.
    void chromaGroup(int32_t x, const uint8_t* values) const {
        for (int32_t i = 0; i < 8; ++i) chromaRow[x + i] = map.blend(chromaRow[x + i], values[i], x + i);
    }
    void noChroma(int32_t) const {}
};

template <WarpRules kRules>
Status blendWarped(Pel* pel, Heap2* heap, Image* dst, const Image* src, const Mvec8Real* m,
                   const Image* map) {
    if (!isSupported(dst->format) || !isSupported(src->format)) return kUnsupported;
    const bool hasChroma = dst->format != kUint8 && src->format != kUint8;
    WarpPlanes source;
    Status status = source.init(src, hasChroma ? src->format : kUint8);
    if (status != kOk) return status;
    StretchedMap weights(heap, map, dst);
    status = weights.init(pel);
    if (status != kOk) return status;
    return forItems(pel, dst->height / 2, [&](int32_t pair) {
        // Both rows and their chroma take the weights of the second row.
        const BlendingWriter writer{StretchedMap::Row(weights, 2 * pair + 1),
                                    {rowOf(dst, 2 * pair), rowOf(dst, 2 * pair + 1)},
                                    hasChroma ? rowOf(dst, pair, 1) : nullptr};
        RowPairWarp<kRules, const BlendingWriter>(writer, source.luma, source.chroma, m->m)
            .run(2 * pair, dst->width);
        return kOk;
    });
}

}  // namespace

Status ImageStab4ImageFunc_shrink2(ParallelExecutor* executor, Image* dst, const Image* src) {
    Image rows = wholeRowPairs(dst);
    return QPanorama4ImageFunc_shrink2(executor, &rows, src);
}

Status ImageStab4ImageFunc_shrink4(ParallelExecutor* executor, Image* dst, const Image* src) {
    Image rows = wholeRowPairs(dst);
    return QPanorama4ImageFunc_shrink4(executor, &rows, src);
}

Status ImageStab4ImageFunc_shrink2_PEL(Pel* pel, Image* dst, const Image* src) {
    Image rows = wholeRowPairs(dst);
    return QPanorama4ImageFunc_shrink2_PEL(pel, &rows, src);
}

Status ImageStab4ImageFunc_shrinkImage(ParallelExecutor* executor, Pel* pel, Image* dst, const Image* src) {
    if (dst->width < 1 || dst->height < 1) return kInvalidArgument;
    const int32_t ratio = std::min(src->width / dst->width, src->height / dst->height);
    const int32_t factor = ratio >= 4 ? 4 : 2;
    const int32_t width = src->width / factor & ~1, height = src->height / factor & ~1;
    if (isSupported(src->format) && ratio >= 3 && width > 0 && height > 0) {
        ScopedImage step(dst->heap);
        Status status = step.init(src->format, width, height);
        if (status != kOk) return status;
        status = factor == 4 ? ImageStab4ImageFunc_shrink4(executor, step, src)
                             : ImageStab4ImageFunc_shrink2_PEL(pel, step, src);
        return status == kOk ? ImageStab4ImageFunc_shrinkImage(executor, pel, dst, step) : status;
    }
    const bool isHalf = src->width == int64_t{2} * dst->width && src->height == int64_t{2} * dst->height;
    if (isHalf && isSupported(src->format)) return QPanorama4ImageFunc_shrink2_PEL(pel, dst, src);
    ImageProc proc;
    construct_ImageProc(&proc, dst->heap);
    ImageProc_setParallelExecutor(&proc, executor);
    return ImageProc_resizeImage(&proc, dst, src);
}

Status ImageStab4ImageFunc_accumWithLuminanceCorrection(ParallelExecutor* executor, Heap2*, Image* dst,
                                                        const Image* src, int32_t, int32_t,
                                                        const Mvec8Real* m) {
    return warpImage<kWarpRules>(executor, dst, src, m->m);
}

Status ImageStab4ImageFunc_render(Pel* pel, Heap2*, Image* dst, const Image* src, const Mvec8Real* m) {
    Image rows = wholeRowPairs(dst);
    return warpImage<kWarpRules>(pel, &rows, src, m->m);
}

Status ImageStab4ImageFunc_renderAccum(Pel* pel, Heap2* heap, Image* dst, const Image* src,
                                       const Mvec8Real* m, const Image* map) {
    return blendWarped<blendingRules(true)>(pel, heap, dst, src, m, map);
}

Status ImageStab4ImageFunc_renderAccum2(Pel* pel, Heap2* heap, Image* dst, const Image* src,
                                        const Mvec8Real* m, const Image* map) {
    return blendWarped<blendingRules(false)>(pel, heap, dst, src, m, map);
}

Status ImageStab4ImageFunc_updateImage(ParallelExecutor* executor, Heap2* heap, Image* dst, const Image* src,
                                       const Image* weightMap, const Image* offsetMap) {
    if (!isSupported(dst->format)) return kUnsupported;
    if (src->format != dst->format || !covers(src, dst)) return kInvalidArgument;
    uint8_t neutral = 128;
    Image noOffsets = {};
    Image_init(&noOffsets, 1, 1, &neutral, kUint8);
    StretchedMap weights(heap, weightMap, dst), offsets(heap, offsetMap ? offsetMap : &noOffsets, dst);
    Status status = weights.init(executor);
    if (status == kOk) status = offsets.init(executor);
    if (status != kOk) return status;

    const int32_t width = dst->width;
    return forBands(executor, dst->height & ~1, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            const StretchedMap::Row weight(weights, y), offset(offsets, y);
            const uint8_t* in = rowOf(src, y);
            uint8_t* out = rowOf(dst, y);
            for (int32_t x = 0; x < width; ++x) {
                out[x] = weight.blend(out[x], toByte(in[x] + offset.at(x) - 128), x);
            }
            if (dst->format == kUint8 || y % 2 == 0) continue;
            in = rowOf(src, y / 2, 1);
            out = rowOf(dst, y / 2, 1);
            for (int32_t i = 0; i < width + width % 2; ++i) {
                out[i] = weight.blend(out[i], in[i], std::min(i, width - 1));
            }
        }
        return kOk;
    });
}

}  // namespace KAV_ENGINE
