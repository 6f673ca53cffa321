// A camera that turns in front of a painted scene, and the panorama that it should give.
//
//   VirtualCamera camera(640, 480, 60.0);        // the angle of view over a frame's width
//   Picture frame = camera.shoot({.yaw = 30.0});  // 30 degrees to the right
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include "kavori/image_data.h"

// A 4:2:0 picture: the luma plane, then interleaved chroma or two chroma planes. All hold whole blocks of two
// by two pixels.
class Picture {
  public:
    Picture(int32_t width, int32_t height, bool isPlanar = false)
        : width(width), height(height), isPlanar(isPlanar), bytes(6 * blocks()) {}

    uint8_t& luma(int32_t x, int32_t y) { return bytes[y * 2 * chromaWidth() + x]; }
    uint8_t luma(int32_t x, int32_t y) const { return bytes[y * 2 * chromaWidth() + x]; }
    // `plane` is 0 for U and 1 for V.
    uint8_t& chroma(int32_t x, int32_t y, int32_t plane) {
        const int32_t block = y * chromaWidth() + x;
        return bytes[4 * blocks() + (isPlanar ? plane * blocks() + block : 2 * block + plane)];
    }
    int32_t chromaWidth() const { return (width + 1) / 2; }
    int32_t chromaHeight() const { return (height + 1) / 2; }

    kavori_ImageData record() {
        return {width, height, {bytes.data(), &chroma(0, 0, 0), isPlanar ? &chroma(0, 0, 1) : nullptr}};
    }

    int32_t width, height;
    bool isPlanar;
    std::vector<uint8_t> bytes;

  private:
    int32_t blocks() const { return chromaWidth() * chromaHeight(); }
};

// Where the camera looks, in degrees: to the right, up, and how far it is tilted clockwise.
struct Pose {
    double yaw = 0.0, pitch = 0.0, roll = 0.0;
};

// All directions around the camera, as a picture of kScenePixels for each degree. It goes all the way round.
class Scene {
  public:
    static constexpr int32_t kScenePixels = 8, kWidth = 360 * kScenePixels, kHeight = 180 * kScenePixels;

    Scene() : luma_(kWidth * kHeight) {
        for (int32_t cell = 8, strength = 26; cell <= 96; cell *= 2, strength += 8)
            addPatches(cell, strength);
    }

    // In degrees; linear between the scene's pixels.
    double luma(double yaw, double pitch) const {
        const double x = (yaw - 360.0 * std::floor(yaw / 360.0)) * kScenePixels;
        const double y = std::clamp((90.0 - pitch) * kScenePixels, 0.0, kHeight - 1.001);
        const int32_t column = static_cast<int32_t>(x) % kWidth, row = static_cast<int32_t>(y);
        const int32_t next = (column + 1) % kWidth;
        const double fx = x - std::floor(x), fy = y - row;
        const float *upper = &luma_[row * kWidth], *lower = upper + kWidth;
        const double value = (1.0 - fy) * ((1.0 - fx) * upper[column] + fx * upper[next]) +
                             fy * ((1.0 - fx) * lower[column] + fx * lower[next]);
        return std::clamp(128.0 + value, 16.0, 240.0);
    }

  private:
    // Smooth random spots, one for each cell.
    void addPatches(int32_t cell, int32_t strength) {
        const int32_t columns = kWidth / cell, rows = kHeight / cell + 2;
        std::vector<float> heights(columns * rows);
        uint32_t random = cell;
        for (float& height : heights) {
            random = random * 1664525 + 1013904223;
            height = static_cast<float>(static_cast<int32_t>(random >> 8) % 2001 - 1000) * 0.001f * strength;
        }
        const auto ease = [](float t) { return t * t * (3.0f - 2.0f * t); };
        for (int32_t y = 0; y < kHeight; ++y) {
            const float fy = ease(static_cast<float>(y % cell) / cell);
            const float *upper = &heights[y / cell * columns], *lower = upper + columns;
            for (int32_t x = 0; x < kWidth; ++x) {
                const float fx = ease(static_cast<float>(x % cell) / cell);
                const int32_t left = x / cell % columns, right = (left + 1) % columns;
                luma_[y * kWidth + x] += (1.0f - fy) * ((1.0f - fx) * upper[left] + fx * upper[right]) +
                                         fy * ((1.0f - fx) * lower[left] + fx * lower[right]);
            }
        }
    }

