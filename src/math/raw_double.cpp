#include "math/raw_double.h"

#include <bit>
#include <cstddef>

namespace KAV_ENGINE {

const double RawDouble_const_NEGATIVE_INFINITY = std::bit_cast<double>(0xFFF0000000000000);
const double RawDouble_const_POSITIVE_INFINITY = std::bit_cast<double>(0x7FF0000000000000);
const double RawDouble_const_NAN = std::bit_cast<double>(0x7FF8000000000000);

namespace {

constexpr double kPi = 3.141592653589793;
constexpr double kHalfPi = 1.5707963267948966;
constexpr double kTwoPi = 6.283185307179586;
constexpr double kLog2E = 1.4426950408889634;
constexpr double kLn2 = 0.6931471805599453;

constexpr uint64_t kSignBit = 0x8000000000000000;
constexpr uint64_t kQuietBit = 0x0008000000000000;
constexpr uint64_t kFraction = 0x000FFFFFFFFFFFFF;
constexpr int32_t kFractionBits = 52;
constexpr int32_t kBias = 1023;
constexpr int32_t kSpecialExponent = 0x7FF;

uint64_t bitsOf(double x) {
    return std::bit_cast<uint64_t>(x);
}
double fromBits(uint64_t bits) {
    return std::bit_cast<double>(bits);
}
bool isNegative(double x) {
    return bitsOf(x) & kSignBit;
}
double magnitude(double x) {
    return fromBits(bitsOf(x) & ~kSignBit);
}
int32_t biasedExponent(double x) {
    return static_cast<int32_t>(bitsOf(x) >> kFractionBits) & kSpecialExponent;
}
bool isInfinite(double x) {
    return magnitude(x) == RawDouble_const_POSITIVE_INFINITY;
}

// Exactly 2^exponent, for -1074 to 1023.
double powerOfTwo(int32_t exponent) {
    return exponent >= -1022 ? fromBits(static_cast<uint64_t>(exponent + kBias) << kFractionBits)
                             : fromBits(uint64_t{1} << (exponent + 1074));
}

// Coefficients from the constant term up.
template <size_t N>
double polynomial(const double (&coefficients)[N], double t) {
    double sum = coefficients[N - 1];
    for (size_t i = N - 1; i-- > 0;) sum = coefficients[i] + t * sum;
    return sum;
}

constexpr double kExp2[] = {1.0000000000000002,     0.6931471805598729,     0.24022650696198009,
                            0.05550410862015973,    0.00961812946262613,    0.0013333541706066724,
                            0.00015404004101871477, 1.5243996624121435e-05, 1.3318412101751585e-06,
                            9.433920362359275e-08,  1.0006697217452461e-08};

// Of ((m - 1) / (m + 1))^2.
constexpr double kLog2[] = {2.8853900817779268, 0.9617966939259899, 0.5770780163454408,  0.41219858585711044,
                            0.3205985333399848, 0.2623344309522164, 0.22091114554609512, 0.2136777781712274};

// Of x^2.
constexpr double kCos[] = {1.0,
                           -0.5,
                           0.04166666666666666,
                           -0.001388888888888853,
                           2.4801587301492746e-05,
                           -2.7557319209666754e-07,
                           2.087675566742367e-09,
                           -1.1470670199182995e-11,
                           4.776872981008344e-14,
                           -1.5119893746599977e-16};
constexpr double kAtan[] = {
    0.9999999999999961,    -0.3333333333327423,    0.1999999999642143,     -0.14285714170762942,
    0.11111108844676319,   -0.09090879156425137,   0.07692027114124143,    -0.0666472335167253,
    0.05872109106447547,   -0.05221133894328429,   0.04625375758514148,    -0.039914685169369954,
    0.03243006170557842,   -0.023774517687559032,  0.015008370685651312,   -0.007764818061546401,
    0.0031126159637883295, -0.0008972802727697887, 0.00016434320345232596, -1.4296106976230644e-05};

// Rounds to a whole number, away from zero or towards it. Adding the mask of the places behind the point
// carries into the exponent when that gives the next power of two.
double toWhole(double x, bool awayFromZero) {
    const int32_t exponent = biasedExponent(x) - kBias;
    const uint64_t sign = bitsOf(x) & kSignBit;
    if (exponent < 0) return fromBits(sign | (awayFromZero && x != 0 ? bitsOf(1.0) : 0));
    if (exponent >= kFractionBits) return x;
    const uint64_t behindPoint = kFraction >> exponent;
    return fromBits((bitsOf(x) + (awayFromZero ? behindPoint : 0)) & ~behindPoint);
}

}  // namespace

double RawDouble_ceil(double x) {
    return toWhole(x, !isNegative(x));
}

double RawDouble_floor(double x) {
    return toWhole(x, isNegative(x));
}

double RawDouble_round(double x) {
    return x < 0 ? RawDouble_ceil(x - 0.5) : RawDouble_floor(x + 0.5);
}

double RawDouble_ulp(double x) {
    const int32_t exponent = biasedExponent(x);
    if (exponent == kSpecialExponent) return magnitude(x);
    return powerOfTwo(exponent == 0 ? -1074 : exponent - 1075);
}

double RawDouble_exp2(double x) {
    if (x != x) return RawDouble_const_NAN;
    if (x <= -1075) return 0;
    if (x <= -1074) return powerOfTwo(-1074);
    if (x >= 1024) return RawDouble_const_POSITIVE_INFINITY;
    const int32_t whole = static_cast<int32_t>(RawDouble_floor(x));
    const double fraction = x - whole;
    return fraction == 0 ? powerOfTwo(whole) : polynomial(kExp2, fraction) * powerOfTwo(whole);
}

double RawDouble_log2(double x) {
    if (biasedExponent(x) == kSpecialExponent) return isNegative(x) ? fromBits(bitsOf(x) | kQuietBit) : x;
    if (x == 0) return RawDouble_const_NEGATIVE_INFINITY;
    if (x < 0) return fromBits(kSignBit | bitsOf(RawDouble_const_NAN));
    int32_t exponent = biasedExponent(x) - kBias;
    uint64_t fraction = bitsOf(x) & kFraction;
    if (exponent == -kBias) {  // subnormal: bring the leading one to its place
        const int32_t shift = std::countl_zero(fraction) - (63 - kFractionBits);
        fraction = (fraction << shift) & kFraction;
        exponent = -1022 - shift;
    }
    double mantissa = fromBits(bitsOf(1.0) | fraction);
    if (bitsOf(mantissa) > 0x3FF6A09E667F3BCC) {  // the square root of 2
        mantissa /= 2;
        ++exponent;
    }
    const double ratio = (mantissa - 1) / (mantissa + 1);
    return exponent + ratio * polynomial(kLog2, ratio * ratio);
}

double RawDouble_exp(double x) {
    return RawDouble_exp2(x * kLog2E);
}

double RawDouble_log(double x) {
    return RawDouble_log2(x) * kLn2;
}

double RawDouble_incomplete_pow(double x, double y) {
    return RawDouble_exp2(RawDouble_log2(x) * y);
}

double RawDouble_sqrt(double x) {
    return RawDouble_exp2(RawDouble_log2(x) * 0.5);
}

double RawDouble_cbrt(double x) {
    return x < 0 ? -RawDouble_exp2(RawDouble_log2(-x) / 3) : RawDouble_exp2(RawDouble_log2(x) / 3);
}

double RawDouble_hypot(double x, double y) {
    if (isInfinite(x) || isInfinite(y)) return RawDouble_const_POSITIVE_INFINITY;
    if (x == 0 && y == 0) return 0;
    const bool steep = magnitude(x) < magnitude(y);
    const double ratio = steep ? x / y : y / x;
    return magnitude(steep ? y : x) * RawDouble_sqrt(1 + ratio * ratio);
}

double RawDouble_cos(double x) {
    if (biasedExponent(x) == kSpecialExponent) return RawDouble_const_NAN;
    double angle = magnitude(x);
    while (angle > kPi) angle = magnitude(angle - RawDouble_ceil((angle - kPi) / kTwoPi) * kTwoPi);
    const bool obtuse = angle > kHalfPi;
    if (obtuse) angle = kPi - angle;
    const double cosine = polynomial(kCos, angle * angle);
    return obtuse ? -cosine : cosine;
}

double RawDouble_sin(double x) {
    return RawDouble_cos(x - kHalfPi);
}

double RawDouble_tan(double x) {
    return RawDouble_sin(x) / RawDouble_cos(x);
}

double RawDouble_atan(double x) {
    const bool steep = magnitude(x) > 1;
    const double t = steep ? 1 / -x : x;
    const double angle = t * polynomial(kAtan, t * t);
    if (!steep) return angle;
    return isNegative(x) ? angle - kHalfPi : angle + kHalfPi;
}

double RawDouble_atan2(double y, double x) {
    const double ax = magnitude(x), ay = magnitude(y);
    double angle = 0;
    if (ax != 0 || ay != 0) {
        angle = ax == ay ? kPi / 4 : ax < ay ? kHalfPi - RawDouble_atan(ax / ay) : RawDouble_atan(ay / ax);
    }
    if (isNegative(x)) angle = kPi - angle;
    return isNegative(y) ? -angle : angle;
}

double RawDouble_asin(double x) {
    return 2 * RawDouble_atan2(x, 1 + RawDouble_sqrt(1 - x * x));
}

double RawDouble_acos(double x) {
    return kHalfPi - RawDouble_asin(x);
}

double RawDouble_sinh(double x) {
    const double t = x * kLog2E;
    return RawDouble_exp2(t - 1) - RawDouble_exp2(-t - 1);
}

double RawDouble_cosh(double x) {
    const double t = x * kLog2E;
    return RawDouble_exp2(t - 1) + RawDouble_exp2(-t - 1);
}

double RawDouble_tanh(double x) {
    const double u = RawDouble_exp2(x * (2 * kLog2E));
    return isInfinite(u) ? 1 : (u - 1) / (u + 1);
}

int32_t isqrt(int32_t n) {
    if (n <= 0) return 0;
    int32_t root = 1;  // a power of two, not below the root
    for (int32_t rest = n; root < rest; rest >>= 1) root *= 2;
    for (;;) {
        const int32_t next = (n / root + root) >> 1;
        if (root <= next) return root;
        root = next;
    }
}

}  // namespace KAV_ENGINE
