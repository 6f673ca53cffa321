// The status codes that every operation returns. Failures are negative, and the codes of parallel parts are
// ORed.
#pragma once

#include <cstdint>

#include "core/engine.h"

namespace KAV_ENGINE {

using Status = int32_t;

constexpr Status kOk = 0;
constexpr Status kFailure = static_cast<Status>(0x80000000);  // not available yet, singular, too long
constexpr Status kInvalidArgument = static_cast<Status>(0x80000001);
constexpr Status kInvalidState =
    static_cast<Status>(0x80000002);                              // call out of order, stale event, pool full
constexpr Status kOutOfMemory = static_cast<Status>(0x80000004);  // the engine's heap is exhausted
constexpr Status kBadStream = static_cast<Status>(0x80000008);    // damaged JPEG, or output that does not fit
constexpr Status kUnsupported = static_cast<Status>(0x80000010);  // format, mode or operation
constexpr Status kNotFound = static_cast<Status>(0x80000020);
constexpr Status kBadWorkBuffer = static_cast<Status>(0x80000040);  // missing or too small (tone mapping)
constexpr Status kTimedOut = static_cast<Status>(0x80000080);
constexpr Status kFatal = static_cast<Status>(0xC0000000);  // set-up or an operating-system call failed

// Results of the executors, not failures.
constexpr Status kPending = 0x10000;  // an event that has not completed
constexpr Status kSkipped = 0x20000;  // a task that did not run

constexpr bool failed(Status status) {
    return status < 0;
}

}  // namespace KAV_ENGINE
