// Where a vertex is in the camera's image.
uniform vec4 _ProjectionParams;
vec3 toImage(vec4 position, float upwards)
{
    vec3 place = vec3((vec2(position.x, position.y * upwards) + position.w) * 0.5, position.w);
#ifdef QUARN_SINGLE_PASS_STEREO
    place.xy = place.xy * quarn_StereoScaleOffset[EYE].xy + place.z * quarn_StereoScaleOffset[EYE].zw;
#endif
    return place;
}
// From 0 to 1, once z has divided it. Some images are drawn upside down, and gl_FragCoord with them.
vec3 getPlaceInImage(vec4 position) { return toImage(position, _ProjectionParams.x); }
// The same in what a grab has copied, be it from a texture or from the window.
#ifdef METAL
vec3 getPlaceInGrab(vec4 position) { return toImage(position, -1.0); }
#else
vec3 getPlaceInGrab(vec4 position) { return toImage(position, 1.0); }
#endif
// What is added to that place, for waves: upwards is upwards in all images.
#ifdef METAL
vec2 getWayInGrab(vec2 way) { return vec2(way.x, -way.y * _ProjectionParams.x); }
#else
vec2 getWayInGrab(vec2 way) { return way; }
#endif
