#include "Runtime/GfxDevice/RenderThread/ClientDynamicVBO.h"
#include "Runtime/GfxDevice/RenderThread/GfxCommandBlockPool.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceClient.h"
#include "Runtime/GfxDevice/RenderThread/GfxDeviceClientPool.h"
#include "Runtime/Threads/ThreadedBlockAllocatingBuffer.h"

// Graphics jobs record into clients of their own. The main queue names each job's queue at the place where the jobs
// were started, so that the order of the commands is that of the jobs, whichever of them is done first.

GfxDeviceClient::GfxDeviceClient(GfxDeviceClient& mainClient)
    : GfxDevice(kMemGfxDevice)
    , m_RealDevice(mainClient.m_RealDevice)
    , m_DeviceWorker(mainClient.m_DeviceWorker)
    , m_Threaded(true)
    , m_Serialize(true)
    , m_IsDeferred(true)
    , m_RealDeviceFrameWord(mainClient.m_RealDeviceFrameWord)
{
    m_IsClientDevice = true;
    m_Renderer = mainClient.m_Renderer;
    m_MaxPendingFrames = mainClient.m_MaxPendingFrames;
    m_BackBufferColor = mainClient.m_BackBufferColor;
    m_BackBufferDepth = mainClient.m_BackBufferDepth;
    m_DynamicVBO = NewWithLabel<ClientDynamicVBO>(m_MemLabel, *this);

    auto queue = std::make_unique<ThreadedBlockAllocatingBuffer>(kMemGfxThread);
    BindCommandBlockPool(*queue);
    queue->SetPollHook(&GfxDeviceWorker::OnQueueWait);
    m_CommandQueue = std::move(queue);
}

void GfxDeviceClient::BeginRecording()
{
    static_cast<ThreadedBlockAllocatingBuffer&>(*m_CommandQueue).SetReadOnly(false);
    ResendRenderState();
}

void GfxDeviceClient::EndRecording()
{
    WriteCommand<kGfxCmd_ReleaseClientDevice>(this);
    static_cast<ThreadedBlockAllocatingBuffer&>(*m_CommandQueue).SetReadOnly(true);
    m_CommandQueue->SubmitWrite();
}

void GfxDeviceClient::ResetCommandQueue()
{
    static_cast<ThreadedBlockAllocatingBuffer&>(*m_CommandQueue).Reset();
}

void GfxDeviceClient::CopyBuiltinParamsFrom(GfxDevice& other)
{
    if (&other == this)
        return;
    GfxDevice::CopyBuiltinParamsFrom(other);
    std::fill(std::begin(m_ActiveColors), std::end(m_ActiveColors), nullptr);
    m_ActiveDepth = nullptr;
    m_ActiveColorCount = 0;
    m_SRGBWrite = other.GetSRGBWrite();
}

/// Sends the state again that the commands of others may have changed.
void GfxDeviceClient::ResendRenderState()
{
    Record<kGfxCmd_SetInvertProjectionMatrix>(m_InvertProjectionMatrix);
    SetUserBackfaceMode(m_UserBackfaceMode);
    SetForceCullMode(m_ForceCullMode);
    SetGlobalDepthBias(m_GlobalDepthBias, m_GlobalSlopeDepthBias);
    SetSRGBWrite(m_SRGBWrite);
}

/// Takes over the main client's state, so that a job finds the device as its commands will find the real one.
void GfxDeviceClient::TakeUpState(GfxDeviceClient& mainClient)
{
    CopyBuiltinParamsFrom(mainClient);
    m_WorldMatrix = mainClient.m_WorldMatrix;
    m_ProjectionMatrix = mainClient.m_ProjectionMatrix;
    m_WorldViewDirty = true;
    m_StereoState.TakeUpState(mainClient.m_StereoState);
    m_SinglePassStereo = mainClient.m_SinglePassStereo;
    m_StereoActiveEye = mainClient.m_StereoActiveEye;
    m_InstanceMultiplier = mainClient.m_InstanceMultiplier;
    m_FoveatedRenderingMode = mainClient.m_FoveatedRenderingMode;
    m_Viewport = mainClient.m_Viewport;
    m_ScissorRect = mainClient.m_ScissorRect;
    m_ScissorEnabled = mainClient.m_ScissorEnabled;
    m_Wireframe = mainClient.m_Wireframe;
    m_HasRandomWriteTargets = mainClient.m_HasRandomWriteTargets;
    // Jobs begin by sending these.
    m_InvertProjectionMatrix = mainClient.m_InvertProjectionMatrix;
    m_UserBackfaceMode = mainClient.m_UserBackfaceMode;
    m_ForceCullMode = mainClient.m_ForceCullMode;
    m_GlobalDepthBias = mainClient.m_GlobalDepthBias;
    m_GlobalSlopeDepthBias = mainClient.m_GlobalSlopeDepthBias;
    m_CurrentCPUFence = GetNextCPUFence(mainClient.m_CurrentCPUFence);
}

