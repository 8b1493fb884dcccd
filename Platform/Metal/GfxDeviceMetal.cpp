#include "Platform/Metal/GfxDeviceMetal.h"

#include "Platform/Metal/Commands/MetalClearShader.h"
#include "Platform/Metal/Commands/MetalParallelPasses.h"
#include "Platform/Metal/Commands/MetalSubmissionThread.h"
#include "Platform/Metal/Draws/MetalDrawCaches.h"
#include "Platform/Metal/MetalCaps.h"
#include "Platform/Metal/Programs/MetalStateObjects.h"
#include "Platform/Metal/Resources/MetalHeapManager.h"
#include "Platform/Metal/Resources/ScratchBufferAllocator.h"
#include "Platform/Metal/SecondaryDisplayList.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"

static GfxDeviceMetal* s_MainDevice;

GfxDeviceMetal* GetMainMetalDevice()
{
    return s_MainDevice;
}

GfxThreadableDevice* CreateMetalGfxDevice()
{
    if (!GetMetalDevice())
        return nullptr;
    InitializeMetalCaps(GetGraphicsCaps());
    return NewWithLabel<GfxDeviceMetal>(kMemGfxDevice, kMemGfxDevice);
}

GfxDeviceMetal::GfxDeviceMetal(MemLabelId label)
    : GfxDeviceMetalBase(label)
    , m_OwnStateObjects(std::make_unique<MetalStateObjects>())
    , m_OwnPipelineQueue(std::make_unique<PipelineCreationQueue>())
    , m_Heaps(std::make_unique<MetalHeapManager>())
    , m_DrawCaches(std::make_unique<MetalDrawCaches>())
    , m_ClearShader(std::make_unique<MetalClearShader>())
    , m_ParallelPasses(std::make_unique<MetalParallelPasses>())
    , m_SubmissionThread(std::make_unique<MetalSubmissionThread>(false))
    , m_Displays(std::make_unique<SecondaryDisplayList>())
{
    constexpr uint64_t kBlockSize = 4 << 20;
    using Settings = ScratchBufferAllocator::Settings;
    m_Scratch = std::make_unique<ScratchBufferAllocator>(Settings{0, kBlockSize, 64, 4, Gpu::kStorageModeManaged});
    m_SubAllocations =
        std::make_unique<ScratchBufferAllocator>(Settings{0, kBlockSize, 4, 1, Gpu::kStorageModeManaged});
    m_PrivateScratch =
        std::make_unique<ScratchBufferAllocator>(Settings{3, kBlockSize, 1, 1, Gpu::kStorageModePrivate});
    m_StateObjects = m_OwnStateObjects.get();
    m_PipelineQueue = m_OwnPipelineQueue.get();
    m_Context.binder.SetScratch(m_Scratch.get());
    s_MainDevice = this;
}

GfxDeviceMetal::~GfxDeviceMetal()
{
    s_MainDevice = nullptr;
}

void GetMetalDisplayRenderingBuffers(int32_t display, RenderSurfaceBase*& color, RenderSurfaceBase*& depth) {}

// Provisional: none of these does anything yet.

void GfxDeviceMetal::BeginFrame() {}

void GfxDeviceMetal::EndFrame() {}

void GfxDeviceMetal::PresentFrame() {}

void GfxDeviceMetal::PollCompletedFrames() {}

double GfxDeviceMetal::GetLastPresentationTime()
{
    return {};
}

void GfxDeviceMetal::Flush() {}

void GfxDeviceMetal::FinishRendering() {}

void GfxDeviceMetal::SetSwapInterval(uint32_t interval) {}

void GfxDeviceMetal::SubmitFrame() {}

void GfxDeviceMetal::SubmitCurrentCommandBuffer(MetalWait wait) {}

void GfxDeviceMetal::PrepareBackbufferTarget(RenderSurfaceBase* color, RenderSurfaceBase* depth) {}

void GfxDeviceMetal::FinishConstantBuffers() {}

void GfxDeviceMetal::WaitForRenderJobs() {}

bool GfxDeviceMetal::ActivateDisplay(uint32_t display)
{
    return {};
}

void GfxDeviceMetal::BeginFrameCapture(uint32_t destination, const char* outputPath) {}

void GfxDeviceMetal::EndFrameCapture() {}

void GfxDeviceMetal::CaptureNextFrame(uint32_t destination, const char* outputPath) {}

bool GfxDeviceMetal::SetActiveDisplayImpl(uint32_t display)
{
    return {};
}
