/*
 * Clears targets in the middle of a pass by drawing quads over the viewport. DrawClearQuad makes
 * the programs on first use, saves the context's state, draws one quad for each distinct colour
 * and puts the state back. Depth and stencil go with the first quad, or get one of their own if no
 * colour is to be cleared.
 */
#include "Platform/Metal/Commands/MetalClearShader.h"

#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/Shaders/Clear.metal.h"
#include "Platform/Metal/Shaders/ClearTargets.metal.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GpuProgramParameters.h"

#include <bit>

// Defined here because the header only declares GpuProgramMetal, and unique_ptr needs the full
// type to delete it.
MetalClearShader::MetalClearShader() = default;
MetalClearShader::~MetalClearShader() = default;

static std::unique_ptr<GpuProgramMetal> MakeProgram(ShaderType stage, std::string_view source, const char* entry)
{
    auto program = std::make_unique<GpuProgramMetal>(stage);
    program->SetName("Hidden/InternalClearMetal");
    program->SetParameters(NewWithLabel<GpuProgramParameters>(kMemShader));
    return program->CreateFromSourceText(source, entry) ? std::move(program) : nullptr;
}

bool MetalClearShader::CreatePrograms()
{
    // The vertex program stands for the whole set, which is why it is made last and dropped again
    // if any of the three failed.
    if (m_VertexProgram)
        return true;
    m_FragmentPrograms[0] = MakeProgram(kShaderFragment, kClearShader, "clear_fshader");
    m_FragmentPrograms[1] = MakeProgram(kShaderFragment, kClearTargetsShader, "clear_targets_fshader");
    m_VertexProgram = MakeProgram(kShaderVertex, kClearShader, "clear_vprog");
    if (!m_VertexProgram || !m_FragmentPrograms[0] || !m_FragmentPrograms[1])
    {
        // With this empty, the next clear tries again instead of drawing with an incomplete set.
        m_VertexProgram = nullptr;
        return false;
    }
    VertexInputs inputs;
    inputs.channels = 1 << kChannelPosition | 1 << kChannelColor;
    inputs.slots[kChannelPosition] = 0;
    inputs.slots[kChannelColor] = 3;
    m_VertexProgram->SetVertexInputs(inputs);
    return true;
}

/// A quad in one colour, for the targets of the mask.
static void DrawQuad(GfxDeviceMetalBase& device, uint32_t clearFlags, const ColorRGBAf& color, uint32_t colorMask,
                     float depth, uint32_t stencil, uint32_t channels)
{
    GfxBlendState blend;
    blend.separateMRTBlend = true;
    // 15 writes all four channels. Targets outside the mask get 0, so the quad leaves them
    // untouched although they are bound.
    for (uint32_t i = 0; i < kMaxSupportedRenderTargets; ++i)
        blend.targets[i].writeMask = colorMask >> i & 1 ? 15 : 0;
    device.SetBlendState(device.CreateBlendState(blend));
    // The test always passes, so old depth cannot reject the quad; depth is written only if it is
    // to be cleared.
    device.SetDepthState(device.CreateDepthState({(clearFlags & kGfxClearDepth) != 0, kFuncAlways}));
    GfxStencilState stencilState;
    stencilState.enabled = (clearFlags & kGfxClearStencil) != 0;
    if (stencilState.enabled)
        stencilState.front.passOp = stencilState.back.passOp = kStencilOpReplace;
    device.SetStencilState(device.CreateStencilState(stencilState), int32_t(stencil));

    device.ImmediateBegin(kPrimitiveQuads, channels);
    device.ImmediateColor(color.r, color.g, color.b, color.a);
    // The engine's far value 1 becomes 0 here, and 0 becomes 1.
    const float z = 1.0F - depth; // near things have the greater depth
    device.ImmediateVertex(-1, -1, z);
    device.ImmediateVertex(-1, 1, z);
    device.ImmediateVertex(1, 1, z);
    device.ImmediateVertex(1, -1, z);
    device.ImmediateEnd();
}

void MetalClearShader::DrawClearQuad(GfxDeviceMetalBase& device, const MetalClearRecord& clear)
{
    if (!CreatePrograms())
        return;
    MetalContext& context = device.GetContext();
    // A full copy, taken before the first change, since the calls below overwrite the live state.
    const MetalContext::State before = context.state;
    const MetalConstantBufferBinder::Snapshot constants = context.binder.SnapshotConstantBlocks();

    device.SetRasterState(device.CreateRasterState({.cullMode = kCullOff}));
    device.SetWireframe(false);
    // Drops bits of targets that are not bound: with two targets, ~0U becomes 0b11.
    uint32_t waitingTargets = clear.colorMask & ((1U << before.targets.colorCount) - 1);
    uint32_t flags = clear.flags & kGfxClearDepthStencil;
    // The flags keep the loop going for a clear of depth or stencil alone, where no colour target
    // waits.
    while (waitingTargets || flags)
    {
        // All targets of one colour at once, and the depth with the first of them
        uint32_t mask = waitingTargets & -waitingTargets; // always counts the first, though NaN doesn't equal itself
        // An empty mask would give bit index 32, past the end of the colours, so a clear without
        // colour takes entry 0, which is not written anyway.
        const ColorRGBAf color = clear.colors[mask ? std::countr_zero(mask) : 0];
        // Red, blue, red gives mask 0b101 first and 0b010 in the next round.
        for (uint32_t i = 0; i < before.targets.colorCount; ++i)
            if ((waitingTargets >> i & 1) && clear.colors[i] == color)
                mask |= 1U << i;

        GpuProgram* programs[kShaderTypeCount] = {};
        programs[kShaderVertex] = m_VertexProgram.get();
        // Any target other than the first makes the mask greater than 1 and needs the program that
        // writes all targets.
        programs[kShaderFragment] = m_FragmentPrograms[mask > 1].get();
        const GpuProgramParameters* parameters[kShaderTypeCount] = {};
        parameters[kShaderVertex] = programs[kShaderVertex]->GetParameters();
        parameters[kShaderFragment] = programs[kShaderFragment]->GetParameters();
        context.SetShaderPrograms(programs, parameters, nullptr);
        DrawQuad(device, flags, color, mask, clear.depth, clear.stencil, m_VertexProgram->GetVertexInputs().channels);
        // The mask holds at least one waiting target, if there is any, so the loop comes to an
        // end.
        waitingTargets &= ~mask;
        flags = 0;
    }

    // Puts back what the quads changed, so that the next draw finds the state its caller had set.
    context.SetShaderPrograms(before.programs, before.parameters, nullptr);
    context.binder.RestoreConstantBlocks(constants);
    device.SetBlendState(before.blendState);
    device.SetDepthState(before.depthState);
    device.SetStencilState(before.stencilState, int32_t(before.stencilReference));
    device.SetRasterState(before.rasterState);
    device.SetWireframe(before.isWireframe);
}
