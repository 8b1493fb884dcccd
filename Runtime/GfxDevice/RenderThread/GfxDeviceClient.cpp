#include "Runtime/GfxDevice/RenderThread/GfxDeviceClient.h"

#include "Runtime/GfxDevice/GpuProgramParameters.h"
#include "Runtime/GfxDevice/GpuTimestamps.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/RenderThread/ClientDynamicVBO.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/XRDeviceInfoInterface.h"
#include "Runtime/Player/FramePacing.h"
#include "Runtime/Player/TimeManager.h"

namespace
{
ProfilerMarker s_WaitForPresent("Gfx.WaitForPresentOnGfxThread", kProfilerRender, kMarkerInPlayer);

/// Markers that tools look for by their names. Nothing is sampled with them.
[[maybe_unused]] ProfilerMarker s_FurtherMarkers[] = {
    {"Gfx.FinishRendering", kProfilerRender},
    {"Gfx.CaptureScreenshot", kProfilerRender},
    {"Gfx.ReadbackImage", kProfilerRender},
    {"Gfx.GetComputeBufferData_Request", kProfilerRender},
    {"Gfx.EndAsyncJobFrame", kProfilerRender},
    {"Gfx.WaitForRenderThread", kProfilerRender},
    {"Create Client Gfx Device Main", kProfilerRender},
    {"Create GfxDeviceClient", kProfilerRender},
    {"Gfx.WaitForGfxCommandsFromMainThread", kProfilerInternal},
};

/// Gives back what has been read before it waits for more: with little room left in the ring, the writer may be waiting
/// for that.
class GfxCommandQueue final : public ThreadedStreamBuffer
{
public:
    using ThreadedStreamBuffer::ThreadedStreamBuffer;

private:
    Range HandleReadOverflow(Range range) override
    {
        ReleaseRead();
        return ThreadedStreamBuffer::HandleReadOverflow(range);
    }
};
} // namespace

// --- Start and end ---

GfxDevice* CreateClientGfxDevice(GfxDeviceType type)
{
    const bool isThreaded = g_GfxThreadingMode >= kGfxThreadingModeThreaded;
    const bool isJobified = g_GfxThreadingMode >= kGfxThreadingModeLegacyJobs;
    PrintfConsole("GfxDevice: creating device client; threaded=%i; jobified=%i\n", isThreaded, isJobified);
    GfxThreadableDevice* realDevice = CreateRealGfxDevice(type);
    if (!realDevice)
        return nullptr;
    SetRealGfxDevice(realDevice);
    auto* client = NewWithLabel<GfxDeviceClient>(kMemGfxDevice, *realDevice, isThreaded);
    client->AcquireThreadOwnership();
    realDevice->MakeContextCurrent(false);
    GpuTimestamps::Create(*realDevice);
    client->ReleaseThreadOwnership();
    return client;
}

GfxDeviceClient::GfxDeviceClient(GfxThreadableDevice& realDevice, bool isThreaded, uint32_t queueSize)
    : GfxDevice(kMemGfxDevice)
    , m_RealDevice(realDevice)
    , m_Threaded(isThreaded)
    , m_Serialize(isThreaded)
    , m_IsDeferred(false)
    , m_RealDeviceFrameWord(realDevice.GetFrameWord())
{
    m_IsClientDevice = true;
    m_Renderer = realDevice.GetRenderer();
    m_MaxPendingFrames = realDevice.GetMaxPendingFrames();
    m_PresentWaitPoint = realDevice.GetPresentWaitPoint();
    m_DynamicVBO = NewWithLabel<ClientDynamicVBO>(m_MemLabel, *this);

    m_BackBufferColor = &m_BackBuffer[0];
    m_BackBufferDepth = &m_BackBuffer[1];
    ResetSurface(m_BackBuffer[0], true);
    ResetSurface(m_BackBuffer[1], false);
    GetBackBufferRecords().Update(realDevice);
    for (ClientRenderSurface& surface : m_BackBuffer)
        surface.isBackBuffer = true;

    if (!isThreaded)
        return;
    m_CommandQueue = std::make_unique<GfxCommandQueue>(ThreadedStreamBuffer::kThreaded, queueSize, kMemGfxThread);
    m_CommandQueue->SetPollHook(&GfxDeviceWorker::OnQueueWait);
    m_DeviceWorker = NewWithLabel<GfxDeviceWorker>(m_MemLabel, realDevice, *m_CommandQueue);
    m_DeviceWorker->StartThread();
}

