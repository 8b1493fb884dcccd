#include "Platform/Metal/Commands/MetalParallelPasses.h"

#include "Platform/Metal/Commands/MetalSubmissionThread.h"
#include "Platform/Metal/Commands/StoreActions.h"
#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/Resources/MetalTextureCopies.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/SharedObject.h"

struct MetalParallelPasses::Batch
{
    Semaphore done;
    std::atomic<int32_t> runningJobs;
    std::vector<Gpu::Ref<Gpu::CommandBuffer>> computeCommands; // those that the jobs have needed, in their order
};

struct MetalParallelPasses::Slice
{
    MetalParallelPasses& passes;
    Batch& batch;
    int32_t index;
    GfxDeviceMetalBase& worker;
    GfxDevice::DeviceJobFunction function;
    SharedObjectRef<SharedObject> job;
    SharedObjectRef<SharedObject> sharedData;
};

// --- Worker devices ---

void GfxDeviceMetalBase::TakeUpState(GfxDeviceMetalBase& main)
{
    m_Context.CopyMetalContextState(main.m_Context);
    m_TextureBindings = main.m_TextureBindings;
    m_CommandSequence = main.m_CommandSequence;
    m_StateObjects = main.m_StateObjects;
    m_PipelineQueue = main.m_PipelineQueue;

    CopyBuiltinParamsFrom(main);
    m_StereoState.TakeUpState(main.m_StereoState);
    m_SinglePassStereo = main.m_SinglePassStereo;
    m_StereoActiveEye = main.m_StereoActiveEye;
    m_InstanceMultiplier = main.m_InstanceMultiplier;
    m_WorldMatrix = main.m_WorldMatrix;
    m_ProjectionMatrix = main.m_ProjectionMatrix;
    m_InvertProjectionMatrix = main.m_InvertProjectionMatrix;
    m_WorldViewDirty = true;
    m_TransformChangedFlags = main.m_TransformChangedFlags;
    m_UserBackfaceMode = main.m_UserBackfaceMode;
    m_ForceCullMode = main.m_ForceCullMode;
    m_GlobalDepthBias = main.m_GlobalDepthBias;
    m_GlobalSlopeDepthBias = main.m_GlobalSlopeDepthBias;
    m_StencilRef = main.m_StencilRef;
    m_BackBufferColor = main.m_BackBufferColor;
    m_BackBufferDepth = main.m_BackBufferDepth;
    m_ActiveMipLevel = main.m_ActiveMipLevel;
    m_ActiveCubeFace = main.m_ActiveCubeFace;
    m_ActiveDepthSlice = main.m_ActiveDepthSlice;
    m_ActiveTargetWidth = main.m_ActiveTargetWidth;
}

Gpu::Ref<Gpu::CommandBuffer> GfxDeviceMetalBase::FinishSlice()
{
    SyncPendingRenderJobs(); // they write what the GPU will read
    m_Context.binder.FlushConstantBlocks();
    m_Context.EndBlitEncoder();
    m_Context.EndPassEncoders();
    m_Context.CommitUploadCommandBuffer();
    Gpu::Ref<Gpu::CommandBuffer> computeCommands = m_Context.TakeComputeCommandBuffer();
    m_TextureBindings.ResetTextureBindings(Gpu::Stage::Compute, Gpu::Stage::Fragment);
    InvalidateState();
    m_Context.Reset();
    return computeCommands;
}

// --- Passes ---

MetalParallelPasses::MetalParallelPasses(GfxDeviceMetal& device) : m_Device(device) {}
MetalParallelPasses::~MetalParallelPasses()
{
    for (const std::unique_ptr<GfxDeviceMetalBase>& worker : m_Workers)
        worker->ReleaseSharedResources();
}

template <class T>
static T* TakeLast(std::vector<T*>& objects)
{
    if (objects.empty())
        return nullptr;
    T* const last = objects.back();
    objects.pop_back();
    return last;
}

MetalParallelPasses::Batch& MetalParallelPasses::AcquireBatch(int32_t count)
{
    std::unique_lock lock(m_FreeMutex);
    Batch* batch = TakeLast(m_FreeBatches);
    lock.unlock();
    if (!batch)
        batch = m_Batches.emplace_back(std::make_unique<Batch>()).get();
    batch->runningJobs = count;
    batch->computeCommands.resize(count);
    return *batch;
}

