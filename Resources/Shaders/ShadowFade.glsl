// How far the shadows of this frame have faded at a place: 0 is not at all. The depth is the distance before the camera.
uniform vec4 quarn_ShadowFadeCenterAndType;
float getShadowFade(vec3 place, float depth)
{
    float way = mix(depth, distance(place, quarn_ShadowFadeCenterAndType.xyz), quarn_ShadowFadeCenterAndType.w);
    return clamp(way * _LightShadowData.z + _LightShadowData.w, 0.0, 1.0);
}
/// Fades a shadow. `light` is the share of the light that the shadow map lets through.
float fadeShadow(float light, vec3 place, float depth)
{
    return min(mix(_LightShadowData.x, 1.0, light) + getShadowFade(place, depth), 1.0);
}
