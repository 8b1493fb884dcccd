// Copies a mip level of a cube.
#pragma shader Hidden/CubeCopy
#pragma property _MainTex cube white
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
uniform samplerCube _MainTex;
uniform float _Level;
in vec3 direction;
out vec4 color;
void main()
{
    color = textureLod(_MainTex, direction, _Level);
}
