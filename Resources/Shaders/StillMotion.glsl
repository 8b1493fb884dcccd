// How far surfaces have moved in the picture because the camera has.
#ifdef METAL
#define FARTHEST_DEPTH 0.0
#else
#define FARTHEST_DEPTH 1.0
#endif
#pragma vertex
#pragma include ScreenQuad.glsl
#pragma include CameraMotion.glsl
#ifdef EYE
#define EYE_PLACE quarn_StereoWorldSpaceCameraPos[EYE]
#else
uniform vec4 _WorldSpaceCameraPos;
#define EYE_PLACE _WorldSpaceCameraPos
#endif
out vec2 inPicture; // from 0 to 1, of each eye's
out vec4 start; // where the pixel was, were its surface where depth is 0
flat out vec4 way; // from there to where it is 1
out vec4 sky; // where the pixel was, were it endlessly far away
/// Numbers in the space of the world would lose small motions far away from its origin.
mat4 fromEye(mat4 fromWorld)
{
    fromWorld[3] = fromWorld * vec4(EYE_PLACE.xyz, 1);
    return fromWorld;
}
void main()
{
    drawScreenQuad();
    inPicture = in_POSITION0.xy;
    mat4 toPrevious = fromEye(PREVIOUS_VP), toSight = inverse(fromEye(PRESENT_VP));
    vec4 begin = toSight * vec4(inPicture * 2.0 - 1.0, 0, 1);
    start = toPrevious * begin;
    way = toPrevious * toSight[2];
    sky = toPrevious * vec4((begin + toSight[2] * FARTHEST_DEPTH).xyz, 0);
}
#pragma fragment
#pragma include StereoImage.glsl
uniform IMAGE_SAMPLER _CameraDepthTexture;
in vec2 texCoord, inPicture;
in vec4 start;
flat in vec4 way;
in vec4 sky;
out vec4 color;
void main()
{
    float depth = texture(_CameraDepthTexture, inSlice(texCoord)).r;
#ifdef WRITES_DEPTH
    gl_FragDepth = depth;
#endif
    // The sky stays where it is, however far the camera goes. Without perspective there is no such place.
    vec4 previous = depth == FARTHEST_DEPTH && sky.w != 0.0 ? sky : start + way * depth;
    color = vec4(inPicture - (previous.xy / previous.w * 0.5 + 0.5), 0, 1);
}
