// What a lamp's own shadow map leaves of its light at a place. Comes after ShadowFade.glsl.
// Soft shadows are read half a texel around the place. A number tells: keywords would double all variants.
#if defined(SHADOWS_CUBE) || defined(SHADOWS_DEPTH)
uniform vec4 _ShadowOffsets0, _ShadowOffsets1, _ShadowOffsets2, _ShadowOffsets3;
bool isSoft() { return _ShadowOffsets0.w > 0.0; }
#endif
#ifdef SHADOWS_CUBE
uniform samplerCubeShadow _ShadowMapTexture;
uniform vec4 _LightPositionRange, _LightProjectionParams;
float getShadow(vec3 place, float depth)
{
    vec3 way = place - _LightPositionRange.xyz;
    vec3 size = abs(way);
    // Surfaces mustn't throw shadows on themselves. In coarse maps, their depth may be that of two texels away.
    float nearness = min(_LightProjectionParams.w, 1.0 - 8.0 * _ShadowOffsets3.x);
    float inMap = max(max(size.x, max(size.y, size.z)) - _LightProjectionParams.z, 0.00001) * nearness;
    inMap = _LightProjectionParams.y / inMap - _LightProjectionParams.x;
#ifdef METAL
    inMap = 1.0 - inMap; // near things have a greater depth
#endif
    float light = texture(_ShadowMapTexture, vec4(way, inMap));
    if (isSoft())
    {
        float near = max(size.x, max(size.y, size.z)) * 2.0 * _ShadowOffsets3.x;
        light = (texture(_ShadowMapTexture, vec4(way + vec3(near, near, near), inMap)) +
                 texture(_ShadowMapTexture, vec4(way + vec3(near, -near, -near), inMap)) +
                 texture(_ShadowMapTexture, vec4(way + vec3(-near, near, -near), inMap)) +
                 texture(_ShadowMapTexture, vec4(way + vec3(-near, -near, near), inMap))) * 0.25;
    }
    return fadeShadow(light, place, depth);
}
#elif defined(SHADOWS_DEPTH)
uniform sampler2DShadow _ShadowMapTexture;
uniform mat4 quarn_WorldToShadow0;
float getShadow(vec3 place, float depth)
{
    vec4 coord = quarn_WorldToShadow0 * vec4(place, 1);
    vec3 inMap = coord.xyz / coord.w;
    float light = texture(_ShadowMapTexture, inMap);
    if (isSoft())
        light = (texture(_ShadowMapTexture, inMap + _ShadowOffsets0.xyz) +
                 texture(_ShadowMapTexture, inMap + _ShadowOffsets1.xyz) +
                 texture(_ShadowMapTexture, inMap + _ShadowOffsets2.xyz) +
                 texture(_ShadowMapTexture, inMap + _ShadowOffsets3.xyz)) * 0.25;
    return fadeShadow(light, place, depth);
}
#else
float getShadow(vec3 place, float depth) { return 1.0; }
#endif
