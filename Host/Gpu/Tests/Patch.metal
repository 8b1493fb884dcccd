// Two triangles as patches, which become a disc.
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

kernel void patchKernel(VertexIn in [[stage_in]], device float4* points [[buffer(0)]],
                        device Factors* factors [[buffer(1)]], uint place [[thread_position_in_grid]])
{
    points[place] = float4(in.position, 1);
    if (place % 3 != 0)
        return;
    for (int i = 0; i < 3; ++i)
        factors[place / 3].edges[i] = 8;
    factors[place / 3].inside = 8;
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
vertex PatchOut PatchVertex(PatchIn in [[stage_in]], float3 place [[position_in_patch]])
{
    const float2 flat = in.points[0].position.xy * place.x + in.points[1].position.xy * place.y +
                        in.points[2].position.xy * place.z;
    // The farther side's length becomes the distance from the middle.
    const float side = max(abs(flat.x), abs(flat.y));
    PatchOut out;
    out.position = float4(side > 0 ? flat * (side / length(flat)) : flat, 0, 1);
    return out;
}

fragment half4 PatchColor()
{
    return half4(1, 0, 0, 1);
}
