// Estimates the camera's rotation for each frame of a sweep, from the pixels, from the motion sensors, or
// from both.
//
// For each frame call addImage, outputRotMvecReal and, with the rotation that was settled on, addKeyframe.
// The next frame's motion is measured from there.
#pragma once

#include <cstdint>

#include "core/status.h"
#include "image/image.h"
#include "motion/motion_matrix.h"
#include "motion/soft_gyro.h"

namespace KAV_ENGINE {

enum SensorMode : int32_t {
    kImageOnly = 0,
    kImageWithSensor = 1,  // the sensors predict what the pixels then measure
    kSensorOnly = 2,
};

struct QPanorama4Engine {
    SoftGyro gyro;
    int32_t sensorMode;
    int32_t firstFrame;
    const Mvec8Real* sensor;  // the current frame's sensorCopy, or null
    Mvec8Real sensorCopy;     // relative to the keyframe, as lastRotation is
    Mvec8Real keyframeBase;   // the keyframe's rotation
    Mvec8Real lastRotation;   // the last one that came from the pixels or from decay
    int32_t width, height;
    double aovDeg;         // over the diagonal
    double aovGain;        // on the angle of view that the gyro is given; read by init
    double rotationRatio;  // on the angles of rotations that come from the pixels
    int32_t failureCode;   // SoftGyroFailureCode bits of the last frame
    Heap2* heap;
    int32_t gyroFailures;     // frames that the gyro failed on
    int32_t sensorOverrides;  // frames whose pixels and sensors disagreed
    // Sums over the frames, in radians, in which older ones fade.
    double recentTurn;                // as the pixels show it
    double sensorLeadX, sensorLeadY;  // what the sensors have measured beyond it
};

Status construct_QPanorama4Engine(QPanorama4Engine* engine, Heap2* heap)
    KAV_SYMBOL(construct_QPanorama4Engine);
Status destruct_QPanorama4Engine(QPanorama4Engine* engine) KAV_SYMBOL(destruct_QPanorama4Engine);
// Begins a capture. The gyro's own settings may be changed between this and the first frame.
Status QPanorama4Engine_init(QPanorama4Engine* engine, int32_t width, int32_t height, double aovDeg)
    KAV_SYMBOL(QPanorama4Engine_init);

// `sensorRotation`, measured since the keyframe, may be null. The status tells of exhausted memory alone,
// here and in addKeyframe; what else fails shows in the outputs.
Status QPanorama4Engine_addImage(QPanorama4Engine* engine, const Image* frame,
                                 const Mvec8Real* sensorRotation) KAV_SYMBOL(QPanorama4Engine_addImage);

// The motion of the pixels from the keyframe to the last frame; kInvalidState when sensors alone are used.
Status QPanorama4Engine_outputMvecReal(QPanorama4Engine* engine, Mvec8Real* out)
    KAV_SYMBOL(QPanorama4Engine_outputMvecReal);
// The camera's rotation at the last frame. There always is one: where pixels and sensors fail, the camera is
// taken to turn on, slower and slower.
Status QPanorama4Engine_outputRotMvecReal(QPanorama4Engine* engine, Mvec8Real* out)
    KAV_SYMBOL(QPanorama4Engine_outputRotMvecReal);

// Makes the last frame the keyframe, with this rotation. `frame` is not read.
Status QPanorama4Engine_addKeyframe(QPanorama4Engine* engine, const Image* frame, const Mvec8Real* rotation)
    KAV_SYMBOL(QPanorama4Engine_addKeyframe);

}  // namespace KAV_ENGINE
