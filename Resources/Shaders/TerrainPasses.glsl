// How the ground is drawn: in the light of the sun and of all that is around, or was baked, then in that of each lamp. It
// throws shadows.
#pragma property _Gray color 0.5 0.5 0.5 1
#pragma keywords _ INSTANCING_ON
#pragma keywords _ _ALPHATEST_ON
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma pass Sun
#pragma tag LIGHTMODE ForwardBase
#pragma keywords _ SHADOWS_SCREEN
#pragma keywords _ DYNAMICLIGHTMAP_ON LIGHTMAP_ON LIGHTMAP_ON+LIGHTMAP_SHADOW_MIXING LIGHTMAP_ON+LIGHTMAP_SHADOW_MIXING+SHADOWS_SHADOWMASK LIGHTMAP_ON+DYNAMICLIGHTMAP_ON
#pragma vertex
#pragma include TerrainLitVertex.glsl
#pragma fragment
#pragma include TerrainSurface.glsl
#pragma include TerrainBumps.glsl
#pragma include Fog.glsl
#pragma include LightAround.glsl
#pragma include FurtherLamps.glsl
uniform vec4 _WorldSpaceLightPos0, _LightColor0, _LightShadowData;
#pragma include BakedLight.glsl
#pragma include RealtimeLight.glsl
#pragma include ShadowFade.glsl
#pragma include ImageShadow.glsl
in vec3 place, normal;
in vec2 uv, lightmapCoord;
out vec4 color;
void main()
{
    cutHoles(uv);
    vec3 n = getBumpyNormal(normalize(normal), uv);
    vec3 sun = _LightColor0.rgb * max(dot(n, _WorldSpaceLightPos0.xyz), 0.0);
    float shadow = getImageShadow(), fade = 1.0;
#ifdef SHADOWS_SCREEN
    fade = getShadowFade(place, getDepth());
#endif
#ifdef LIGHTMAP_ON
    vec3 light = getBakedLightAndSun(lightmapCoord, n, sun, shadow, fade) + getRealtimeLight();
#elif defined(DYNAMICLIGHTMAP_ON)
    vec3 light = getRealtimeLight() + sun * shadow + getFurtherLamps(place, n);
#else
    vec3 light = getLightAround(n) + sun * shadow + getFurtherLamps(place, n);
#endif
    vec3 surface = getSurface(uv) * light;
    color = vec4(mix(quarn_FogColor.rgb * getShare(uv), surface, getClearness()), 1);
}
#pragma pass Lamp
#pragma tag LIGHTMODE ForwardAdd
#pragma state srcBlend One destBlend One destBlendAlpha One zWrite Off
#pragma keywords POINT POINT+SHADOWS_CUBE POINT_COOKIE POINT_COOKIE+SHADOWS_CUBE SPOT SPOT+SHADOWS_DEPTH DIRECTIONAL DIRECTIONAL+SHADOWS_SCREEN DIRECTIONAL_COOKIE DIRECTIONAL_COOKIE+SHADOWS_SCREEN
#pragma vertex
#pragma include TerrainLitVertex.glsl
#pragma fragment
#pragma include TerrainSurface.glsl
#pragma include TerrainBumps.glsl
#pragma include Fog.glsl
#pragma include LampLight.glsl
#pragma include BakedLight.glsl
in vec3 place, normal;
in vec2 uv, lightmapCoord;
out vec4 color;
void main()
{
    cutHoles(uv);
    vec3 light = getLampLight(place, getBumpyNormal(normalize(normal), uv), getBakedShadow(lightmapCoord));
    color = vec4(getSurface(uv) * light * getClearness(), 0);
}
#pragma pass Shadow
#pragma tag LIGHTMODE ShadowCaster
#pragma vertex
#pragma include TerrainVertex.glsl
#pragma include ShadowVertex.glsl
out vec2 uv;
void main()
{
    SELECT_EYE
    uv = getUV();
    vec3 place = (quarn_ObjectToWorld * vec4(getPosition(), 1)).xyz;
    gl_Position = getShadowPosition(place, getNormal());
}
#pragma fragment
#pragma include TerrainSurface.glsl
in vec2 uv;
out vec4 color;
void main()
{
    cutHoles(uv);
    color = vec4(0);
}