    std::vector<float> luma_;
};

class VirtualCamera {
  public:
    VirtualCamera(int32_t width, int32_t height, double aovx)
        : width(width), height(height), aovx(aovx), focal_(0.5 * width / std::tan(radians(aovx / 2.0))) {}

    double aovy() const { return degrees(2.0 * std::atan(0.5 * height / focal_)); }

    Picture shoot(const Pose& pose, bool isPlanar = false) const {
        Picture frame(width, height, isPlanar);
        // Directions are computed for every 8th pixel of a row, and are nearly linear in between.
        constexpr int32_t kStep = 8;
        for (int32_t y = 0; y < height; ++y) {
            Pose next = directionOf(0, y, pose);
            for (int32_t x = 0; x < width; x += kStep) {
                const Pose here = next;
                next = directionOf(x + kStep, y, pose);
                double turn = next.yaw - here.yaw;
                turn -= 360.0 * std::round(turn / 360.0);
                for (int32_t i = 0; i < kStep && x + i < width; ++i) {
                    const double t = static_cast<double>(i) / kStep;
                    const double yaw = here.yaw + t * turn;
                    const double luma =
                        scene().luma(period > 0.0 ? std::abs(std::remainder(yaw, period)) : yaw,
                                     here.pitch + t * (next.pitch - here.pitch));
                    frame.luma(x + i, y) = static_cast<uint8_t>(exposure * luma + 0.5);
                }
            }
        }
        // Colours follow the brightness.
        for (int32_t y = 0; y < frame.chromaHeight(); ++y) {
            for (int32_t x = 0; x < frame.chromaWidth(); ++x) {
                const uint8_t luma = frame.luma(2 * x, 2 * y);
                frame.chroma(x, y, 0) = 64 + luma / 2;
                frame.chroma(x, y, 1) = 192 - luma / 2;
            }
        }
        return frame;
    }

    // Where something lies that the camera sees `right` and `up` of its axis, at the distance `ahead`.
    static Pose direction(double right, double up, double ahead, const Pose& pose) {
        const double sinRoll = std::sin(radians(pose.roll)), cosRoll = std::cos(radians(pose.roll));
        const double sinPitch = std::sin(radians(pose.pitch)), cosPitch = std::cos(radians(pose.pitch));
        const double x = right * cosRoll + up * sinRoll, levelUp = up * cosRoll - right * sinRoll;
        const double z = ahead * cosPitch - levelUp * sinPitch, y = levelUp * cosPitch + ahead * sinPitch;
        return {.yaw = pose.yaw + degrees(std::atan2(x, z)),
                .pitch = degrees(std::atan2(y, std::hypot(x, z)))};
    }

    static const Scene& scene() {
        static const Scene instance;
        return instance;
    }

    int32_t width, height;
    double aovx;
    double distortion = 0.0;  // k1 of the lens
    double exposure = 1.0;    // at most 1
    double period = 0.0;      // degrees after which the scene comes again, if it does

  private:
    static constexpr double kHalfTurn = 3.14159265358979323846;
    static double radians(double degrees) { return degrees * kHalfTurn / 180.0; }
    static double degrees(double radians) { return radians * 180.0 / kHalfTurn; }

    Pose directionOf(int32_t column, int32_t row, const Pose& pose) const {
        const double x = column - width / 2, up = height / 2 - row;
        const double radius = std::hypot(x, up) / std::hypot(width / 2, height / 2);
        const double spread = 1.0 + distortion * radius * radius;
        return direction(x * spread, up * spread, focal_, pose);
    }

    double focal_;
};
