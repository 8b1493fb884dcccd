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
uniform vec4 _DiffuseRemapOffset0, _DiffuseRemapOffset1, _DiffuseRemapOffset2, _DiffuseRemapOffset3;
vec4 getWeights(vec2 uv)
{
    // The outermost texels lie on the border.
    return texture(_Control, (uv * (_Control_TexelSize.zw - 1.0) + 0.5) * _Control_TexelSize.xy);
}
// How much of the ground these layers are. Others add the rest.
float getShare(vec2 uv) { return dot(getWeights(uv), vec4(1)); }
vec3 getLayer(sampler2D layer, vec4 place, vec4 range, vec4 darkest, vec2 uv)
{
    return texture(layer, uv * place.xy + place.zw).rgb * range.rgb + darkest.rgb;
}
vec3 getSurface(vec2 uv)
{
    vec4 weights = getWeights(uv);
    return getLayer(_Splat0, _Splat0_ST, _DiffuseRemapScale0, _DiffuseRemapOffset0, uv) * weights.r +
           getLayer(_Splat1, _Splat1_ST, _DiffuseRemapScale1, _DiffuseRemapOffset1, uv) * weights.g +
           getLayer(_Splat2, _Splat2_ST, _DiffuseRemapScale2, _DiffuseRemapOffset2, uv) * weights.b +
           getLayer(_Splat3, _Splat3_ST, _DiffuseRemapScale3, _DiffuseRemapOffset3, uv) * weights.a;
}
#else
uniform sampler2D _MainTex;
uniform vec4 _MainTex_ST;
vec3 getSurface(vec2 uv) { return texture(_MainTex, uv * _MainTex_ST.xy + _MainTex_ST.zw).rgb; }
#endif
