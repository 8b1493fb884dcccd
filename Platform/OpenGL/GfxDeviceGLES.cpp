/*
 * Brings the OpenGL device to life and runs its contexts, frames, displays and fixed-function
 * state. A factory handed to s_BackEnd makes the device, and Init builds its helpers once the
 * master context is current. Switches to another context or display go through SetGraphicsContext,
 * which picks that context's records before anything else uses them. Most setters keep their value
 * in the device or in m_State as well as sending it, so that it can be sent again after a switch
 * or after InvalidateState. The destructor takes the helpers down with the master context current.
 */
#include "Platform/OpenGL/GfxDeviceGLES.h"

#include "Platform/OpenGL/Device/BufferGLES.h"
#include "Platform/OpenGL/Device/ConstantBuffersGLES.h"
#include "Platform/OpenGL/Device/TimerQueriesGLES.h"
#include "Platform/OpenGL/GLErrors.h"
#include "Platform/OpenGL/GraphicsContext.h"
#include "Platform/OpenGL/State/DataBufferGLES.h"
#include "Platform/OpenGL/State/RenderStateCacheGLES.h"
#include "Platform/OpenGL/Targets/GLContextRecords.h"
#include "Platform/macOS/GfxDisplayGLES.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/FrameTimingManager.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/InitializeGfxDevice.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Mono/Plugins/NativePluginLoader.h"
#include "Runtime/Screens/DisplayList.h"

#include <algorithm>

// --- Life ---

/// Returns null when the machine has no such context. Fills in GetGraphicsCaps() as well.
static GfxThreadableDevice* CreateGLESGfxDevice(GfxDeviceType type)
{
    uint32_t level = type == kGfxDeviceOpenGLCore  ? kGfxLevelCore45
                     : type == kGfxDeviceOpenGLES3 ? kGfxLevelES32
                     : type == kGfxDeviceOpenGLES2 ? kGfxLevelES2
                                                   : kGfxLevelNone;
    // A forced level still passes the limit below: kGfxLevelCore43 stays as it is, and another one
    // is cut to kGfxLevelCore41 if its value is higher.
    if (g_ForcedOpenGLLevel)
        level = g_ForcedOpenGLLevel;
    // Games get what every machine of the platform has. Those with compute shaders ask for the first level with them.
    if (level != kGfxLevelCore43)
        level = std::min(level, uint32_t(kGfxLevelCore41));
    auto* device = NewWithLabel<GfxDeviceGLES>(kMemGfxDevice, kMemGfxDevice);
    if (device->Init(level))
        return device;
    // A failed Init has made none of the helpers, so the destructor returns at its first test and
    // needs no context.
    DeleteWithLabel(device, kMemGfxDevice);
    return nullptr;
}

// Its constructor runs during static initialisation and receives the factory for all three device
// types. Nothing else here refers to CreateGLESGfxDevice.
static const GfxDeviceBackEnd s_BackEnd({kGfxDeviceOpenGLES2, kGfxDeviceOpenGLES3, kGfxDeviceOpenGLCore},
                                        &CreateGLESGfxDevice);

GfxDeviceGLES::GfxDeviceGLES(MemLabelId label) : GfxThreadableDevice(label) {}

bool GfxDeviceGLES::Init(uint32_t level)
{
    // The level is stored first because GetMasterGraphicsContext takes no argument that could tell
    // it.
    SetStoredGLContextLevel(level);
    const GraphicsContextHandle master = GetMasterGraphicsContext();
    if (!master || !MakeGraphicsContextCurrent(master, true))
        return false;
    // Follows the level, not the type that was asked for, so a forced level also decides what
    // plug-ins are told at the end.
    m_Renderer = level == kGfxLevelES2 ? kGfxDeviceOpenGLES2
                 : IsESLevel(level)    ? kGfxDeviceOpenGLES3
                                       : kGfxDeviceOpenGLCore;
    // OpenGL functions need a current context, so this waits for the master one. The helpers below
    // are built on m_Api, and the context records on the state cache, which fixes their order.
    m_Api.Initialize(level);
    m_State = std::make_unique<RenderStateCacheGLES>(m_Api);
    m_Contexts = std::make_unique<GLContextRecords>(*m_State);
    m_ConstantBuffers = std::make_unique<ConstantBuffersGLES>(m_Api);
    m_TimerQueries = std::make_unique<TimerQueriesGLES>(m_Api);
    // Gives the context its records. InvalidateState below asks for the current ones, so it cannot
    // come earlier.
    SetGraphicsContext(reinterpret_cast<uintptr_t>(master));
    LogCreation(level);

    m_FrameTiming = NewWithLabel<FrameTimingManager>(m_MemLabel, *this);
    m_UsesPreparedShaderParams = true;
    InvalidateState();
    m_StereoState.Init(&m_StereoWriter, *this);
    PluginsSetGraphicsDevice(nullptr, m_Renderer, kPluginDeviceInitialize);
    return true;
}

