#include "Platform/OpenGL/GfxDeviceGLES.h"
#include "Platform/OpenGL/State/RenderStateCacheGLES.h"
#include "Platform/OpenGL/Targets/GLContextRecords.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GfxDevice/FrameTimingManager.h"
#include "Runtime/GfxDevice/GfxDeviceStats.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

// Surfaces, and what happens to all of their pixels at once.

FramebufferGLES& GfxDeviceGLES::GetFramebuffers()
{
    return m_Contexts->GetCurrentFramebuffers();
}

// --- Targets ---

void GfxDeviceGLES::SetRenderTargetsImpl(const RenderTargetSetup& setup)
{
    FramebufferGLES& framebuffers = GetFramebuffers();
    const bool isForced = (setup.flags & kRenderTargetForce) != 0;
    if (!isForced && FramebufferKey(setup) == FramebufferKey(framebuffers.GetPendingSetup()))
        return;
    if (!framebuffers.IsDirty() && m_FrameTiming && m_FrameTiming->IsEnabled())
        m_FrameTiming->MarkFirstSubmit();
    ++g_GfxDeviceStats.m_Counters.renderTextureChanges;
    framebuffers.SetRenderTargets(setup);
    m_State->SetTargets(framebuffers.GetPendingSetup());
    if (isForced)
        framebuffers.PrepareForDraw();

    const auto isSRGB = [](const RenderSurfaceBase* color) { return color && (color->flags & kSurfaceCreateSRGB); };
    m_State->SetLinearTargets(setup.color[0] && !setup.color[0]->isBackBuffer &&
                              std::none_of(setup.color, setup.color + setup.colorCount, isSRGB));
    if (m_SinglePassStereo != kSinglePassStereoNone)
        m_StereoState.SetSinglePassStereo(m_SinglePassStereo);
}

RenderSurfaceHandle GfxDeviceGLES::GetActiveRenderColorSurface(uint32_t index)
{
    return GetFramebuffers().GetPendingSetup().color[index];
}

RenderSurfaceHandle GfxDeviceGLES::GetActiveRenderDepthSurface()
{
    return GetFramebuffers().GetPendingSetup().depth;
}

int32_t GfxDeviceGLES::GetActiveRenderTargetCount()
{
    return int32_t(GetFramebuffers().GetPendingSetup().colorCount);
}

void GfxDeviceGLES::SetBackBufferColorDepthSurface(RenderSurfaceBase* color, RenderSurfaceBase* depth)
{
    GfxDevice::SetBackBufferColorDepthSurface(color, depth);
    GetFramebuffers().OnDefaultSurfacesChanged();
}

void GfxDeviceGLES::SetDrawFlag(uint32_t isRightEye)
{
    const GLenum buffer = isRightEye ? GL_BACK_RIGHT : GL_BACK_LEFT;
    m_Api.SetDrawBuffers(1, &buffer);
}

void GfxDeviceGLES::ResetDrawState(uint32_t)
{
    GetFramebuffers().InvalidateDefaultDepth(false);
}

// --- Clears ---

void GfxDeviceGLES::Clear(uint32_t clearFlags, const ColorRGBAf& color, float depth, uint32_t stencil)
{
    GetFramebuffers().Clear(clearFlags, color, depth, stencil);
}

void GfxDeviceGLES::ClearImpl(uint32_t clearFlags, uint32_t colorCount, const ColorRGBAf* colors, uint32_t colorMask,
                              float depth, uint32_t stencil)
{
    GetFramebuffers().ClearMultiple(clearFlags, colors, colorCount, colorMask, depth, stencil);
}

void GfxDeviceGLES::DiscardContents(RenderSurfaceHandle& surface)
{
    if (surface)
        GetFramebuffers().DiscardContents(*GetGLES(surface));
}

// --- Surfaces ---

size_t GfxDeviceGLES::RenderSurfaceStructSize(bool isColor)
{
    return sizeof(RenderSurfaceGLES);
}

void GfxDeviceGLES::EnsureRenderSurfaceTextureID(RenderSurfaceBase* surface)
{
    // Renderbuffers have no layers.
    if (surface && surface->textureID == kNoTextureID && surface->depth >= 2 && surface->samples >= 2 &&
        !GetGLES(surface)->IsPlaceholder())
        surface->textureID = CreateTextureID();
}

/// OpenGL keeps alpha after the colours, not before them. Whoever reads the pixels must know that.
static GraphicsFormat GetDrawnFormat(GraphicsFormat format)
{
    if (format == kFormatARGB8_UNorm)
        return kFormatRGBA8_UNorm;
    return format == kFormatARGB8_SRGB ? kFormatRGBA8_SRGB : format;
}

