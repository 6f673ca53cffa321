#include "motion/lsm/solver_operations.h"

#include <cmath>

namespace KAV_ENGINE {

// Factorises a = U^T D U with a unit upper triangle U, row by row, and carries b along.
bool solveSymmetric(double* a, double* b, int32_t n, double smallestPivot, bool refuseNegative) {
    for (int32_t i = 0; i < n; ++i) {
        double* row = a + int64_t{i} * n;
        const double pivot = row[i];
        if (!((refuseNegative ? pivot : std::fabs(pivot)) >= smallestPivot)) return false;
        for (int32_t j = i + 1; j < n; ++j) {
            const double factor = row[j] / pivot;
            double* below = a + int64_t{j} * n;
            for (int32_t k = j; k < n; ++k) below[k] -= factor * row[k];
            b[j] -= factor * b[i];
        }
    }
    for (int32_t i = n - 1; i >= 0; --i) {
        const double* row = a + int64_t{i} * n;
        double sum = b[i];
        for (int32_t j = i + 1; j < n; ++j) sum -= row[j] * b[j];
        b[i] = sum / row[i];
    }
    return true;
}

}  // namespace KAV_ENGINE
