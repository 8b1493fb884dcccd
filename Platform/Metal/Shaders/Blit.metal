#include <metal_stdlib>
using namespace metal;
struct AppData
{
    float4 in_pos [[attribute(0)]];
};
struct VProgOutput
{
    float4 out_pos [[position]];
    float2 texcoord;
};
struct FShaderOutput
{
    half4 frag_data [[color(0)]];
};
vertex VProgOutput vprog(AppData input [[stage_in]])
{
    VProgOutput out = { float4(input.in_pos.xy, 0, 1), input.in_pos.zw };
    return out;
}
constexpr sampler blit_tex_sampler(address::clamp_to_edge, filter::linear);
fragment FShaderOutput fshader(VProgOutput input [[stage_in]], texture2d<half> tex [[texture(0)]])
{
    FShaderOutput out = { tex.sample(blit_tex_sampler, input.texcoord) };
    return out;
}
