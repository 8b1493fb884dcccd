// A square of two patches, which becomes a disc when it is divided.
#include <metal_stdlib>
using namespace metal;

struct VertexIn
{
    float3 position [[attribute(0)]];
};

struct Factors
{
    half edges[3];
    half inside;
};

struct Parameters
{
    uint patches;
    uint controlPoints;
};

kernel void patchKernel(VertexIn in [[stage_in]], device float4* points [[buffer(1)]],
                        device Factors* factors [[buffer(2)]], constant Parameters& parameters [[buffer(3)]],
                        constant float4& scale [[buffer(0)]], uint2 place [[thread_position_in_grid]])
{
    if (place.x >= parameters.patches * parameters.controlPoints)
        return;
    points[place.x] = float4(in.position, 1) * scale;
    const uint patch = place.x / parameters.controlPoints;
    for (int i = 0; i < 3; ++i)
        factors[patch].edges[i] = 8;
    factors[patch].inside = 8;
}

struct ControlPoint
{
    float4 position [[attribute(0)]];
};

struct PatchIn
{
    patch_control_point<ControlPoint> points;
};

struct PatchOut
{
    float4 position [[position]];
};

[[patch(triangle, 3)]]
vertex PatchOut DiscVertex(PatchIn in [[stage_in]], float3 place [[position_in_patch]])
{
    const float2 flat = in.points[0].position.xy * place.x + in.points[1].position.xy * place.y +
                        in.points[2].position.xy * place.z;
    const float side = max(abs(flat.x), abs(flat.y));
    PatchOut out;
    out.position = float4(side > 0 ? flat * (side / length(flat)) : flat, 0.5, 1);
    return out;
}

fragment float4 DiscColor()
{
    return float4(0.25, 0.25, 0.25, 1);
}
