// Sums over windows that slide along rows or down columns, at a cost that does not depend on their size: each
// step adds the sample that enters the window and takes away the one that leaves it.
//
//   sumRows<uint16_t, uint16_t, uint8_t>(pel, work, src, {radius});
//   sumColumns<uint8_t, uint32_t, uint16_t>(pel, dst, work, {radius}, ExactMean<uint32_t>(samples));
//
// The three types are those of the result, of the sums and of the source; formats are not looked at. Integer
// sums are unsigned and wrap; float sums are rounded at every step. A finishing step makes a result of each
// sum. The passes work on plane 0, over the area of the source, which is another image than the destination.
// They allocate nothing. `workers` is an executor or a Pel.
#pragma once

#include <algorithm>
#include <bit>
#include <functional>
#include <utility>

#include "concurrent/bands.h"
#include "core/numbers.h"
#include "core/wide_vectors.h"
#include "image_proc/planes.h"

namespace KAV_ENGINE {

// The 2 * radius + 1 samples around one. Beyond the ends of a line, its first or last sample repeats.
struct Window {
    int32_t radius;  // not negative
    // Whether the window of a column's first row is reached by a step from above, as in rows, or summed in
    // place. Only the rounding of floats tells the two apart.
    bool entersFromAbove = true;
};

// A finishing step: the mean by a truncated reciprocal of kBits bits, which can darken a flat area. With a
// signed Product, the sums are signed.
template <class Product, int kBits, bool kRounds = true>
class ScaledMean {
  public:
    explicit ScaledMean(uint32_t divisor) : weight_((uint32_t{1} << kBits) / divisor) {}

    Product operator()(uint32_t sum) const {
        using Number = std::conditional_t<std::is_signed_v<Product>, int32_t, uint32_t>;
        constexpr Product kHalf = kRounds ? Product{1} << (kBits - 1) : 0;
        return (Product{static_cast<Number>(sum)} * static_cast<Number>(weight_) + kHalf) >> kBits;
    }

  private:
    uint32_t weight_;
};

// A finishing step: the quotient rounded to the nearest, for sums of 16 or 32 bits whose top bit stays clear
// when half the divisor is added. That spare bit lets a reciprocal of the sums' own width be exact.
template <class Sum>
class ExactMean {
  public:
    explicit ExactMean(uint32_t divisor)
        : shift_(std::bit_width(divisor - 1)),
          half_(static_cast<Sum>(divisor / 2)),
          weight_(static_cast<Sum>(((uint64_t{1} << (kBits - 1 + shift_)) + divisor - 1) / divisor)) {}

    Sum operator()(Sum sum) const {
        const auto doubled = static_cast<Sum>(2 * (sum + half_));
        if constexpr (kBits == 16) {
            return static_cast<Sum>(highProduct(doubled, weight_) >> (shift_ & 15));
        } else {
            return static_cast<Sum>(uint64_t{doubled} * weight_ >> 32) >> shift_;
        }
    }

  private:
    static constexpr int kBits = 8 * sizeof(Sum);

    int shift_;
    Sum half_, weight_;
};

namespace running_sums {

// The lanes moved up by kBy places, with zeros behind them.
template <size_t kBy, class Lanes, size_t... kLane>
[[gnu::always_inline]] inline Lanes movedUp(Lanes lanes, std::index_sequence<kLane...>) {
    return __builtin_shufflevector(Lanes{}, lanes, (kLane + sizeof...(kLane) - kBy)...);
}

// The channels of the last pixel, in every pixel.
template <size_t kChannels, class Lanes, size_t... kLane>
[[gnu::always_inline]] inline Lanes lastPixelOf(Lanes lanes, std::index_sequence<kLane...>) {
    return __builtin_shufflevector(lanes, lanes, (sizeof...(kLane) - kChannels + kLane % kChannels)...);
}

// Adds to each lane those that lie a multiple of kDistance before it.
template <size_t kDistance, class Lanes, size_t... kLane>
[[gnu::always_inline]] inline Lanes accumulated(Lanes lanes, std::index_sequence<kLane...> all) {
    if constexpr (kDistance < sizeof...(kLane)) {
        return accumulated<2 * kDistance>(lanes + movedUp<kDistance>(lanes, all), all);
    } else {
        return lanes;
    }
}

// Takes a step for each of `count` samples. `sums` begins with the sums of the pixel before them, and the new
// ones follow. Each depends on the one before, so compilers make no lanes of this.
template <int kChannels, class Sum>
KAV_WIDE_VECTORS void takeSteps(Sum* sums, const Sum* entering, const Sum* leaving, int32_t count) {
    constexpr int32_t kCount = 16 / sizeof(Sum);
    int32_t i = 0;
    if constexpr (std::is_integral_v<Sum> && kCount % kChannels == 0) {
        typedef Sum Lanes __attribute__((vector_size(16)));
        constexpr std::make_index_sequence<kCount> kAll;
        Lanes before = {};
        for (int32_t lane = 0; lane < kCount; ++lane) before[lane] = sums[lane % kChannels];
        for (; i + kCount <= count; i += kCount) {
            Lanes in, out;
            std::memcpy(&in, entering + i, sizeof in);
            std::memcpy(&out, leaving + i, sizeof out);
            const Lanes lanes = before + accumulated<kChannels>(in - out, kAll);
            std::memcpy(sums + kChannels + i, &lanes, sizeof lanes);
            before = lastPixelOf<kChannels>(lanes, kAll);
        }
    }
    for (; i < count; ++i) sums[kChannels + i] = static_cast<Sum>(sums[i] + entering[i] - leaving[i]);
}

// A row that goes on beyond its ends.
template <class Sum, class In, int kChannels>
class EndlessRow {
  public:
    EndlessRow(const Image* image, int32_t y) : samples_(samplesOf<In>(image, y)), width_(image->width) {
        for (int32_t c = 0; c < kChannels; ++c) {
            first_[c] = at(c);
            last_[c] = at((width_ - 1) * kChannels + c);
        }
    }

