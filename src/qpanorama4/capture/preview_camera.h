// The view that a preview in space would have: turned once the sweep is known.
#pragma once

#include "core/status.h"

namespace KAV_ENGINE {

struct Env;

struct QPanorama4RenderParam {
    float matrix[16];  // 4x4, row by row
    Env* env;
};

Status construct_QPanorama4RenderParam(QPanorama4RenderParam* camera, Env* env)
    KAV_SYMBOL(construct_QPanorama4RenderParam);
Status QPanorama4RenderParam_rotateX(QPanorama4RenderParam* camera, float degrees)
    KAV_SYMBOL(QPanorama4RenderParam_rotateX);
Status QPanorama4RenderParam_rotateY(QPanorama4RenderParam* camera, float degrees)
    KAV_SYMBOL(QPanorama4RenderParam_rotateY);
Status QPanorama4RenderParam_rotateZ(QPanorama4RenderParam* camera, float degrees)
    KAV_SYMBOL(QPanorama4RenderParam_rotateZ);

}  // namespace KAV_ENGINE
