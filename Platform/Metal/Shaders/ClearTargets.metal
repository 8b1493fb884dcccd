#include <metal_stdlib>
using namespace metal;
struct ApplicationData
{
    float4 pos [[attribute(0)]];
    half4 color [[attribute(3)]];
};
struct RasterizerData
{
    float4 pos [[position]];
    half4 color;
};
struct Targets
{
    half4 color0 [[color(0)]];
    half4 color1 [[color(1)]];
    half4 color2 [[color(2)]];
    half4 color3 [[color(3)]];
    half4 color4 [[color(4)]];
    half4 color5 [[color(5)]];
    half4 color6 [[color(6)]];
    half4 color7 [[color(7)]];
};
fragment Targets clear_targets_fshader(RasterizerData input [[stage_in]])
{
    const half4 color = input.color;
    Targets targets = { color, color, color, color, color, color, color, color };
    return targets;
}
