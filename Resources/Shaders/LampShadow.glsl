// What a lamp's own shadow map leaves of its light at a place. Comes after ShadowFade.glsl.
#ifdef SHADOWS_CUBE
uniform samplerCubeShadow _ShadowMapTexture;
uniform vec4 _LightPositionRange, _LightProjectionParams;
float getShadow(vec3 place, float depth)
{
    vec3 way = place - _LightPositionRange.xyz;
    vec3 size = abs(way);
    float inMap = max(max(size.x, max(size.y, size.z)) - _LightProjectionParams.z, 0.00001) * _LightProjectionParams.w;
    inMap = _LightProjectionParams.y / inMap - _LightProjectionParams.x;
#ifdef METAL
    inMap = 1.0 - inMap; // near things have the greater one
#endif
    return fadeShadow(texture(_ShadowMapTexture, vec4(way, inMap)), place, depth);
}
#elif defined(SHADOWS_DEPTH)
uniform sampler2DShadow _ShadowMapTexture;
uniform mat4 quarn_WorldToShadow0;
float getShadow(vec3 place, float depth)
{
    vec4 coord = quarn_WorldToShadow0 * vec4(place, 1);
    return fadeShadow(texture(_ShadowMapTexture, coord.xyz / coord.w), place, depth);
}
#else
float getShadow(vec3 place, float depth) { return 1.0; }
#endif
