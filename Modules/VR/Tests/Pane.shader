// Green glass.
#pragma shader Pane
#pragma tag QUEUE Transparent
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma grab _Behind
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
    inImage = getPlaceInGrab(gl_Position);
}
#pragma fragment
#pragma include ../../../Resources/Shaders/StereoImage.glsl
uniform IMAGE_SAMPLER _Behind;
in vec3 inImage;
out vec4 color;
void main()
{
    color = texture(_Behind, inSlice(inImage.xy / inImage.z)) * vec4(0.5, 1, 0.5, 1);
}
