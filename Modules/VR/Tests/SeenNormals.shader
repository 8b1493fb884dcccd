// Shows where the surfaces behind it turn, the brighter the nearer they are.
#pragma shader SeenNormals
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
#pragma include ../../../Resources/Shaders/DepthNormals.glsl
uniform IMAGE_SAMPLER _CameraDepthNormalsTexture;
in vec3 inImage;
out vec4 color;
void main()
{
    vec4 stored = texture(_CameraDepthNormalsTexture, inSlice(inImage.xy / inImage.z));
    color = vec4((unpackNormal(stored) * 0.5 + 0.5) * (1.0 - unpackDepth(stored)), 1);
}
