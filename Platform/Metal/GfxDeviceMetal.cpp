#include "Platform/Metal/GfxDeviceMetal.h"

#include "Platform/Metal/Commands/MetalClearShader.h"
#include "Platform/Metal/Commands/MetalParallelPasses.h"
#include "Platform/Metal/Commands/MetalSubmissionThread.h"
#include "Platform/Metal/Commands/MetalTimestamps.h"
#include "Platform/Metal/DisplayLinkPacing.h"
#include "Platform/Metal/Draws/MetalBlitter.h"
#include "Platform/Metal/Draws/MetalDrawCaches.h"
#include "Platform/Metal/FrameTimingMetal.h"
#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/MetalFrameCapture.h"
#include "Platform/Metal/MetalSurface.h"
#include "Platform/Metal/MetalSymbols.h"
#include "Platform/Metal/Programs/MetalStateObjects.h"
#include "Platform/Metal/QuarnDisplaySurfaceMTL.h"
#include "Platform/Metal/Resources/MetalHeapManager.h"
#include "Platform/Metal/Resources/ScratchBufferAllocator.h"
#include "Platform/Metal/SecondaryDisplayList.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/CommandLine.h"
#include "Runtime/GfxDevice/FrameVersionedList.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/GfxDevice/ScalableBufferManager.h"
#include "Runtime/Modules/XRDeviceInfoInterface.h"
#include "Runtime/Mono/Plugins/NativePluginLoader.h"
#include "Runtime/Player/FramePacing.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <algorithm>
#include <utility>

static GfxDeviceMetal* s_MainDevice;

GfxDeviceMetal* GetMainMetalDevice()
{
    return s_MainDevice;
}

// --- Life ---

/// Returns null on a machine without Metal. Fills in GetGraphicsCaps() as well.
static GfxThreadableDevice* CreateMetalGfxDevice(GfxDeviceType)
{
    ResolveLateBoundMetalSymbols();
    if (!GetMetalDevice())
        return nullptr;
    InitializeMetalCaps(GetGraphicsCaps());
    return NewWithLabel<GfxDeviceMetal>(kMemGfxDevice, kMemGfxDevice);
}

static const GfxDeviceBackEnd s_BackEnd({kGfxDeviceMetal}, &CreateMetalGfxDevice);

GfxDeviceMetal::GfxDeviceMetal(MemLabelId label)
    : GfxDeviceMetalBase(label)
    , m_OwnStateObjects(std::make_unique<MetalStateObjects>())
    , m_OwnPipelineQueue(std::make_unique<PipelineCreationQueue>())
    , m_Heaps(std::make_unique<MetalHeapManager>())
    , m_Blitter(std::make_unique<MetalBlitter>())
    , m_DrawCaches(std::make_unique<MetalDrawCaches>())
    , m_ClearShader(std::make_unique<MetalClearShader>())
    , m_ParallelPasses(std::make_unique<MetalParallelPasses>(*this))
    , m_TimerCalibrations(std::make_unique<MetalTimerCalibration[]>(MetalTimerCalibration::kFrames))
{
    s_MainDevice = this;
    m_StateObjects = m_OwnStateObjects.get();
    m_PipelineQueue = m_OwnPipelineQueue.get();

    constexpr uint64_t kBlockSize = 4 << 20;
    using Settings = ScratchBufferAllocator::Settings;
    m_Scratch = std::make_unique<ScratchBufferAllocator>(Settings{0, kBlockSize, 64, 4, Gpu::kStorageModeManaged});
    m_PrivateScratch =
        std::make_unique<ScratchBufferAllocator>(Settings{3, kBlockSize, 1, 1, Gpu::kStorageModePrivate});
    m_Context.binder.SetScratch(m_Scratch.get());

    m_SubmissionThread = std::make_unique<MetalSubmissionThread>(AreNativeGraphicsJobsActive());
    m_SubmissionThread->Start();

    m_BackBufferColorSurface.isColor = true;
    for (RenderSurfaceMetal* surface : {&m_BackBufferColorSurface, &m_BackBufferDepthSurface})
    {
        surface->dimension = kTexDim2D;
        surface->samples = 1;
        surface->isBackBuffer = true;
    }
    m_BackBufferColor = &m_BackBufferColorSurface;
    m_BackBufferDepth = &m_BackBufferDepthSurface;
    if (IsBatchmode())
    {
        EnsureOffscreenBackbuffer();
        SetBackBufferColorDepthSurface(m_OffscreenColor, m_OffscreenDepth);
    }

    InvalidateState();
    CreateDefaultVertexBuffers();
    m_FrameTiming = NewWithLabel<FrameTimingMetal>(m_MemLabel, *this);
    m_Displays = std::make_unique<SecondaryDisplayList>();
    PluginsSetGraphicsDevice(GetMetalDevice(), m_Renderer, kPluginDeviceInitialize);
}

