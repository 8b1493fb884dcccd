// The first sample of each pixel becomes depth.
#pragma shader Hidden/BlitToDepth_MSAA
#pragma property _MainTex texture white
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
uniform sampler2DMS _MainTex;
#endif
in vec2 uv;
out vec4 color;
void main()
{
#ifdef METAL
    discard; // these texts know no samples: the depth stays as it was
#else
    color = vec4(0);
    gl_FragDepth = texelFetch(_MainTex, ivec2(uv * vec2(textureSize(_MainTex))), 0).r;
#endif
}
