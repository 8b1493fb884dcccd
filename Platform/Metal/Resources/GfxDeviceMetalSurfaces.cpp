#include "Platform/Metal/GfxDeviceMetal.h"
#include "Platform/Metal/Resources/MetalFormats.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Math/Vector2f.h"

#include <cmath>

// --- Records ---

RenderSurfaceBase* GfxDeviceMetalBase::AllocRenderSurface(bool isColor)
{
    auto* const surface = NewWithLabel<RenderSurfaceMetal>(m_MemLabel);
    surface->label = m_MemLabel;
    surface->dimension = kTexDim2D;
    surface->samples = 1;
    surface->isColor = isColor;
    return surface;
}

void GfxDeviceMetalBase::DeallocRenderSurface(RenderSurfaceBase* surface)
{
    DeleteWithLabel(GetMetal(surface), m_MemLabel);
}

void GfxDeviceMetalBase::CopyRenderSurfaceDesc(RenderSurfaceBase* destination, const RenderSurfaceBase* source)
{
    *GetMetal(destination) = *GetMetal(source);
}

// --- Textures ---

static bool CreateTextures(RenderSurfaceBase* surface, GraphicsFormat format)
{
    surface->samples = uint8_t(GetEffectiveSampleCount(surface->dimension, surface->samples));
    return CreateSurfaceTextures(*GetMetal(surface), format);
}

bool GfxDeviceMetalBase::CreateColorRenderSurfacePlatform(RenderSurfaceBase* surface, GraphicsFormat format)
{
    return CreateTextures(surface, format);
}

bool GfxDeviceMetalBase::CreateDepthRenderSurfacePlatform(RenderSurfaceBase* surface, GraphicsFormat format)
{
    return CreateTextures(surface, format);
}

/// Gives the surface the texture into which another surface's samples are resolved.
static bool ShareResolveTexture(RenderSurfaceMetal& surface, const RenderSurfaceBase* source)
{
    const auto* const metal = GetMetal(source);
    if (!metal || !metal->resolveTexture)
        return false;
    surface.texture = metal->resolveTexture;
    surface.storedFormat = metal->storedFormat;
    surface.stencilTexture = metal->stencilResolveTexture;
    if (surface.textureID != kNoTextureID)
        SetTexture(surface.textureID, surface.texture);
    return true;
}

bool GfxDeviceMetalBase::CreateColorRenderSurfacePlatformFrom(RenderSurfaceBase* surface, RenderSurfaceBase* source,
                                                              GraphicsFormat format)
{
    return ShareResolveTexture(*GetMetal(surface), source) || CreateTextures(surface, format);
}

bool GfxDeviceMetalBase::CreateDepthRenderSurfacePlatformFrom(RenderSurfaceBase* surface, RenderSurfaceBase* source,
                                                              GraphicsFormat format)
{
    return ShareResolveTexture(*GetMetal(surface), source) || CreateTextures(surface, format);
}

void GfxDeviceMetalBase::DestroyRenderSurfacePlatform(RenderSurfaceBase* surface)
{
    SyncPendingRenderJobs(); // they may draw into it
    ForgetTarget(surface);
    RenderSurfaceMetal& metal = *GetMetal(surface);
    for (const TextureID texture : {metal.textureID, metal.stencilTextureID})
        if (texture != kNoTextureID)
            DeleteTextureRecord(texture);
    ReleaseSurfaceTextures(metal);
    metal.heap = metal.resolveHeap = nullptr;
}

void GfxDeviceMetalBase::RegisterRenderSurfaceTexture(RenderSurfaceBase* surface, TextureID)
{
    if (surface->textureID != kNoTextureID && GetMetal(surface)->texture)
        SetTexture(surface->textureID, GetMetal(surface)->texture);
}

// --- The stencil alone, for shaders ---

bool GfxDeviceMetalBase::CreateRenderSurfaceView(TextureID texture, RenderSurfaceBase* surface, uint32_t view)
{
    const auto format = GraphicsFormat(view);
    if (!surface || !GetMetal(surface)->HasTextures())
        return false;
    RenderSurfaceMetal& metal = *GetMetal(surface);
    if (texture == kNoTextureID || format == kFormatNone || !IsStencilFormat(metal.storedFormat))
        return true;
    const Gpu::Ref<Gpu::Texture> stencil =
        metal.texture ? metal.texture->NewTextureView(GetMetalStencilViewFormat(metal.storedFormat)) : nullptr;
    if (!stencil)
        return false;
    metal.stencilFormat = format;
    metal.stencilTextureID = texture;
    SetTexture(texture, stencil);
    return true;
}

void GfxDeviceMetalBase::ReleaseRenderSurfaceView(TextureID texture, RenderSurfaceBase* surface)
{
    SyncPendingRenderJobs(); // they may read it
    if (texture != kNoTextureID)
        DeleteTextureRecord(texture);
    if (surface && GetMetal(surface)->stencilTextureID == texture)
        GetMetal(surface)->stencilTextureID = kNoTextureID;
}

// --- Dynamic resolution ---

void GfxDeviceMetalBase::ScaleRenderSurface(RenderSurfaceBase* surface, float scaleX, float scaleY)
{
    RenderSurfaceMetal& metal = *GetMetal(surface);
    const auto width = uint16_t(std::ceil(float(metal.width) * scaleX));
    const auto height = uint16_t(std::ceil(float(metal.height) * scaleY));
    if (!GetGraphicsCaps().m_HasDynamicResolution || (metal.scaledWidth == width && metal.scaledHeight == height))
        return;
    SyncPendingRenderJobs(); // they draw into the old textures
    metal.scaledWidth = width;
    metal.scaledHeight = height;

    // All surfaces are scaled one after the other. With the first of them, the commands so far are submitted.
    static Vector2f s_LastScale(1, 1);
    if (s_LastScale != Vector2f(scaleX, scaleY))
    {
        s_LastScale = Vector2f(scaleX, scaleY);
        GetMainMetalDevice()->SubmitCurrentCommandBuffer(MetalWait::None);
    }

    const std::string label = metal.texture ? metal.texture->label : std::string();
    const std::string resolveLabel = metal.resolveTexture ? metal.resolveTexture->label : std::string();
    metal.needsClear = metal.texture != nullptr;
    metal.stencilNeedsClear = metal.stencilTexture != nullptr;
    metal.loadAction = kGfxLoadClear;
    CreateSurfaceTextures(metal, metal.storedFormat != kFormatNone ? metal.storedFormat : metal.format, width, height);
    if (metal.texture)
        metal.texture->label = label;
    if (metal.resolveTexture)
        metal.resolveTexture->label = resolveLabel;
    if (metal.stencilTextureID != kNoTextureID)
        CreateRenderSurfaceView(metal.stencilTextureID, surface, metal.stencilFormat);
}
