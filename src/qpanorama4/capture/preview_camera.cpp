#include "qpanorama4/capture/preview_camera.h"

#include <algorithm>

#include "math/raw_double.h"
#include "qpanorama4/camera/angles.h"

namespace KAV_ENGINE {

namespace {

// Turns in the plane of two axes.
Status rotate(QPanorama4RenderParam* camera, float degrees, int32_t from, int32_t to) {
    const double angle = degrees * kPi / 180.0;
    const auto cosine = static_cast<float>(RawDouble_cos(angle));
    const auto sine = static_cast<float>(RawDouble_sin(angle));
    for (int32_t row = 0; row < 4; ++row) {
        float* r = camera->matrix + 4 * row;
        const float a = r[from], b = r[to];
        r[from] = a * cosine - b * sine;
        r[to] = a * sine + b * cosine;
    }
    return kOk;
}

}  // namespace

Status construct_QPanorama4RenderParam(QPanorama4RenderParam* camera, Env* env) {
    std::fill_n(camera->matrix, 16, 0.0f);
    for (int32_t i = 0; i < 4; ++i) camera->matrix[5 * i] = 1.0f;
    camera->env = env;
    return kOk;
}

Status QPanorama4RenderParam_rotateX(QPanorama4RenderParam* camera, float degrees) {
    return rotate(camera, degrees, 1, 2);
}

Status QPanorama4RenderParam_rotateY(QPanorama4RenderParam* camera, float degrees) {
    return rotate(camera, degrees, 0, 2);
}

Status QPanorama4RenderParam_rotateZ(QPanorama4RenderParam* camera, float degrees) {
    return rotate(camera, degrees, 0, 1);
}

}  // namespace KAV_ENGINE