GfxDeviceMetalBase& MetalParallelPasses::AcquireWorker()
{
    std::unique_lock lock(m_FreeMutex);
    GfxDeviceMetalBase* worker = TakeLast(m_FreeWorkers);
    lock.unlock();
    if (!worker)
        worker = m_Workers.emplace_back(std::make_unique<GfxDeviceMetalBase>(kMemGfxDevice)).get();
    worker->TakeUpState(m_Device);
    return *worker;
}

bool MetalParallelPasses::Begin()
{
    MetalContext& context = m_Device.GetContext();
    context.CommitUploadCommandBuffer();
    context.CommitComputeCommandBuffer(); // the jobs compute in command buffers of their own
    context.EndBlitEncoder();
    context.EndPassEncoders();
    if (m_Encoder)
        return true;

    m_Pass = context.BuildRenderPassDescriptor();
    if (!HasTargets(*m_Pass))
        return false;
    m_Encoder = context.GetCommandBuffer()->NewParallelRenderCommandEncoder(*m_Pass);
    if (m_Encoder)
        context.LabelEncoder(*m_Encoder, "[P] ");
    return m_Encoder != nullptr;
}

void MetalParallelPasses::Execute(int32_t count, GfxDevice::DeviceJobFunction function, SharedObject* const* jobs,
                                  SharedObject* sharedData, const JobFence& dependsOn)
{
    Batch& batch = AcquireBatch(count);
    for (int32_t i = 0; i < count; ++i)
    {
        GfxDeviceMetalBase& worker = AcquireWorker();
        worker.GetContext().SetRenderEncoder(m_Encoder->NewRenderCommandEncoder());
        auto* slice =
            NewWithLabel<Slice>(kMemTempJobAlloc, *this, batch, i, worker, function,
                                SharedObjectRef<SharedObject>(jobs[i]), SharedObjectRef<SharedObject>(sharedData));
        m_Device.ScheduleRenderJob(&RunParallelRenderJob, slice, dependsOn);
    }
    m_Device.GetSubmissionThread().Enqueue([this, &batch] { CommitBatch(batch); });
    m_Device.IncrementCommandSequence();
    m_Device.GetContext().ForgetEncoders();
}

void MetalParallelPasses::RunParallelRenderJob(void* userData)
{
    auto* const slice = static_cast<Slice*>(userData);
    MetalParallelPasses& passes = slice->passes;
    Batch& batch = slice->batch;
    GfxDeviceMetalBase& worker = slice->worker;
    GfxDevice* const previous = GetGfxDeviceThreadLocal();
    SetGfxDeviceThreadLocal(&worker);
    GfxDeviceCounters counters;
    GfxDeviceCounters* const previousCounters = GfxDeviceStats::SetThreadCounters(&counters);

    worker.ReapplyEncoderState();
    worker.BeginFrame();
    slice->function(slice->job.Get(), slice->sharedData.Get());
    worker.EndFrame();
    batch.computeCommands[slice->index] = worker.FinishSlice();
    DeleteWithLabel(slice, kMemTempJobAlloc);

    GfxDeviceStats::SetThreadCounters(previousCounters);
    SetGfxDeviceThreadLocal(previous);
    {
        const std::lock_guard lock(passes.m_FreeMutex);
        passes.m_FreeWorkers.push_back(&worker);
        passes.m_Counters += counters;
    }
    if (--batch.runningJobs == 0)
        batch.done.Signal();
}

void MetalParallelPasses::CollectStats()
{
    const std::lock_guard lock(m_FreeMutex);
    g_GfxDeviceStats.m_Counters += std::exchange(m_Counters, {});
}

/// Runs on the submission thread. The pass itself follows later.
void MetalParallelPasses::CommitBatch(Batch& batch)
{
    batch.done.WaitForSignal();
    for (const Gpu::Ref<Gpu::CommandBuffer>& commands : batch.computeCommands)
        if (commands)
            commands->Commit();
    batch.computeCommands.clear();
    const std::lock_guard lock(m_FreeMutex);
    m_FreeBatches.push_back(&batch);
}

void MetalParallelPasses::End(MetalWait wait)
{
    if (!m_Encoder)
        return;
    MetalContext& context = m_Device.GetContext();
    context.EndPassEncoders();
    if (!m_Encoder) // a commit that had waited for the encoder has ended the pass already
        return;
    ApplyDeferredStoreActions(*m_Encoder, *m_Pass, context.EndTargets(*m_Pass));
    m_Pass.reset();
    m_Device.GetSubmissionThread().Enqueue([encoder = std::exchange(m_Encoder, {})] { encoder->EndEncoding(); });
    context.PopDebugGroups();
    context.Commit(wait);
    if (GenerateAutoMipmaps(context, context.state.targets))
        context.Commit(wait);
}
