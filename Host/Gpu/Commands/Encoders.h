/*
 * Holds what the encoders share. An encoder claims a Work from its command buffer when it is made,
 * and each operation passes through Note, which refuses ended encoders and writes the traces,
 * before Record adds a command and Hold keeps its objects alive. SoftwareShaderEncoder adds
 * buffers, textures and samplers, which the recorded commands put into the GpuState's bindings.
 * Arguments are checked while encoding, so a mistake is reported on the thread that made it. The
 * casts to software classes are unchecked: resources must come from this same layer.
 */
#pragma once

#include "Host/Gpu/Commands/CallLog.h"
#include "Host/Gpu/Commands/GpuState.h"
#include "Host/Gpu/Commands/SoftwareCommandQueue.h"
#include "Host/Gpu/Commands/SoftwareCounterSampleBuffer.h"

namespace Host::Gpu
{
// These make encoders. They return null, and report a fault, when the pass is not right.
Ref<RenderCommandEncoder> MakeRenderEncoder(SoftwareCommandBuffer& commandBuffer, const RenderPassDescriptor& pass);
Ref<ParallelRenderCommandEncoder> MakeParallelRenderEncoder(SoftwareCommandBuffer& commandBuffer,
                                                            const RenderPassDescriptor& pass);
Ref<ComputeCommandEncoder> MakeComputeEncoder(SoftwareCommandBuffer& commandBuffer);
Ref<BlitCommandEncoder> MakeBlitEncoder(SoftwareCommandBuffer& commandBuffer);
Ref<ResourceStateCommandEncoder> MakeResourceStateEncoder(SoftwareCommandBuffer& commandBuffer);

/// The base of all encoders. Each operation notes itself, then records what the GPU should do:
///
///     void SetCullMode(CullMode mode) override
///     {
///         if (this->Note("SetCullMode", mode))
///             this->Record([=](GpuState& gpu) { gpu.cullMode = mode; });
///     }
template <class Interface>
class SoftwareEncoder : public Interface
{
public:
    // The Work is added here and not at the first command, so encoders take their places in the
    // command buffer in the order in which they are made.
    explicit SoftwareEncoder(SoftwareCommandBuffer& commandBuffer)
        : m_CommandBuffer(&commandBuffer), m_Work(commandBuffer.AddWork())
    {
    }

    void EndEncoding() override
    {
        if (!Note("EndEncoding", this->label.c_str()))
            return;
        // Set only after Note, which would otherwise refuse this very call. A second EndEncoding
        // stops there, so the command buffer is told once.
        m_IsEnded = true;
        m_CommandBuffer->EncoderEnded();
    }

    void PushDebugGroup(const char* name) override { Note("PushDebugGroup", name); }
    void PopDebugGroup() override { Note("PopDebugGroup"); }

    void SampleCounters(CounterSampleBuffer* buffer, uint32_t index, bool withBarrier) override
    {
        if (!Note("SampleCounters", index))
            return;
        auto* counters = static_cast<SoftwareCounterSampleBuffer*>(buffer);
        // Checked now, since the sample itself is taken only when the GPU reaches the command.
        if (!counters || index >= counters->GetCount())
            return Fault("SampleCounters: the buffer has no place %u", index);
        Hold(buffer);
        Record([=](GpuState&) { counters->Sample(index); });
    }

protected:
    /// Writes the call into the traces. Returns false, and reports a fault, when the encoder has ended.
    template <class... Arguments>
    bool Note(const char* call, const Arguments&... arguments) const
    {
        // The call is written before the caller checks its arguments, so the traces also show
        // calls that are then refused with a fault.
        if (m_IsEnded)
            Fault("%s: the encoder \"%s\" has ended", call, this->label.c_str());
        else
            LogCall(m_CommandBuffer->GetNumber(), call, arguments...);
        return !m_IsEnded;
    }
    // The command runs later, perhaps when the encoder is gone. It must capture by value, without
    // this, and what its pointers refer to must be given to Hold.
    template <class Command>
    void Record(const Command& command)
    {
        m_Work->Add(command);
    }
    void Hold(const Object* object) { m_Work->Hold(object); }

    /// Whether the buffer has so many bytes at that place.
    bool CheckRange(const char* call, Buffer* buffer, uint64_t offset, uint64_t size) const
    {
        // Null counts as a buffer without the range, so callers may use the pointer once this has
        // returned true.
        const bool isRight = buffer && static_cast<SoftwareBuffer*>(buffer)->Contains(offset, size);
        if (!isRight)
            Fault("%s: %lu bytes at %lu are not in the buffer \"%s\" of %lu", call, size, offset,
                  Describe(buffer).c_str(), buffer ? buffer->GetLength() : 0);
        return isRight;
    }

    const Ref<SoftwareCommandBuffer> m_CommandBuffer;
    const Ref<Work> m_Work;
    bool m_IsEnded = false;
};

/// Adds the bindings. Compute encoders have one stage, render encoders the other two.
template <class Interface>
class SoftwareShaderEncoder : public SoftwareEncoder<Interface>
{
public:
    using SoftwareEncoder<Interface>::SoftwareEncoder;

