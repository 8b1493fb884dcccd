// For vertices that cover a part of the screen, or of each eye's picture. texCoord is for textures as large as the target.
#pragma include StereoVertex.glsl
in vec3 in_POSITION0; // from 0 to 1
out vec2 texCoord;
void drawScreenQuad()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * vec4(in_POSITION0, 1);
    texCoord = in_POSITION0.xy;
#ifdef QUARN_SINGLE_PASS_STEREO
    texCoord = texCoord * quarn_StereoScaleOffset[EYE].xy + quarn_StereoScaleOffset[EYE].zw;
#endif
}