GfxDeviceClient::~GfxDeviceClient()
{
    if (m_IsDeferred)
    {
        m_Threaded = m_Serialize = false; // the render thread has ended
        ReleaseSharedResources();
        return;
    }
    StopRenderThread();
    DestroyRealGfxDevice();
}

void GfxDeviceClient::StopRenderThread()
{
    if (!m_Threaded || m_IsDeferred)
        return;
    if (m_Serialize)
        WriteCommandAndWait<kGfxCmd_AcquireThreadOwnership>();
    WriteCommandAndWait<kGfxCmd_Quit>();
    m_DeviceWorker->StopThread();
    if (m_Serialize)
        m_RealDevice.AcquireThreadOwnership();
    m_Threaded = m_Serialize = false;
    DeleteWithLabel(m_DeviceWorker, m_MemLabel);
    m_DeviceWorker = nullptr;
    m_CommandQueue.reset();
}

void GfxDeviceClient::AcquireThreadOwnership()
{
    if (m_ThreadOwnershipCount++ > 0 || !m_Threaded || !CanWait())
        return;
    WriteCommandAndWait<kGfxCmd_AcquireThreadOwnership>();
    m_RealDevice.AcquireThreadOwnership();
    SetRealGfxDeviceThread(CurrentThread::GetID());
    m_Serialize = false;
}

void GfxDeviceClient::ReleaseThreadOwnership()
{
    if (m_ThreadOwnershipCount == 0 || --m_ThreadOwnershipCount > 0 || !m_Threaded || m_IsDeferred)
        return;
    m_RealDevice.ReleaseThreadOwnership();
    m_Serialize = true;
    WriteCommandAndWait<kGfxCmd_ReleaseThreadOwnership>();
}

bool GfxDeviceClient::CanWait()
{
    if (m_IsDeferred)
        LogError("A graphics job cannot wait for the render thread");
    return !m_IsDeferred;
}

void GfxDeviceClient::InvalidateState()
{
    GfxDevice::InvalidateState();
    m_WorldMatrix = m_WorldViewMatrix = m_ProjectionMatrix = Matrix4x4f::identity;
    m_WorldViewDirty = false;
    m_HasPerRendererParams = false;
    for (const BuiltinShaderMatrix matrix :
         {kShaderMatMatrixV, kShaderMatMatrixInvV, kShaderMatMatrixProjection, kShaderMatMatrixVP})
        m_BuiltinParams.SetMatrix(matrix, Matrix4x4f::identity);
    Record<kGfxCmd_InvalidateState>();
}

void GfxDeviceClient::SetMaxPendingFrames(uint32_t count)
{
    GfxDevice::SetMaxPendingFrames(count);
    if (m_RealDevice.CanSetMaxPendingFramesDirectly(count))
        m_RealDevice.SetMaxPendingFrames(count);
    else
        Record<kGfxCmd_SetMaxPendingFrames>(count);
}

// State. What is set already is not set again.

bool GfxDeviceClient::SetInvertProjectionMatrix(bool invert)
{
    if (!GfxDevice::SetInvertProjectionMatrix(invert))
        return false;
    Record<kGfxCmd_SetInvertProjectionMatrix>(invert);
    return true;
}

void GfxDeviceClient::SetStereoActiveEye(uint32_t eyes)
{
    if (eyes == m_StereoActiveEye)
        return;
    GfxDevice::SetStereoActiveEye(eyes);
    Record<kGfxCmd_SetStereoActiveEye>(eyes);
}

