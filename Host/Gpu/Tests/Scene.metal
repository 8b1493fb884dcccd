// What the rasterizer's tests draw with, and a kernel that adds up.
#include <metal_stdlib>
using namespace metal;

struct Globals
{
    float4x4 transform;
    float4 tint;
};

struct VertexIn
{
    float3 position [[attribute(0)]];
    half4 color [[attribute(1)]];
    float2 uv [[attribute(4)]];
};

struct VertexOut
{
    float4 position [[position]];
    float4 color;
    float2 uv [[user(texcoord0)]];
    uint instance [[user(instance), flat]];
};

vertex VertexOut SceneVertex(VertexIn in [[stage_in]], constant Globals& globals [[buffer(1)]],
                             const device float2* places [[buffer(2)]], uint instance [[instance_id]])
{
    VertexOut out;
    out.position = globals.transform * float4(in.position, 1);
    out.position.xy += places[instance];
    out.color = float4(in.color) * globals.tint;
    out.uv = in.uv;
    out.instance = instance;
    return out;
}

fragment float4 SceneColor(VertexOut in [[stage_in]])
{
    return in.color;
}

fragment float4 SceneTexture(VertexOut in [[stage_in]], texture2d<float> texture [[texture(2)]],
                             sampler smooth [[sampler(1)]])
{
    const float4 color = texture.sample(smooth, in.uv);
    if (color.a < 0.5)
        discard_fragment();
    return color * in.color;
}

struct Targets
{
    float4 color [[color(0)]];
    uint instance [[color(1)]];
};

fragment Targets SceneInstance(VertexOut in [[stage_in]])
{
    Targets targets;
    targets.color = float4(fwidth(in.uv), 0, 1);
    targets.instance = in.instance;
    return targets;
}

kernel void AddUp(const device uint* numbers [[buffer(0)]], device atomic_uint* sum [[buffer(1)]],
                  uint place [[thread_position_in_grid]], uint lane [[thread_index_in_threadgroup]])
{
    threadgroup uint shared[8];
    shared[lane] = numbers[place];
    for (uint step = 4; step > 0; step /= 2)
    {
        threadgroup_barrier(mem_flags::mem_threadgroup);
        if (lane < step)
            shared[lane] += shared[lane + step];
    }
    if (lane == 0)
        atomic_fetch_add_explicit(sum, shared[0], memory_order_relaxed);
}
