// What was baked onto surfaces that stand still: their light, and the shadows that they throw on each other. It goes with
// a line of keywords for the sun's pass, "#pragma keywords _ LIGHTMAP_ON LIGHTMAP_ON+LIGHTMAP_SHADOW_MIXING" and so on:
//     LIGHTMAP_ON                               baked shadows begin where the drawn ones end
//     LIGHTMAP_ON+LIGHTMAP_SHADOW_MIXING        the sun's light is baked, too
//     ... +LIGHTMAP_SHADOW_MIXING+SHADOWS_SHADOWMASK   only what moves has drawn shadows
uniform sampler2D quarn_ShadowMask; // white without one
uniform vec4 quarn_OcclusionMaskSelector;
float getBakedShadow(vec2 coord) { return dot(texture(quarn_ShadowMask, coord), quarn_OcclusionMaskSelector); }
#ifdef LIGHTMAP_ON
uniform sampler2D quarn_Lightmap, quarn_LightmapInd;
uniform vec4 quarn_Lightmap_HDR, quarn_ShadowColor;
vec3 getBakedLight(vec2 coord, vec3 normal)
{
    vec4 light = texture(quarn_Lightmap, coord), from = texture(quarn_LightmapInd, coord);
    light.rgb *= quarn_Lightmap_HDR.x * pow(mix(1.0, light.a, quarn_Lightmap_HDR.w), quarn_Lightmap_HDR.y);
    // Relative to the surface's own normal, which a bumpy one leaves. Lightmaps without directions are black there.
    return from.a > 0.0 ? light.rgb * (dot(normal, from.xyz - 0.5) + 0.5) / from.a : light.rgb;
}
/// Together with the sun's light on the surface, of which `drawn` is left by the shadows of this frame. See ShadowFade.glsl;
/// where there are none, they have faded entirely.
vec3 getBakedLightAndSun(vec2 coord, vec3 normal, vec3 sun, float drawn, float fade)
{
    vec3 baked = getBakedLight(coord, normal);
#ifdef SHADOWS_SHADOWMASK
    return baked + sun * min(drawn, getBakedShadow(coord));
#elif defined(LIGHTMAP_SHADOW_MIXING)
    return min(baked, max(baked - sun * (1.0 - drawn), quarn_ShadowColor.rgb));
#else
    return baked + sun * (drawn - fade * (1.0 - getBakedShadow(coord)));
#endif
}
#endif