// Prints the version found in the capabilities, next to the name of the level. Version 4.1 reads
// "OpenGL 4.1", and 3.2 on an ES level "OpenGL ES 3.2".
void GfxDeviceGLES::LogCreation(uint32_t level) const
{
    const GraphicsCapsGLES& caps = GetGLCaps();
    if (caps.hasDebugOutput)
        m_Api.glDebugMessageInsert(GL_DEBUG_SOURCE_APPLICATION, GL_DEBUG_TYPE_OTHER, 0, GL_DEBUG_SEVERITY_NOTIFICATION,
                                   -1, "OPENGL LOG: GfxDeviceGLES::Init - CreateMasterGraphicsContext\n");
    const GLContextLevelDesc& desc = GetGLContextLevelDesc(level);
    PrintfConsole("OPENGL LOG: Creating OpenGL%s%d.%d graphics device ; Context level %s ; Context handle %d\n",
                  IsESLevel(level) ? " ES " : " ", caps.majorVersion, caps.minorVersion,
                  caps.isForceClamped ? desc.nameWithoutExtensions : desc.name, int(m_Api.GetContextTag()));
}

GfxDeviceGLES::~GfxDeviceGLES()
{
    if (!m_Contexts)
        return; // there was no context to begin with
    // The displays have contexts of their own, so they go before the master context is made
    // current for the remaining steps.
    m_Displays.clear();
    // Everything goes in the context that outlasts all others.
    const GraphicsContextHandle master = GetMasterGraphicsContext();
    MakeGraphicsContextCurrent(master, true);
    m_Contexts->Activate(master->context->GetNumber());
    PluginsSetGraphicsDevice(nullptr, m_Renderer, kPluginDeviceShutdown);
    m_ConstantBuffers.reset();
    m_TimerQueries->Destroy();
    for (DataBufferGLES* const buffer : {m_RandomWrites->counters, m_RandomWrites->emptyBuffer})
        if (buffer)
            buffer->Release();
    DestroyDataBufferPool();
    // Needs both the context and the cache. The cache object itself goes later, with the members,
    // after the records that were built on it.
    m_State->DeleteSamplerObjects();
    m_Contexts.reset();
    GetGraphicsCaps().m_SupportedProgramTypes.clear_dealloc();
}

// --- Contexts ---

void GfxDeviceGLES::SetGraphicsContext(uint64_t handle)
{
    auto* const context = reinterpret_cast<GraphicsContextHandle>(handle);
    const uint64_t number = context->context->GetNumber();
    // Asks the system which context is current and spares a needless switch. The steps below run
    // in either case.
    if (GetCurrentCGLContextOrInvalid() != number)
        ActivateGraphicsContext(context, kContextDoesNotFlush);
    // Must come before GetFramebuffers, which returns the framebuffers of the context activated
    // here.
    m_Contexts->Activate(number);
    // OpenGL keeps the winding for each context, so one that was away may still have an old value.
    ApplyFrontFace();
    m_Contexts->mipQueue.GenerateMips(m_Api);
    GetFramebuffers().OnContextActivated(m_BackBufferColor, m_BackBufferDepth);
}

