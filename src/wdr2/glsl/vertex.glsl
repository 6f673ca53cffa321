#version 300 es
// Both passes draw one quad over their whole viewport.

// Numbered here, because both programs draw with the attribute pointers that were set last.
layout(location = 0) in vec2 attrPosition;
layout(location = 1) in vec2 attrTexCoord;

out highp vec2 texCoord;

void main() {
    gl_Position = vec4(attrPosition, 0.0, 1.0);
    texCoord = attrTexCoord;
}