    void SetBuffer(Stage stage, Buffer* buffer, uint64_t offset, uint32_t index) override
    {
        if (this->Note("SetBuffer", stage, buffer, offset, index) && CheckSlot(stage, index, kMaxBufferBindings))
            Bind(stage, buffer, offset, index);
    }

    void SetBufferOffset(Stage stage, uint64_t offset, uint32_t index) override
    {
        if (!this->Note("SetBufferOffset", stage, offset, index) || !CheckSlot(stage, index, kMaxBufferBindings))
            return;
        // Uses the encoder's own note of what is bound, as the GpuState is only filled when the
        // commands run. A buffer must have been bound at this place before. It needs no new Hold,
        // because Bind has already given it to the same work.
        const Buffer* buffer = m_Buffers[size_t(stage)][index];
        // The end itself is allowed: a buffer of 256 bytes takes the offset 256, but not 257.
        if (!buffer || offset > buffer->GetLength())
            return Fault("SetBufferOffset: the buffer \"%s\" at %u has no byte %lu", Describe(buffer).c_str(), index,
                         offset);
        this->Record([=](GpuState& gpu) { gpu.bindings[size_t(stage)].buffers[index].offset = offset; });
    }

    void SetBuffers(Stage stage, std::span<const Ref<Buffer>> buffers, const uint64_t* offsets, uint32_t first) override
    {
        if (!this->Note("SetBuffers", stage, first, buffers.size()) ||
            !CheckSlot(stage, first + buffers.size() - 1, kMaxBufferBindings))
            return;
        for (size_t i = 0; i < buffers.size(); ++i)
            Bind(stage, buffers[i], offsets[i], first + i);
    }

    void SetTexture(Stage stage, Texture* texture, uint32_t index) override
    {
        if (this->Note("SetTexture", stage, texture, index) && CheckSlot(stage, index, kMaxTextureBindings))
            Bind(stage, texture, index);
    }

    void SetTextures(Stage stage, std::span<const Ref<Texture>> textures, uint32_t first) override
    {
        if (!this->Note("SetTextures", stage, first, textures.size()) ||
            !CheckSlot(stage, first + textures.size() - 1, kMaxTextureBindings))
            return;
        for (size_t i = 0; i < textures.size(); ++i)
            Bind(stage, textures[i], first + i);
    }

    void SetSamplerState(Stage stage, SamplerState* sampler, uint32_t index) override
    {
        if (this->Note("SetSamplerState", stage, sampler, index) && CheckSlot(stage, index, kMaxSamplerBindings))
            Bind(stage, sampler, index);
    }

    void SetSamplerStates(Stage stage, std::span<const Ref<SamplerState>> samplers, uint32_t first) override
    {
        if (!this->Note("SetSamplerStates", stage, first, samplers.size()) ||
            !CheckSlot(stage, first + samplers.size() - 1, kMaxSamplerBindings))
            return;
        for (size_t i = 0; i < samplers.size(); ++i)
            Bind(stage, samplers[i], first + i);
    }

private:
    bool CheckSlot(Stage stage, size_t last, size_t count) const
    {
        constexpr bool kIsCompute = std::is_same_v<Interface, ComputeCommandEncoder>;
        // A compute encoder takes only the compute stage, and a render encoder only the other two.
        // The index must be below the count, as it goes straight into fixed arrays here and in the
        // GpuState.
        const bool isRight = (stage == Stage::Compute) == kIsCompute && last < count;
        if (!isRight)
            Fault("the encoder \"%s\" has no place %zu for the stage %s", this->label.c_str(), last,
                  Describe(stage).c_str());
        return isRight;
    }

    void Bind(Stage stage, Buffer* buffer, uint64_t offset, uint32_t index)
    {
        // A null buffer passes whatever its offset and empties the place; SetBufferOffset then
        // reports a fault there until another one is bound.
        if (buffer && offset > buffer->GetLength())
            return Fault("SetBuffer: the buffer \"%s\" has no byte %lu", buffer->label.c_str(), offset);
        this->Hold(buffer);
        // Must change together with the recorded binding, or SetBufferOffset would check against
        // the wrong buffer.
        m_Buffers[size_t(stage)][index] = buffer;
        auto* memory = static_cast<SoftwareBuffer*>(buffer);
        this->Record([=](GpuState& gpu) { gpu.bindings[size_t(stage)].buffers[index] = {memory, offset}; });
    }
    void Bind(Stage stage, Texture* texture, uint32_t index)
    {
        this->Hold(texture);
        auto* memory = static_cast<SoftwareTexture*>(texture);
        this->Record([=](GpuState& gpu) { gpu.bindings[size_t(stage)].textures[index] = memory; });
    }
    void Bind(Stage stage, SamplerState* sampler, uint32_t index)
    {
        this->Hold(sampler);
        this->Record([=](GpuState& gpu) { gpu.bindings[size_t(stage)].samplers[index] = sampler; });
    }

    // One row for each Stage, indexed by its value: compute encoders use row 0, render encoders
    // rows 1 and 2.
    std::array<std::array<const Buffer*, kMaxBufferBindings>, 3> m_Buffers = {}; // which the work holds
};
} // namespace Host::Gpu
