#include "gles/utility.h"

#include <span>

namespace KAV_ENGINE {
namespace {

struct NamedEnum {
    GLenum value;
    const char* name;
};

#define KAV_NAMED(value) (NamedEnum{value, #value})
constexpr NamedEnum kFormats[] = {
    KAV_NAMED(GL_LUMINANCE),
    KAV_NAMED(GL_RED),
    KAV_NAMED(GL_GREEN),
    KAV_NAMED(GL_BLUE),
    KAV_NAMED(GL_RGB),
    KAV_NAMED(GL_RGBA),
    KAV_NAMED(GL_LUMINANCE_ALPHA),
    KAV_NAMED(GL_RGB8),
    KAV_NAMED(GL_RGBA8),
    KAV_NAMED(GL_RG),
    KAV_NAMED(GL_R8),
    KAV_NAMED(GL_RG8),
};
constexpr NamedEnum kErrors[] = {
    KAV_NAMED(GL_NO_ERROR),          KAV_NAMED(GL_INVALID_ENUM),  KAV_NAMED(GL_INVALID_VALUE),
    KAV_NAMED(GL_INVALID_OPERATION), KAV_NAMED(GL_OUT_OF_MEMORY),
};
#undef KAV_NAMED

constexpr GLenum kLimits[] = {
    GL_MAJOR_VERSION,
    GL_MINOR_VERSION,
    GL_MAX_3D_TEXTURE_SIZE,
    GL_MAX_ARRAY_TEXTURE_LAYERS,
    GL_MAX_COMBINED_FRAGMENT_UNIFORM_COMPONENTS,
    GL_MAX_COMBINED_TEXTURE_IMAGE_UNITS,
    GL_MAX_COMBINED_UNIFORM_BLOCKS,
    GL_MAX_COMBINED_VERTEX_UNIFORM_COMPONENTS,
    GL_MAX_CUBE_MAP_TEXTURE_SIZE,
    GL_MAX_DRAW_BUFFERS,
    GL_MAX_ELEMENT_INDEX,
    GL_MAX_ELEMENTS_INDICES,
    GL_MAX_ELEMENTS_VERTICES,
    GL_MAX_FRAGMENT_INPUT_COMPONENTS,
    GL_MAX_FRAGMENT_UNIFORM_BLOCKS,
    GL_MAX_FRAGMENT_UNIFORM_COMPONENTS,
    GL_MAX_FRAGMENT_UNIFORM_VECTORS,
    GL_MAX_PROGRAM_TEXEL_OFFSET,
    GL_MAX_RENDERBUFFER_SIZE,
    GL_MAX_SERVER_WAIT_TIMEOUT,
    GL_MAX_TEXTURE_IMAGE_UNITS,
    GL_MAX_TEXTURE_LOD_BIAS,
    GL_MAX_TEXTURE_SIZE,
    GL_MAX_UNIFORM_BLOCK_SIZE,
    GL_MAX_UNIFORM_BUFFER_BINDINGS,
    GL_MAX_VARYING_COMPONENTS,
    GL_MAX_VARYING_VECTORS,
    GL_MAX_VERTEX_ATTRIBS,
    GL_MAX_VERTEX_OUTPUT_COMPONENTS,
    GL_MAX_VERTEX_TEXTURE_IMAGE_UNITS,
    GL_MAX_VERTEX_UNIFORM_BLOCKS,
    GL_MAX_VERTEX_UNIFORM_COMPONENTS,
    GL_MAX_VERTEX_UNIFORM_VECTORS,
    GL_MAX_VIEWPORT_DIMS,
    GL_MIN_PROGRAM_TEXEL_OFFSET,
};

const char* nameOf(GLenum value, std::span<const NamedEnum> names, const char* unknown) {
    for (const NamedEnum& named : names) {
        if (named.value == value) return named.name;
    }
    return unknown;
}

}  // namespace

int32_t Wdr2OpenGLUtility_handleOpenGL(GLenum error, const char*, int32_t) {
    return error == GL_NO_ERROR;
}

const char* Wdr2OpenGLUtility_getFormatName(GLenum format) {
    return nameOf(format, kFormats, nullptr);
}

const char* Wdr2OpenGLUtility_getErrorCodeGL(GLenum error) {
    return nameOf(error, kErrors, "???");
}

void Wdr2OpenGLUtility_getDeviceInfoGL() {
    GLint answer[4] = {};
    for (const GLenum limit : kLimits) glGetIntegerv(limit, answer);
}

}  // namespace KAV_ENGINE
