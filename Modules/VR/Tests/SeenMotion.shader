// Shows how far the surfaces behind it have moved.
#pragma shader SeenMotion
#pragma tag QUEUE Transparent
#pragma state culling Off zTest Always
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma pass
#pragma vertex
#pragma include ../../../Resources/Shaders/StereoVertex.glsl
#pragma include ../../../Resources/Shaders/ImagePlace.glsl
uniform mat4 quarn_ObjectToWorld;
in vec3 in_POSITION0;
out vec3 inImage;
void main()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    inImage = getPlaceInImage(gl_Position);
}
#pragma fragment
#pragma include ../../../Resources/Shaders/StereoImage.glsl
uniform IMAGE_SAMPLER _CameraMotionVectorsTexture;
in vec3 inImage;
out vec4 color;
void main()
{
    vec2 motion = texture(_CameraMotionVectorsTexture, inSlice(inImage.xy / inImage.z)).xy;
    color = vec4(motion * 12.0 + 0.5, 0, 1);
}
