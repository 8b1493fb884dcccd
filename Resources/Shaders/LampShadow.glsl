// What a lamp's own shadow map leaves of its light at a place.
#ifdef SHADOWS_CUBE
uniform samplerCubeShadow _ShadowMapTexture;
uniform vec4 _LightPositionRange, _LightProjectionParams;
float getShadow(vec3 place)
{
    vec3 way = place - _LightPositionRange.xyz;
    vec3 size = abs(way);
    float depth = max(max(size.x, max(size.y, size.z)) - _LightProjectionParams.z, 0.00001) * _LightProjectionParams.w;
    depth = _LightProjectionParams.y / depth - _LightProjectionParams.x;
#ifdef METAL
    depth = 1.0 - depth; // near things have the greater one
#endif
    return mix(_LightShadowData.x, 1.0, texture(_ShadowMapTexture, vec4(way, depth)));
}
#elif defined(SHADOWS_DEPTH)
uniform sampler2DShadow _ShadowMapTexture;
uniform mat4 quarn_WorldToShadow0;
float getShadow(vec3 place)
{
    vec4 coord = quarn_WorldToShadow0 * vec4(place, 1);
    return mix(_LightShadowData.x, 1.0, texture(_ShadowMapTexture, coord.xyz / coord.w));
}
#else
float getShadow(vec3 place) { return 1.0; }
#endif
