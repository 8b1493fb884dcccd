// Clears by drawing, where a target cannot be cleared as a whole. A pass for each set of what is cleared: its number's
// lowest bit stands for the color, the next for the depth, the third for the stencil.
#pragma shader Hidden/InternalClear
#pragma state zTest Always culling Off colMask None zWrite Off
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma vertex
#pragma include StereoVertex.glsl
uniform mat4 quarn_ObjectToWorld;
in vec3 in_POSITION0;
in vec4 in_COLOR0;
out vec4 clearColor;
void main()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    clearColor = in_COLOR0;
}
#pragma fragment
in vec4 clearColor;
out vec4 color;
void main()
{
    color = clearColor;
}
#pragma pass
#pragma pass
#pragma state colMask RGBA
#pragma pass
#pragma state zWrite On
#pragma pass
#pragma state colMask RGBA zWrite On
#pragma pass
#pragma state pass Replace
#pragma pass
#pragma state colMask RGBA pass Replace
#pragma pass
#pragma state zWrite On pass Replace
#pragma pass
#pragma state colMask RGBA zWrite On pass Replace
