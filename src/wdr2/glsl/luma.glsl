#version 300 es
// Pass Y. A fragment stands for four pixels of a row, and a vec4 holds one value for each of them.
//
// The tone curve has two stages. A gamma that follows the brightness of the surroundings lifts dark regions
// and lowers bright ones; then one stretch for the whole picture gives back the contrast that this has cost.
// The stretch was measured on the processors, behind the same gamma: see histogram.h.

precision highp float;
precision highp int;
precision highp sampler2D;

// The options are filled in before the text is compiled.
const bool kShowsLocalMean = <DEBUG_MODE> != 0;
const bool kStretches = <EXPAND_HISTOGRAM> != 0;
const bool kHasVFirst = <FORMAT_YUV_YVU> != 0;

const float kOneLevel = 1.0 / 255.0;
const float kNeutral = 128.0 / 255.0;

uniform sampler2D unfmImgInputY;
uniform sampler2D unfmImgInputUV;
uniform sampler2D unfmImgGuided;      // (a, b): the local mean is a * luma + b
uniform sampler2D unfmImgGammaCurve;  // luma across, local mean down
uniform float unfm1pxW;               // from the middle of the four pixels to the inner two
uniform float unfm2pxW;               // and to the outer two
uniform float unfmMinIndex;           // what the stretch makes black
uniform float unfmRatio;
uniform float unfmValueLimit;         // the largest gain; 0 for none

in vec2 texCoord;

layout(location = 0) out vec4 outLuma;
layout(location = 1) out vec4 outChroma;  // two pairs, as this row would have them

// The luma of a pixel and its local mean.
vec2 readPixel(vec2 place) {
    float luma = texture(unfmImgInputY, place).r;
    vec2 model = texture(unfmImgGuided, place).rg;
    return vec2(luma, clamp(model.x * luma + model.y, 0.0, 1.0));
}

// 0 and 1 lie at the centres of the table's first and last texels.
float localGamma(vec2 pixel) {
    return texture(unfmImgGammaCurve, (pixel * 31.0 + 0.5) / 32.0).r;
}

// The two pairs of the four pixels, unfiltered, so that colours stay as sharp as they were. At the end of a
// row the second may be missing.
vec4 readChroma() {
    ivec2 first = ivec2(int(gl_FragCoord.x) << 1, int(gl_FragCoord.y) >> 1);
    ivec2 second = min(first + ivec2(1, 0), textureSize(unfmImgInputUV, 0) - 1);
    return vec4(texelFetch(unfmImgInputUV, first, 0).rg, texelFetch(unfmImgInputUV, second, 0).rg) - kNeutral;
}

// Colour follows brightness, but grows only until the largest of red, green and blue is full: beyond that the
// channel would clip, and the hue change.
vec2 chromaGains(vec4 chroma, vec4 before, vec4 after) {
    vec2 u = kHasVFirst ? chroma.yw : chroma.xz;
    vec2 v = kHasVFirst ? chroma.xz : chroma.yw;
    vec2 aboveLuma = max(max(1.402 * v, 1.772 * u), -0.344 * u - 0.714 * v);
    vec4 room = (1.0 - after) / max(aboveLuma.xxyy, 1e-6);
    vec4 gains = min((after + kOneLevel) / (before + kOneLevel), max(room, 1.0));
    return 0.5 * (gains.xz + gains.yw);
}

void main() {
    // The viewport is as wide as the picture, and the target a quarter of it.
    vec2 middle = vec2(4.0 * texCoord.x, texCoord.y);
    vec2 p0 = readPixel(middle - vec2(unfm2pxW, 0.0));
    vec2 p1 = readPixel(middle - vec2(unfm1pxW, 0.0));
    vec2 p2 = readPixel(middle + vec2(unfm1pxW, 0.0));
    vec2 p3 = readPixel(middle + vec2(unfm2pxW, 0.0));

    vec4 before = vec4(p0.x, p1.x, p2.x, p3.x);
    vec4 after = vec4(localGamma(p0), localGamma(p1), localGamma(p2), localGamma(p3));
    if (kStretches) after = clamp((after - unfmMinIndex) * unfmRatio, 0.0, 1.0);
    if (unfmValueLimit > 0.0) after = min(after, before * unfmValueLimit);

    vec4 chroma = readChroma();
    outLuma = kShowsLocalMean ? vec4(p0.y, p1.y, p2.y, p3.y) : after;
    outChroma = kNeutral + chroma * chromaGains(chroma, before, after).xxyy;
}
