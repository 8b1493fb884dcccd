// What is drawn where a shader is missing or cannot run: nobody overlooks it.
#pragma shader Hidden/InternalErrorShader
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma pass
#pragma vertex
#pragma include StereoVertex.glsl
uniform mat4 quarn_ObjectToWorld;
in vec3 in_POSITION0;
void main()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
}
#pragma fragment
out vec4 color;
void main()
{
    color = vec4(1, 0, 1, 1);
}
