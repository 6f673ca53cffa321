/*
 * Applies sample-by-sample arithmetic to two images, or to an image and a number. Each operation
 * has a table of ways, and each way ties a pair of destination and source formats to a row
 * function compiled for those sample types, the operation and a storing rule. The public functions
 * pick a table, and combine finds the matching way, checks the images and runs the row function
 * over bands of rows. A pair of formats missing from the table is refused with kInvalidArgument.
 * Absolute differences of 4:2:0 semi-planar sources into kUint8 go to diffImages instead.
 */
#include "image_proc/arithmetic.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <span>

#include "concurrent/bands.h"
#include "core/numbers.h"
#include "core/wide_vectors.h"
#include "image_proc/colour_difference.h"
#include "image_proc/planes.h"

namespace KAV_ENGINE {

namespace {

// A null proc is allowed here and simply means no executor.
ParallelExecutor* executorOf(const ImageProc* proc) {
    return proc ? proc->executor : nullptr;
}

// Operations take two floats or two int32_t, whatever the width of the samples. Those on integers wrap.
constexpr uint32_t wrapping(int32_t value) {
    // Signed overflow is undefined, while unsigned arithmetic wraps. The float overload below
    // changes nothing and lets one lambda serve both types.
    return static_cast<uint32_t>(value);
}
constexpr float wrapping(float value) {
    return value;
}

// The cast back to T completes the wrap: 2147483647 + 1 gives -2147483648.
constexpr auto kPlus = []<class T>(T a, T b) { return static_cast<T>(wrapping(a) + wrapping(b)); };
constexpr auto kMinus = []<class T>(T a, T b) { return static_cast<T>(wrapping(a) - wrapping(b)); };
constexpr auto kTimes = []<class T>(T a, T b) { return static_cast<T>(wrapping(a) * wrapping(b)); };
// A comparison with NaN is false, so here and in kLesser the second operand is returned whenever
// either one is NaN.
constexpr auto kGreater = [](auto a, auto b) { return a >= b ? a : b; };
constexpr auto kLesser = [](auto a, auto b) { return a <= b ? a : b; };
constexpr auto kMinusReversed = [](auto a, auto b) { return kMinus(b, a); };
// A difference that stops at zero: 9 and 5 give 9 - 5 = 4, while 5 and 9 give 9 - 9 = 0.
constexpr auto kExcess = [](int32_t a, int32_t b) { return kGreater(a, b) - b; };
// Rounds down for negative samples, so -5 >> 1 is -3. The count must lie in 0 to 31, which
// ImageProc_n_shift sees to.
constexpr auto kShiftedRight = [](int32_t a, int32_t bits) { return a >> bits; };

// The product of two words can pass 2^31, and is clamped as it is.
constexpr auto kWordProduct = [](int32_t a, int32_t b) {
    // The largest product, 65535 * 65535 = 4294836225, still fits uint32_t. As int32_t it would be
    // negative and std::min would pick it.
    return std::min(wrapping(a) * wrapping(b), 65535u);
};

// Subtracting the lesser from the greater gives the distance without std::abs. For int32_t it can
// still wrap: 2147483647 and -2147483648 give -1.
constexpr auto kDistance = []<class T>(T a, T b) {
    if constexpr (std::is_same_v<T, float>) {
        return std::fabs(a - b);
    } else {
        return kMinus(kGreater(a, b), kLesser(a, b));
    }
};
// Ignores the second operand, which is there only to fit the common signature. The most negative
// int32_t comes back unchanged.
constexpr auto kMagnitude = []<class T>(T a, T) { return kDistance(a, T{0}); };

constexpr auto kQuotient = []<class T>(T a, T b) {
    if constexpr (std::is_same_v<T, int32_t>) {
        // Multiplying gives 0 for a divisor of 0 and the wrapped negation for -1, so -2147483648 /
        // -1 stays -2147483648. Floats skip this and divide as usual.
        if (b == 0 || b == -1) return kTimes(a, b);  // the divisions that can trap
    }
    return a / b;
};

// How a result goes into its sample.
enum class Store { lowBits, clamped, added };

// The second operand: a sample of an image, or one number in both its forms.
struct Operand {
    // Null means that the operand is a number.
    const Image* image = nullptr;
    float real = 0;
    int32_t integer = 0;
};

// Types, operation and storing rule are template arguments, so they are settled before the loop
// runs. The width comes from the destination; combine must have checked that the sources reach
// that far.
template <class Dst, class Src, auto kOperation, Store kStore, bool kTakesImage>
KAV_WIDE_VECTORS void combineRow(Image* dst, const Image* a, Operand b, int32_t y) {
    constexpr bool kIsReal = std::is_same_v<Src, float>;
    using Number = std::conditional_t<kIsReal, float, int32_t>;
    Stored<Dst>* out = samplesOf<Dst>(dst, y);
    const Stored<Src>* first = samplesOf<Src>(a, y);
    const Stored<Src>* second = kTakesImage ? samplesOf<Src>(b.image, y) : nullptr;
    // Picks the number by type: the float form for float sources, the integer form for all others.
    const Number number = std::get<Number>(std::pair{b.real, b.integer});
    for (int32_t x = 0, width = dst->width; x < width; ++x) {
        // Samples are widened before the operation, so the bytes 200 and 100 give 300. What
        // becomes of the excess is up to the storing rule: low bits keep 44, clamping stores 255.
        auto result = kOperation(Number{first[x]}, kTakesImage ? Number{second[x]} : number);
        if constexpr (kStore == Store::clamped) {
            result = kLesser(kGreater(result, 0), int32_t{std::numeric_limits<Dst>::max()});
        }
        // Here the destination is an input too, so it must hold valid samples beforehand.
        if constexpr (kStore == Store::added) result = out[x] + result;
        out[x] = static_cast<Dst>(result);
    }
}

struct Formats {
    ImageFormat dst, src;
    bool operator==(const Formats&) const = default;
};

struct Way {
    Formats formats;
    // Both kinds of operand share this signature, so image and number ways fit in the same kind of
    // table.
    void (*combineRow)(Image* dst, const Image* a, Operand b, int32_t y);
    bool usesExecutor = false;
};

// Callers count on every other way to leave the executor alone: image_proc.h lists these.
constexpr Way onExecutor(Way way) {
    way.usesExecutor = true;
    return way;
}

template <class Sample>
constexpr ImageFormat kFormatOf = std::is_same_v<Sample, uint8_t>    ? kUint8
                                  : std::is_same_v<Sample, uint16_t> ? kUint16
                                  : std::is_same_v<Sample, int32_t>  ? kInt32
                                                                     : kFloat;

// The formats are derived from the same template arguments as the row function, so an entry cannot
// be filed under sample types it does not handle.
template <class Dst, class Src, auto kOperation, Store kStore = Store::lowBits>
constexpr Way kOfImages = {{kFormatOf<Dst>, kFormatOf<Src>}, combineRow<Dst, Src, kOperation, kStore, true>};
template <class Dst, class Src, auto kOperation, Store kStore = Store::lowBits>
constexpr Way kOfNumber = {{kFormatOf<Dst>, kFormatOf<Src>}, combineRow<Dst, Src, kOperation, kStore, false>};

// Built from the number form so that no second image is needed. Into bytes the low bits are kept:
// -300 has magnitude 300 and is stored as 44.
constexpr Way kAbs[] = {
    kOfNumber<uint8_t, int32_t, kMagnitude>,
    kOfNumber<int32_t, uint8_t, kMagnitude>,
    kOfNumber<int32_t, int32_t, kMagnitude>,
    kOfNumber<float, float, kMagnitude>,
};
constexpr Way kAdd[] = {
    kOfImages<uint8_t, uint8_t, kPlus>,
    kOfImages<int32_t, uint8_t, kPlus>,
    kOfImages<int32_t, int32_t, kPlus>,
    onExecutor(kOfImages<float, float, kPlus>),
};
// Bytes and words stop at zero, even in an int32_t destination, while int32_t sources may go
// negative: 3 - 5 gives 0 from bytes but -2 from int32_t.
constexpr Way kSub[] = {
    kOfImages<uint8_t, uint8_t, kExcess>,        kOfImages<uint16_t, uint16_t, kExcess>,
    kOfImages<int32_t, uint8_t, kExcess>,        kOfImages<int32_t, int32_t, kMinus>,
    onExecutor(kOfImages<float, float, kMinus>),
};
constexpr Way kAbsSub[] = {
    kOfImages<uint8_t, uint8_t, kDistance>, kOfImages<uint16_t, uint16_t, kDistance>,
    kOfImages<int32_t, uint8_t, kDistance>, kOfImages<int32_t, int32_t, kDistance>,
    kOfImages<float, float, kDistance>,
};
// Byte products keep their low bits when stored as bytes, so 20 * 20 = 400 becomes 144, while word
// products are clamped at 65535.
constexpr Way kMul[] = {
    kOfImages<uint8_t, uint8_t, kTimes>,         kOfImages<uint16_t, uint16_t, kWordProduct>,
    kOfImages<int32_t, uint8_t, kTimes>,         kOfImages<int32_t, int32_t, kTimes>,
    onExecutor(kOfImages<float, float, kTimes>),
};
constexpr Way kDiv[] = {kOfImages<int32_t, int32_t, kQuotient>,
                        onExecutor(kOfImages<float, float, kQuotient>)};
constexpr Way kMla[] = {onExecutor(kOfImages<float, float, kTimes, Store::added>)};
constexpr Way kMax[] = {
    kOfImages<uint8_t, uint8_t, kGreater>,
    kOfImages<int32_t, uint8_t, kGreater>,
    kOfImages<int32_t, int32_t, kGreater>,
    kOfImages<float, float, kGreater>,
};
constexpr Way kMin[] = {
    onExecutor(kOfImages<uint8_t, uint8_t, kLesser>),
    onExecutor(kOfImages<uint16_t, uint16_t, kLesser>),
    kOfImages<int32_t, uint8_t, kLesser>,
    onExecutor(kOfImages<int32_t, int32_t, kLesser>),
    onExecutor(kOfImages<float, float, kLesser>),
};

// Words follow the rule for bytes unless given their own. The int32_t and float destinations are
// never clamped.
template <auto kOperation, Store kBytes = Store::lowBits, Store kWords = kBytes>
constexpr Way kWithNumber[] = {
    kOfNumber<uint8_t, uint8_t, kOperation, kBytes>,
    kOfNumber<uint16_t, uint16_t, kOperation, kWords>,
    kOfNumber<int32_t, uint8_t, kOperation>,
    kOfNumber<int32_t, int32_t, kOperation>,
    kOfNumber<float, float, kOperation>,
};
// No entry takes words, so a kUint16 image is refused. In bytes, 10 - 30 is stored as 0.
constexpr Way kSubFromNumber[] = {
    kOfNumber<uint8_t, uint8_t, kMinusReversed, Store::clamped>,
    kOfNumber<int32_t, uint8_t, kMinusReversed>,
    kOfNumber<int32_t, int32_t, kMinusReversed>,
    kOfNumber<float, float, kMinusReversed>,
};
// Low bits are kept throughout: byte 255 shifted left by one is 510, stored whole in a word but as
// 254 in a byte.
template <auto kOperation>
constexpr Way kShift[] = {
    kOfNumber<uint8_t, uint8_t, kOperation>,
    onExecutor(kOfNumber<uint8_t, uint16_t, kOperation>),
    kOfNumber<uint8_t, int32_t, kOperation>,
    onExecutor(kOfNumber<uint16_t, uint8_t, kOperation>),
    onExecutor(kOfNumber<uint16_t, uint16_t, kOperation>),
    kOfNumber<uint16_t, int32_t, kOperation>,
    kOfNumber<int32_t, uint8_t, kOperation>,
    kOfNumber<int32_t, int32_t, kOperation>,
};

// Which destinations take a 4:2:0 semi-planar source for its luma.
enum class Luma { never, intoBytes, intoWiderSamples };

Formats formatsOf(const Image* dst, const Image* src, Luma luma) {
    // Translates a semi-planar source to kUint8 so that the table's byte entries apply to its
    // luma. If the operation does not allow this, the format stays as it is and the lookup fails.
    if (isSemiplanar420(src->format)) {
        const bool isOfBytes = dst->format == kUint8 || dst->format == src->format;
        if (luma == Luma::intoBytes && isOfBytes) return {kUint8, kUint8};
        if (luma == Luma::intoWiderSamples && !isOfBytes) return {dst->format, kUint8};
    }
    return {dst->format, src->format};
}

// Whether a second source may be read as `format`. One without a format of its own is taken to have it.
bool readsAs(const Image* second, ImageFormat format) {
    // Works on a copy, so a format filled in here never reaches the caller's image.
    Image image = *second;
    if (pixelBytes(image.format) == 0) image.format = format;
    return hasPixelsOf(&image, format);
}

Status combine(std::span<const Way> ways, ImageProc* proc, Image* dst, const Image* a, Operand b,
               Luma luma = Luma::never) {
    if (!dst || !a) return kInvalidArgument;
    // The lookup precedes the test for emptiness: an empty destination still needs a supported
    // pair of formats, but the sizes of its sources are not checked.
    const Formats formats = formatsOf(dst, a, luma);
    const auto way =
        std::find_if(ways.begin(), ways.end(), [&](Way each) { return each.formats == formats; });
    if (way == ways.end()) return kInvalidArgument;
    if (isEmpty(*dst)) return kOk;
    if (!covers(a, dst)) return kInvalidArgument;
    // The row function reads both sources with one sample type, so the second has to be readable
    // in the format found for the first.
    if (b.image && !(covers(b.image, dst) && readsAs(b.image, formats.src))) return kInvalidArgument;
    // Each call writes only its own row, so bands do not depend on each other's results. A way not
    // marked for the executor passes null.
    return forBands(way->usesExecutor ? executorOf(proc) : nullptr, dst->height, [&](Band band) {
        for (int32_t y = band.begin; y < band.end; ++y) way->combineRow(dst, a, b, y);
        return kOk;
    });
}

Status combineImages(std::span<const Way> ways, ImageProc* proc, Image* dst, const Image* a, const Image* b,
                     Luma luma = Luma::never) {
    // The check belongs here because combine would take a null image for a number.
    return b ? combine(ways, proc, dst, a, {.image = b}, luma) : kInvalidArgument;
}

// Lifts a number that fell just short of an integer onto it.
constexpr double kLift = 1e-5, kLiftOfFactors = 1e-9;

Status combineWithNumber(std::span<const Way> ways, Image* dst, const Image* src, float x,
                         double lift = kLift) {
    // Float ways read x without the lift. The sum is taken in double because a float near 1000 has
    // steps of about 6e-5 and would lose a lift of 1e-5.
    return combine(ways, nullptr, dst, src, {.real = x, .integer = toInt32(x + lift)});
}

}  // namespace

Status ImageProc_abs(ImageProc* proc, Image* dst, const Image* src) {
    return combine(kAbs, proc, dst, src, {});
}

Status ImageProc_add(ImageProc* proc, Image* dst, const Image* a, const Image* b) {
    return combineImages(kAdd, proc, dst, a, b, Luma::intoBytes);
}

Status ImageProc_sub(ImageProc* proc, Image* dst, const Image* a, const Image* b) {
    return combineImages(kSub, proc, dst, a, b, Luma::intoBytes);
}

Status ImageProc_abssub(ImageProc* proc, Image* dst, const Image* a, const Image* b) {
    if (dst && a && b && dst->format == kUint8 && isSemiplanar420(a->format)) {
        // An empty destination skips this check.
        if (!isEmpty(*dst) && !readsAs(b, a->format)) return kInvalidArgument;
        // Relabels a copy, so diffImages gets two images of one format and the caller's b keeps
        // its own.
        Image second = *b;
        second.format = a->format;
        return diffImages(executorOf(proc), dst, a, &second);
    }
    return combineImages(kAbsSub, proc, dst, a, b, Luma::intoBytes);
}

Status ImageProc_mul(ImageProc* proc, Image* dst, const Image* a, const Image* b) {
    // No luma mode is passed, so semi-planar sources find no entry here, nor in the division,
    // maximum and minimum below.
    return combineImages(kMul, proc, dst, a, b);
}

Status ImageProc_div(ImageProc* proc, Image* dst, const Image* a, const Image* b) {
    return combineImages(kDiv, proc, dst, a, b);
}

Status ImageProc_mla(ImageProc* proc, Image* dst, const Image* a, const Image* b) {
    // Adds the product to what dst already holds, and has an entry for floats only.
    return combineImages(kMla, proc, dst, a, b);
}

Status ImageProc_max(ImageProc* proc, Image* dst, const Image* a, const Image* b) {
    return combineImages(kMax, proc, dst, a, b);
}

Status ImageProc_min(ImageProc* proc, Image* dst, const Image* a, const Image* b) {
    return combineImages(kMin, proc, dst, a, b);
}

Status ImageProc_n_add(ImageProc*, Image* dst, const Image* src, float x) {
    // Bytes are clamped but words wrap: adding 10 turns byte 250 into 255 and word 65530 into 4.
    return combineWithNumber(kWithNumber<kPlus, Store::clamped, Store::lowBits>, dst, src, x);
}

Status ImageProc_n_sub(ImageProc*, Image* dst, const Image* src, float x) {
    return combineWithNumber(kWithNumber<kMinus, Store::clamped>, dst, src, x);
}

Status ImageProc_n_subr(ImageProc*, Image* dst, const Image* src, float x) {
    return combineWithNumber(kSubFromNumber, dst, src, x);
}

Status ImageProc_n_mul(ImageProc*, Image* dst, const Image* src, float x) {
    // For integer samples the factor is made an integer before multiplying, so its fraction is not
    // applied to them.
    return combineWithNumber(kWithNumber<kTimes, Store::clamped>, dst, src, x, kLiftOfFactors);
}

Status ImageProc_n_max(ImageProc*, Image* dst, const Image* src, float x) {
    return combineWithNumber(kWithNumber<kGreater>, dst, src, x);
}

Status ImageProc_n_min(ImageProc*, Image* dst, const Image* src, float x) {
    return combineWithNumber(kWithNumber<kLesser>, dst, src, x);
}

Status ImageProc_n_shift(ImageProc* proc, Image* dst, const Image* src, int32_t bits) {
    if (bits >= 0) {
        // Shifting an int32_t by 32 or more is undefined. A shift by 31 already leaves only 0 or
        // -1, so limiting the count loses nothing.
        return combine(kShift<kShiftedRight>, proc, dst, src, {.integer = std::min(bits, 31)},
                       Luma::intoWiderSamples);
    }
    // A negative count shifts left by multiplying: -3 gives the factor 8, so 5 becomes 40. For -31
    // the factor is the sign bit, and the wrapping product still has the right low bits. Below
    // that the factor is 0, and testing first means that the lowest int32_t is never negated.
    const auto factor = static_cast<int32_t>(bits > -32 ? 1u << -bits : 0);
    return combine(kShift<kTimes>, proc, dst, src, {.integer = factor}, Luma::intoWiderSamples);
}

}  // namespace KAV_ENGINE
