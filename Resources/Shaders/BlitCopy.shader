// Copies a texture, as it is unless somebody sets a colour.
#pragma shader Hidden/BlitCopy
#pragma property _MainTex texture white
#pragma property _Color color 1 1 1 1
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma pass
#pragma state zTest Always zWrite Off culling Off
#pragma vertex
#pragma include StereoVertex.glsl
uniform mat4 quarn_ObjectToWorld;
uniform vec4 _MainTex_ST;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
out vec2 uv;
void main()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    uv = in_TEXCOORD0 * _MainTex_ST.xy + _MainTex_ST.zw;
}
#pragma fragment
#pragma include StereoImage.glsl
uniform IMAGE_SAMPLER _MainTex;
uniform vec4 _Color;
in vec2 uv;
out vec4 color;
void main()
{
    color = texture(_MainTex, inSlice(uv)) * _Color;
}
