// A triangle without vertices of its own.
#pragma shader Triangle
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma pass
#pragma state culling Off
#pragma vertex
#pragma include ../../../Resources/Shaders/StereoVertex.glsl
uniform mat4 quarn_ObjectToWorld;
void main()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(gl_VertexID & 1, gl_VertexID >> 1, 0, 1));
}
#pragma fragment
out vec4 color;
void main()
{
    color = vec4(1, 0, 1, 1);
}