GfxDeviceMetal::~GfxDeviceMetal()
{
    PluginsSetGraphicsDevice(nullptr, m_Renderer, kPluginDeviceShutdown);
    FinishRendering(); // the GPU's handlers are done, too
    m_Displays = nullptr;
    DestroyMetalSurfaces();
    for (RenderSurfaceMetal* surface : {m_OffscreenColor, m_OffscreenDepth})
    {
        if (!surface)
            continue;
        const TextureID id = surface->textureID;
        DestroyRenderSurfacePlatform(surface);
        DeallocRenderSurface(surface);
        ::FreeTextureID(id);
    }
    ReleaseSharedResources();
    m_Declarations.Clear();

    m_SubmissionThread->WaitUntilIdle();
    m_SubmissionThread->Stop();
    m_ParallelPasses = nullptr;
    constexpr CommandSequence kAll = {UINT64_MAX};
    FreeAllTextureRecords();
    FrameVersionedList::ReleaseCompletedFrames(kAll.value);

    m_Context.binder.ResetConstantBlocks();
    m_Context.Reset();
    m_PipelineQueue = nullptr;
    m_OwnPipelineQueue = nullptr;
    s_MainDevice = nullptr;
    ReleaseMetalDevice();
}

void GfxDeviceMetal::EnsureOffscreenBackbuffer()
{
    const auto create = [this](bool isColor, GraphicsFormat format)
    {
        constexpr uint16_t kSize = 64;
        auto* const surface = GetMetal(AllocRenderSurface(isColor));
        surface->textureID = ::CreateTextureID();
        surface->format = format;
        surface->width = surface->height = surface->scaledWidth = surface->scaledHeight = kSize;
        surface->depth = surface->samples = surface->mipCount = 1;
        surface->isBackBuffer = true;
        isColor ? CreateColorRenderSurfacePlatform(surface, format) : CreateDepthRenderSurfacePlatform(surface, format);
        return surface;
    };
    if (!m_OffscreenColor)
        m_OffscreenColor = create(true, kFormatBGRA8_UNorm);
    if (!m_OffscreenDepth)
        m_OffscreenDepth = create(false, kFormatD32_SFloat_S8_UInt);
}

// --- Frames ---

void GfxDeviceMetal::BeginFrame()
{
    GfxDeviceMetalBase::BeginFrame();
    m_Context.BeginRasterizationRateFrame();
    if (m_FrameTiming->IsEnabled())
        m_FrameTiming->BeginRenderThreadFrame();
    if (const std::optional<CaptureRequest> request = std::exchange(m_RequestedCapture, std::nullopt))
    {
        m_IsCapturingFrame = true;
        BeginFrameCapture(request->destination, request->outputPath.c_str());
    }
    if (m_LastBackbufferFrame == GetCurrentFrame())
        return;
    m_LastBackbufferFrame = GetCurrentFrame();
    if (IsBatchmode())
    {
        EnsureOffscreenBackbuffer();
        PrepareBackbufferTarget(m_OffscreenColor, m_OffscreenDepth);
    }
    else if (QuarnDisplaySurfaceMTL* surface = GetActiveMetalSurface(); surface && surface->GetColorSurface())
    {
        surface->PrepareBackbuffer();
        PrepareBackbufferTarget(surface->GetColorSurface(), surface->GetDepthSurface());
    }
}

void GfxDeviceMetal::EndFrame()
{
    GfxDeviceMetalBase::EndFrame();
    if (m_FrameTiming->IsEnabled())
        m_FrameTiming->EndRenderThreadFrame();
}

void GfxDeviceMetal::PrepareBackbufferTarget(RenderSurfaceBase* color, RenderSurfaceBase* depth)
{
    SetBackBufferColorDepthSurface(color, depth);
    m_BackBufferColorSurface.loadAction = m_BackBufferDepthSurface.loadAction = kGfxLoadClear;
    if (GetMetalCaps().supportsDepthResolve)
        m_BackBufferColorSurface.discardFlags = m_BackBufferDepthSurface.discardFlags = 0;
    RenderTargetSetup setup = MakeDefaultRenderTargetSetup();
    setup.colorLoadActions[0] = setup.depthLoadAction = kGfxLoadClear;
    SetRenderTargets(setup);
    ReleaseFrameResources();
    AdvanceFrameSequence();
    m_Context.RunDeferredClear();
}

