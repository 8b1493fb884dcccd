// For textures as large as the camera's image. Where eyes are drawn into slices, these have a slice for each.
#ifdef STEREO_INSTANCING_ON
#define IMAGE_SAMPLER sampler2DArray
flat in int slice;
vec3 inSlice(vec2 uv) { return vec3(uv, float(slice)); }
#else
#define IMAGE_SAMPLER sampler2D
vec2 inSlice(vec2 uv) { return uv; }
#endif
