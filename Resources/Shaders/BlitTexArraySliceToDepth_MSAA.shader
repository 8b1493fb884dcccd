// The first sample of each pixel in a slice becomes depth.
#pragma shader Hidden/VR/BlitTexArraySliceToDepth_MSAA
#pragma property _MainTex array white
#pragma property _ArraySliceIndex float 0
#pragma pass
#pragma state zTest Always zWrite On culling Off colMask None
#pragma vertex
uniform mat4 quarn_ObjectToWorld;
uniform mat4 quarn_MatrixVP;
uniform vec4 _MainTex_ST;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
out vec2 uv;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    uv = in_TEXCOORD0 * _MainTex_ST.xy + _MainTex_ST.zw;
}
#pragma fragment
#ifndef METAL
uniform sampler2DMSArray _MainTex;
#endif
uniform float _ArraySliceIndex;
in vec2 uv;
out vec4 color;
void main()
{
#ifdef METAL
    discard; // these texts know no samples: the depth stays as it was
#else
    color = vec4(0);
    gl_FragDepth = texelFetch(_MainTex, ivec3(uv * vec2(textureSize(_MainTex).xy), _ArraySliceIndex), 0).r;
#endif
}
