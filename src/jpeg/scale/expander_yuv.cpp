// Formats whose pixels share chroma. Luma is resampled like a grey image; the chroma of a row is walked on
// its own, one step for each pair of columns. The destination is written in whole chroma blocks.
#include <algorithm>

#include "jpeg/scale/expand_job.h"
#include "jpeg/yuv_planes.h"

namespace KAV_ENGINE {

namespace {

struct SourceRows {
    int32_t upper, lower;
    int32_t fraction;  // Q15, towards the lower
};

template <bool bilinear>
class YuvExpander {
  public:
    explicit YuvExpander(const ExpandJob& job)
        : job_(job),
          in_(job.source),
          out_(job.destination),
          turn_(job.rotation, evenUp(job.destination->width),
                out_.shiftY ? evenUp(job.destination->height) : job.destination->height),
          left_(job.rect[kLeft]),
          right_(job.rect[kRight]),
          startX_(sourceStart(job.x0, left_, job.scaleX)) {
        const bool turned = isQuarterTurn(job.rotation);
        pairsColumns_ = out_.shiftY || !turned;
        pairsRows_ = out_.shiftY || turned;
        if (pairsColumns_) right_ = evenUp(right_);
    }

    void run() {
        const int32_t top = job_.rect[kTop];
        const int32_t bottom = job_.rect[kBottom];
        if (right_ <= left_ || bottom <= top) return;
        for (int32_t y = top; y < bottom; ++y) {
            const SourceRows rows = rowsFor(y);
            drawLuma(rows, y);
            if (takesChroma(y)) drawChroma(rows, y);
        }
        // The other row of a block that the rectangle cuts, until its own pixels come.
        if (pairsRows_ && bottom % 2 != 0) drawLuma(rowsFor(bottom - 1), bottom);
    }

  private:
    SourceRows rowsFor(int32_t y) const {
        const int32_t start = sourceStart(job_.y0, y, job_.scaleY);
        return {std::min(start >> 15, job_.lastRow), std::min((start >> 15) + 1, job_.lastRow),
                start & 0x7FFF};
    }

    // Both rows of a block write its chroma, so that the lower one's stays. Semi-planar images without
    // blending take every second row instead, and never leave out a block.
    bool takesChroma(int32_t y) const {
        if (bilinear || !out_.shiftY || out_.chromaBytes != 2) return true;
        return (y - job_.rect[kTop]) % 2 == 0 || (y % 2 == 0 && y == job_.rect[kBottom] - 1);
    }

    void drawLuma(const SourceRows& rows, int32_t y) {
        const uint8_t* upper = in_.lumaRow(rows.upper);
        const uint8_t* lower = in_.lumaRow(rows.lower);
        SourceWalk walk(startX_, job_.scaleX);
        for (int32_t x = left_; x < right_; ++x, walk.next()) {
            const SourcePoint point = walk.point();
            const int32_t left = in_.lumaOffset(std::min(point.index, job_.lastColumn));
            uint8_t& out = out_.lumaAt(turn_.x(x, y), turn_.y(x, y));
            if constexpr (bilinear) {
                const int32_t right = in_.lumaOffset(std::min(point.index + 1, job_.lastColumn));
                const Weights weights(point.fraction, rows.fraction, true);
                out = weights.sum(upper[left], upper[right], lower[left], lower[right]) >> 22;
            } else {
                out = upper[left];
            }
        }
    }

    void drawChroma(const SourceRows& rows, int32_t y) {
        const int32_t upper = rows.upper >> in_.shiftY;
        const int32_t lower = rows.lower >> in_.shiftY;
        const int32_t last = job_.lastColumn >> 1;
        // The walk begins at the sample of the first column, with that column's fraction. Its right neighbour
        // is another sample only when the column is the second of its pair.
        const int32_t firstColumn = startX_ >> 15;
        const int32_t toRight = firstColumn & 1;
        SourceWalk walk((firstColumn >> 1) * 32768 + (startX_ & 0x7FFF), job_.scaleX);
        for (int32_t pair = left_ >> 1; 2 * pair < right_; ++pair, walk.next()) {
            const SourcePoint point = walk.point();
            const int32_t left = std::min(point.index, last);
            const int32_t right = std::min(point.index + toRight, last);
            const Weights weights(point.fraction, rows.fraction, true);
            for (int32_t c = 0; c < 2; ++c) {
                uint8_t value = in_.chromaAt(c, left, upper);
                if constexpr (bilinear) {
                    value = weights.sum(value, in_.chromaAt(c, right, upper), in_.chromaAt(c, left, lower),
                                        in_.chromaAt(c, right, lower)) >>
                            22;
                }
                store(c, value, std::max(2 * pair, left_), y);
                // Columns that are not paired in the destination have chroma of their own.
                if (!pairsColumns_ && 2 * pair + 1 < right_) store(c, value, 2 * pair + 1, y);
            }
        }
    }

    void store(int32_t c, uint8_t value, int32_t x, int32_t y) {
        out_.chromaAt(c, turn_.x(x, y) >> 1, turn_.y(x, y) >> out_.shiftY) = value;
    }

    const ExpandJob& job_;
    const YuvPlanes in_;
    const YuvPlanes out_;
    const Turn turn_;
    int32_t left_, right_;
    int32_t startX_;
    bool pairsColumns_, pairsRows_;  // whether neighbouring columns or rows of the picture share chroma
};

}  // namespace

template <bool bilinear>
Status expandYuv(const ExpandJob& job) {
    YuvExpander<bilinear>(job).run();
    return kOk;
}

template Status expandYuv<false>(const ExpandJob&);
template Status expandYuv<true>(const ExpandJob&);

}  // namespace KAV_ENGINE
