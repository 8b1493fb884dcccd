// Copies a side of a cube: 0 to 5 are right, left, up, down, ahead and back.
#pragma shader Hidden/ConvertTexture
#pragma property _MainTex cube white
#pragma pass
#pragma state zTest Always zWrite Off culling Off
#pragma vertex
uniform mat4 quarn_ObjectToWorld;
uniform mat4 quarn_MatrixVP;
uniform vec4 _MainTex_ST;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
out vec2 uv;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    uv = in_TEXCOORD0 * _MainTex_ST.xy + _MainTex_ST.zw;
}
#pragma fragment
uniform samplerCube _MainTex;
uniform float _faceIndex;
in vec2 uv;
out vec4 color;
void main()
{
    vec2 place = uv * 2 - 1;
    vec3 directions[6] = vec3[](vec3(1, -place.y, -place.x), vec3(-1, -place.y, place.x), vec3(place.x, 1, place.y),
                                vec3(place.x, -1, -place.y), vec3(place.x, -place.y, 1), vec3(-place.x, -place.y, -1));
    color = textureLod(_MainTex, directions[int(_faceIndex)], 0);
}
