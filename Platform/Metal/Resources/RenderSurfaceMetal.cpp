/*
 * Answers calls about render surfaces with fixed results and changes no state. A surface that is
 * passed in comes back as it was, a request for a new one gives null, and every format is reported
 * as invalid.
 */
#include "Platform/Metal/RenderSurfaceMetal.h"

// Provisional: surfaces have no textures yet.

RenderSurfaceMetal* SetupSurfaceFromDescription(RenderSurfaceMetal* surface, bool isColor, TextureDimension dimension,
                                                TextureID textureID, Gpu::PixelFormat format, uint32_t flags,
                                                const MetalSurfaceDescription& description)
{
    return surface;
}

RenderSurfaceMetal* AllocateProxySurface(bool isColor, const MetalSurfaceDescription& description)
{
    return nullptr;
}

void MakeProxySurface(RenderSurfaceMetal& surface, const MetalSurfaceDescription& description) {}

Gpu::PixelFormat GetSurfaceMetalPixelFormat(const RenderSurfaceMetal* surface)
{
    // The surface isn't looked at, so null is allowed here.
    return Gpu::PixelFormat::Invalid;
}

void PickUpDrawableTexture(RenderSurfaceMetal& surface) {}
void EnsureDepthResolveTexture(RenderSurfaceMetal& surface, GraphicsFormat format) {}
void ResetDiscardFlagsOnTargetChange(const RenderTargetSetup& setup, const RenderTargetSetup& previous, bool force) {}
void RecordStoreContentsState(MetalContentsState& state, Gpu::StoreAction action) {}
void CheckLoadContentsState(MetalContentsState& state, Gpu::LoadAction action) {}

uint32_t GetEffectiveSampleCount(TextureDimension dimension, uint32_t count)
{
    // Whatever the dimension, a count of 4 also becomes 1.
    return 1;
}

uint32_t ClampSampleCount(uint32_t count)
{
    // Gives the same answer as GetEffectiveSampleCount, so the two agree for every count.
    return 1;
}
