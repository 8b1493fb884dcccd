#include "Platform/Metal/GfxDeviceMetal.h"

// Provisional: most of these do nothing yet.

void GfxDeviceMetalBase::SetRenderTargetsImpl(const RenderTargetSetup& setup, const ColorRGBAf* colors,
                                              const DepthStencilValue* depthStencil)
{
}

void GfxDeviceMetalBase::EnsureRenderEncoder() {}

void GfxDeviceMetalBase::ReapplyEncoderState() {}

void GfxDeviceMetalBase::EndRenderEncodingImpl()
{
    m_Context.EndPassEncoders();
}

void GfxDeviceMetalBase::SetViewportImpl(const RectInt& rect) {}

void GfxDeviceMetalBase::ApplyViewportToEncoder() {}

void GfxDeviceMetalBase::SetScissorRectImpl(const RectInt& rect) {}

void GfxDeviceMetalBase::DisableScissorImpl() {}

void GfxDeviceMetalBase::MarkSurfaceStoreDontCare(const RenderSurfaceBase* surface) {}

void GfxDeviceMetalBase::ClearSurfaceOnFirstUse(RenderSurfaceMetal& surface) {}

void GfxDeviceMetalBase::RequestCommandBufferCommit() {}

void GfxDeviceMetalBase::DiscardContents(RenderSurfaceHandle& surface) {}

void GfxDeviceMetalBase::SetRenderSurfaceFlags(RenderSurfaceBase* surface, uint32_t flags) {}

RenderSurfaceHandle GfxDeviceMetalBase::GetActiveRenderColorSurface(uint32_t index)
{
    return m_Context.state.targets.color[index];
}

void GfxDeviceMetalBase::SetBackBufferColorDepthSurface(RenderSurfaceBase* color, RenderSurfaceBase* depth) {}

void GfxDeviceMetalBase::SetRandomWriteTargetTexture(int32_t index, TextureID texture) {}

void GfxDeviceMetalBase::SetRandomWriteTargetBuffer(int32_t index, GfxBufferID buffer) {}

void GfxDeviceMetalBase::ClearRandomWriteTargets() {}

bool GfxDeviceMetalBase::RecordTimestamp(uint32_t index, uint32_t kind)
{
    return {};
}

void GfxDeviceMetalBase::BeginRenderPassImpl(const RenderPassSetup& setup) {}

void GfxDeviceMetalBase::NextSubPassImpl() {}

void GfxDeviceMetalBase::EndRenderPassImpl() {}