/// Some drivers keep the framebuffers of a context that has gone, and all textures in them.
void GfxDeviceGLES::ForgetGraphicsContext(uint64_t handle)
{
    const uint64_t number = reinterpret_cast<GraphicsContextHandle>(handle)->context->GetNumber();
    // Framebuffer objects are not shared between contexts, so they are deleted while their own
    // context is current. One without records has nothing to delete, and the switch is spared.
    if (m_Contexts->Has(number))
    {
        SetGraphicsContext(handle);
        GetFramebuffers().DeleteAll();
    }
    // Leaves the old context before its records are removed, so the device is not left using them.
    SetGraphicsContext(reinterpret_cast<uintptr_t>(GetCurrentGraphicsContext()));
    m_Contexts->Remove(number);
}

void GfxDeviceGLES::MakeContextCurrent(bool isRenderThread)
{
    MakeGraphicsContextCurrent(GetCurrentGraphicsContext(), true);
}

void GfxDeviceGLES::AcquireThreadOwnership()
{
    ActivateGraphicsContextOnThread();
}

void GfxDeviceGLES::ReleaseThreadOwnership()
{
    // Sends off waiting commands while this thread still has the context. Without a master context
    // OpenGL must not be called.
    if (IsReadyToRender())
        m_Api.glFlush();
    DeactivateGraphicsContextOnThread();
}

bool GfxDeviceGLES::IsReadyToRender()
{
    return IsMasterGraphicsContextCreated();
}

bool GfxDeviceGLES::HandleDeviceReset()
{
    bool isLost;
    // isLost has no initial value and may be read only after this returned true. A context that
    // was not lost still gets its state and default surface size refreshed below, and the result
    // is true as well.
    if (!GetGraphicsContextLost(isLost))
        return false;
    if (isLost)
    {
        GetDataBufferPool().DropAllBuffers();
        ReloadGraphicsResources(kGraphicsResourcesRenderTextures | kGraphicsResourcesShaders |
                                kGraphicsResourcesTextures);
        m_Contexts->ResetAll();
    }
    InvalidateState();
    GetFramebuffers().UpdateDefaultSurfaceSize();
    return true;
}

void GfxDeviceGLES::InvalidateState()
{
    GfxDevice::InvalidateState();
    m_State->ResetTextureUnitCache(m_Contexts->GetCurrent());
    ApplyFrontFace();
    GetFramebuffers().InvalidateState();
}

void GfxDeviceGLES::BeforePluginRender()
{
    GetFramebuffers().PrepareForDraw();
    CheckGLError(m_Api, "OPENGL NATIVE PLUG-IN ERROR", __FILE__, __LINE__);
}

void GfxDeviceGLES::AfterPluginRender()
{
    // Looks for errors before InvalidateState makes OpenGL calls of its own, which could otherwise
    // be blamed on the plug-in.
    CheckGLError(m_Api, "OPENGL NATIVE PLUG-IN ERROR", __FILE__, __LINE__);
    InvalidateState();
}

uint32_t GfxDeviceGLES::GetDeviceCapsWord()
{
    return GetGLCaps().level;
}

// --- Frames ---

void GfxDeviceGLES::BeginFrame()
{
    m_InsideFrame = true;
    GetFramebuffers().SetDefaultRenderTargetsDontCare();
    if (!m_FrameTiming->IsEnabled())
        return;
    // The GPU frame lies inside that of the render thread: it begins second here and ends first in
    // EndFrame.
    m_FrameTiming->BeginRenderThreadFrame();
    m_FrameTiming->BeginGpuFrame();
}

void GfxDeviceGLES::EndFrame()
{
    // The default depth buffer is given up here, so the next frame must not count on its contents.
    GetFramebuffers().InvalidateDefaultDepth(true);
    AdvanceDataBufferPoolFrame();
    m_InsideFrame = false;
    if (!m_FrameTiming->IsEnabled())
        return;
    m_FrameTiming->EndGpuFrame();
    m_FrameTiming->EndRenderThreadFrame();
}