    // The samples of `count` pixels from column x on.
    KAV_WIDE_VECTORS void read(Sum* __restrict out, int32_t x, int32_t count) const {
        const int32_t begin = std::clamp(-x, 0, count), end = std::clamp(width_ - x, 0, count);
        repeat(out, first_, begin);
        for (int32_t i = begin * kChannels; i < end * kChannels; ++i) out[i] = at(x * kChannels + i);
        repeat(out + end * kChannels, last_, count - end);
    }

    // The sums of the window around column -1.
    void sumBeforeStart(Sum* __restrict sums, int32_t radius) const {
        const int32_t inside = std::min(radius, width_);
        for (int32_t c = 0; c < kChannels; ++c) {
            auto sum = static_cast<Sum>((radius + 1u) * first_[c]);
            for (int32_t x = 0; x < inside; ++x) sum += at(x * kChannels + c);
            if (radius > inside) sum += static_cast<Sum>(static_cast<uint32_t>(radius - inside) * last_[c]);
            sums[c] = sum;
        }
    }

  private:
    Sum at(int32_t i) const { return static_cast<Sum>(static_cast<In>(samples_[i])); }

    static void repeat(Sum* __restrict out, const Sum* __restrict pixel, int32_t count) {
        for (int32_t x = 0; x < count; ++x) {
            for (int32_t c = 0; c < kChannels; ++c) out[x * kChannels + c] = pixel[c];
        }
    }

    const Stored<In>* samples_;
    int32_t width_;
    Sum first_[kChannels], last_[kChannels];
};

template <class Out, class Sum, class Finish>
KAV_WIDE_VECTORS void finishSums(Stored<Out>* __restrict out, const Sum* __restrict sums, int32_t count,
                                 Finish finish) {
    for (int32_t i = 0; i < count; ++i) out[i] = static_cast<Out>(finish(sums[i]));
}

// In pieces that stay in the cache, so that only the steps themselves wait for each other.
template <class Out, class Sum, class In, int kChannels, class Finish>
void sumRow(Image* dst, const Image* src, int32_t y, int32_t radius, Finish finish) {
    constexpr int32_t kPiece = 512;
    alignas(32) Sum entering[kPiece * kChannels], leaving[kPiece * kChannels];
    Sum sums[(1 + kPiece) * kChannels];
    const EndlessRow<Sum, In, kChannels> row(src, y);
    const int32_t width = src->width, reach = std::min(radius, width);
    row.sumBeforeStart(sums, radius);
    for (int32_t x = 0; x < width; x += kPiece) {
        const int32_t pixels = std::min(kPiece, width - x), count = pixels * kChannels;
        if (reach == 0) {  // steps would round floats
            row.read(sums + kChannels, x, pixels);
        } else {
            row.read(entering, x + reach, pixels);
            row.read(leaving, x - reach - 1, pixels);
            takeSteps<kChannels>(sums, entering, leaving, count);
        }
        finishSums<Out>(samplesOf<Out>(dst, y) + x * kChannels, sums + kChannels, count, finish);
        std::copy_n(sums + count, kChannels, sums);
    }
}

constexpr int32_t kWidestStripe = 4096;

// Columns are cut into stripes, not into bands: float sums that began anew in each would depend on the cut.
constexpr Bands cutStripes(const void* workers, int32_t samples) {
    constexpr int32_t kCacheLine = 64, kStripesForWorkers = 8;
    const int32_t needed = samples / (kWidestStripe - kCacheLine) + 1;
    const int32_t wanted = workers ? std::min(samples / kCacheLine, kStripesForWorkers) : 1;
    return {samples, std::max(needed, wanted), kCacheLine};
}

// The windows of a stripe, on their way down.
template <class Sum, class In>
class ColumnSums {
  public:
    ColumnSums(const Image* image, Band stripe, Window window)
        : image_(image), begin_(stripe.begin), count_(stripe.end - stripe.begin), window_(window) {}

