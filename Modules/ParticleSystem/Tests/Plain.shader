// Draws everything in the same blue, and knows nothing of meshes that the device multiplies.
#pragma shader Plain
#pragma pass
#pragma tag LIGHTMODE ShadowCaster
#pragma vertex
uniform mat4 quarn_MatrixVP, quarn_ObjectToWorld;
in vec3 in_POSITION0;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
}
#pragma fragment
out vec4 color;
void main()
{
    color = vec4(0, 0, 1, 1);
}
