// Mathematics that gives the same bits on every machine. Of the C mathematics library, only what is exact is
// used beside it: square root, floor and absolute value.
#pragma once

#include <cstdint>

#include "core/engine.h"

namespace KAV_ENGINE {

extern const double RawDouble_const_NEGATIVE_INFINITY KAV_SYMBOL(RawDouble_const_NEGATIVE_INFINITY);
extern const double RawDouble_const_POSITIVE_INFINITY KAV_SYMBOL(RawDouble_const_POSITIVE_INFINITY);
extern const double RawDouble_const_NAN KAV_SYMBOL(RawDouble_const_NAN);

double RawDouble_ceil(double x) KAV_SYMBOL(RawDouble_ceil);
double RawDouble_floor(double x) KAV_SYMBOL(RawDouble_floor);
double RawDouble_round(double x) KAV_SYMBOL(RawDouble_round);  // halves away from zero
double RawDouble_ulp(double x) KAV_SYMBOL(RawDouble_ulp);      // the distance between doubles at x

double RawDouble_exp2(double x) KAV_SYMBOL(RawDouble_exp2);
double RawDouble_log2(double x) KAV_SYMBOL(RawDouble_log2);
double RawDouble_exp(double x) KAV_SYMBOL(RawDouble_exp);
double RawDouble_log(double x) KAV_SYMBOL(RawDouble_log);
double RawDouble_incomplete_pow(double x, double y) KAV_SYMBOL(RawDouble_incomplete_pow);  // for x > 0
double RawDouble_sqrt(double x) KAV_SYMBOL(RawDouble_sqrt);
double RawDouble_cbrt(double x) KAV_SYMBOL(RawDouble_cbrt);
double RawDouble_hypot(double x, double y) KAV_SYMBOL(RawDouble_hypot);

double RawDouble_cos(double x) KAV_SYMBOL(RawDouble_cos);
double RawDouble_sin(double x) KAV_SYMBOL(RawDouble_sin);
double RawDouble_tan(double x) KAV_SYMBOL(RawDouble_tan);
double RawDouble_acos(double x) KAV_SYMBOL(RawDouble_acos);
double RawDouble_asin(double x) KAV_SYMBOL(RawDouble_asin);
double RawDouble_atan(double x) KAV_SYMBOL(RawDouble_atan);
double RawDouble_atan2(double y, double x) KAV_SYMBOL(RawDouble_atan2);

double RawDouble_sinh(double x) KAV_SYMBOL(RawDouble_sinh);
double RawDouble_cosh(double x) KAV_SYMBOL(RawDouble_cosh);
double RawDouble_tanh(double x) KAV_SYMBOL(RawDouble_tanh);

// The integer part of the square root; 0 for a negative n.
int32_t isqrt(int32_t n) KAV_SYMBOL(isqrt);

}  // namespace KAV_ENGINE