void GfxDeviceClient::SetSinglePassStereo(SinglePassStereo mode)
{
    if (mode == m_SinglePassStereo)
        return;
    m_SinglePassStereo = mode;
    Record<kGfxCmd_SetSinglePassStereo>(mode);
}

void GfxDeviceClient::SetInstanceMultiplier(uint32_t multiplier)
{
    uint32_t present = m_InstanceMultiplier;
    if (present == 0)
        present = m_SinglePassStereo == kSinglePassStereoInstancing ? 2 : 1;
    if (multiplier == present)
        return;
    GfxDevice::SetInstanceMultiplier(multiplier);
    Record<kGfxCmd_SetInstanceMultiplier>(multiplier);
}

void GfxDeviceClient::SetFoveatedRenderingMode(uint32_t mode)
{
    if (mode == m_FoveatedRenderingMode)
        return;
    m_FoveatedRenderingMode = mode;
    Record<kGfxCmd_SetFoveatedRenderingMode>(mode);
}

template <GfxCommandID ID, class State>
const State* GfxDeviceClient::CreateState(StateCache<State>& cache, const decltype(State::sourceState)& description)
{
    const auto [place, isNew] = cache.try_emplace(description);
    const State* state = &place->second;
    if (isNew)
    {
        place->second.sourceState = description;
        RecordAndSubmit<ID>(state);
    }
    return state;
}

const DeviceBlendState* GfxDeviceClient::CreateBlendState(const GfxBlendState& state)
{
    return CreateState<kGfxCmd_CreateBlendState>(m_BlendStates, state);
}

const DeviceDepthState* GfxDeviceClient::CreateDepthState(const GfxDepthState& state)
{
    return CreateState<kGfxCmd_CreateDepthState>(m_DepthStates, state);
}

const DeviceStencilState* GfxDeviceClient::CreateStencilState(const GfxStencilState& state)
{
    return CreateState<kGfxCmd_CreateStencilState>(m_StencilStates, state);
}

const DeviceRasterState* GfxDeviceClient::CreateRasterState(const GfxRasterState& state)
{
    return CreateState<kGfxCmd_CreateRasterState>(m_RasterStates, state);
}

// --- Shaders ---

void GfxDeviceClient::SetShaderPropertiesCopied(const ShaderPropertySheet& properties)
{
    if (properties.IsEmpty())
        return;
    if (!m_Serialize)
    {
        m_RealDevice.SetShaderPropertiesCopied(properties);
        return;
    }
    WriteCommand<kGfxCmd_SetShaderPropertiesCopied>(&properties, properties.GetFlattenedSize());
}

void GfxDeviceClient::SetShaderPropertiesShared(const ShaderPropertySheet& properties)
{
    if (properties.IsEmpty())
        return;
    properties.AddRef();
    Record<kGfxCmd_SetShaderPropertiesShared>(&properties);
}

GpuProgram* GfxDeviceClient::CreateGpuProgram(uint32_t programType, const dynamic_array<uint8_t>& code,
                                              GpuProgramCreationRecord& output)
{
    if (!m_Threaded || IsRealGfxDeviceThread())
        return m_RealDevice.CreateGpuProgram(programType, code, output);
    GfxDeviceWorker::GpuProgramRequest request;
    request.programType = programType;
    request.code = &code;
    request.output = &output;
    m_DeviceWorker->QueueCreateGpuProgram(request);
    if (GetGfxDeviceThreadLocal() == this) // others must not write to the queue, and need not
    {
        WriteCommand<kGfxCmd_CreateGpuProgram>();
        SubmitCommands();
    }
    request.done.WaitForSignal();
    return request.result;
}

