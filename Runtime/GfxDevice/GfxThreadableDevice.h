#pragma once

#include "Runtime/GfxDevice/GfxDevice.h"

class ThreadedStreamBuffer;
struct PropertyValueSources;

enum CommandQueueFlags : uint32_t
{
    kCommandQueueReleasesOften = 2, ///< a graphics job's queue gives back its memory while it is being read
    kCommandQueueSignalsPresent = 4 ///< the main thread need not wait for the first frame to be shown
};

/// A device that really draws, or would. The render thread's worker needs a few operations more than others.
class GfxThreadableDevice : public GfxDevice
{
public:
    explicit GfxThreadableDevice(MemLabelId label) : GfxDevice(label) { m_UsesPreparedShaderParams = true; }

    virtual void MakeContextCurrent(bool isRenderThread) {}
    /// The parameters' values lie in `data`, as GpuProgramParameters prepares them.
    virtual void SetShadersThreadable(GpuProgram* const (&programs)[kShaderTypeCount],
                                      const GpuProgramParameters* const (&params)[kShaderTypeCount],
                                      const uint8_t* const (&data)[kShaderTypeCount]) = 0;
    /// Prepares the values first. Threads that use this device themselves call it.
    void SetShaders(const GpuProgram* const (&programs)[kShaderTypeCount],
                    const GpuProgramParameters* const (&params)[kShaderTypeCount], const PropertyValueSources& sources);
    virtual void SetGeometryRayTracingShaderMainThread();
    virtual void ReservedThreadableOp() {}
    /// Maps a buffer; any thread may call it. Returns null when the device can't: the caller then stages what it
    /// writes.
    virtual void* BeginBufferWriteThreadable(GfxBuffer* buffer, size_t offset, size_t size) { return nullptr; }
    virtual bool EndBufferWriteThreadable(GfxBuffer* buffer, size_t bytesWritten) { return false; }
    // Whether the device has the texture at present: see PropertyValueSources
    virtual bool HasTexture(TextureID texture) const { return false; }
    virtual bool HasBuffer(GfxBufferID buffer) const { return false; }
    /// Gives CommandQueueFlags. Called when the render thread begins to read a queue.
    virtual uint32_t GetCommandQueueFlags(const ThreadedStreamBuffer& queue) { return 0; }

    void SetShadersMainThread(const GpuProgram* const (&programs)[kShaderTypeCount],
                              const GpuProgramParameters* const (&params)[kShaderTypeCount],
                              const ShaderPropertySheet* properties,
                              const ShaderPropertySheet* globalProperties) override;
};
