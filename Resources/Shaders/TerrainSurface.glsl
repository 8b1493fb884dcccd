// The ground's colour, of its layers or of the base map. There is none in holes.
#ifdef TERRAIN_DETAILS
uniform sampler2D _MainTex;
uniform float _Cutoff;
in vec4 tint;
#elif defined(_ALPHATEST_ON)
uniform sampler2D _TerrainHolesTexture;
#endif
void cutHoles(vec2 uv)
{
#ifdef TERRAIN_DETAILS
    if (texture(_MainTex, uv).a * tint.a < _Cutoff)
        discard;
#elif defined(_ALPHATEST_ON)
    if (texture(_TerrainHolesTexture, uv).r < 0.5)
        discard;
#endif
}
#ifndef TERRAIN_LAYERS
float getShare(vec2 uv) { return 1.0; }
#endif
#ifdef TERRAIN_DETAILS
vec3 getSurface(vec2 uv) { return texture(_MainTex, uv).rgb * tint.rgb; }
#elif defined(TERRAIN_LAYERS)
uniform sampler2D _Control, _Splat0, _Splat1, _Splat2, _Splat3;
uniform vec4 _Control_TexelSize, _Splat0_ST, _Splat1_ST, _Splat2_ST, _Splat3_ST;
uniform vec4 _DiffuseRemapScale0, _DiffuseRemapScale1, _DiffuseRemapScale2, _DiffuseRemapScale3;
vec4 getWeights(vec2 uv)
{
    // The outermost texels lie on the border.
    return texture(_Control, (uv * (_Control_TexelSize.zw - 1.0) + 0.5) * _Control_TexelSize.xy);
}
// How much of the ground these layers are. Others add the rest.
float getShare(vec2 uv) { return dot(getWeights(uv), vec4(1)); }
vec3 getSurface(vec2 uv)
{
    vec4 weights = getWeights(uv);
    return texture(_Splat0, uv * _Splat0_ST.xy + _Splat0_ST.zw).rgb * _DiffuseRemapScale0.rgb * weights.r +
           texture(_Splat1, uv * _Splat1_ST.xy + _Splat1_ST.zw).rgb * _DiffuseRemapScale1.rgb * weights.g +
           texture(_Splat2, uv * _Splat2_ST.xy + _Splat2_ST.zw).rgb * _DiffuseRemapScale2.rgb * weights.b +
           texture(_Splat3, uv * _Splat3_ST.xy + _Splat3_ST.zw).rgb * _DiffuseRemapScale3.rgb * weights.a;
}
#else
uniform sampler2D _MainTex;
uniform vec4 _MainTex_ST;
vec3 getSurface(vec2 uv) { return texture(_MainTex, uv * _MainTex_ST.xy + _MainTex_ST.zw).rgb; }
#endif
