// Where the surface is that a pixel shows. ScreenWay.glsl has drawn the quad.
#pragma include StereoImage.glsl
uniform IMAGE_SAMPLER _CameraDepthTexture;
flat in vec3 start;
in vec4 way;
flat in vec4 slant;
flat in vec2 toNearness;
in vec2 texCoord;
#ifdef METAL
float getDepth(vec2 coord) { return 1.0 - texture(_CameraDepthTexture, inSlice(coord)).r; } // near things have the greater one
#else
float getDepth(vec2 coord) { return texture(_CameraDepthTexture, inSlice(coord)).r; }
#endif
/// w is the distance before the camera.
vec4 findPlace()
{
    float depth = getDepth(texCoord);
    vec4 found = (way + slant * depth) / (toNearness.x + toNearness.y * depth);
    return vec4(start + found.xyz, found.w);
}