void GfxDeviceGLES::PresentFrame()
{
    if (m_FrameTiming->IsEnabled())
        m_FrameTiming->MarkPresent();
    bool hasPresentedOthers = false;
    // The operator |= does not stop at the first true, so each display gets its Present.
    for (const auto& display : m_Displays)
        hasPresentedOthers |= display->Present();
    // Presenting a display can leave its context current. The device returns to its own before the
    // main window is presented.
    if (hasPresentedOthers)
        SetGraphicsContext(reinterpret_cast<uintptr_t>(GetCurrentGraphicsContext()));
    PresentCurrentGraphicsContext();
}

void GfxDeviceGLES::SetSwapInterval(uint32_t interval)
{
    SetCurrentContextSwapInterval(int32_t(interval));
}

void GfxDeviceGLES::Flush()
{
    m_Api.glFlush();
}

void GfxDeviceGLES::FinishRendering()
{
    m_Api.glFinish();
}

void GfxDeviceGLES::BlitBackBufferToWindow(const RectInt& target)
{
    const RenderSurfaceBase& image = *m_BackBufferColor;
    const GLFramebufferHandle source = GetFramebuffers().GetDefaultFramebuffer(), window;
    const GLFramebufferHandle drawn = m_Api.GetFramebufferBinding(kGLDrawFramebuffer);
    m_Api.BindFramebuffer(kGLDrawFramebuffer, window);
    // The scissor would cut both the clear and the blit. The clear covers the whole window, so an
    // image shown at 1920x1080 in the middle of a 1920x1200 window gets 60 black rows above and
    // below.
    m_Api.DisableCap(kGLScissorTest);
    m_State->BeginClear(kGfxClearAll);
    m_Api.ClearTargets(GL_COLOR_BUFFER_BIT | GL_DEPTH_BUFFER_BIT | GL_STENCIL_BUFFER_BIT, {0, 0, 0, 1}, false, 0, 1);
    m_State->EndClear();
    m_Api.BlitFramebuffer(source, kGLReadColor0, window,
                          {.source = {0, 0, image.width, image.height}, .destination = target});
    if (m_State->isScissorEnabled)
        m_Api.EnableCap(kGLScissorTest);
    m_Api.BindFramebuffer(kGLDrawFramebuffer, drawn);
}

// --- Further displays: each has a window and a context of its own ---

bool GfxDeviceGLES::ActivateDisplay(uint32_t index)
{
    const DisplayRecord* record = GetDisplayInfo(int32_t(index));
    if (!record || index == 0)
        return false;
    std::erase_if(m_Displays, [](const auto& display) { return display->GetIndex() == 0; }); // they were unplugged
    return m_Displays.emplace_back(std::make_unique<GfxDisplayGLES>())->Initialize(*record, index);
}

bool GfxDeviceGLES::SetActiveDisplayImpl(uint32_t index)
{
    // Unplugged displays have index 0, so a search for 0 must not find them. Index 0 instead falls
    // through to the current graphics context, while another index without a context returns
    // false.
    const auto found =
        std::ranges::find_if(m_Displays, [&](const auto& each) { return index != 0 && each->GetIndex() == index; });
    const GfxDisplayGLES* const display = found != m_Displays.end() ? found->get() : nullptr;
    GraphicsContextHandle context = display ? display->GetContext() : nullptr;
    if (!context && index != 0)
        return false;
    if (!context)
        context = GetCurrentGraphicsContext();
    if (m_Api.GetContextTag() == context->context->GetNumber())
        return true;
    SetGraphicsContext(reinterpret_cast<uintptr_t>(context));
    if (display)
        SetViewport({0, 0, m_BackBufferColor->width, m_BackBufferColor->height});
    return true;
}

// --- Fixed-function state ---

void GfxDeviceGLES::RenderTargetBarrier()
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    if (caps.m_HasAdvancedBlend && !caps.m_HasCoherentAdvancedBlend)
        m_Api.glBlendBarrier();
}

/// Triangles turn round when the image is upside down, or when an object is mirrored.
void GfxDeviceGLES::ApplyFrontFace()
{
    // Two turns cancel out, and the user's mode turns the result once more. With no flag set the
    // front is GL_CW. An upside-down image alone gives GL_CCW, a mirrored object in it GL_CW
    // again, and all three flags together GL_CCW.
    const bool isTurned = m_InvertProjectionMatrix != m_HasOddNegativeScale;
    m_Api.glFrontFace(isTurned != m_UserBackfaceMode ? GL_CCW : GL_CW);
}

