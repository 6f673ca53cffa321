#version 300 es
// Both passes draw one quad over their whole viewport.

in vec2 attrPosition;
in vec2 attrTexCoord;

out highp vec2 texCoord;

void main() {
    gl_Position = vec4(attrPosition, 0.0, 1.0);
    texCoord = attrTexCoord;
}
