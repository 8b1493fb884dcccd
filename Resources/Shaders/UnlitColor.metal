#include <metal_stdlib>
using namespace metal;

struct VertexGlobals
{
    float4x4 quarn_ObjectToWorld;
    float4x4 quarn_MatrixVP;
};
struct FragmentGlobals
{
    float4 _Color;
};
struct VertexIn
{
    float3 POSITION [[attribute(0)]];
};
struct VertexOut
{
    float4 position [[position]];
};

vertex VertexOut UnlitVertex(VertexIn in [[stage_in]], constant VertexGlobals& vertexGlobals [[buffer(0)]])
{
    VertexOut out;
    out.position = vertexGlobals.quarn_MatrixVP * (vertexGlobals.quarn_ObjectToWorld * float4(in.POSITION, 1));
    return out;
}

fragment float4 UnlitFragment(VertexOut in [[stage_in]], constant FragmentGlobals& fragmentGlobals [[buffer(0)]])
{
    return float4(fragmentGlobals._Color.rgb, 1);
}
