// Lays a film over what is drawn, or behind it.
#pragma shader Hidden/VideoComposite
#pragma property _MainTex texture white
#pragma property _AlphaParam float 1
#pragma property _RightEyeUVOffset vector 0 0 0 0
#pragma tag QUEUE Transparent
#pragma pass Default
#pragma state zWrite Off culling Off srcBlend SrcAlpha destBlend OneMinusSrcAlpha srcBlendAlpha One destBlendAlpha OneMinusSrcAlpha
#pragma keywords _ QUARN_SINGLE_PASS_STEREO STEREO_INSTANCING_ON
#pragma vertex
#pragma include StereoVertex.glsl
#ifndef EYE
uniform int quarn_StereoEyeIndex;
#define EYE quarn_StereoEyeIndex
#endif
uniform mat4 quarn_ObjectToWorld;
uniform vec4 _MainTex_ST;
uniform vec4 _RightEyeUVOffset;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
out vec2 uv;
void main()
{
    SELECT_EYE
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    uv = in_TEXCOORD0 * _MainTex_ST.xy + _MainTex_ST.zw + _RightEyeUVOffset.xy * EYE;
}
#pragma fragment
uniform sampler2D _MainTex;
uniform float _AlphaParam;
in vec2 uv;
out vec4 color;
void main()
{
    color = texture(_MainTex, uv);
    color.a *= _AlphaParam;
}
