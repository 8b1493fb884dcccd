#include "Platform/Metal/GfxDeviceMetal.h"

// Provisional: none of these does anything yet.

RenderSurfaceBase* GfxDeviceMetalBase::AllocRenderSurface(bool isColor)
{
    return {};
}

void GfxDeviceMetalBase::DeallocRenderSurface(RenderSurfaceBase* surface) {}

void GfxDeviceMetalBase::CopyRenderSurfaceDesc(RenderSurfaceBase* destination, const RenderSurfaceBase* source) {}

bool GfxDeviceMetalBase::CreateColorRenderSurfacePlatform(RenderSurfaceBase* surface, GraphicsFormat format)
{
    return {};
}

bool GfxDeviceMetalBase::CreateDepthRenderSurfacePlatform(RenderSurfaceBase* surface, GraphicsFormat format)
{
    return {};
}

bool GfxDeviceMetalBase::CreateColorRenderSurfacePlatformFrom(RenderSurfaceBase* surface, RenderSurfaceBase* source,
                                                              GraphicsFormat format)
{
    return {};
}

bool GfxDeviceMetalBase::CreateDepthRenderSurfacePlatformFrom(RenderSurfaceBase* surface, RenderSurfaceBase* source,
                                                              GraphicsFormat format)
{
    return {};
}

void GfxDeviceMetalBase::DestroyRenderSurfacePlatform(RenderSurfaceBase* surface) {}

void GfxDeviceMetalBase::ScaleRenderSurface(RenderSurfaceBase* surface, float scaleX, float scaleY) {}

bool GfxDeviceMetalBase::CreateRenderSurfaceView(TextureID texture, RenderSurfaceBase* surface, uint32_t view)
{
    return {};
}

void GfxDeviceMetalBase::ReleaseRenderSurfaceView(TextureID texture, RenderSurfaceBase* surface) {}

void GfxDeviceMetalBase::RegisterRenderSurfaceTexture(RenderSurfaceBase* surface, TextureID texture) {}
