// For quads over a part of the picture: the way to what it shows. ScreenPlace.glsl goes on with it.
#pragma include ScreenQuad.glsl
#ifdef EYE
#define TO_VIEW quarn_StereoCameraInvProjection[EYE]
#define TO_WORLD quarn_StereoCameraToWorld[EYE]
#else
uniform mat4 quarn_CameraInvProjection, quarn_CameraToWorld;
#define TO_VIEW quarn_CameraInvProjection
#define TO_WORLD quarn_CameraToWorld
#endif
flat out vec3 start;
out vec4 way; // from there to what is one unit ahead; w is that unit
flat out vec4 slant; // what depth adds to it, where lines of sight don't begin at the camera: scripts set such projections
flat out vec2 toNearness;
vec4 getWay(vec3 inView) { return vec4(mat3(TO_WORLD) * vec3(inView.xy, -inView.z), -inView.z); }
void drawScreenQuadWithWay()
{
    drawScreenQuad();
    vec4 inView = TO_VIEW * vec4(in_POSITION0.xy * 2.0 - 1.0, -1, 1);
    way = getWay(inView.xyz);
    slant = getWay(TO_VIEW[2].xyz * 2.0);
    start = TO_WORLD[3].xyz;
    toNearness = vec2(inView.w, TO_VIEW[2].w * 2.0);
}
