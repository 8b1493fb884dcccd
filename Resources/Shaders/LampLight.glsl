// The light of a lamp, or of a further sun, on a surface. Its baked shadow is 1 where there is none. Comes after Fog.glsl.
uniform sampler2D _LightTextureB0;
#ifdef POINT_COOKIE
uniform samplerCube _LightTexture0;
#else
uniform sampler2D _LightTexture0;
#endif
uniform vec4 _WorldSpaceLightPos0, _LightColor0, _LightShadowData;
uniform mat4 quarn_WorldToLight;
#pragma include ShadowFade.glsl
#ifdef SHADOWS_SCREEN
#pragma include ImageShadow.glsl
uniform vec4 _ShadowOffsets1;
float getShadow(vec3 place, float depth) { return getImageShadow(); }
#else
#pragma include LampShadow.glsl
#endif
float getLampShadow(vec3 place, float baked)
{
    float depth = getDepth(), drawn = getShadow(place, depth);
#if defined(SHADOWS_SCREEN) || defined(SHADOWS_DEPTH) || defined(SHADOWS_CUBE)
    if (_ShadowOffsets1.w > 0.0) // baked shadows begin where the drawn ones end, which have faded as much
        return drawn + mix(1.0, baked, getShadowFade(place, depth)) - 1.0;
#endif
    return min(drawn, baked);
}
vec3 getLampLight(vec3 place, vec3 normal, float bakedShadow)
{
    vec4 inLight = quarn_WorldToLight * vec4(place, 1);
    float falloff = 1.0;
#ifdef POINT
    falloff = texture(_LightTexture0, vec2(dot(inLight.xyz, inLight.xyz))).r;
#elif defined(POINT_COOKIE)
    falloff = texture(_LightTexture0, inLight.xyz).a * texture(_LightTextureB0, vec2(dot(inLight.xyz, inLight.xyz))).r;
#elif defined(DIRECTIONAL_COOKIE)
    falloff = texture(_LightTexture0, inLight.xy).a;
#elif defined(SPOT)
    vec2 inCone = inLight.xy / inLight.w;
    falloff = texture(_LightTexture0, inCone + 0.5).a;
    // Beside the cone, shaders would read the smallest level, which has no dark edge, or the cookie once more.
    if (inLight.z <= 0.0 || max(abs(inCone.x), abs(inCone.y)) > 0.5)
        falloff = 0.0;
    falloff *= texture(_LightTextureB0, vec2(dot(inLight.xyz, inLight.xyz))).r;
#endif
    vec3 toLight = normalize(_WorldSpaceLightPos0.xyz - place * _WorldSpaceLightPos0.w);
    float light = max(dot(normal, toLight), 0.0) * getLampShadow(place, bakedShadow);
    return _LightColor0.rgb * (falloff * light);
}