void GfxDeviceClient::SetShadersMainThread(const GpuProgram* const (&programs)[kShaderTypeCount],
                                           const GpuProgramParameters* const (&params)[kShaderTypeCount],
                                           const ShaderPropertySheet* properties,
                                           const ShaderPropertySheet* globalProperties)
{
    std::fill(std::begin(m_ActiveShaderStages), std::end(m_ActiveShaderStages), false);
    for (uint32_t type = 0; type < kShaderTypeCount; ++type)
    {
        if (!programs[type])
            continue;
        m_ActiveShaderStages[type] = true;
        // A program for OpenGL may hold several stages.
        for (const ShaderType further : {kShaderFragment, kShaderHull, kShaderDomain})
            if (type == kShaderVertex && programs[type]->HasStage(further))
                m_ActiveShaderStages[further] = true;
    }
    const PropertyValueSources sources = {properties, globalProperties, &m_BuiltinParams};
    if (!m_Serialize)
    {
        if (m_RealDevice.UsesPreparedShaderParams())
            m_RealDevice.SetShaders(programs, params, sources);
        else
            m_RealDevice.SetShadersMainThread(programs, params, properties, globalProperties);
        return;
    }

    GfxCommand<kGfxCmd_SetShadersMainThread> command = {};
    command.sources = &sources;
    for (uint32_t type = 0; type < kShaderTypeCount; ++type)
    {
        command.programs[type] = const_cast<GpuProgram*>(programs[type]);
        command.params[type] = params[type];
    }
    WriteGfxCommand(*m_CommandQueue, command); // the values are prepared in the queue itself
    OfferCommands();
}

// --- Frames ---

void GfxDeviceClient::BeginFrame()
{
    m_InsideFrame = true;
    if (m_PresentWaitPoint == kPresentWaitBeginFrame)
        WaitForPresentOnGfxThread();
    Record<kGfxCmd_BeginFrame>();
    m_RealDeviceFrameWord = m_RealDevice.GetFrameWord();
}

void GfxDeviceClient::EndFrame()
{
    if (!m_InsideFrame)
        return;
    m_InsideFrame = false;
    if (m_PresentWaitPoint == kPresentWaitEndFrame)
        WaitForPresentOnGfxThread();
    Record<kGfxCmd_EndFrame>();
}

void GfxDeviceClient::PresentFrameWithParam(int32_t parameter)
{
    if (!m_Serialize)
    {
        m_RealDevice.PresentFrameWithParam(parameter);
        return;
    }
    WriteCommand<kGfxCmd_PresentFrame>(!m_PresentPending, parameter, ++m_PresentCount);
    if (GetFramePacingMode() == FramePacingMode::None)
        m_CommandQueue->SubmitWrite();
    else
        m_CommandQueue->SubmitWriteBeforePause(); // the next frame isn't due yet
    m_PresentPending = true;
}

/// Keeps the main thread from running ahead by more than a frame.
void GfxDeviceClient::WaitForPresentOnGfxThread()
{
    XRDeviceInfoInterface* xrDevice = GetXRDeviceInfoInterface();
    if (!m_Serialize || (xrDevice && xrDevice->HandlesPresent()))
        return;
    EndGraphicsJobs(kGraphicsJobsSyncWaitForPresent);
    const bool isPacedByDevice = GetPresentWaitWord() != 0;
    if (!m_PresentPending)
        return;
    ProfilerMarker::AutoSample sample(s_WaitForPresent);
    TimeManager* time = isPacedByDevice ? nullptr : GetTimeManagerPtr();
    if (time)
        time->NotifyFramePhase(FramePhase::BeforePresent);
    m_DeviceWorker->WaitForPresent();
    if (time)
        time->NotifyFramePhase(FramePhase::AfterPresent);
    m_PresentPending = false;
}

bool GfxDeviceClient::HandleDeviceReset()
{
    if (IsReadyToRender())
        return true;
    SyncRenderJobs();
    const bool wasInsideFrame = m_InsideFrame;
    EndFrame();
    AcquireThreadOwnership();
    const bool isReset = m_RealDevice.HandleDeviceReset();
    ReleaseThreadOwnership();
    if (wasInsideFrame && isReset)
        BeginFrame();
    return isReset;
}

