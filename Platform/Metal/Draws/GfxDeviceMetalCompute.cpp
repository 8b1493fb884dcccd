/*
 * Creates compute programs, binds what they read and write, and dispatches them. The order of
 * calls matters: PrepareComputeProgram ends any render encoding, opens the compute encoder and
 * makes the program current, then the two update methods collect buffers and textures, and a
 * dispatch applies these through BeginDispatch. The link between the steps is
 * state.computeProgram: resources are ignored while it is null, and a program that isn't the
 * current one isn't dispatched.
 */
#include "Platform/Metal/Draws/ComputeProgramMetal.h"
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/Resources/GfxBufferMetal.h"
#include "Platform/Metal/Resources/ScratchBufferAllocator.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Logging/LogEntry.h"

#include <cstring>
#include <utility>

static ComputeProgramMetal* GetMetal(ComputeProgramHandle program)
{
    // The cast is unchecked, so a handle must come from CreateComputeProgram or be null.
    return static_cast<ComputeProgramMetal*>(program);
}

ComputeProgramHandle GfxDeviceMetal::CreateComputeProgram(const void* code, size_t size, const char* name)
{
    return ComputeProgramMetal::Create(code, size, name);
}

void GfxDeviceMetal::DestroyComputeProgram(ComputeProgramHandle& program)
{
    // The pointer mustn't outlive the program. A later program could get the same address, and
    // PrepareComputeProgram would then take its pipeline for already set.
    if (m_Context.state.computeProgram == program)
        m_Context.state.computeProgram = nullptr;
    // The caller's handle becomes null before the program is deleted.
    DeleteWithLabel(GetMetal(std::exchange(program, nullptr)), kMemGfxDevice);
}

void GfxDeviceMetal::PrepareComputeProgram(ComputeProgramHandle handle)
{
    ComputeProgramMetal* const program = GetMetal(handle);
    if (!program)
        return;
    // Metal allows one open encoder at a time in a command buffer, so render encoding has to end
    // before the compute encoder begins. A folded clear leads here too, even if neither encoder is
    // open.
    if (m_Context.GetRenderEncoder() || GetParallelRenderCommandEncoder() || m_Context.state.hasFoldedClear)
        EndRenderEncoding();
    Gpu::ComputeCommandEncoder* const encoder = m_Context.BeginComputeEncoder();
    if (std::exchange(m_Context.state.computeProgram, program) != program)
        encoder->SetComputePipelineState(program->GetPipeline());
}

// Each binding is one of three kinds. A value of -1 is skipped. With the top bit set, buffers[i]
// carries a buffer's id, and that buffer is bound from offsets[i] on. Otherwise sizes[i] bytes of
// data are copied into scratch memory and bound. For example, 0x80000003 binds an existing buffer
// at 3, while a plain 3 binds a copy there.
void GfxDeviceMetal::UpdateComputeConstantBuffers(uint32_t count, ConstantBuffer* const* buffers, uint32_t,
                                                  size_t dataSize, const void* data, const uint32_t* sizes,
                                                  const uint32_t* offsets, const int32_t* bindings)
{
    constexpr uint32_t kReplaced = 1U << 31;
    MetalConstantBufferBinder& binder = m_Context.binder;
    for (uint32_t i = 0; i < count; ++i)
    {
        // Has to be tested first: -1 also has the top bit set and would pass for a buffer's id.
        if (bindings[i] == -1)
            continue;
        const uint32_t binding = uint32_t(bindings[i]) & ~kReplaced;
        if (bindings[i] < 0)
        {
            GfxBufferMetal* const buffer = FindMetalBuffer(GfxBufferID(uintptr_t(buffers[i])));
            if (!buffer || offsets[i] > buffer->GetSlice().length)
                continue;
            const MetalBufferSlice& slice = buffer->GetSlice();
            binder.SetBoundBuffer(Gpu::Stage::Compute, binding, slice.buffer, slice.offset + offsets[i]);
            continue;
        }
        // Subtracting keeps the test free of overflow, which a 32-bit sum of offset and size
        // wouldn't be, and the first half makes sure that the difference isn't negative. With a
        // dataSize of 256 and an offset of 192, a size of 64 passes and 65 is skipped.
        if (offsets[i] > dataSize || sizes[i] > dataSize - offsets[i])
            continue;
        const MetalBufferSlice slice = m_Scratch->AllocateScratch(sizes[i]);
        if (!slice.buffer)
            continue;
        memcpy(slice.GetContents(), static_cast<const uint8_t*>(data) + offsets[i], sizes[i]);
        // Follows the copy, as it announces bytes that the CPU has already changed.
        slice.DidModifyRange(0, sizes[i]);
        binder.SetBoundBuffer(Gpu::Stage::Compute, binding, slice.buffer, slice.offset);
    }
}