void GfxDeviceMetal::ReturnToBackbufferTarget(RenderSurfaceBase* color, RenderSurfaceBase* depth)
{
    SetBackBufferColorDepthSurface(color, depth);
    m_BackBufferColorSurface.loadAction = m_BackBufferDepthSurface.loadAction = kGfxLoad;
    SetRenderTargets(MakeDefaultRenderTargetSetup());
}

void GfxDeviceMetal::ForgetDisplaySurface(const QuarnDisplaySurfaceMTL& surface)
{
    if (m_BackBufferColorSurface.displaySurface == &surface)
        m_BackBufferColorSurface.displaySurface = nullptr;
}

void GfxDeviceMetal::EndLastPass()
{
    LeaveTargets();
    RenderTargetSetup setup = MakeDefaultRenderTargetSetup();
    setup.colorLoadActions[0] = setup.depthLoadAction = kGfxLoadDontCare;
    m_Context.ResetViewportToSurface(setup);
}

void GfxDeviceMetal::PresentFrame()
{
    if (!GetActiveMetalSurface())
    {
        PollCompletedFrames(); // somebody waits for each frame that he has begun
        return EndCapturedFrame();
    }
    RenderTargetSetup& targets = m_Context.state.targets;
    const RenderSurfaceBase* const color = targets.colorCount > 0 ? targets.color[0] : nullptr;
    if (color && color->isBackBuffer && color->samples >= 2 && targets.colorStoreActions[0] != kGfxStoreAndResolve)
        targets.colorStoreActions[0] = kGfxStoreResolve;
    if (targets.depth && targets.depth->isBackBuffer)
        targets.depthStoreAction = kGfxStoreDontCare;
    m_Displays->PresentSecondaryDisplays(*this);
    EndLastPass();
    m_Context.EndBlitEncoder();

    if (m_FrameTiming->IsEnabled())
        m_FrameTiming->MarkPresent();
    QuarnDisplaySurfaceMTL* const surface = GetActiveMetalSurface(); // the main window's, whichever was drawn last
    surface->Present();
    SubmitFrame();
    EndCapturedFrame();
    surface->SwapDrawableProxies();
}

void GfxDeviceMetal::SubmitFrame(bool isLast)
{
    const bool isPaced = isLast && IsPacedByDisplayLink();
    if (isPaced)
        AddPendingDisplayLinkSignal();
    m_Context.GetCommandBuffer()->AddCompletedHandler(
        [frame = GetCurrentFrame(), isLast, isPaced]
        {
            SetCompletedFrame(frame);
            if (isPaced)
                NoteDisplayLinkFrameDrawn();
            else if (isLast)
                GetFramesInFlight().Signal();
        });
    ResetFrameAllocators();
    m_Context.Commit(MetalWait::None);
    BeginNextFrame();
}

void GfxDeviceMetal::ResetFrameAllocators()
{
    for (ScratchBufferAllocator* scratch : {m_Scratch.get(), m_PrivateScratch.get()})
        scratch->UpdateScratchFrame();
    m_Heaps->CollectUnusedHeaps(false);
    m_Heaps->MakePendingResourcesAliasable();
    m_Context.binder.BeginBinderFrame();
}

void GfxDeviceMetal::ReleaseFrameResources()
{
    const CommandSequence completed = m_SubmissionThread->GetLastCompleted();
    FreeStaleTextureRecords(completed);
    FrameVersionedList::ReleaseCompletedFrames(completed.value);
}

void GfxDeviceMetal::AdvanceFrameSequence()
{
    IncrementCommandSequence();
    m_SubmissionThread->SetSubmissionSequence(m_CommandSequence);
}

void GfxDeviceMetal::FinishConstantBuffers()
{
    m_Context.binder.FlushConstantBlocks();
    m_Context.binder.ForgetBlockSpace();
}

void GfxDeviceMetal::PollCompletedFrames()
{
    EndLastPass();
    SubmitFrame();
    ReleaseFrameResources();
    AdvanceFrameSequence();
}

void GfxDeviceMetal::Flush()
{
    EndRenderEncoding();
    m_Context.Commit(MetalWait::None);
    ReleaseFrameResources();
    AdvanceFrameSequence();
}

