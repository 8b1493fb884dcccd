#include <metal_stdlib>
using namespace metal;

struct VertexGlobals
{
    float4x4 quarn_ObjectToWorld;
    float4x4 quarn_MatrixVP;
    float4 _MainTex_ST;
};
struct VertexIn
{
    float3 POSITION [[attribute(0)]];
    float3 NORMAL [[attribute(1)]];
    float2 TEXCOORD0 [[attribute(2)]];
};
struct VertexOut
{
    float4 position [[position]];
    float3 place;
    float3 normal;
    float2 uv;
};

vertex VertexOut LitVertex(VertexIn in [[stage_in]], constant VertexGlobals& vertexGlobals [[buffer(0)]])
{
    const float4 place = vertexGlobals.quarn_ObjectToWorld * float4(in.POSITION, 1);
    VertexOut out;
    out.position = vertexGlobals.quarn_MatrixVP * place;
    out.place = place.xyz;
    out.normal = (vertexGlobals.quarn_ObjectToWorld * float4(in.NORMAL, 0)).xyz;
    out.uv = in.TEXCOORD0 * vertexGlobals._MainTex_ST.xy + vertexGlobals._MainTex_ST.zw;
    return out;
}

struct FragmentGlobals
{
    float4 _Color;
    float4 _WorldSpaceLightPos0;
    float4 _LightColor0;
    float4 quarn_SHAr;
    float4 quarn_SHAg;
    float4 quarn_SHAb;
};

fragment float4 LitFragment(VertexOut in [[stage_in]], constant FragmentGlobals& fragmentGlobals [[buffer(0)]],
                            texture2d<float> _MainTex [[texture(0)]], sampler sampler_MainTex [[sampler(0)]])
{
    const float3 around = float3(fragmentGlobals.quarn_SHAr.w, fragmentGlobals.quarn_SHAg.w, fragmentGlobals.quarn_SHAb.w);
    const float facing = max(dot(normalize(in.normal), fragmentGlobals._WorldSpaceLightPos0.xyz), 0.0);
    const float3 light = around + fragmentGlobals._LightColor0.rgb * facing;
    return _MainTex.sample(sampler_MainTex, in.uv) * fragmentGlobals._Color * float4(light, 1);
}
