// An image effect: what is far away turns red.
#pragma shader Haze
#pragma property _MainTex texture white
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma pass
#pragma state zTest Always zWrite Off culling Off
#pragma vertex
#pragma include ../../../Resources/Shaders/StereoVertex.glsl
uniform vec4 _MainTex_ST;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
out vec2 uv;
void main()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * vec4(in_POSITION0, 1);
    uv = in_TEXCOORD0 * _MainTex_ST.xy + _MainTex_ST.zw;
}
#pragma fragment
#pragma include ../../../Resources/Shaders/StereoImage.glsl
uniform IMAGE_SAMPLER _MainTex;
uniform IMAGE_SAMPLER _CameraDepthTexture;
uniform vec4 _ZBufferParams;
in vec2 uv;
out vec4 color;
void main()
{
    float distance = 1.0 / (_ZBufferParams.z * texture(_CameraDepthTexture, inSlice(uv)).r + _ZBufferParams.w);
    color = mix(vec4(1, 0, 0, 1), texture(_MainTex, inSlice(uv)), exp(-distance * 0.2));
}
