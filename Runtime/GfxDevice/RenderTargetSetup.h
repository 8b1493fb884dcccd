#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GfxStates.h"
#include "Runtime/GfxDevice/RenderSurfaceHandle.h"
#include "Runtime/Math/ColorRGBAf.h"

enum RenderTargetFlags : uint32_t
{
    kRenderTargetDropColor = 0x1, ///< the old contents aren't needed: the load actions say so, too
    kRenderTargetDropDepth = 0x2,
    kRenderTargetResolveAll = 0x8,    ///< also the samples of surfaces that stay targets
    kRenderTargetForce = 0x10,        ///< at once, even when the surfaces are those of before
    kRenderTargetNeverResolve = 0x20, ///< leaves the samples of the targets before as they are
    // Shaders may read them while they are drawn with.
    kRenderTargetReadOnlyDepth = 0x40,
    kRenderTargetReadOnlyStencil = 0x80
};

constexpr int32_t kAllDepthSlices = -1;

/// The surfaces to draw into, and which part of them.
struct RenderTargetSetup
{
    RenderSurfaceHandle color[kMaxSupportedRenderTargets] = {};
    RenderSurfaceHandle depth = nullptr;
    uint32_t colorCount = 0;
    int32_t mipLevel = 0;
    int32_t cubeFace = 0;
    int32_t depthSlice = 0;
    uint32_t flags = 0; ///< RenderTargetFlags
    GfxLoadAction colorLoadActions[kMaxSupportedRenderTargets] = {};
    GfxStoreAction colorStoreActions[kMaxSupportedRenderTargets] = {};
    GfxLoadAction depthLoadAction = kGfxLoad;
    GfxStoreAction depthStoreAction = kGfxStore;
};

struct DepthStencilValue
{
    float depth;
    uint32_t stencil;
};

struct RenderPassAttachment
{
    RenderSurfaceHandle surface = nullptr;
    uint32_t loadAction = kGfxLoad;   ///< a GfxLoadAction
    uint32_t storeAction = kGfxStore; ///< a GfxStoreAction. Samples are resolved into the surface's resolve surface.
    union
    {
        ColorRGBAf clearColor = ColorRGBAf::kClear;
        DepthStencilValue clearDepthStencil; ///< of the depth attachment
    };
    int32_t depthSlice : 20 = 0;
    int32_t mipLevel : 8 = 0;
    int32_t cubeFace : 4 = 0;
};
static_assert(sizeof(RenderPassAttachment) == 40);

/// Names attachments by their number.
struct SubPass
{
    dynamic_array<uint32_t> colors;
    dynamic_array<uint32_t> inputs; ///< read at the pixel being drawn
    int32_t shadingRate = -1;       ///< -1: none
    bool isDepthReadOnly = false;
    bool isStencilReadOnly = false;
};

/// Draws that follow each other in the same surfaces, told beforehand so that tile-based devices need not store what
/// lies between them.
struct RenderPassSetup
{
    dynamic_array<RenderPassAttachment> attachments;
    dynamic_array<SubPass> subPasses;
    int32_t depthAttachment = -1; ///< -1: none
};
