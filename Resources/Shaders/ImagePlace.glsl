// Where a vertex is in the camera's image.
uniform vec4 _ProjectionParams;
// From 0 to 1, once z has divided it. Some images are drawn upside down, and gl_FragCoord with them.
vec3 getPlaceInImage(vec4 position)
{
    vec3 place = vec3((vec2(position.x, position.y * _ProjectionParams.x) + position.w) * 0.5, position.w);
#ifdef QUARN_SINGLE_PASS_STEREO
    place.xy = place.xy * quarn_StereoScaleOffset[EYE].xy + place.z * quarn_StereoScaleOffset[EYE].zw;
#endif
    return place;
}