void GfxDeviceMetal::FinishRendering()
{
    EndRenderEncoding(MetalWait::Completed);
    m_Context.GetCommandBuffer(); // the last one of all: waiting for it is waiting for the others
    m_Context.Commit(MetalWait::Completed);
    m_SubmissionThread->WaitUntilIdle();
    ReleaseFrameResources();
    AdvanceFrameSequence();
}

void GfxDeviceMetal::SubmitCurrentCommandBuffer(MetalWait wait)
{
    EndRenderEncoding(wait);
    m_Context.Commit(wait);
}

void GfxDeviceMetal::WaitForRenderJobs()
{
    SyncPendingRenderJobs(); // first, since this thread can help
    m_SubmissionThread->WaitUntilIdle();
    m_ParallelPasses->CollectStats();
    GfxDevice::WaitForRenderJobs();
}

// --- The pace of frames ---

double GfxDeviceMetal::GetLastPresentationTime()
{
    const QualitySettings* const quality = GetQualitySettingsPtr();
    SetDisplayLinkInterval(quality ? quality->GetCurrent().vSyncCount : 0);
    TimeManager* const clock = GetTimeManagerPtr();
    if (clock)
        clock->NotifyFramePhase(FramePhase::BeforePresent);
    GetFramesInFlight().Wait();

    // With vertical sync a frame's time is that of the screen, which is steadier than ours.
    constexpr double kSameRefresh = 0.001;
    double refresh = m_IsVSyncEnabled && IsPacedByDisplayLink() ? GetLastDisplayLinkSignal() : 0;
    if (clock && refresh < clock->GetLastGap())
        refresh = 0; // after a pause or a load, the first frames begin without a signal
    double time = std::max(refresh > 0 ? refresh : GetTimeSinceStartup(), m_LastPresentationTime);
    if (refresh > 0 && time - m_LastPresentationTime < kSameRefresh)
        time += GetDisplayLinkRefreshPeriod();
    m_LastPresentationTime = time;
    if (clock)
        clock->NotifyFramePhase(FramePhase::AfterPresent);
    return time;
}

void GfxDeviceMetal::SetSwapInterval(uint32_t interval)
{
    XRDeviceInfoInterface* const xr = GetXRDeviceInfoInterface();
    m_IsVSyncEnabled = interval != 0 && !(xr && xr->ControlsVSync());
    if (QuarnDisplaySurfaceMTL* surface = GetActiveMetalSurface())
        surface->SetDisplaySyncEnabled(m_IsVSyncEnabled);
}

void GfxDeviceMetal::SetDynamicResolutionScale(const DynamicResolutionScale* scale)
{
    if (m_FrameTiming)
        m_FrameTiming->SetFrameScaleInfo(scale->vSyncCount, scale->width, scale->height);
}

// --- Further displays ---

bool GfxDeviceMetal::ActivateDisplay(uint32_t display)
{
    return m_Displays->ActivateDisplay(display);
}

bool GfxDeviceMetal::SetActiveDisplayImpl(uint32_t display)
{
    return m_Displays->SetActiveDisplay(*this, display);
}

void GetMetalDisplayRenderingBuffers(int32_t display, RenderSurfaceBase*& color, RenderSurfaceBase*& depth)
{
    if (GfxDeviceMetal* device = GetMainMetalDevice())
        device->GetDisplays().GetBackbufferSurfaces(display, color, depth);
}

// --- Recordings ---

void GfxDeviceMetal::BeginFrameCapture(uint32_t destination, const char* outputPath)
{
    SubmitForCapture();
    StartMetalCapture(destination, outputPath);
    m_Context.CreateCommandBuffer(); // what comes now is a part of it
}

void GfxDeviceMetal::EndFrameCapture()
{
    SubmitForCapture();
    StopMetalCapture();
}

/// A recording has whole command buffers.
void GfxDeviceMetal::SubmitForCapture()
{
    EndRenderEncoding();
    m_Context.Commit(MetalWait::Scheduled);
    m_SubmissionThread->WaitUntilIdle();
}

void GfxDeviceMetal::EndCapturedFrame()
{
    if (std::exchange(m_IsCapturingFrame, false))
        EndFrameCapture();
}

void GfxDeviceMetal::CaptureNextFrame(uint32_t destination, const char* outputPath)
{
    m_RequestedCapture = {destination, outputPath ? outputPath : ""};
}