void GfxDeviceClient::InvokeWithDevice(void* userData, DeviceCallback callback)
{
    if (!m_Serialize)
        return GfxDevice::InvokeWithDevice(userData, callback);
    callback(this, 0, userData);
    RecordAndSubmit<kGfxCmd_InvokeWithDevice>(callback, userData);
}

void GfxDeviceClient::InvokeFrameCallbacks()
{
    if (!m_Serialize)
        return GfxDevice::InvokeFrameCallbacks();
    if (m_FrameCallbacks.empty())
        return;
    for (const DeviceCallback callback : m_FrameCallbacks)
        callback(this, 0, nullptr);
    RecordAndSubmit<kGfxCmd_InvokeFrameCallbacks>(m_FrameCallbacks.size(), m_FrameCallbacks.data());
}

// CPU fences. They are numbered from 1; the numbers wrap around, and leave out 0.

uint32_t GfxDeviceClient::InsertCPUFence()
{
    if (!m_Threaded)
        return 0;
    // A job's commands come before the main client's next fence.
    if (m_IsDeferred)
        return m_CurrentCPUFence;
    WriteCommand<kGfxCmd_InsertCPUFence>();
    m_CommandQueue->SubmitWrite();
    return m_CurrentCPUFence = GetNextCPUFence(m_CurrentCPUFence);
}

void GfxDeviceClient::WaitOnCPUFence(uint32_t fence)
{
    if (!m_Threaded || !CanWait())
        return;
    if (int32_t(fence - m_CurrentCPUFence) > 0)
        LogError("CPU fence is invalid or very old!");
    else
        m_DeviceWorker->WaitOnCPUFence(fence);
}

// --- Read-backs ---

AsyncReadbackData* GfxDeviceClient::CreateAsyncReadbackData()
{
    auto* data = NewWithLabel<ClientAsyncReadbackData>(kMemGfxThread);
    RecordAndSubmit<kGfxCmd_CreateAsyncReadbackData>(data);
    return data;
}

void GfxDeviceClient::RequestAsyncReadback(AsyncReadbackData* readback, const AsyncReadbackRequest& request)
{
    auto* data = static_cast<ClientAsyncReadbackData*>(readback);
    data->status = kAsyncReadbackPending;
    RecordAndSubmit<kGfxCmd_RequestAsyncReadback>(data, ++data->requestCount, request);
    if (!m_Serialize)
        data->status = data->report.load().status;
}

void GfxDeviceClient::UpdateAsyncReadback(AsyncReadbackData* readback, bool wait)
{
    auto* data = static_cast<ClientAsyncReadbackData*>(readback);
    const auto takeReport = [data]
    {
        const ClientAsyncReadbackData::Report report = data->report;
        if (report.request == data->requestCount) // not about an earlier request
            data->status = report.status;
    };
    takeReport();
    if (data->status != kAsyncReadbackPending)
        return;
    wait = wait && CanWait();
    RecordAndSubmit<kGfxCmd_UpdateAsyncReadback>(data, data->requestCount, wait);
    if (wait && m_Serialize)
        m_DeviceWorker->WaitForSignal();
    if (wait || !m_Serialize)
        takeReport();
}

// --- Native access ---

void* GfxDeviceClient::GetNativeGfxDevice()
{
    return AskRealDevice([&] { return m_RealDevice.GetNativeGfxDevice(); });
}

void* GfxDeviceClient::GetNativeTexturePointer(TextureID texture)
{
    return AskRealDevice([&] { return m_RealDevice.GetNativeTexturePointer(texture); });
}

void* GfxDeviceClient::GetNativeBufferPointer(GfxBuffer* buffer)
{
    return buffer ? AskRealDevice([&] { return m_RealDevice.GetNativeBufferPointer(buffer); }) : nullptr;
}