// Needs a current program, because its PackBinding turns a plain binding into the packed form that
// BindComputeBuffer takes apart.
void GfxDeviceMetal::UpdateComputeResources(const ComputeResourceBindings& bindings)
{
    constexpr uint32_t kTexture = 1U << 31;
    const ComputeProgramMetal* const program = m_Context.state.computeProgram;
    if (!program)
        return;
    const auto& textures = bindings.textures;
    for (uint32_t i = 0; i < textures.count; ++i)
        if (const auto texture = TextureID(textures.textures[i]); texture != kNoTextureID)
            m_TextureBindings.BindTexture(Gpu::Stage::Compute, nullptr, int32_t(textures.bindings[i]),
                                          int32_t(textures.samplers[i]), -1, texture);
    const auto& buffers = bindings.buffers;
    for (uint32_t i = 0; i < buffers.count; ++i)
        BindComputeBuffer(Gpu::Stage::Compute, GfxBufferID(buffers.buffers[i]),
                          program->PackBinding(buffers.bindings[i]), false);
    const auto& writes = bindings.randomWrites;
    for (uint32_t i = 0; i < writes.count; ++i)
    {
        // The top bit tells textures from buffers: 0x80000002 binds a mip of a texture at slot 2
        // without a sampler, while 2 binds a buffer that counts as written.
        if (writes.bindings[i] & kTexture)
            m_TextureBindings.BindTexture(Gpu::Stage::Compute, nullptr, int32_t(writes.bindings[i] & ~kTexture), -1,
                                          writes.mips[i], TextureID(writes.textures[i]));
        else
            BindComputeBuffer(Gpu::Stage::Compute, GfxBufferID(writes.buffers[i]),
                              program->PackBinding(writes.bindings[i]), true);
    }
}

/// Gives an encoder to which all is bound that the program needs. Returns null when it isn't the current one.
Gpu::ComputeCommandEncoder* GfxDeviceMetal::BeginDispatch(ComputeProgramMetal* program)
{
    // The encoder holds the current program's pipeline, so dispatching another program would run
    // the wrong code.
    if (!program || m_Context.state.computeProgram != program)
        return nullptr;
    Gpu::ComputeCommandEncoder* const encoder = m_Context.BeginComputeEncoder();
    m_TextureBindings.ApplyComputeTextureBindings(*encoder, Gpu::Stage::Compute);
    ApplyDeviceBufferBindings(false, Gpu::Stage::Compute, Gpu::Stage::Compute);
    return encoder;
}

void GfxDeviceMetal::DispatchComputeProgram(ComputeProgramHandle program, uint32_t x, uint32_t y, uint32_t z)
{
    // The counts are threadgroups, not threads: 4, 1, 1 with groups of 8 by 8 by 1 runs 256
    // threads.
    if (Gpu::ComputeCommandEncoder* encoder = BeginDispatch(GetMetal(program)))
        encoder->DispatchThreadgroups({x, y, z}, GetMetal(program)->GetThreadsPerThreadgroup());
}

void GfxDeviceMetal::DispatchComputeProgramIndirect(ComputeProgramHandle program, GfxBufferID arguments,
                                                    uint32_t offset)
{
    if (!GetGraphicsCaps().m_HasIndirectArgumentsBuffer)
    {
        LogError("Indirect argument buffers are not supported.");
        return;
    }
    GfxBufferMetal* const buffer = FindMetalBuffer(arguments);
    // Without an argument buffer nothing is applied to the encoder. An encoder thus implies a
    // buffer, which is why the next test may read the slice.
    Gpu::ComputeCommandEncoder* const encoder = buffer ? BeginDispatch(GetMetal(program)) : nullptr;
    if (!encoder || !buffer->GetSlice().buffer)
        return;
    const MetalBufferSlice& slice = buffer->GetSlice();
    // The slice can begin inside a larger Metal buffer, so the caller's offset counts from the
    // slice's start.
    encoder->DispatchThreadgroupsIndirect(slice.buffer, slice.offset + offset,
                                          GetMetal(program)->GetThreadsPerThreadgroup());
}
