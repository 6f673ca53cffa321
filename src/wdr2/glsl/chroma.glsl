#version 300 es
// Pass UV. Pass Y has left the new chroma of every luma row; a chroma row is the mean of two of them.

precision highp float;
precision highp int;
precision highp sampler2D;

uniform sampler2D unfmImgOutput;
uniform float unfmUV1pxH;  // half a luma row

in vec2 texCoord;

layout(location = 0) out vec4 outChroma;

vec4 readRow(float y) {
    vec2 size = vec2(textureSize(unfmImgOutput, 0));
    return texelFetch(unfmImgOutput, ivec2(vec2(texCoord.x, y) * size), 0);
}

void main() {
    // The viewport is as high as the picture, and the target half of it.
    float y = 2.0 * texCoord.y;
    outChroma = 0.5 * (readRow(y - unfmUV1pxH) + readRow(y + unfmUV1pxH));
}
