// Makes the same texture as DepthNormals.shader, from surfaces that were drawn before.
#pragma shader Hidden/Internal-CombineDepthNormals
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma pass
#pragma state zWrite Off zTest Always culling Off
#pragma vertex
#pragma include ScreenWay.glsl
flat out vec3 right, up, ahead;
void main()
{
    drawScreenQuadWithWay();
    right = TO_WORLD[0].xyz;
    up = TO_WORLD[1].xyz;
    ahead = TO_WORLD[2].xyz;
}
#pragma fragment
#pragma include ScreenPlace.glsl
#pragma include DepthNormals.glsl
uniform IMAGE_SAMPLER _CameraGBufferTexture2;
uniform vec4 _ProjectionParams;
flat in vec3 right, up, ahead;
out vec4 color;
void main()
{
    vec3 normal = normalize(texture(_CameraGBufferTexture2, inSlice(texCoord)).xyz * 2.0 - 1.0);
    normal = vec3(dot(normal, right), dot(normal, up), -dot(normal, ahead));
    bool isBackground = getDepth(texCoord) == 1.0;
    color = isBackground ? vec4(0.5, 0.5, 1, 1) : packDepthNormal(findPlace().w / _ProjectionParams.z, normal);
}
