#pragma once

#include "Platform/Metal/MetalDeviceSelection.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/GfxDevice/RenderTargetSetup.h"

struct QuarnDisplaySurfaceMTL;

/// How the last render pass left the samples of a surface.
enum class MetalContentsState : uint8_t
{
    Valid,
    Undefined,
    OnlyResolved ///< the samples are gone, but their pixels are in the resolve texture
};

/// Bits of RenderSurfaceMetal::discardFlags.
constexpr uint32_t kDiscardKeepsOnlyResolved = 4; ///< the samples need not outlast a render pass

/// A surface that the device draws into. It holds its textures, so that records are made, copied and ended by the
/// device's AllocRenderSurface, CopyRenderSurfaceDesc and DeallocRenderSurface, never as bytes.
struct RenderSurfaceMetal : RenderSurfaceBase
{
    RenderSurfaceMetal() : RenderSurfaceBase{} {}

    Gpu::Ref<Gpu::Texture> texture; ///< with all samples
    Gpu::Ref<Gpu::Texture> resolveTexture;
    // The heaps in which the textures of a dynamically scaled surface lie. They stay when the textures are made again.
    Gpu::Ref<Gpu::Heap> heap;
    Gpu::Ref<Gpu::Heap> resolveHeap;
    bool needsClear = false; ///< before anything is drawn into it or read from it
    MetalContentsState contentsState = MetalContentsState::Undefined;
    uint32_t discardFlags = 0;
    GraphicsFormat storedFormat = kFormatNone; ///< of the textures; none before there were any

    // Colours

    /// The surface is a window's. The window's next image becomes the texture as soon as one is needed: see
    /// PickUpDrawableTexture.
    QuarnDisplaySurfaceMTL* displaySurface = nullptr;

    // Depth. With a format that has stencil, these are the same textures.

    Gpu::Ref<Gpu::Texture> stencilTexture;
    Gpu::Ref<Gpu::Texture> stencilResolveTexture;
    bool stencilNeedsClear = false;
    MetalContentsState stencilContentsState = MetalContentsState::Undefined;
    TextureID stencilTextureID = kNoTextureID; ///< shows the stencil alone to shaders
    GraphicsFormat stencilFormat = kFormatNone;

    bool HasTextures() const { return (flags & kSurfaceCreateFailed) == 0; }
    /// Whether only its resolved pixels outlast a pass, which is drawn into them at once. Never on devices that can
    /// keep both.
    bool KeepsOnlyResolved() const { return (discardFlags & kDiscardKeepsOnlyResolved) != 0; }
};

// All surfaces of the device are of this class. They may be null.
inline RenderSurfaceMetal* GetMetal(RenderSurfaceBase* surface)
{
    return static_cast<RenderSurfaceMetal*>(surface);
}
inline const RenderSurfaceMetal* GetMetal(const RenderSurfaceBase* surface)
{
    return static_cast<const RenderSurfaceMetal*>(surface);
}

/// The size and the samples of a window's surface.
struct MetalSurfaceDescription
{
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t depth = 1;
    uint32_t samples = 1;
    bool isBackBuffer = true;
};

// For the device. A width and a height of 0 are the surface's own.

/// Replaces the surface's textures. Returns false when there is no memory for them.
bool CreateSurfaceTextures(RenderSurfaceMetal& surface, GraphicsFormat format, uint32_t width = 0, uint32_t height = 0);
/// Releases the textures of a surface. The heaps stay.
void ReleaseSurfaceTextures(RenderSurfaceMetal& surface);

// For the windows. Makes a new surface if `surface` is null.
RenderSurfaceMetal* SetupSurfaceFromDescription(RenderSurfaceMetal* surface, bool isColor, TextureDimension dimension,
                                                TextureID textureID, Gpu::PixelFormat format, uint32_t flags,
                                                const MetalSurfaceDescription& description);
/// Makes a surface without textures.
RenderSurfaceMetal* AllocateProxySurface(bool isColor, const MetalSurfaceDescription& description);
void MakeProxySurface(RenderSurfaceMetal& surface, const MetalSurfaceDescription& description);

// --- For render passes ---

/// Returns Invalid when the surface has no texture.
Gpu::PixelFormat GetSurfaceMetalPixelFormat(const RenderSurfaceMetal* surface);
void PickUpDrawableTexture(RenderSurfaceMetal& surface);
void EnsureDepthResolveTexture(RenderSurfaceMetal& surface, GraphicsFormat format);
/// Clears the discard flags of the multisampled surfaces in `setup` that weren't targets at the same place before, or
/// with `force` those of all.
void ResetDiscardFlagsOnTargetChange(const RenderTargetSetup& setup, const RenderTargetSetup& previous, bool force);
void RecordStoreContentsState(MetalContentsState& state, Gpu::StoreAction action);
/// Warns when samples are loaded that were not stored.
void CheckLoadContentsState(MetalContentsState& state, Gpu::LoadAction action);

/// The number of samples that the device has in place of the wanted one.
uint32_t GetEffectiveSampleCount(TextureDimension dimension, uint32_t count);
uint32_t ClampSampleCount(uint32_t count);