bool GfxDeviceGLES::CreateColorRenderSurfacePlatform(RenderSurfaceBase* base, GraphicsFormat format)
{
    RenderSurfaceGLES& surface = *GetGLES(base);
    EnsureRenderSurfaceTextureID(&surface);
    surface.format = GetDrawnFormat(format);
    surface.referenceCount = NewWithLabel<std::atomic<uint32_t>>(kMemGfxDevice, 1);
    if (surface.IsPlaceholder())
        return true;
    surface.samples = std::min(surface.samples, uint8_t(1 << GetMaxSampleCountIndex(format)));
    CreateSurfaceStorage(*m_State, surface);
    return m_Api.GetTables().GetGLFormatDesc(format).internalFormat != 0;
}

bool GfxDeviceGLES::CreateDepthRenderSurfacePlatform(RenderSurfaceBase* base, GraphicsFormat format)
{
    const bool isCreated = CreateColorRenderSurfacePlatform(base, format);
    if ((base->flags & kSurfaceCreateShadowMap) && base->samples < 2)
    {
        if (const GLTextureRecord* texture = FindTextureRecord(base->textureID))
            m_Api.SetDepthComparison(texture->name, texture->target, true);
    }
    return isCreated;
}

void GfxDeviceGLES::DestroyRenderSurfacePlatform(RenderSurfaceBase* surface)
{
    GetFramebuffers().ReleaseRenderSurface(*GetGLES(surface));
}

/// The surface shares the storage of the one that it was copied from, whose texture this is.
void GfxDeviceGLES::RegisterRenderSurfaceTexture(RenderSurfaceBase* surface, TextureID texture)
{
    if (std::atomic<uint32_t>* count = GetGLES(surface)->referenceCount)
        count->fetch_add(1);
    const GLTextureRecord* source = texture != kNoTextureID ? FindTextureRecord(texture) : nullptr;
    if (GLTextureRecord* record = source ? GetOrCreateTextureRecord(surface->textureID) : nullptr)
        *record = *source;
}

void GfxDeviceGLES::SetRenderSurfaceName(RenderSurfaceBase* surface, const char* name)
{
    if (surface->textureID != kNoTextureID)
        SetTextureName(surface->textureID, name);
    else if (GetGLES(surface)->renderbuffer != 0)
        m_Api.SetObjectLabel(kGLObjectRenderbuffer, GetGLES(surface)->renderbuffer, name);
}

// --- Copies ---

void GfxDeviceGLES::ResolveColorSurface(RenderSurfaceHandle source, RenderSurfaceHandle destination)
{
    if (!source || !destination || !source->isColor || !destination->isColor)
        return LogWarning("RenderTexture: Resolving non-color surfaces.");
    const GLTextureRecord* texture = FindTextureRecord(destination->textureID);
    if (!texture || texture->name == 0)
        return LogWarning("RenderTexture: Resolving NULL buffers.");
    m_State->barriers.IssueIfNeeded(m_Api, kGLBarrierFramebuffer, texture->writeSequence);
    GetFramebuffers().PrepareForDraw();
    GetFramebuffers().ResolveColorSurface(*GetGLES(destination), *GetGLES(source));
}

void GfxDeviceGLES::ResolveDepthSurface(RenderSurfaceHandle source, RenderSurfaceHandle destination)
{
    if (!destination)
        return;
    if (const GLTextureRecord* texture = FindTextureRecord(destination->textureID))
        m_State->barriers.IssueIfNeeded(m_Api, kGLBarrierFramebuffer, texture->writeSequence);
    GetFramebuffers().ResolveDepthSurface(*GetGLES(destination));
}

bool GfxDeviceGLES::ReadbackImage(int x0, int y0, int x1, int y1, ImageReference& destination)
{
    return ReadPixels(destination, x0, y0, x1 - x0, y1 - y0, 0, 0);
}

bool GfxDeviceGLES::ReadPixels(ImageReference& destination, int x, int y, int width, int height, int destinationX,
                               int destinationY)
{
    GetFramebuffers().PrepareForDraw();
    return GetFramebuffers().ReadbackImage(destination, x, y, width, height, destinationX, destinationY);
}

void GfxDeviceGLES::GrabIntoRenderTexture(RenderSurfaceHandle color, RenderSurfaceHandle depth, int x, int y, int width,
                                          int height)
{
    if (!color || color->isBackBuffer)
        return;
    GetFramebuffers().PrepareForDraw();
    GetFramebuffers().GrabIntoTexture(*GetGLES(color), x, y, width, height);
}
