#pragma once

#include "Platform/Metal/MetalContext.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"

#include <memory>
#include <mutex>

class GfxDeviceMetal;
class SharedObject;

/// Lets several jobs draw one render pass: each its own part, with a worker device, and with an encoder of its own that
/// the pass's parallel encoder makes for it. The parts are drawn in the order of the jobs.
///
/// The device does not wait for them. The submission thread does, before it ends the pass and commits it.
class MetalParallelPasses
{
public:
    explicit MetalParallelPasses(GfxDeviceMetal& device);
    ~MetalParallelPasses();

    /// The open pass's, or null.
    Gpu::ParallelRenderCommandEncoder* GetEncoder() const { return m_Encoder; }

    /// Opens a pass for the current targets, or continues the open one. Returns false when the targets have no
    /// textures.
    bool Begin();
    /// Runs the jobs within the open pass. They begin after the fence.
    void Execute(int32_t count, GfxDevice::DeviceJobFunction function, SharedObject* const* jobs,
                 SharedObject* sharedData, const JobFence& dependsOn);
    /// Commits the pass. Without one it does nothing.
    void End(MetalWait wait);
    /// Adds what the jobs have counted so far to the frame's statistics.
    void CollectStats();

private:
    /// The jobs of one call.
    struct Batch;
    struct Slice;
    static void RunParallelRenderJob(void* slice);
    Batch& AcquireBatch(int32_t count);
    void CommitBatch(Batch& batch);
    GfxDeviceMetalBase& AcquireWorker();

    GfxDeviceMetal& m_Device;
    Gpu::Ref<Gpu::ParallelRenderCommandEncoder> m_Encoder;
    std::optional<Gpu::RenderPassDescriptor> m_Pass;

    // All workers, and those among them that are free, which other threads give back
    std::vector<std::unique_ptr<GfxDeviceMetalBase>> m_Workers;
    std::vector<std::unique_ptr<Batch>> m_Batches;
    std::mutex m_FreeMutex; // guards what follows
    std::vector<GfxDeviceMetalBase*> m_FreeWorkers;
    std::vector<Batch*> m_FreeBatches;
    GfxDeviceCounters m_Counters;
};
