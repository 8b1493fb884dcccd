#include <metal_stdlib>
using namespace metal;

struct VertexGlobals
{
    float4x4 quarn_ObjectToWorld;
    float4x4 quarn_MatrixVP;
    float4 _MainTex_ST;
};
struct FragmentGlobals
{
    float4 _Color;
};
struct VertexIn
{
    float3 POSITION [[attribute(0)]];
    float2 TEXCOORD0 [[attribute(1)]];
};
struct VertexOut
{
    float4 position [[position]];
    float2 uv;
};

vertex VertexOut BlitVertex(VertexIn in [[stage_in]], constant VertexGlobals& vertexGlobals [[buffer(0)]])
{
    VertexOut out;
    out.position = vertexGlobals.quarn_MatrixVP * (vertexGlobals.quarn_ObjectToWorld * float4(in.POSITION, 1));
    out.uv = in.TEXCOORD0 * vertexGlobals._MainTex_ST.xy + vertexGlobals._MainTex_ST.zw;
    return out;
}

fragment float4 BlitFragment(VertexOut in [[stage_in]], constant FragmentGlobals& fragmentGlobals [[buffer(0)]],
                             texture2d<float> _MainTex [[texture(0)]], sampler sampler_MainTex [[sampler(0)]])
{
    return _MainTex.sample(sampler_MainTex, in.uv) * fragmentGlobals._Color;
}