/// A client whose commands come here.
GfxDeviceClient& GfxDeviceClient::InsertClientDevice()
{
    GfxDeviceClient& client = GetClientDevicePool().AcquireClientDevice(*this);
    client.TakeUpState(*this);
    WriteCommand<kGfxCmd_RunCommandQueue>(client.m_CommandQueue.get());
    return client;
}

GfxDevice* GfxDeviceClient::GetPreparedThreadedDeviceClient()
{
    if (!IsThreadedClient())
        return GfxDevice::GetPreparedThreadedDeviceClient();
    GfxDeviceClient& client = InsertClientDevice();
    ResendRenderState();
    SubmitCommands();
    return &client;
}

struct GfxDeviceClient::DeviceJobRecord
{
    DeviceJobFunction function;
    SharedObject* job;
    SharedObject* sharedData;
    GfxDeviceClient* client;
};

void GfxDeviceClient::ExecuteDeviceJobs(int32_t count, DeviceJobFunction function, SharedObject* const* jobs,
                                        SharedObject* sharedData, JobFence* fence)
{
    const JobFence dependency = fence ? *fence : JobFence();
    const bool runsNatively = AreNativeGraphicsJobsActive();
    if (!IsThreadedClient() || (!runsNatively && g_GfxThreadingMode != kGfxThreadingModeLegacyJobs))
        return GfxDevice::ExecuteDeviceJobs(count, function, jobs, sharedData, fence);

    m_HasUnfinishedJobs = true;
    for (int32_t i = 0; i < count; ++i)
        jobs[i]->AddRef();
    if (runsNatively)
    {
        if (sharedData)
            sharedData->AddRef();
        RecordAndSubmit<kGfxCmd_ExecuteDeviceJobs>(count, function, jobs, sharedData, dependency, m_SRGBWrite,
                                                   m_BuiltinParams);
        return;
    }
    for (int32_t i = 0; i < count; ++i)
    {
        if (sharedData)
            sharedData->AddRef();
        auto* record = NewWithLabel<DeviceJobRecord>(
            kMemTempJobAlloc, DeviceJobRecord{function, jobs[i], sharedData, &InsertClientDevice()});
        ScheduleRenderJob(&ClientDeviceJobEntry, record, dependency);
    }
    ResendRenderState();
    SubmitCommands();
}

void GfxDeviceClient::ClientDeviceJobEntry(void* userData)
{
    auto* record = static_cast<DeviceJobRecord*>(userData);
    GfxDevice* const previous = GetGfxDeviceThreadLocal();
    SetGfxDeviceThreadLocal(record->client);
    record->client->BeginRecording();
    record->function(record->job, record->sharedData);
    record->job->Release();
    if (record->sharedData)
        record->sharedData->Release();
    record->client->EndRecording();
    SetGfxDeviceThreadLocal(previous);
    DeleteWithLabel(record, kMemTempJobAlloc);
}

void GfxDeviceClient::WaitForRenderJobs()
{
    SyncPendingRenderJobs(); // first, since this thread can help
    if (!m_IsDeferred)
    {
        RecordAndSubmit<kGfxCmd_WaitForRenderJobs>();
        if (m_Serialize)
            WaitOnCPUFence(InsertCPUFence());
    }
    m_HasUnfinishedJobs = false;
    InvokeRenderJobsDoneCallbacks();
}

void GfxDeviceClient::WaitForReadingJobs()
{
    if (AreNativeGraphicsJobsActive()) // the render thread hands them out
        return WaitForRenderJobs();
    SyncPendingRenderJobs();
    m_HasUnfinishedJobs = false;
    InvokeRenderJobsDoneCallbacks();
}

void GfxDeviceClient::DeleteTexture(TextureID texture)
{
    if (m_HasUnfinishedJobs) // which may still ask for it
        SyncRenderJobs();
    RecordAndSubmit<kGfxCmd_DeleteTexture>(texture);
}
