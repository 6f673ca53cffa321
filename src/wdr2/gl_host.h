// The GPU's share of the tone mapping: all GL objects of the two passes. Pass Y draws the new luma, pass UV
// the new chroma, each with four bytes of its plane in one RGBA texel, so that GL reads them straight back
// into the caller's picture.
//
// Every function that returns something needs the instance's context current, except construct and destruct,
// and gives kFailure or false at the first GL error. Planes have no gaps between their rows.
#pragma once

#include <cstdint>

#include "core/heap.h"
#include "gles/functions.h"
#include "image/image.h"

namespace KAV_ENGINE {

enum Wdr2PassIndex : int32_t { kPassY, kPassUv, kPassCount };
enum Wdr2Stage : int32_t { kWriteStage, kDrawStage, kReadStage };
enum Wdr2PlaneIndex { kInputY, kInputUv, kOutputY, kOutputUv, kGuided, kPlaneCount };
// A texture's unit is its index plus 1.
enum Wdr2TextureIndex {
    kInputYTexture,
    kGuidedTexture,
    kGammaTexture,
    kInputUvTexture,
    kPassYTexture,
    kTextureCount
};

constexpr int32_t kUniformCount = 6;

struct Wdr2Size {
    int32_t width, height;
};

struct Wdr2OpenGLShader {
    GLuint name;
    const char* text;  // only while the program is built
    const char* fileName;
};

struct Wdr2OpenGLPass {
    GLuint program;
    Wdr2OpenGLShader vertex, fragment;
    GLuint vertexBuffer, framebuffer, renderbuffer;
    GLuint outputTexture;  // pass Y's second output
    GLint positionLocation, texCoordLocation;
    GLint uniformLocations[kUniformCount];  // of the floats; each pass has its own among them
    Wdr2Size viewport;  // the size of the pass's source: the target is only its lower left part
    Wdr2Size target;
};

struct Wdr2OpenGLTextures {
    GLuint names[kTextureCount], samplers[kTextureCount];
    GLint inputYLocation, inputUvLocation, guidedLocation, gammaLocation, passYLocation;
};

struct Wdr2OpenGLPlane {
    uint8_t* data;
    int32_t width, height;
    GLenum format, internalFormat;
    int32_t readWidth;  // texels in a row of an output; 0 for an input
};

struct Wdr2ShaderArgs {
    float minIndex, ratio;  // the stretch: (luma - minIndex) * ratio, with luma from 0 to 1
    float valueLimit;       // the largest gain; 0 for none
};

struct Wdr2OpenGLHost {
    Wdr2OpenGLPass passes[kPassCount];
    Wdr2OpenGLTextures textures;
    Wdr2OpenGLPlane planes[kPlaneCount];
    Wdr2ShaderArgs args;
    Heap2* heap;
    uint8_t* wholeTexelRows;  // where rows that end in the middle of a texel are read to; else null
};

// Heap bytes: of the record, and what preProcess takes for pictures of a size.
int32_t Wdr2OpenGLHost_getBufferSize() KAV_SYMBOL(Wdr2OpenGLHost_getBufferSize);
int64_t readBackBytes(int32_t width, int32_t height);

// `host` is the address of the owner's pointer. Destructing deletes no GL object.
Status construct_Wdr2OpenGLHost(Wdr2OpenGLHost** host, Heap2* heap) KAV_SYMBOL(construct_Wdr2OpenGLHost);
Status destruct_Wdr2OpenGLHost(Wdr2OpenGLHost** host, Heap2* heap) KAV_SYMBOL(destruct_Wdr2OpenGLHost);

// Once, in this order, after the programs were built (shaders.h). Sizes are even, and the guided
// image is at most a third as wide as the input.
Status Wdr2OpenGLHost_initializeCoeffTable(Wdr2OpenGLHost** host, const Image* gammaTable)
    KAV_SYMBOL(Wdr2OpenGLHost_initializeCoeffTable);
void Wdr2OpenGLHost_setImageSize(Wdr2OpenGLHost** host, Wdr2Size input, Wdr2Size output, int32_t guidedWidth,
                                 int32_t guidedHeight) KAV_SYMBOL(Wdr2OpenGLHost_setImageSize);
Status Wdr2OpenGLHost_preProcess(Wdr2OpenGLHost** host) KAV_SYMBOL(Wdr2OpenGLHost_preProcess);

// For each frame. Write is the last to look at the input and the guided image, and only Read touches the
// output; rendering is all three stages.
void Wdr2OpenGLHost_setImageData(Wdr2OpenGLHost** host, const Image* input, Image* output,
                                 const Image* guided) KAV_SYMBOL(Wdr2OpenGLHost_setImageData);
void Wdr2OpenGLHost_setShaderArg(Wdr2OpenGLHost** host, float minIndex, float ratio, float valueLimit)
    KAV_SYMBOL(Wdr2OpenGLHost_setShaderArg);
Status Wdr2OpenGLHost_rendering_Write(Wdr2OpenGLHost** host) KAV_SYMBOL(Wdr2OpenGLHost_rendering_Write);
Status Wdr2OpenGLHost_rendering_Draw(Wdr2OpenGLHost** host) KAV_SYMBOL(Wdr2OpenGLHost_rendering_Draw);
Status Wdr2OpenGLHost_rendering_Read(Wdr2OpenGLHost** host) KAV_SYMBOL(Wdr2OpenGLHost_rendering_Read);
Status Wdr2OpenGLHost_rendering(Wdr2OpenGLHost** host) KAV_SYMBOL(Wdr2OpenGLHost_rendering);

// They delete what preProcess and initializeCoeffTable have made, also when those did not get to their end.
Status Wdr2OpenGLHost_postProcess(Wdr2OpenGLHost** host) KAV_SYMBOL(Wdr2OpenGLHost_postProcess);
Status Wdr2OpenGLHost_finalizeCoeffTable(Wdr2OpenGLHost** host) KAV_SYMBOL(Wdr2OpenGLHost_finalizeCoeffTable);

// The steps that the above are made of.
bool Wdr2OpenGLHost_createTexture(GLuint* texture, GLuint* sampler, GLenum internalFormat, GLenum format,
                                  int32_t width, int32_t height, GLint filter)
    KAV_SYMBOL(Wdr2OpenGLHost_createTexture);
bool Wdr2OpenGLHost_uploadTexture(GLuint texture, GLenum format, int32_t width, int32_t height,
                                  const void* data) KAV_SYMBOL(Wdr2OpenGLHost_uploadTexture);
bool Wdr2OpenGLHost_bindTexture(GLuint texture, GLuint sampler, GLenum unitEnum, GLint unit, GLint location)
    KAV_SYMBOL(Wdr2OpenGLHost_bindTexture);
bool Wdr2OpenGLHost_readPixels(GLenum format, int32_t width, int32_t height, void* data)
    KAV_SYMBOL(Wdr2OpenGLHost_readPixels);
bool Wdr2OpenGLHost_setupPass(Wdr2PassIndex index, Wdr2OpenGLPass* pass, Wdr2OpenGLTextures* textures,
                              const Wdr2OpenGLPlane* planes) KAV_SYMBOL(Wdr2OpenGLHost_setupPass);
bool Wdr2OpenGLHost_renderPass(Wdr2Stage stage, Wdr2PassIndex index, const Wdr2OpenGLPass* pass,
                               const Wdr2OpenGLTextures* textures, const Wdr2OpenGLPlane* planes,
                               const Wdr2ShaderArgs* args) KAV_SYMBOL(Wdr2OpenGLHost_renderPass);
bool Wdr2OpenGLHost_deletePassObjects(Wdr2OpenGLPass* pass) KAV_SYMBOL(Wdr2OpenGLHost_deletePassObjects);

}  // namespace KAV_ENGINE
