// Blends from one cube map to another.
#pragma shader Hidden/CubeBlend
#pragma property _TexA cube white
#pragma property _TexB cube white
#pragma property _value float 0
#pragma property _Level float 0
#pragma pass
#pragma state zTest Always zWrite Off culling Off
#pragma vertex
uniform mat4 quarn_ObjectToWorld;
uniform mat4 quarn_MatrixVP;
in vec3 in_POSITION0;
in vec3 in_TEXCOORD0;
out vec3 direction;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    direction = in_TEXCOORD0;
}
#pragma fragment
uniform samplerCube _TexA;
uniform samplerCube _TexB;
uniform float _value;
uniform float _Level;
in vec3 direction;
out vec4 color;
void main()
{
    color = mix(textureLod(_TexA, direction, _Level), textureLod(_TexB, direction, _Level), _value);
}
