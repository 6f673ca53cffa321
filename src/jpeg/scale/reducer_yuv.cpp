// Formats whose pixels share chroma. Luma and chroma are averaged by themselves, over the same source rows,
// and written in whole chroma blocks.
#include <algorithm>

#include "jpeg/scale/reduce_job.h"
#include "jpeg/yuv_planes.h"

namespace KAV_ENGINE {

namespace {

class YuvReducer {
  public:
    explicit YuvReducer(const ReduceJob& job)
        : job_(job),
          in_(job.source),
          out_(job.destination),
          width_(evenUp(job.destination->width)),
          height_(out_.shiftY ? evenUp(job.destination->height) : job.destination->height),
          turn_(job.rotation, width_, height_),
          left_(job.rect[kLeft]),
          pairsColumns_(out_.shiftY || !isQuarterTurn(job.rotation)),
          pairsRows_(out_.shiftY || isQuarterTurn(job.rotation)) {
        const int32_t count = job.rect[kRight] - left_;
        const int32_t room = (isQuarterTurn(job.rotation) ? height_ : width_) - left_;
        lumaCount_ = pairsColumns_ ? std::min(evenUp(count), room) : count;
        chromaCount_ = (count + 1) >> 1;
        start_ = runStart(room);
    }

    void run() {
        const int32_t bottom = job_.rect[kBottom];
        for (int32_t y = job_.rect[kTop]; y < bottom; ++y) {
            const Coverage rows(y, job_.originY, job_.sizeY, job_.lastRow);
            sumUpLuma(rows);
            storeLuma(y);
            // The other row of a block that the rectangle cuts, until its own pixels come.
            if (pairsRows_ && y == bottom - 1 && bottom % 2 != 0) storeLuma(bottom);
            sumUpChroma(rows);
            storeChroma(y);
        }
    }

  private:
    // Runs that begin at the second pixel of a pair are moved to a whole pair where the format needs it.
    int32_t runStart(int32_t room) const {
        const bool isOdd = left_ % 2 != 0;
        if (out_.shiftY && job_.rotation == 1) return left_ + (isOdd && room > lumaCount_);
        if (out_.shiftY && job_.rotation == 3) return left_ & ~1;
        if (out_.pairBytes == 4 && pairsColumns_) return left_ & ~1;
        return left_;
    }

    // In a destination of odd width or height the last value of each run repeats the one before it.
    int32_t averaged(int32_t count) const {
        const bool isOdd = job_.destination->width % 2 != 0 || job_.destination->height % 2 != 0;
        return isOdd && count > 1 ? count - 1 : count;
    }

    void sumUpLuma(const Coverage& rows) {
        const int32_t count = averaged(lumaCount_);
        const Coverage columns(left_, job_.originX, job_.sizeX, job_.lastColumn);
        sumUp<1>(job_.sums, count, columns, rows, [&](int32_t row, int32_t column, uint32_t* value) {
            *value = in_.lumaRow(row)[in_.lumaOffset(column)];
        });
        if (count < lumaCount_) job_.sums[count] = job_.sums[count - 1];
    }

    // Starts at the sample that holds the first luma column, and covers as much of it.
    void sumUpChroma(const Coverage& rows) {
        const int32_t count = averaged(chromaCount_);
        Coverage columns(left_, job_.originX, job_.sizeX, job_.lastColumn);
        columns.first >>= 1;
        columns.last >>= 1;
        sumUp<2>(job_.sums, count, columns, rows, [&](int32_t row, int32_t column, uint32_t* values) {
            for (int32_t c = 0; c < 2; ++c) values[c] = in_.chromaAt(c, column, row >> in_.shiftY);
        });
        if (count < chromaCount_) std::copy_n(job_.sums + 2 * count - 2, 2, job_.sums + 2 * count);
    }

    void storeLuma(int32_t y) {
        for (int32_t i = 0; i < lumaCount_; ++i) {
            out_.lumaAt(turn_.x(start_ + i, y), turn_.y(start_ + i, y)) = job_.sums[i] >> 24;
        }
    }

    void storeChroma(int32_t y) {
        // Columns that are not paired in the destination have chroma of their own.
        const int32_t step = pairsColumns_ ? 2 : 1;
        const int32_t count = pairsColumns_ ? chromaCount_ : lumaCount_;
        for (int32_t i = 0; i < count; ++i) {
            const int32_t x = turn_.x(start_ + i * step, y) >> 1;
            const int32_t row = turn_.y(start_ + i * step, y) >> out_.shiftY;
            const uint32_t* sums = job_.sums + 2 * (pairsColumns_ ? i : i >> 1);
            for (int32_t c = 0; c < 2; ++c) out_.chromaAt(c, x, row) = sums[c] >> 24;
        }
    }

    const ReduceJob& job_;
    const YuvPlanes in_;
    const YuvPlanes out_;
    const int32_t width_, height_;  // of the destination, in whole blocks
    const Turn turn_;
    const int32_t left_;
    const bool pairsColumns_, pairsRows_;  // whether neighbouring columns or rows of the picture share chroma
    int32_t lumaCount_, chromaCount_;
    int32_t start_;  // the column that a run is written to
};

}  // namespace

Status reduceYuv(const ReduceJob& job) {
    YuvReducer(job).run();
    return kOk;
}

}  // namespace KAV_ENGINE
