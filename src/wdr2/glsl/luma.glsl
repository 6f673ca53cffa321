#version 300 es
// Pass Y. A fragment stands for four pixels of a row, and a vec4 holds one value for each of them.
//
// The tone curve has two stages. A gamma that follows the brightness of the surroundings lifts dark regions
// and lowers bright ones; then one stretch for the whole picture gives back the contrast that this has cost.
// The stretch was measured on the processors, behind the same gamma: see histogram.h.
//
// No mixing of texels is left to the samplers: some round to 8 bits, of which the stretch makes rings in a
// clear sky. And on 32-bit ARM, Mesa's software renderer gets wrong whatever rounds a float to a float: its
// linear samplers, floor, fract, and float(int(x)) without a clamp between the two.

precision highp float;
precision highp int;
precision highp sampler2D;

// The options are filled in before the text is compiled.
const bool kShowsLocalMean = <DEBUG_MODE> != 0;
const bool kStretches = <EXPAND_HISTOGRAM> != 0;
const bool kHasVFirst = <FORMAT_YUV_YVU> != 0;

const int kLastTexel = 31;  // of the gamma table, across and down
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

float readLuma(float x) {
    return texture(unfmImgInputY, vec2(x, texCoord.y)).r;
}

// The model of a column of the guided image, at the height of this row.
vec2 readModel(int column) {
    ivec2 size = textureSize(unfmImgGuided, 0);
    float row = max(texCoord.y * float(size.y) - 0.5, 0.0);
    ivec2 above = clamp(ivec2(column, row), ivec2(0), size - 1);
    ivec2 below = min(above + ivec2(0, 1), size - 1);
    float share = row - float(above.y);
    return mix(texelFetch(unfmImgGuided, above, 0).rg, texelFetch(unfmImgGuided, below, 0).rg, share);
}

// The guided image is at most a third as wide as the picture, so three of its columns span the four pixels.
vec4 localMeans(vec4 x, vec4 luma) {
    int width = textureSize(unfmImgGuided, 0).x;
    vec4 columns = x * float(width) - 0.5;
    int column = min(int(columns[0] + 1.0), width - 1);
    vec2 left = readModel(column - 1), middle = readModel(column), right = readModel(column + 1);
    vec4 fromMiddle = columns - float(column);
    vec4 leftShare = max(-fromMiddle, 0.0), rightShare = max(fromMiddle, 0.0);
    vec4 a = middle.x + leftShare * (left.x - middle.x) + rightShare * (right.x - middle.x);
    vec4 b = middle.y + leftShare * (left.y - middle.y) + rightShare * (right.y - middle.y);
    return clamp(a * luma + b, 0.0, 1.0);
}

float readGamma(ivec2 texel) {
    return texelFetch(unfmImgGammaCurve, texel, 0).r;
}

// 0 and 1 lie at the centres of the table's first and last texels.
float localGamma(float luma, float mean) {
    vec2 place = vec2(luma, mean) * float(kLastTexel);
    ivec2 corner = min(ivec2(place), kLastTexel - 1);
    vec2 share = place - vec2(corner);
    float above = mix(readGamma(corner), readGamma(corner + ivec2(1, 0)), share.x);
    float below = mix(readGamma(corner + ivec2(0, 1)), readGamma(corner + ivec2(1, 1)), share.x);
    return mix(above, below, share.y);
}

// The pair of a pixel, counted from neutral. The last two pixels of a fragment may lie behind the row.
vec2 readChroma(float x) {
    ivec2 size = textureSize(unfmImgInputUV, 0);
    ivec2 texel = min(ivec2(vec2(x, texCoord.y) * vec2(size)), size - 1);
    return texelFetch(unfmImgInputUV, texel, 0).rg - kNeutral;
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
    vec4 x = 4.0 * texCoord.x + vec4(-unfm2pxW, -unfm1pxW, unfm1pxW, unfm2pxW);
    vec4 before = vec4(readLuma(x[0]), readLuma(x[1]), readLuma(x[2]), readLuma(x[3]));
    vec4 means = localMeans(x, before);

    vec4 after = vec4(localGamma(before[0], means[0]), localGamma(before[1], means[1]),
                      localGamma(before[2], means[2]), localGamma(before[3], means[3]));
    if (kStretches) after = clamp((after - unfmMinIndex) * unfmRatio, 0.0, 1.0);
    if (unfmValueLimit > 0.0) after = min(after, before * unfmValueLimit);

    vec4 chroma = vec4(readChroma(x[1]), readChroma(x[2]));
    outLuma = kShowsLocalMean ? means : after;
    outChroma = kNeutral + chroma * chromaGains(chroma, before, after).xxyy;
}
