// Coloured shapes, from vertices or without any.
#include <metal_stdlib>
using namespace metal;

struct Object
{
    float4x4 toWorld;
};

struct Tints
{
    float strength;
    float4 tint;
};

struct VertexIn
{
    float3 position [[attribute(0)]];
    float4 color [[attribute(1)]];
};

struct VertexOut
{
    float4 position [[position]];
    float4 color;
};

vertex VertexOut DrawVertex(VertexIn in [[stage_in]], constant Object& object [[buffer(0)]])
{
    VertexOut out;
    out.position = object.toWorld * float4(in.position, 1);
    out.color = in.color;
    return out;
}

// Covers all. The triangle runs counterclockwise.
vertex VertexOut DrawScreen(uint place [[vertex_id]])
{
    VertexOut out;
    out.position = float4(place == 1 ? 3 : -1, place == 2 ? 3 : -1, 0.5, 1);
    out.color = float4(1, 1, 1, 1);
    return out;
}

// One row of pixels for each instance, of eight.
vertex VertexOut DrawRow(uint place [[vertex_id]], uint instance [[instance_id]], constant uint4* rows [[buffer(0)]])
{
    VertexOut out;
    const float edge = 1 - float(rows[instance].x) / 4;
    out.position = float4(place % 2 == 0 ? -1 : 1, place < 2 ? edge : edge - 0.25, 0.5, 1);
    out.color = float4(1, 1, 1, 1);
    return out;
}

fragment float4 DrawColor(VertexOut in [[stage_in]], constant Tints& tints [[buffer(0)]])
{
    return in.color * tints.strength * tints.tint;
}

fragment float4 DrawBuffer(VertexOut in [[stage_in]], const device float4* colors [[buffer(3)]])
{
    return colors[1];
}

fragment float4 DrawTexture(VertexOut in [[stage_in]], texture2d<float> image [[texture(2)]],
                            sampler smooth [[sampler(1)]])
{
    return image.sample(smooth, float2(0.5, 0.5));
}
