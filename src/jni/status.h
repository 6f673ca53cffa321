// The codes that the bridge answers with itself. They mean what they mean in the engines' interfaces, whose
// codes it passes on.
#pragma once

#include <cstdint>
#include <initializer_list>

namespace bridge {

using Status = int32_t;

constexpr Status kOk = 0;
constexpr Status kInvalidArgument = static_cast<Status>(0x80000001);
constexpr Status kInvalidState = static_cast<Status>(0x80000002);
constexpr Status kOutOfMemory = static_cast<Status>(0x80000004);
constexpr Status kUnsupported = static_cast<Status>(0x80000010);
constexpr Status kStopCapturing = static_cast<Status>(0xC0000001);  // the camera set off across the axis

constexpr Status firstFailure(std::initializer_list<Status> results) {
    for (const Status status : results) {
        if (status != kOk) return status;
    }
    return kOk;
}

}  // namespace bridge
