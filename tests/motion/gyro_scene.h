// What the motion tests share: small images, and a camera whose turns the software gyro should find.
#pragma once

#include <cmath>
#include <cstdint>
#include <vector>

#include "image/image.h"
#include "motion/motion_matrix.h"

namespace KAV_ENGINE {

// An 8-bit image whose pixels come from a function of column and row.
class GreyImage {
  public:
    template <class Pixel>
    GreyImage(int32_t width, int32_t height, Pixel pixel) : pixels_(static_cast<size_t>(width) * height) {
        construct_Image(&image_, nullptr);
        Image_init(&image_, width, height, pixels_.data(), kUint8);
        for (int32_t y = 0; y < height; ++y) {
            for (int32_t x = 0; x < width; ++x) rowOf(&image_, y)[x] = static_cast<uint8_t>(pixel(x, y));
        }
    }
    GreyImage(const GreyImage&) = delete;
    GreyImage& operator=(const GreyImage&) = delete;

    operator Image*() { return &image_; }
    Image* operator->() { return &image_; }

  private:
    std::vector<uint8_t> pixels_;
    Image image_;
};

// Smooth random grey levels in space; details are about one unit large.
inline double texture(double x, double y, double z) {
    const auto level = [](int32_t i, int32_t j, int32_t k) {
        uint32_t hash = static_cast<uint32_t>(i) * 73856093u ^ static_cast<uint32_t>(j) * 19349663u ^
                        static_cast<uint32_t>(k) * 83492791u;
        hash = (hash ^ hash >> 15) * 2246822519u;
        return static_cast<double>((hash ^ hash >> 13) & 255);
    };
    const double fx = std::floor(x), fy = std::floor(y), fz = std::floor(z);
    const auto i = static_cast<int32_t>(fx), j = static_cast<int32_t>(fy), k = static_cast<int32_t>(fz);
    const auto smooth = [](double t) { return t * t * (3 - 2 * t); };
    const double u = smooth(x - fx), v = smooth(y - fy), w = smooth(z - fz);
    double sum = 0;
    for (int32_t c = 0; c < 8; ++c) {
        const int32_t a = c & 1, b = c >> 1 & 1, d = c >> 2;
        sum += (a ? u : 1 - u) * (b ? v : 1 - v) * (d ? w : 1 - w) * level(i + a, j + b, k + d);
    }
    return sum;
}

// A square of smooth texture, moved by (dx, dy).
inline GreyImage movedTexture(int32_t size, double dx, double dy) {
    return GreyImage(size, size,
                     [=](int32_t x, int32_t y) { return texture((x - dx) / 5, (y - dy) / 5, 0.5); });
}

// The grey level at a pixel of a turned camera; toRest carries the pixel to the camera at rest.
inline double see(const Camera& camera, const Mvec8Real& toRest, double x, double y) {
    double px, py;
    Mvec8Real_trans2DReal(&toRest, &px, &py, x, y);
    px -= camera.cx;
    py -= camera.cy;
    const double length = std::sqrt(px * px + py * py + camera.focal * camera.focal);
    const auto layer = [&](double detail) {
        const double scale = detail / length;
        return texture(px * scale, py * scale, camera.focal * scale);
    };
    return 0.6 * layer(20) + 0.4 * layer(55);
}

struct Turn {
    double yaw, pitch, roll;  // degrees
};

// A camera at the centre of a textured sphere, with the exact motion of its pixels.
struct GyroCamera {
    int32_t width, height;
    double aov;

    // Carries pixels of the camera at rest to those of the turned camera.
    Mvec8Real motion(Turn turn) const {
        constexpr double kRadians = M_PI / 180;
        Mvec8Real motion = {};
        Mvec8Real_setRotationAngle(&motion, turn.yaw * kRadians, turn.pitch * kRadians, turn.roll * kRadians,
                                   width, height, aov, 0);
        return motion;
    }

    GreyImage picture(Turn turn) const {
        Mvec8Real toRest = motion(turn);
        Mvec8Real_inv(&toRest, &toRest);
        const Camera camera = cameraOf(width, height, aov);
        return GreyImage(width, height, [&](int32_t x, int32_t y) { return see(camera, toRest, x, y); });
    }
};

// The largest distance in pixels between where two motions take the corners and the centre of a frame.
inline double distanceOf(const Mvec8Real& a, const Mvec8Real& b, int32_t width, int32_t height) {
    double largest = 0;
    for (const auto& [x, y] : {std::pair{0.0, 0.0}, {1.0, 0.0}, {0.0, 1.0}, {1.0, 1.0}, {0.5, 0.5}}) {
        double ax, ay, bx, by;
        Mvec8Real_trans2DReal(&a, &ax, &ay, x * width, y * height);
        Mvec8Real_trans2DReal(&b, &bx, &by, x * width, y * height);
        largest = std::fmax(largest, std::hypot(ax - bx, ay - by));
    }
    return largest;
}

}  // namespace KAV_ENGINE
