// Stands in for shaders that are still being prepared.
#pragma shader Hidden/InternalLoadingShader
#pragma pass
#pragma vertex
uniform mat4 quarn_ObjectToWorld;
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
}
#pragma fragment
out vec4 color;
void main()
{
    color = vec4(0, 1, 1, 1);
}