    // Goes on to row y, which is 0 or the one after the last, and writes its results.
    template <class Out, class Finish>
    void moveTo(int32_t y, Stored<Out>* out, Finish finish) {
        const int32_t reach = std::min(window_.radius, image_->height);
        const bool isSummedInPlace = reach == 0 || (y == 0 && !window_.entersFromAbove);
        if (isSummedInPlace) {
            sumAround(y);
            finishSums<Out>(out, sums_, count_, finish);
        } else {
            if (y == 0) sumAround(-1);
            step<Out>(out, row(y + reach), row(y - reach - 1), finish);
        }
    }

    void copyTo(uint8_t* rowOfSums) const {
        std::memcpy(rowOfSums + begin_ * sizeof(Sum), sums_, count_ * sizeof(Sum));
    }

  private:
    const Stored<In>* row(int32_t y) const {
        return samplesOf<In>(image_, std::clamp(y, 0, image_->height - 1)) + begin_;
    }

    // For a row above which the window holds only what lies beyond the edge.
    void sumAround(int32_t y) {
        const int32_t inside = std::min(window_.radius, image_->height);
        std::fill_n(sums_, count_, Sum{0});
        add(row(y), window_.radius + 1u);
        for (int32_t i = 1; i <= inside; ++i) add(row(y + i), 1);
        if (window_.radius > inside) add(row(image_->height), window_.radius - inside);
    }

    KAV_WIDE_VECTORS void add(const Stored<In>* __restrict samples, uint32_t times) {
        Sum* __restrict sums = sums_;
        for (int32_t i = 0, count = count_; i < count; ++i) {
            sums[i] += static_cast<Sum>(times * static_cast<Sum>(static_cast<In>(samples[i])));
        }
    }

    // Finishes each sum as it is made; that is faster than a second loop where rows come from memory.
    template <class Out, class Finish>
    KAV_WIDE_VECTORS void step(Stored<Out>* out, const Stored<In>* entering, const Stored<In>* leaving,
                               Finish finish) {
        const int32_t count = count_;
        KAV_INDEPENDENT_STEPS
        for (int32_t i = 0; i < count; ++i) {
            const auto sum =
                static_cast<Sum>(sums_[i] + static_cast<In>(entering[i]) - static_cast<In>(leaving[i]));
            sums_[i] = sum;
            out[i] = static_cast<Out>(finish(sum));
        }
    }

    const Image* image_;
    int32_t begin_, count_;
    Window window_;
    alignas(32) Sum sums_[kWidestStripe];
};

}  // namespace running_sums

// The row pass. Pixels have kChannels samples, each of which is summed by itself.
template <class Out, class Sum, class In, int kChannels = 1, class Workers, class Finish = std::identity>
Status sumRows(Workers* workers, Image* dst, const Image* src, Window window, Finish finish = {}) {
    if (isEmpty(*src)) return kOk;
    return forBands(workers, src->height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) {
            running_sums::sumRow<Out, Sum, In, kChannels>(dst, src, y, window.radius, finish);
        }
        return kOk;
    });
}

// The column pass. `lastSums`, where given, receives the sums of the last row.
template <class Out, class Sum, class In, int kChannels = 1, class Workers, class Finish = std::identity>
Status sumColumns(Workers* workers, Image* dst, const Image* src, Window window, Finish finish = {},
                  uint8_t* lastSums = nullptr) {
    if (isEmpty(*src)) return kOk;
    return forBands(workers, running_sums::cutStripes(workers, src->width * kChannels), [&](Band stripe) {
        running_sums::ColumnSums<Sum, In> columns(src, stripe, window);
        for (int32_t y = 0; y < src->height; ++y) {
            columns.template moveTo<Out>(y, samplesOf<Out>(dst, y) + stripe.begin, finish);
        }
        if (lastSums) columns.copyTo(lastSums);
        return kOk;
    });
}

}  // namespace KAV_ENGINE
