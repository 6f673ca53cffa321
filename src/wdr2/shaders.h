// The programs of the two passes: their texts are fetched, told the instance's options, compiled and linked.
// All that reaches GL needs the instance's context current.
#pragma once

#include <cstdint>

#include "wdr2/gl_host.h"
#include "wdr2/parameters.h"

namespace KAV_ENGINE {

struct Wdr2Shader {
    const Wdr2Parameters* parameters;
    Wdr2OpenGLHost** host;
    Heap2* heap;
};

// Keeps nothing of the heap. What a failed build has created is deleted by finalize.
Status Wdr2Shader_initialize(Wdr2Shader* shader) KAV_SYMBOL(Wdr2Shader_initialize);
Status Wdr2Shader_finalize(Wdr2Shader* shader) KAV_SYMBOL(Wdr2Shader_finalize);

void Wdr2Shader_applyOptions(char* text, const int32_t* expandHistogram, const int32_t* format)
    KAV_SYMBOL(Wdr2Shader_applyOptions);
// Writes the value over the first occurrence of the token, and blanks over the rest of it. Digits for which
// the token has no room are lost.
void Wdr2Shader_replaceToken(char* text, const char* token, int32_t value)
    KAV_SYMBOL(Wdr2Shader_replaceToken);

// The texts are the vertex shader of both passes, and the fragment shaders of pass Y and of pass UV.
Status Wdr2OpenGLHost_initializeShader(Wdr2OpenGLHost** host, const char* const names[3],
                                       const char* const texts[3])
    KAV_SYMBOL(Wdr2OpenGLHost_initializeShader);
Status Wdr2OpenGLHost_finalizeShader(Wdr2OpenGLHost** host) KAV_SYMBOL(Wdr2OpenGLHost_finalizeShader);

bool Wdr2OpenGLHost_compileShader(GLuint shader, const char* text) KAV_SYMBOL(Wdr2OpenGLHost_compileShader);
bool Wdr2OpenGLHost_buildProgram(Wdr2OpenGLPass* pass) KAV_SYMBOL(Wdr2OpenGLHost_buildProgram);
bool Wdr2OpenGLHost_deleteProgram(Wdr2OpenGLPass* pass) KAV_SYMBOL(Wdr2OpenGLHost_deleteProgram);

}  // namespace KAV_ENGINE
