/*
 * Tracks the Metal device's state between draws and converts between engine conventions and those
 * of the render target. Setters and rectangle calls share m_Context.state, where dirty flags mark
 * what has to be set again. Viewport and scissor rectangles are flipped on the way in and flipped
 * back when read, both times against the targets bound at that moment, so a change of targets in
 * between can change the answer. Fences are plain frame numbers, compared with the last completed
 * frame.
 */
#include "Platform/Metal/GfxDeviceMetal.h"

#include "Runtime/GfxDevice/GraphicsFence.h"

#include <algorithm>
#include <utility>

GfxDeviceMetalBase::GfxDeviceMetalBase(MemLabelId label) : GfxThreadableDevice(label)
{
    m_Context.SetDevice(this);
    m_Renderer = kGfxDeviceMetal;
    m_MaxPendingFrames = 3;
    m_StereoState.Init(&m_StereoWriter, *this);
}

GfxDeviceMetalBase::~GfxDeviceMetalBase() = default;

bool GfxDeviceMetalBase::IsWorkerDevice() const
{
    return this != GetMainMetalDevice();
}

GfxDeviceMetalBase* GetCurrentMetalDevice()
{
    GfxDevice* const device = GetUncheckedGfxDevice(); // none while the main one is made
    // The cast is valid only for a device that is itself a Metal one, so a client device, like a
    // null one, falls back to the main device.
    return device && !device->IsClientDevice() ? static_cast<GfxDeviceMetalBase*>(device) : GetMainMetalDevice();
}

void GfxDeviceMetalBase::InvalidateState()
{
    GfxDevice::InvalidateState();
    // No 8-bit stencil reference equals this value, so the next real one is bound to differ from
    // it.
    m_Context.state.stencilReference = ~0U;
    MarkEncoderStateDirty();
    m_Context.binder.ResetStageBindings(Gpu::Stage::Compute, Gpu::Stage::Fragment);
}

// --- What draws begin with. Setters only note it: the next draw tells the encoder. ---

bool GfxDeviceMetalBase::SetInvertProjectionMatrix(bool invert)
{
    if (!GfxDevice::SetInvertProjectionMatrix(invert))
        return false;
    m_StereoState.ApplyProjectionFlip();
    // Flipping the projection reverses triangle winding. That swaps front and back faces, which
    // both culling and two-sided stencil depend on.
    m_Context.state.isRasterStateDirty = m_Context.state.isDepthStencilDirty = true;
    return true;
}

void GfxDeviceMetalBase::SetUserBackfaceMode(bool enable)
{
    if (std::exchange(m_UserBackfaceMode, enable) == enable)
        return;
    m_Context.state.isRasterStateDirty = m_Context.state.isDepthStencilDirty = true;
}

void GfxDeviceMetalBase::SetForceCullMode(CullMode mode)
{
    if (std::exchange(m_ForceCullMode, mode) == mode)
        return;
    m_Context.state.isRasterStateDirty = true;
}

void GfxDeviceMetalBase::SetWireframe(bool enable)
{
    if (std::exchange(m_Context.state.isWireframe, enable) != enable)
        m_Context.state.isRasterStateDirty = true;
}

void GfxDeviceMetalBase::SetOddNegativeScale(bool flag)
{
    if (std::exchange(m_Context.state.isFrontFaceFlipped, flag) != flag)
        m_Context.state.isRasterStateDirty = m_Context.state.isDepthStencilDirty = true;
}

void GfxDeviceMetalBase::SetGlobalDepthBias(float bias, float slopeBias)
{
    GfxDevice::SetGlobalDepthBias(bias, slopeBias);
    m_Context.state.isRasterStateDirty = true;
}

// --- Viewport and scissor. The engine counts rows from below. ---

RectInt FlipRectToTarget(const RenderTargetSetup& targets, const RectInt& rect)
{
    const RenderSurfaceBase* const surface = targets.color[0];
    const bool isUpright = surface && (surface->isBackBuffer || surface->flags & kSurfaceCreateNeverFlip);
    if (!isUpright)
        return rect;
    // With a target 100 high, y 10 and height 30 become y 60, and a second flip gives 10 again.
    // The floor of 0 breaks this symmetry for rectangles that reach past the top.
    return {rect.x, std::max(GetTargetRect(targets).height - (rect.y + rect.height), 0), rect.width, rect.height};
}

void GfxDeviceMetalBase::SetViewport(const RectInt& rect)
{
    SetViewportImpl(FlipRectToTarget(m_Context.state.targets, rect));
}

RectInt GfxDeviceMetalBase::GetViewport()
{
    return FlipRectToTarget(m_Context.state.targets, m_Context.state.viewport);
}

void GfxDeviceMetalBase::SetScissorRect(const RectInt& rect)
{
    m_Context.state.isScissorEnabled = true;
    // The GPU refuses rectangles that reach over the edge.
    const RectInt target = GetTargetRect(m_Context.state.targets);
    const int left = std::clamp(rect.x, 0, target.width);
    const int bottom = std::clamp(rect.y, 0, target.height);
    // The far edges are clamped no lower than the near ones, so sizes never go negative: on a
    // target 100 wide, x -20 with width 50 gives 0 and 30, while x 120 gives 100 and 0.
    const RectInt inside = {left, bottom, std::clamp(rect.x + rect.width, left, target.width) - left,
                            std::clamp(rect.y + rect.height, bottom, target.height) - bottom};
    SetScissorRectImpl(FlipRectToTarget(m_Context.state.targets, inside));
}

RectInt GfxDeviceMetalBase::GetScissorRect()
{
    return FlipRectToTarget(m_Context.state.targets, m_Context.state.scissor);
}

void GfxDeviceMetalBase::DisableScissor()
{
    DisableScissorImpl();
    m_Context.state.isScissorEnabled = false;
}

// --- Frames ---

void GfxDeviceMetalBase::BeginFrame()
{
    m_InsideFrame = true;
}

void GfxDeviceMetalBase::EndFrame()
{
    m_InsideFrame = false;
}

void GfxDeviceMetalBase::CreateGPUFence(GraphicsFence* fence, uint32_t, uint32_t)
{
    // A new fence must not count as passed already: if frames 7 and 7 are current and completed,
    // it gets 8.
    fence->SetFrame(std::max(GetCurrentFrame().value, GetCompletedFrame().value + 1));
}

bool GfxDeviceMetalBase::HasGPUFencePassed(uint32_t frame)
{
    return GetCompletedFrame().value >= frame;
}
