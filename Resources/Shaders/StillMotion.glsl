// How far surfaces have moved in the picture because the camera has.
#pragma vertex
#pragma include ScreenQuad.glsl
#pragma include CameraMotion.glsl
out vec2 inPicture; // from 0 to 1, of each eye's
out vec4 start; // where the pixel was, were its surface where depth is 0
flat out vec4 way; // from there to where it is 1
void main()
{
    drawScreenQuad();
    inPicture = in_POSITION0.xy;
    mat4 toPrevious = PREVIOUS_VP * inverse(PRESENT_VP);
    start = toPrevious * vec4(inPicture * 2.0 - 1.0, 0, 1);
    way = toPrevious[2];
}
#pragma fragment
#pragma include StereoImage.glsl
uniform IMAGE_SAMPLER _CameraDepthTexture;
in vec2 texCoord, inPicture;
in vec4 start;
flat in vec4 way;
out vec4 color;
void main()
{
    float depth = texture(_CameraDepthTexture, inSlice(texCoord)).r;
#ifdef WRITES_DEPTH
    gl_FragDepth = depth;
#endif
    vec4 previous = start + way * depth;
    color = vec4(inPicture - (previous.xy / previous.w * 0.5 + 0.5), 0, 1);
}
