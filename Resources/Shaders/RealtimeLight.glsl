// The light that goes from surface to surface, as it is worked out while the game runs. Surfaces that have it get no other
// light from around them, but may have baked light, too. It goes with the keyword DYNAMICLIGHTMAP_ON. With that, the
// vertex shader tells where in the lightmap the surface is.
#ifdef DYNAMICLIGHTMAP_ON
uniform sampler2D quarn_DynamicLightmap;
uniform vec4 quarn_DynamicLightmap_HDR;
in vec2 realtimeCoord;
vec3 getRealtimeLight()
{
    vec4 light = texture(quarn_DynamicLightmap, realtimeCoord);
    return pow(light.rgb * light.a * quarn_DynamicLightmap_HDR.x, vec3(quarn_DynamicLightmap_HDR.y));
}
#else
vec3 getRealtimeLight() { return vec3(0); }
#endif
