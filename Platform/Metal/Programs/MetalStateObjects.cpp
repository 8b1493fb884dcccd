/*
 * Builds Metal depth-stencil states from the engine's descriptions. MetalStateObjects passes
 * MakeDepthStencilState to its cache, which calls it under a lock for a key it doesn't have yet,
 * so it must not ask that cache itself. Compare functions are translated through tables, stencil
 * operations by a cast.
 */
#include "Platform/Metal/Programs/MetalStateObjects.h"

#include <iterator>

namespace
{
using Compare = Gpu::CompareFunction;

// By the engine's CompareFunction

constexpr Compare kStencilCompareToMetal[] = {Compare::Always,   Compare::Never,        Compare::Less,
                                              Compare::Equal,    Compare::LessEqual,    Compare::Greater,
                                              Compare::NotEqual, Compare::GreaterEqual, Compare::Always};
/// Near things have the greater depth.
constexpr Compare kReversedDepthCompareToMetal[] = {Compare::Always,   Compare::Never,        Compare::Greater,
                                                    Compare::Equal,    Compare::GreaterEqual, Compare::Less,
                                                    Compare::NotEqual, Compare::LessEqual,    Compare::Always};

// Describe casts stencil operations by number, so both enums must keep the same order. Two of the
// values are checked here.
static_assert(uint8_t(Gpu::StencilOperation::IncrementClamp) == kStencilOpIncrementSaturate &&
              uint8_t(Gpu::StencilOperation::DecrementWrap) == kStencilOpDecrementWrap);

/// Descriptions come from shaders' data.
template <size_t N>
Compare Find(const Compare (&table)[N], CompareFunction function)
{
    // The tables have nine entries, so 8 is the last valid index; 9 would read past the end and
    // counts as kFuncAlways instead.
    return table[function < N ? function : kFuncAlways];
}

Gpu::StencilDescriptor Describe(const GfxStencilState& state, const GfxStencilFace& face)
{
    // The engine has one pair of masks for both faces, while Metal wants them for each face.
    return {.compareFunction = Find(kStencilCompareToMetal, face.function),
            .stencilFailureOperation = Gpu::StencilOperation(face.failOp),
            .depthFailureOperation = Gpu::StencilOperation(face.depthFailOp),
            .depthStencilPassOperation = Gpu::StencilOperation(face.passOp),
            .readMask = state.readMask,
            .writeMask = state.writeMask};
}
} // namespace

Gpu::Ref<Gpu::DepthStencilState> MakeDepthStencilState(const DepthStencilKey& key)
{
    Gpu::DepthStencilDescriptor descriptor;
    descriptor.label = "DepthState";
    // If the target or the state lacks depth, the descriptor's defaults stay.
    if (key.hasDepth && key.depthState)
    {
        const GfxDepthState& depth = key.depthState->sourceState;
        // Index 2, which is Less for stencil, gives Greater here.
        descriptor.depthCompareFunction = Find(kReversedDepthCompareToMetal, depth.depthFunc);
        descriptor.isDepthWriteEnabled = depth.depthWrite;
    }
    if (key.hasStencil && key.stencilState && key.stencilState->sourceState.enabled)
    {
        const GfxStencilState& stencil = key.stencilState->sourceState;
        descriptor.frontFaceStencil = Describe(stencil, stencil.front);
        descriptor.backFaceStencil = Describe(stencil, stencil.back);
    }
    return GetMetalDevice()->NewDepthStencilState(descriptor);
}
