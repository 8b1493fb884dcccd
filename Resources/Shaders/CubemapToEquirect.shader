// Spreads what surrounds a place over a flat picture: the horizon becomes its middle line.
#pragma shader Hidden/Internal-CubemapToEquirect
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
in vec2 uv;
out vec4 color;
void main()
{
    const float pi = 3.14159265;
    float longitude = (uv.x * 2 - 1) * pi, latitude = (uv.y - 0.5) * pi;
    color = texture(_MainTex, vec3(sin(longitude) * cos(latitude), sin(latitude), cos(longitude) * cos(latitude)));
}
