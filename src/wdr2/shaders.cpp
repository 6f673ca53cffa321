/*
 * Builds the GL programs of the luma and chroma passes and deletes them again. Initialising
 * fetches the three texts, writes the options over their placeholders, then compiles and links one
 * program for each pass. The texts live on the heap only for that time, while the GL names stay in
 * the host's passes, where finalizing finds them.
 */
#include "wdr2/shaders.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "gles/utility.h"
#include "wdr2/glsl/texts.h"

namespace KAV_ENGINE {
namespace {

using TextGetter = Status (*)(Heap2* heap, int32_t size, char* buffer, int32_t* needed);

constexpr int32_t kTextCount = 3;
// Vertex, luma, chroma: Wdr2OpenGLHost_initializeShader picks texts and names by this position, so
// both tables must keep the same order.
constexpr TextGetter kGetters[kTextCount] = {Wdr2Gles30Vertex_glsl, Wdr2Gles30FragmentRgbY_glsl,
                                             Wdr2Gles30FragmentRgbUv_glsl};
constexpr const char* kFileNames[kTextCount] = {"vertex.glsl", "luma.glsl", "chroma.glsl"};

constexpr GLsizei kLogBytes = 4096;

// The caller frees *text, also after a failure.
Status fetchText(char** text, TextGetter get, const Wdr2Shader* shader) {
    int32_t size = 0;
    // The first call has no buffer and only asks for the size; the second one fills the
    // allocation.
    Status status = get(shader->heap, 0, nullptr, &size);
    if (status != kOk) return status;
    if (!allocateArray(text, shader->heap, size)) return kOutOfMemory;
    status = get(shader->heap, size, *text, nullptr);
    const Wdr2InitParams& options = shader->parameters->init;
    // The placeholders can be found only once the text is deciphered.
    if (status == kOk) Wdr2Shader_applyOptions(*text, &options.expandHistogram, &options.format);
    return status;
}

// For a shader that was compiled or a program that was linked. The log of a failure is fetched for the
// debugger's sake.
template <class Query, class GetLog>
bool isBuilt(GLuint name, GLenum step, Query query, GetLog getLog) {
    // Starts as a failure, so a query that writes nothing isn't taken for success.
    GLint outcome = GL_FALSE, logLength = 0;
    query(name, step, &outcome);
    if (outcome == GL_TRUE) return true;
    query(name, GL_INFO_LOG_LENGTH, &logLength);
    char log[kLogBytes] = {};
    if (logLength > 0) getLog(name, kLogBytes, nullptr, log);
    return false;
}

}  // namespace

Status Wdr2Shader_initialize(Wdr2Shader* shader) {
    // Starts as nulls because the loop at the end goes over all entries, also those that a failure
    // left unfetched.
    char* texts[kTextCount] = {};
    Status status = kOk;
    for (int32_t i = 0; i < kTextCount && status == kOk; ++i)
        status = fetchText(&texts[i], kGetters[i], shader);
    if (status == kOk) status = Wdr2OpenGLHost_initializeShader(shader->host, kFileNames, texts);
    for (char* text : texts) Heap2_free(shader->heap, text);
    return status;
}

Status Wdr2Shader_finalize(Wdr2Shader* shader) {
    return Wdr2OpenGLHost_finalizeShader(shader->host);
}

void Wdr2Shader_applyOptions(char* text, const int32_t* expandHistogram, const int32_t* format) {
    Wdr2Shader_replaceToken(text, "<DEBUG_MODE>", 0);
    Wdr2Shader_replaceToken(text, "<EXPAND_HISTOGRAM>", *expandHistogram);
    // Compares before it passes the value, so the shader gets 1 for every format but
    // kYuv420Semiplanar, and 0 for that one.
    Wdr2Shader_replaceToken(text, "<FORMAT_YUV_YVU>", *format != kYuv420Semiplanar);
}

// Works in place, so the text keeps its length and nothing has to be moved: "<DEBUG_MODE>" turns
// into a 0 and 11 blanks. A text without the token stays as it is.
void Wdr2Shader_replaceToken(char* text, const char* token, int32_t value) {
    char* place = std::strstr(text, token);
    if (!place) return;
    // Room for the longest int32_t and its terminating zero.
    char digits[sizeof "-2147483648"];
    const size_t count = std::snprintf(digits, sizeof digits, "%d", value), room = std::strlen(token);
    std::memset(place, ' ', room);
    // Copies the digits without their terminating zero, which would end the shader text here.
    std::memcpy(place, digits, std::min(count, room));
}

Status Wdr2OpenGLHost_initializeShader(Wdr2OpenGLHost** host, const char* const names[3],
                                       const char* const texts[3]) {
    for (int32_t i = 0; i < kPassCount; ++i) {
        Wdr2OpenGLPass* pass = &(*host)->passes[i];
        // The pass keeps the pointer, not a copy. Wdr2Shader_initialize frees the texts after the
        // build, so `text` may be read only until then.
        pass->vertex = {0, texts[0], names[0]};
        pass->fragment = {0, texts[1 + i], names[1 + i]};
        if (!Wdr2OpenGLHost_buildProgram(pass)) return kFailure;
    }
    return kOk;
}

Status Wdr2OpenGLHost_finalizeShader(Wdr2OpenGLHost** host) {
    Wdr2OpenGLPass* passes = (*host)->passes;
    return statusOf(Wdr2OpenGLHost_deleteProgram(&passes[kPassY]) &&
                    Wdr2OpenGLHost_deleteProgram(&passes[kPassUv]));
}

bool Wdr2OpenGLHost_compileShader(GLuint shader, const char* text) {
    // A null array of lengths makes GL read up to the terminating zero, so the text must have one.
    return KAV_GL(glShaderSource(shader, 1, &text, nullptr)) && KAV_GL(glCompileShader(shader)) &&
           isBuilt(shader, GL_COMPILE_STATUS, glGetShaderiv, glGetShaderInfoLog);
}

bool Wdr2OpenGLHost_buildProgram(Wdr2OpenGLPass* pass) {
    // Both names go into the pass before anything is checked, so that deleteProgram can find them
    // whichever step fails.
    const GLuint vertex = pass->vertex.name = glCreateShader(GL_VERTEX_SHADER);
    const GLuint fragment = pass->fragment.name = glCreateShader(GL_FRAGMENT_SHADER);
    if (vertex == 0 || fragment == 0 || !Wdr2OpenGLHost_compileShader(vertex, pass->vertex.text) ||
        !Wdr2OpenGLHost_compileShader(fragment, pass->fragment.text)) {
        return false;
    }
    const GLuint program = pass->program = glCreateProgram();
    return program != 0 && KAV_GL(glAttachShader(program, vertex)) &&
           KAV_GL(glAttachShader(program, fragment)) && KAV_GL(glLinkProgram(program)) &&
           isBuilt(program, GL_LINK_STATUS, glGetProgramiv, glGetProgramInfoLog);
}

bool Wdr2OpenGLHost_deleteProgram(Wdr2OpenGLPass* pass) {
    // GL keeps a shader alive while it is attached to a program. With the program deleted first,
    // its shaders can go at once. The name 0, left by a failed creation, is ignored by GL.
    return KAV_GL(glDeleteProgram(pass->program)) && KAV_GL(glDeleteShader(pass->vertex.name)) &&
           KAV_GL(glDeleteShader(pass->fragment.name));
}

}  // namespace KAV_ENGINE
