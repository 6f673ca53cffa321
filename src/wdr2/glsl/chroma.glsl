#version 300 es
// Pass UV. Pass Y has left the new chroma of every luma row; a chroma row is the mean of two of them.

precision highp float;
precision highp sampler2D;

uniform sampler2D unfmImgOutput;
uniform float unfmUV1pxH;  // half a luma row

in vec2 texCoord;

layout(location = 0) out vec4 outChroma;

void main() {
    // The viewport is as high as the picture, and the target half of it.
    vec2 middle = vec2(texCoord.x, 2.0 * texCoord.y);
    vec2 offset = vec2(0.0, unfmUV1pxH);
    outChroma = 0.5 * (texture(unfmImgOutput, middle - offset) + texture(unfmImgOutput, middle + offset));
}
