// What the light on the ground wants to know.
#pragma include TerrainVertex.glsl
out vec3 place, normal, inImage;
out vec2 uv, lightmapCoord;
void main()
{
    SELECT_EYE
    normal = getNormal();
    uv = getUV();
    lightmapCoord = getLightmapCoord();
    place = (quarn_ObjectToWorld * vec4(getPosition(), 1)).xyz;
    gl_Position = quarn_MatrixVP * vec4(place, 1);
    inImage = getPlaceInImage(gl_Position);
}
