/*
 * Turns an input frame and a guided image into a new luma and a new chroma plane by two GL draws.
 * Tables say which pass reads which texture and uniform, and set-up, upload and binding loop over
 * these tables. Pass Y has two outputs, a renderbuffer that is read back and a texture that pass
 * UV samples, so pass Y is drawn first. Sizes must be known before the objects are created, and
 * image addresses and shader arguments before the write stage. Write, draw and read each enter and
 * leave the pass by themselves and can thus be called apart.
 */
#include "wdr2/gl_host.h"

#include <cstddef>
#include <cstring>
#include <iterator>
#include <utility>

#include "gles/utility.h"

namespace KAV_ENGINE {
namespace {

constexpr int32_t kTexelBytes = 4;

// What the passes read, by Wdr2TextureIndex.
struct TextureUse {
    Wdr2PassIndex reader;
    const char* uniform;
    // A pointer to member, so that a constant table can say where the location is kept in
    // whichever Wdr2OpenGLTextures is passed in.
    GLint Wdr2OpenGLTextures::*location;
    GLint filter;
};
// Rows must keep the order of Wdr2TextureIndex, because one index picks the row here, the name,
// the sampler and the unit. The input luma alone is sampled with GL_NEAREST, which gives a stored
// value without mixing in its neighbours.
constexpr TextureUse kTextureUses[kTextureCount] = {
    {kPassY, "unfmImgInputY", &Wdr2OpenGLTextures::inputYLocation, GL_NEAREST},
    {kPassY, "unfmImgGuided", &Wdr2OpenGLTextures::guidedLocation, GL_LINEAR},
    {kPassY, "unfmImgGammaCurve", &Wdr2OpenGLTextures::gammaLocation, GL_LINEAR},
    {kPassY, "unfmImgInputUV", &Wdr2OpenGLTextures::inputUvLocation, GL_LINEAR},
    {kPassUv, "unfmImgOutput", &Wdr2OpenGLTextures::passYLocation, GL_LINEAR},
};

// The textures that each frame fills anew, with the planes whose shape they have. Inputs are uploaded; pass Y
// draws the last.
constexpr std::pair<Wdr2TextureIndex, Wdr2PlaneIndex> kFrameTextures[] = {{kInputYTexture, kInputY},
                                                                          {kGuidedTexture, kGuided},
                                                                          {kInputUvTexture, kInputUv},
                                                                          {kPassYTexture, kOutputY}};

struct UniformUse {
    Wdr2PassIndex reader;
    const char* name;
    // Gets both the viewport and the frame's arguments, so that one loop in setUniforms can serve
    // either kind of value.
    float (*value)(Wdr2Size viewport, const Wdr2ShaderArgs& args);
};
// Steps are fractions of the viewport: for a source 1000 wide the first two rows give 0.0005 and
// 0.0015, the centres of the first and second texel. The row number is also the index into
// uniformLocations.
constexpr UniformUse kUniformUses[kUniformCount] = {
    {kPassY, "unfm1pxW", [](auto viewport, auto&) { return 0.5f / static_cast<float>(viewport.width); }},
    {kPassY, "unfm2pxW", [](auto viewport, auto&) { return 1.5f / static_cast<float>(viewport.width); }},
    {kPassY, "unfmMinIndex", [](auto, auto& args) { return args.minIndex; }},
    {kPassY, "unfmRatio", [](auto, auto& args) { return args.ratio; }},
    {kPassY, "unfmValueLimit", [](auto, auto& args) { return args.valueLimit; }},
    {kPassUv, "unfmUV1pxH", [](auto viewport, auto&) { return 0.5f / static_cast<float>(viewport.height); }},
};

constexpr Wdr2PlaneIndex kOutputOfPass[kPassCount] = {kOutputY, kOutputUv};

struct Vertex {
    GLfloat position[2], texCoord[2];
};
// As a strip, the four corners make two triangles that fill the viewport. Texture coordinate 0, 0
// lies at the lower left, where GL also begins its uploads and reads, so no code here turns rows
// upside down.
constexpr Vertex kQuad[] = {{{-1, -1}, {0, 0}}, {{-1, 1}, {0, 1}}, {{1, -1}, {1, 0}}, {{1, 1}, {1, 1}}};

// Rounds up, for positive counts: 8 bytes give (8 - 1) / 4 + 1 = 2 texels, and 10 bytes give 3.
constexpr int32_t texelsFor(int32_t bytes) {
    return (bytes - 1) / kTexelBytes + 1;
}

// An output counts in RGBA texels and an input in its own pixels: a luma plane 1920 wide is 480
// wide as an output and 1920 as an input.
Wdr2Size texelsOf(const Wdr2OpenGLPlane& plane) {
    return {plane.readWidth ? plane.readWidth : plane.width, plane.height};
}

// ---------------------------------------------------------------------------------------------- set-up

template <class Generate>
bool newName(Generate generate, GLuint* name) {
    // The name goes straight into the caller's record, so the deleting functions find it even if a
    // later step of the set-up fails.
    return KAV_GL(generate(1, name)) && *name != 0;
}

// For a texture and for a sampler.
template <class Set>
bool setSampling(Set set, GLuint target, GLint filter) {
    // The default minifying filter wants mipmaps, but createTexture makes only level 0, so both
    // filters are set. Clamping keeps a linear lookup at one edge from blending in the opposite
    // edge.
    return KAV_GL(set(target, GL_TEXTURE_MAG_FILTER, filter)) &&
           KAV_GL(set(target, GL_TEXTURE_MIN_FILTER, filter)) &&
           KAV_GL(set(target, GL_TEXTURE_WRAP_S, GL_CLAMP_TO_EDGE)) &&
           KAV_GL(set(target, GL_TEXTURE_WRAP_T, GL_CLAMP_TO_EDGE));
}

// GL refuses a texture or target that is too large, but cuts a viewport down without a word.
bool isPossibleViewport(Wdr2Size size) {
    // GL returns two numbers, the largest width and height. With a viewport cut down, the quad
    // would shrink and every fragment would get the texture coordinate of another place.
    GLint largest[2] = {};
    return KAV_GL(glGetIntegerv(GL_MAX_VIEWPORT_DIMS, largest)) && size.width <= largest[0] &&
           size.height <= largest[1];
}

bool createQuad(Wdr2OpenGLPass* pass) {
    // The program must be linked by now. A missing attribute ends the set-up, since its location
    // -1 is no index that glEnableVertexAttribArray accepts.
    pass->positionLocation = glGetAttribLocation(pass->program, "attrPosition");
    pass->texCoordLocation = glGetAttribLocation(pass->program, "attrTexCoord");
    return pass->positionLocation >= 0 && pass->texCoordLocation >= 0 &&
           newName(glGenBuffers, &pass->vertexBuffer) &&
           KAV_GL(glBindBuffer(GL_ARRAY_BUFFER, pass->vertexBuffer)) &&
           KAV_GL(glBufferData(GL_ARRAY_BUFFER, sizeof kQuad, kQuad, GL_STATIC_DRAW)) &&
           KAV_GL(glBindBuffer(GL_ARRAY_BUFFER, 0));
}

// A uniform that the program does not use has the location -1, where GL takes any value and forgets it.
bool findUniforms(Wdr2PassIndex index, Wdr2OpenGLPass* pass, Wdr2OpenGLTextures* textures) {
    const auto find = [&](GLint* location, const char* name) {
        *location = glGetUniformLocation(pass->program, name);
        return *location >= -1;
    };
    for (const TextureUse& use : kTextureUses) {
        if (use.reader == index && !find(&(textures->*use.location), use.uniform)) return false;
    }
    for (int32_t i = 0; i < kUniformCount; ++i) {
        if (kUniformUses[i].reader == index && !find(&pass->uniformLocations[i], kUniformUses[i].name))
            return false;
    }
    return true;
}

bool createFrameTextures(Wdr2OpenGLTextures* textures, const Wdr2OpenGLPlane* planes) {
    for (const auto& [texture, shape] : kFrameTextures) {
        const Wdr2OpenGLPlane& plane = planes[shape];
        // For the texture that pass Y draws this is the size in RGBA texels, the same as that of
        // the renderbuffer beside it.
        const Wdr2Size size = texelsOf(plane);
        if (!Wdr2OpenGLHost_createTexture(&textures->names[texture], &textures->samplers[texture],
                                          plane.internalFormat, plane.format, size.width, size.height,
                                          kTextureUses[texture].filter)) {
            return false;
        }
    }
    return true;
}

// The storage has the size of the target, not of the viewport: for a 1920 x 1080 output, pass Y
// gets 480 x 1080 texels and pass UV 480 x 540.
bool createRenderbuffer(Wdr2OpenGLPass* pass) {
    return newName(glGenRenderbuffers, &pass->renderbuffer) &&
           KAV_GL(glBindRenderbuffer(GL_RENDERBUFFER, pass->renderbuffer)) &&
           KAV_GL(
               glRenderbufferStorage(GL_RENDERBUFFER, GL_RGBA8, pass->target.width, pass->target.height)) &&
           KAV_GL(glBindRenderbuffer(GL_RENDERBUFFER, 0));
}

bool attachSecondOutput(GLuint texture) {
    constexpr GLenum kOutputs[] = {GL_COLOR_ATTACHMENT0, GL_COLOR_ATTACHMENT1};
    // A framebuffer object draws to attachment 0 alone until glDrawBuffers names more, and it
    // remembers the list. Both calls act on the framebuffer that createFramebuffer has bound.
    return KAV_GL(glFramebufferTexture2D(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT1, GL_TEXTURE_2D, texture, 0)) &&
           KAV_GL(glDrawBuffers(2, kOutputs));
}

// An incomplete framebuffer raises no GL error when it is put together, so its status is asked for
// separately, while it is still bound.
bool createFramebuffer(Wdr2PassIndex index, Wdr2OpenGLPass* pass) {
    return newName(glGenFramebuffers, &pass->framebuffer) &&
           KAV_GL(glBindFramebuffer(GL_FRAMEBUFFER, pass->framebuffer)) &&
           KAV_GL(glFramebufferRenderbuffer(GL_FRAMEBUFFER, GL_COLOR_ATTACHMENT0, GL_RENDERBUFFER,
                                            pass->renderbuffer)) &&
           (index != kPassY || attachSecondOutput(pass->outputTexture)) &&
           glCheckFramebufferStatus(GL_FRAMEBUFFER) == GL_FRAMEBUFFER_COMPLETE &&
           KAV_GL(glBindFramebuffer(GL_FRAMEBUFFER, 0));
}

bool deleteTexture(Wdr2OpenGLTextures* textures, Wdr2TextureIndex index) {
    return KAV_GL(glDeleteTextures(1, &textures->names[index])) &&
           KAV_GL(glDeleteSamplers(1, &textures->samplers[index]));
}

// ---------------------------------------------------------------------------------------------- frames

bool enterPass(const Wdr2OpenGLPass* pass) {
    // Each stage starts here, because leavePass has undone the bindings of the stage before. GL
    // drops what falls outside the framebuffer: with a viewport 1920 wide and a target of 480
    // texels, the kept fragments see texture coordinates from 0 to 0.25 only.
    return KAV_GL(glUseProgram(pass->program)) && KAV_GL(glEnableVertexAttribArray(pass->positionLocation)) &&
           KAV_GL(glEnableVertexAttribArray(pass->texCoordLocation)) &&
           KAV_GL(glBindBuffer(GL_ARRAY_BUFFER, pass->vertexBuffer)) &&
           KAV_GL(glBindFramebuffer(GL_FRAMEBUFFER, pass->framebuffer)) &&
           KAV_GL(glViewport(0, 0, pass->viewport.width, pass->viewport.height));
}

// Textures and uniforms stay as they are: the draw stage lives on what the write stage has set.
bool leavePass(const Wdr2OpenGLPass* pass) {
    return KAV_GL(glBindBuffer(GL_ARRAY_BUFFER, 0)) && KAV_GL(glBindFramebuffer(GL_FRAMEBUFFER, 0)) &&
           KAV_GL(glDisableVertexAttribArray(pass->positionLocation)) &&
           KAV_GL(glDisableVertexAttribArray(pass->texCoordLocation)) && KAV_GL(glUseProgram(0));
}

// glVertexAttribPointer takes note of the buffer that is bound at the time of the call, so
// enterPass must come first. The pointer argument is then an offset into that buffer: 0 for the
// position and 8 for the texture coordinate, in steps of 16 bytes.
bool pointAtQuad(const Wdr2OpenGLPass* pass) {
    const auto point = [](GLint location, size_t offset) {
        return KAV_GL(glVertexAttribPointer(location, 2, GL_FLOAT, GL_FALSE, sizeof(Vertex),
                                            reinterpret_cast<const void*>(offset)));
    };
    return point(pass->positionLocation, offsetof(Vertex, position)) &&
           point(pass->texCoordLocation, offsetof(Vertex, texCoord));
}

bool setUniforms(Wdr2PassIndex index, const Wdr2OpenGLPass* pass, const Wdr2ShaderArgs& args) {
    for (int32_t i = 0; i < kUniformCount; ++i) {
        const UniformUse& use = kUniformUses[i];
        // The other pass's entries were never looked up for this program. They are still 0 from
        // the construction, which GL could take for a real location.
        if (use.reader != index) continue;
        if (!KAV_GL(glUniform1f(pass->uniformLocations[i], use.value(pass->viewport, args)))) return false;
    }
    return true;
}

bool uploadInputs(const Wdr2OpenGLTextures* textures, const Wdr2OpenGLPlane* planes) {
    for (const auto& [texture, source] : kFrameTextures) {
        const Wdr2OpenGLPlane& plane = planes[source];
        // A readWidth marks an output, here the plane that only lends its shape to pass Y's
        // texture. Its data is the caller's output picture, which must not be uploaded.
        if (plane.readWidth != 0) continue;
        if (!Wdr2OpenGLHost_uploadTexture(textures->names[texture], plane.format, plane.width, plane.height,
                                          plane.data)) {
            return false;
        }
    }
    return true;
}

// Bindings belong to the context and not to a pass. As each texture has a unit of its own, units 1
// to 4 of pass Y survive when pass UV binds unit 5, and both passes can be written before either
// is drawn.
bool bindTextures(Wdr2PassIndex index, const Wdr2OpenGLTextures* textures) {
    for (int32_t i = 0; i < kTextureCount; ++i) {
        const TextureUse& use = kTextureUses[i];
        const GLint unit = i + 1;
        if (use.reader != index) continue;
        if (!Wdr2OpenGLHost_bindTexture(textures->names[i], textures->samplers[i], GL_TEXTURE0 + unit, unit,
                                        textures->*use.location)) {
            return false;
        }
    }
    return true;
}

bool renderStage(Wdr2OpenGLHost* host, Wdr2Stage stage, Wdr2PassIndex index) {
    return Wdr2OpenGLHost_renderPass(stage, index, &host->passes[index], &host->textures, host->planes,
                                     &host->args);
}

// GL writes whole texels only, and would shear rows that have two bytes less.
bool readByWholeTexels(Wdr2OpenGLHost* host, Wdr2PassIndex index) {
    Wdr2OpenGLPlane& plane = host->planes[kOutputOfPass[index]];
    // The read stage takes its address from the plane, so the plane points at the spare rows for
    // the length of one call.
    uint8_t* const rows = std::exchange(plane.data, host->wholeTexelRows);
    const bool isRead = renderStage(host, kReadStage, index);
    // Put back before the result is looked at, so that the plane has the caller's address again
    // after a failure too.
    plane.data = rows;
    if (!isRead) return false;
    // A chroma row has width / 2 pairs of 2 bytes, as many bytes as a luma row, so the luma width
    // serves both passes. At width 10 a row is read as 3 texels or 12 bytes, and the first 10 are
    // kept.
    const size_t bytes = host->planes[kOutputY].width, pitch = plane.readWidth * kTexelBytes;
    for (int32_t y = 0; y < plane.height; ++y)
        std::memcpy(rows + y * bytes, host->wholeTexelRows + y * pitch, bytes);
    return true;
}

}  // namespace

// ----------------------------------------------------------------------------------------------- steps

bool Wdr2OpenGLHost_createTexture(GLuint* texture, GLuint* sampler, GLenum internalFormat, GLenum format,
                                  int32_t width, int32_t height, GLint filter) {
    // The null pointer reserves storage without filling it; an upload or a draw does that later.
    // The sampler gets the same settings because, once bound to a unit, it overrides those of the
    // texture.
    return newName(glGenTextures, texture) && newName(glGenSamplers, sampler) &&
           KAV_GL(glBindTexture(GL_TEXTURE_2D, *texture)) &&
           setSampling(glTexParameteri, GL_TEXTURE_2D, filter) &&
           setSampling(glSamplerParameteri, *sampler, filter) &&
           KAV_GL(glTexImage2D(GL_TEXTURE_2D, 0, internalFormat, width, height, 0, format, GL_UNSIGNED_BYTE,
                               nullptr)) &&
           KAV_GL(glBindTexture(GL_TEXTURE_2D, 0));
}

bool Wdr2OpenGLHost_uploadTexture(GLuint texture, GLenum format, int32_t width, int32_t height,
                                  const void* data) {
    // Overwrites the storage that createTexture has reserved, so the size must fit into it. The
    // last call empties the active unit, which is why uploads have to come before bindTextures.
    return KAV_GL(glBindTexture(GL_TEXTURE_2D, texture)) &&
           KAV_GL(glTexSubImage2D(GL_TEXTURE_2D, 0, 0, 0, width, height, format, GL_UNSIGNED_BYTE, data)) &&
           KAV_GL(glBindTexture(GL_TEXTURE_2D, 0));
}

// The unit comes in both forms: glActiveTexture wants GL_TEXTURE0 plus the number, glBindSampler
// and the uniform the plain number. The uniform is set in the program in use.
bool Wdr2OpenGLHost_bindTexture(GLuint texture, GLuint sampler, GLenum unitEnum, GLint unit, GLint location) {
    return KAV_GL(glActiveTexture(unitEnum)) && KAV_GL(glBindTexture(GL_TEXTURE_2D, texture)) &&
           KAV_GL(glBindSampler(unit, sampler)) && KAV_GL(glUniform1i(location, unit));
}

bool Wdr2OpenGLHost_readPixels(GLenum format, int32_t width, int32_t height, void* data) {
    // Reads attachment 0 of the bound framebuffer, so pass Y's second output stays on the GPU. For
    // RGBA, `data` must have room for width * 4 * height bytes.
    return KAV_GL(glReadPixels(0, 0, width, height, format, GL_UNSIGNED_BYTE, data));
}

bool Wdr2OpenGLHost_setupPass(Wdr2PassIndex index, Wdr2OpenGLPass* pass, Wdr2OpenGLTextures* textures,
                              const Wdr2OpenGLPlane* planes) {
    if (!createQuad(pass) || !findUniforms(index, pass, textures)) return false;
    if (index == kPassY) {
        // Makes the frame textures of both passes. They come before the framebuffer, which
        // attaches one of them.
        if (!createFrameTextures(textures, planes)) return false;
        pass->outputTexture = textures->names[kPassYTexture];
    }
    return createRenderbuffer(pass) && createFramebuffer(index, pass);
}

bool Wdr2OpenGLHost_renderPass(Wdr2Stage stage, Wdr2PassIndex index, const Wdr2OpenGLPass* pass,
                               const Wdr2OpenGLTextures* textures, const Wdr2OpenGLPlane* planes,
                               const Wdr2ShaderArgs* args) {
    const Wdr2OpenGLPlane& output = planes[kOutputOfPass[index]];
    const auto work = [&] {
        switch (stage) {
            case kWriteStage:
                // Pass UV reads nothing but what pass Y draws, so the uploads are done once, with
                // pass Y.
                return pointAtQuad(pass) && setUniforms(index, pass, *args) &&
                       (index != kPassY || uploadInputs(textures, planes)) && bindTextures(index, textures);
            case kDrawStage:
                return KAV_GL(glDrawArrays(GL_TRIANGLE_STRIP, 0, std::size(kQuad)));
            case kReadStage:
                return Wdr2OpenGLHost_readPixels(output.format, output.readWidth, output.height, output.data);
        }
        return false;
    };
    // A step that fails keeps the later ones from running, and its false reaches the caller as the
    // result of the stage.
    return enterPass(pass) && work() && leavePass(pass);
}

// The program is not deleted here, as the set-up above only uses it.
bool Wdr2OpenGLHost_deletePassObjects(Wdr2OpenGLPass* pass) {
    return KAV_GL(glDeleteBuffers(1, &pass->vertexBuffer)) &&
           KAV_GL(glDeleteFramebuffers(1, &pass->framebuffer)) &&
           KAV_GL(glDeleteRenderbuffers(1, &pass->renderbuffer));
}

// -------------------------------------------------------------------------------------------- the host

int32_t Wdr2OpenGLHost_getBufferSize() {
    return sizeof(Wdr2OpenGLHost);
}

// Zero when rows end on a whole texel and can be read straight into the picture. For 1366 x 768 a
// row takes 342 texels, so the result is 342 * 4 * 768 = 1050624. The first factor is 64 bits wide
// to keep large sizes from overflowing.
int64_t readBackBytes(int32_t width, int32_t height) {
    return width % kTexelBytes == 0 ? 0 : int64_t{texelsFor(width)} * kTexelBytes * height;
}

Status construct_Wdr2OpenGLHost(Wdr2OpenGLHost** host, Heap2* heap) {
    if (!allocateArray(host, heap, 1)) return kOutOfMemory;
    **host = {};  // GL deletes the name 0 without complaint
    (*host)->heap = heap;
    return kOk;
}

Status destruct_Wdr2OpenGLHost(Wdr2OpenGLHost** host, Heap2* heap) {
    // The rows go first, because their address is kept in the record. The pointer is null if the
    // construction found no memory.
    if (*host) releaseArray(&(*host)->wholeTexelRows, heap);
    releaseArray(host, heap);
    return kOk;
}

Status Wdr2OpenGLHost_initializeCoeffTable(Wdr2OpenGLHost** host, const Image* gammaTable) {
    Wdr2OpenGLTextures& textures = (*host)->textures;
    // A reference, so that the upload, which runs second, sees the name that createTexture has
    // just stored.
    GLuint& texture = textures.names[kGammaTexture];
    const int32_t width = gammaTable->width, height = gammaTable->height;
    return statusOf(Wdr2OpenGLHost_createTexture(&texture, &textures.samplers[kGammaTexture], GL_R8, GL_RED,
                                                 width, height, kTextureUses[kGammaTexture].filter) &&
                    Wdr2OpenGLHost_uploadTexture(texture, GL_RED, width, height, gammaTable->plane0));
}

// Only notes the shapes and clears the addresses, so it must run before preProcess, which creates
// objects from the shapes, and before setImageData.
void Wdr2OpenGLHost_setImageSize(Wdr2OpenGLHost** host, Wdr2Size input, Wdr2Size output, int32_t guidedWidth,
                                 int32_t guidedHeight) {
    Wdr2OpenGLPlane* planes = (*host)->planes;
    const int32_t readWidth = texelsFor(output.width);
    planes[kInputY] = {nullptr, input.width, input.height, GL_RED, GL_R8, 0};
    planes[kInputUv] = {nullptr, input.width / 2, input.height / 2, GL_RG, GL_RG8, 0};
    planes[kOutputY] = {nullptr, output.width, output.height, GL_RGBA, GL_RGBA8, readWidth};
    // Half as many chroma pairs of 2 bytes fill as many texels as the luma row, hence the same
    // readWidth.
    planes[kOutputUv] = {nullptr, output.width / 2, output.height / 2, GL_RGBA, GL_RGBA8, readWidth};
    planes[kGuided] = {nullptr, guidedWidth, guidedHeight, GL_RG, GL_RG8, 0};
}

Status Wdr2OpenGLHost_preProcess(Wdr2OpenGLHost** handle) {
    Wdr2OpenGLHost* host = *handle;
    const Wdr2OpenGLPlane* planes = host->planes;
    // Gives back the rows of an earlier call, whose size may have been different. One buffer
    // serves both planes, since they are read in turn and chroma has half the height.
    releaseArray(&host->wholeTexelRows, host->heap);
    const int64_t bytes = readBackBytes(planes[kOutputY].width, planes[kOutputY].height);
    if (bytes > 0 && !allocateArray(&host->wholeTexelRows, host->heap, bytes)) return kOutOfMemory;

    Wdr2OpenGLPass &passY = host->passes[kPassY], &passUv = host->passes[kPassUv];
    passY.viewport = texelsOf(planes[kInputY]);
    // Pass UV samples the texture that pass Y draws, so the target of one is the source size of
    // the other. The sizes must be set before setupPass, which makes the renderbuffers from them.
    passY.target = passUv.viewport = texelsOf(planes[kOutputY]);
    passUv.target = texelsOf(planes[kOutputUv]);
    // By default GL expects rows to start at multiples of 4 bytes, and would take a luma row of 10
    // bytes for one of 12.
    return statusOf(KAV_GL(glPixelStorei(GL_UNPACK_ALIGNMENT, 1)) &&
                    KAV_GL(glPixelStorei(GL_PACK_ALIGNMENT, 1)) && isPossibleViewport(passY.viewport) &&
                    Wdr2OpenGLHost_setupPass(kPassY, &passY, &host->textures, planes) &&
                    Wdr2OpenGLHost_setupPass(kPassUv, &passUv, &host->textures, planes));
}

// Keeps the addresses and no pixels. The images must have the sizes given to setImageSize, as
// uploads and reads go by those.
void Wdr2OpenGLHost_setImageData(Wdr2OpenGLHost** host, const Image* input, Image* output,
                                 const Image* guided) {
    Wdr2OpenGLPlane* planes = (*host)->planes;
    planes[kInputY].data = input->plane0;
    planes[kInputUv].data = input->plane1;
    planes[kOutputY].data = output->plane0;
    planes[kOutputUv].data = output->plane1;
    planes[kGuided].data = guided->plane0;
}

// The values reach the programs in the write stage, so a later call has no effect on the frame
// being drawn.
void Wdr2OpenGLHost_setShaderArg(Wdr2OpenGLHost** host, float minIndex, float ratio, float valueLimit) {
    (*host)->args = {minIndex, ratio, valueLimit};
}

Status Wdr2OpenGLHost_rendering_Write(Wdr2OpenGLHost** host) {
    return statusOf(renderStage(*host, kWriteStage, kPassY) && renderStage(*host, kWriteStage, kPassUv));
}

Status Wdr2OpenGLHost_rendering_Draw(Wdr2OpenGLHost** host) {
    // The order matters: pass UV samples what pass Y has just drawn, and GL carries out the two
    // draws in the order of the calls.
    return statusOf(renderStage(*host, kDrawStage, kPassY) && renderStage(*host, kDrawStage, kPassUv));
}

Status Wdr2OpenGLHost_rendering_Read(Wdr2OpenGLHost** host) {
    const auto read = [&](Wdr2PassIndex index) {
        // preProcess has decided the way: the spare rows exist only if the output width is no
        // multiple of 4.
        return (*host)->wholeTexelRows ? readByWholeTexels(*host, index)
                                       : renderStage(*host, kReadStage, index);
    };
    return statusOf(read(kPassY) && read(kPassUv));
}

Status Wdr2OpenGLHost_rendering(Wdr2OpenGLHost** host) {
    Status status = Wdr2OpenGLHost_rendering_Write(host);
    if (status == kOk) status = Wdr2OpenGLHost_rendering_Draw(host);
    return status == kOk ? Wdr2OpenGLHost_rendering_Read(host) : status;
}

Status Wdr2OpenGLHost_postProcess(Wdr2OpenGLHost** handle) {
    Wdr2OpenGLHost* host = *handle;
    // Heap memory goes first, so it is given back even if a GL call below fails and ends the
    // function.
    releaseArray(&host->wholeTexelRows, host->heap);
    for (Wdr2OpenGLPass& pass : host->passes) {
        if (!Wdr2OpenGLHost_deletePassObjects(&pass)) return kFailure;
    }
    for (const auto& [texture, plane] : kFrameTextures) {
        if (!deleteTexture(&host->textures, texture)) return kFailure;
    }
    return kOk;
}

// The gamma texture is made apart from the frame textures, so postProcess leaves it alone and it
// is deleted here.
Status Wdr2OpenGLHost_finalizeCoeffTable(Wdr2OpenGLHost** host) {
    return statusOf(deleteTexture(&(*host)->textures, kGammaTexture));
}

}  // namespace KAV_ENGINE
