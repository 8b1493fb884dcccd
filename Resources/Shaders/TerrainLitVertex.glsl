// What the light on the ground needs from its vertices.
#pragma include TerrainVertex.glsl
uniform vec4 quarn_LightmapST;
out vec3 place, normal, inImage;
out vec2 uv, lightmapCoord;
#ifdef DYNAMICLIGHTMAP_ON
uniform vec4 quarn_DynamicLightmapST;
out vec2 realtimeCoord;
#endif
void main()
{
    SELECT_EYE
    normal = getNormal();
    uv = getUV();
    lightmapCoord = getGroundUV() * quarn_LightmapST.xy + quarn_LightmapST.zw;
#ifdef DYNAMICLIGHTMAP_ON
    realtimeCoord = getGroundUV() * quarn_DynamicLightmapST.xy + quarn_DynamicLightmapST.zw;
#endif
    place = (quarn_ObjectToWorld * vec4(getPosition(), 1)).xyz;
    gl_Position = quarn_MatrixVP * vec4(place, 1);
    inImage = getPlaceInImage(gl_Position);
}
