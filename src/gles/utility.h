// The check that follows GL calls, and names and limits for whoever looks on in a debugger.
#pragma once

#include <cstdint>

#include "core/status.h"
#include "gles/functions.h"

#ifndef __FILE_NAME__  // as in GCC 11
#define __FILE_NAME__ __FILE__
#endif

// Makes a GL call and tells whether it went well. A chain of them ends at the first error:
//
//   return KAV_GL(glBindBuffer(GL_ARRAY_BUFFER, buffer)) && KAV_GL(glDrawArrays(GL_TRIANGLES, 0, 3));
#define KAV_GL(call) ((call), Wdr2OpenGLUtility_handleOpenGL(takeGlError(), __FILE_NAME__, __LINE__) != 0)

namespace KAV_ENGINE {

constexpr Status statusOf(bool wentWell) {
    return wentWell ? kOk : kFailure;
}

// 1 for GL_NO_ERROR, else 0. A breakpoint here shows where an error arose.
int32_t Wdr2OpenGLUtility_handleOpenGL(GLenum error, const char* file, int32_t line)
    KAV_SYMBOL(Wdr2OpenGLUtility_handleOpenGL);

// For a value that they do not know, the first gives null and the second "???".
const char* Wdr2OpenGLUtility_getFormatName(GLenum format) KAV_SYMBOL(Wdr2OpenGLUtility_getFormatName);
const char* Wdr2OpenGLUtility_getErrorCodeGL(GLenum error) KAV_SYMBOL(Wdr2OpenGLUtility_getErrorCodeGL);

// Asks for the limits of the current context, so that they stand in a trace of the GL calls. Keeps nothing.
void Wdr2OpenGLUtility_getDeviceInfoGL() KAV_SYMBOL(Wdr2OpenGLUtility_getDeviceInfoGL);

}  // namespace KAV_ENGINE
