#pragma pass
#pragma state culling Off zWrite Off zTest Always colMask [_Channels]
#pragma keywords _ BRIGHT SOFT
#pragma keywords _ FROST
#pragma vertex
void main()
{
    gl_Position = vec4(gl_VertexID == 2 ? 3 : -1, gl_VertexID == 1 ? 3 : -1, 0, 1);
}
#pragma fragment
uniform vec4 _Color;
uniform vec4 _Wind;
uniform float _Glow;
uniform int _Count;
uniform sampler2D _MainTex;
uniform vec4 _MainTex_TexelSize;
uniform vec4 _MainTex_ST;
uniform sampler2D _Cover;
uniform vec4 _Cover_TexelSize;
uniform sampler2D _Weather;
uniform vec4 _Weather_TexelSize;
uniform vec4 _Sun;
out vec4 color;
vec4 getSwatch(int strip)
{
    if (strip == 0)
        return _Color;
    if (strip == 1)
        return vec4(_Glow);
    if (strip == 2)
        return texture(_MainTex, vec2(0.5));
    if (strip == 3)
        return vec4(_MainTex_TexelSize.zw / 64.0, _MainTex_TexelSize.xy * 4.0);
    if (strip == 4)
        return _MainTex_ST / 4.0;
    if (strip == 5)
        return texture(_Weather, vec2(0.5));
    if (strip == 6)
        return vec4(_Weather_TexelSize.zw / 64.0, 0, 1);
    if (strip == 7)
        return _Sun;
#ifndef FEW
    if (strip == 8)
        return _Wind;
    if (strip == 9)
        return vec4(float(_Count) / 8.0);
    if (strip == 10)
        return texture(_Cover, vec2(0.5));
    if (strip == 11)
        return vec4(_Cover_TexelSize.zw / 64.0, _Cover_TexelSize.xy * 4.0);
#endif
    vec4 keywords = vec4(0, 0, 0, 1);
#ifdef BRIGHT
    keywords.r = 1.0;
#endif
#ifdef SOFT
    keywords.g = 1.0;
#endif
#ifdef FROST
    keywords.b = 1.0;
#endif
#ifdef AlphaTest // the plain subshader
    keywords.a = 0.5;
#endif
    return keywords;
}
void main()
{
    color = getSwatch(int(gl_FragCoord.x));
}