bool GfxDeviceGLES::SetInvertProjectionMatrix(bool invert)
{
    if (!GfxDevice::SetInvertProjectionMatrix(invert))
        return false;
    ApplyFrontFace();
    m_StereoState.ApplyProjectionFlip();
    return true;
}

void GfxDeviceGLES::SetOddNegativeScale(bool flag)
{
    if (std::exchange(m_HasOddNegativeScale, flag) != flag)
        ApplyFrontFace();
}

void GfxDeviceGLES::SetUserBackfaceMode(bool enable)
{
    if (std::exchange(m_UserBackfaceMode, enable) == enable)
        return;
    ApplyFrontFace();
}

void GfxDeviceGLES::SetForceCullMode(CullMode mode)
{
    // A new mode takes effect by setting the current raster state once more. Without that it would
    // wait for the next change of state.
    if (std::exchange(m_ForceCullMode, mode) == mode)
        return;
    SetRasterState(m_State->GetRasterState());
}

void GfxDeviceGLES::SetGlobalDepthBias(float bias, float slopeBias)
{
    GfxDevice::SetGlobalDepthBias(bias, slopeBias);
    SetRasterState(m_State->GetRasterState());
}

void GfxDeviceGLES::SetWireframe(bool enable)
{
    if (GetGLCaps().hasPolygonMode)
        m_Api.ApplyPolygonMode(enable);
}

bool GfxDeviceGLES::GetWireframe()
{
    return GetGLCaps().hasPolygonMode && m_Api.IsWireframe();
}

void GfxDeviceGLES::SetSRGBWrite(bool enable)
{
    m_State->SetSRGBWrite(enable);
}

bool GfxDeviceGLES::GetSRGBWrite()
{
    return m_State->GetSRGBWrite();
}

void GfxDeviceGLES::SetViewport(const RectInt& rect)
{
    // Stored even when it is not sent, so GetViewport returns what the caller asked for in
    // side-by-side stereo too.
    m_State->viewport = rect;
    if (m_SinglePassStereo != kSinglePassStereoSideBySide) // else each eye has its own
        GetFramebuffers().SetViewport(rect);
}

RectInt GfxDeviceGLES::GetViewport()
{
    return m_State->viewport;
}

void GfxDeviceGLES::SetScissorRect(const RectInt& rect)
{
    m_Api.EnableCap(kGLScissorTest);
    m_State->isScissorEnabled = true;
    m_State->scissorRect = rect;
    GetFramebuffers().SetScissor(rect);
}

void GfxDeviceGLES::DisableScissor()
{
    m_Api.DisableCap(kGLScissorTest);
    m_State->isScissorEnabled = false;
}

bool GfxDeviceGLES::IsScissorEnabled()
{
    return m_State->isScissorEnabled;
}

RectInt GfxDeviceGLES::GetScissorRect()
{
    return m_State->scissorRect;
}

// --- Transforms. Shaders that draw for both eyes read them from buffers. ---

void GfxDeviceGLES::SetWorldMatrix(const Matrix4x4f& matrix)
{
    GfxDevice::SetWorldMatrix(matrix);
    m_WorldMatrixDirty = true;
}

void GfxDeviceGLES::SetViewMatrix(const Matrix4x4f& matrix)
{
    // The base class takes the matrix first, as the stereo writer is given none and has to find it
    // stored.
    GfxDevice::SetViewMatrix(matrix);
    m_StereoState.WriteMonoViewMatrices();
}

void GfxDeviceGLES::SetProjectionMatrix(const Matrix4x4f& matrix)
{
    GfxDevice::SetProjectionMatrix(matrix);
    m_StereoState.WriteMonoProjectionMatrix();
}

void GfxDeviceGLES::UpdateViewProjectionMatrix()
{
    GfxDevice::UpdateViewProjectionMatrix();
    m_StereoState.WriteMonoViewProjectionMatrix();
}
