// Adds its colour to what is there: the order doesn't matter.
#pragma shader Sum
#pragma property _Color color 1 1 1 1
#pragma state culling Off zWrite Off zTest Always srcBlend One destBlend One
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
uniform vec4 _Color;
out vec4 color;
void main()
{
    color = _Color;
}
