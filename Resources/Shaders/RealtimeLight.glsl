// The light that goes from surface to surface, as it is worked out while the game runs. It goes with a line of keywords,
// "#pragma keywords _ DYNAMICLIGHTMAP_ON": surfaces that have it get no other light from around them.
uniform sampler2D quarn_DynamicLightmap;
uniform vec4 quarn_DynamicLightmap_HDR;
vec3 getRealtimeLight(vec2 coord)
{
    vec4 light = texture(quarn_DynamicLightmap, coord);
    return pow(light.rgb * light.a * quarn_DynamicLightmap_HDR.x, vec3(quarn_DynamicLightmap_HDR.y));
}
