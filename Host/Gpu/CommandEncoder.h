#pragma once

#include "Host/Gpu/Buffer.h"
#include "Host/Gpu/CounterSampleBuffer.h"
#include "Host/Gpu/PipelineState.h"
#include "Host/Gpu/Texture.h"

#include <span>

namespace Host::Gpu
{
/// The kinds of shaders that a resource can be bound for.
enum class Stage : uint8_t
{
    Compute,
    Vertex,
    Fragment
};

/// Lets one encoder wait for what another one has done, where the GPU doesn't see by itself that it must.
class Fence : public Object
{
};

/// Writes one kind of work into a command buffer. A command buffer has one open encoder at a time, which its maker must
/// end. Only one thread may use an encoder.
class CommandEncoder : public Object
{
public:
    virtual void EndEncoding() = 0;

    virtual void PushDebugGroup(const char* name) = 0;
    virtual void PopDebugGroup() = 0;

    /// Notes the GPU's time. With a barrier, everything that came before is done by then.
    virtual void SampleCounters(CounterSampleBuffer* buffer, uint32_t index, bool withBarrier) = 0;
};

/// An encoder for work with shaders. What is bound stays bound until the encoder ends.
class ShaderCommandEncoder : public CommandEncoder
{
public:
    virtual void SetBuffer(Stage stage, Buffer* buffer, uint64_t offset, uint32_t index) = 0;
    /// Moves the offset, and keeps the buffer, which is quicker than to set both.
    virtual void SetBufferOffset(Stage stage, uint64_t offset, uint32_t index) = 0;
    virtual void SetBuffers(Stage stage, std::span<const Ref<Buffer>> buffers, const uint64_t* offsets,
                            uint32_t first) = 0;

    virtual void SetTexture(Stage stage, Texture* texture, uint32_t index) = 0;
    virtual void SetTextures(Stage stage, std::span<const Ref<Texture>> textures, uint32_t first) = 0;

    virtual void SetSamplerState(Stage stage, SamplerState* sampler, uint32_t index) = 0;
    virtual void SetSamplerStates(Stage stage, std::span<const Ref<SamplerState>> samplers, uint32_t first) = 0;
};
} // namespace Host::Gpu
