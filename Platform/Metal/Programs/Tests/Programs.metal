// What the tests of programs and pipelines draw with.
#include <metal_stdlib>
using namespace metal;

struct VertexIn
{
    float4 position [[attribute(0)]];
    float2 uv [[attribute(3)]];
    float4 color [[attribute(5)]];
};

struct VertexOut
{
    float4 position [[position]];
    float4 color;
};

vertex VertexOut Place(VertexIn in [[stage_in]])
{
    VertexOut out;
    out.position = in.position;
    out.color = in.color + float4(in.uv, 0, 0);
    return out;
}

fragment float4 Color(VertexOut in [[stage_in]])
{
    return in.color;
}
