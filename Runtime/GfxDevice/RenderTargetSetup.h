#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GfxStates.h"
#include "Runtime/GfxDevice/RenderSurface.h"
#include "Runtime/Math/ColorRGBAf.h"

/// The surfaces to draw into, and which part of them.
struct RenderTargetSetup
{
    RenderSurfaceHandle color[kMaxSupportedRenderTargets] = {};
    RenderSurfaceHandle depth = nullptr;
    uint32_t colorCount = 0;
    int32_t mipLevel = 0;
    int32_t cubeFace = 0;
    int32_t depthSlice = 0;
    uint32_t flags = 0;
    GfxLoadAction colorLoadActions[kMaxSupportedRenderTargets] = {};
    GfxStoreAction colorStoreActions[kMaxSupportedRenderTargets] = {};
    GfxLoadAction depthLoadAction = kGfxLoad;
    GfxStoreAction depthStoreAction = kGfxStore;
};

struct RenderPassAttachment
{
    RenderSurfaceHandle surface = nullptr;
    RenderSurfaceHandle resolveSurface = nullptr;
    GfxLoadAction loadAction = kGfxLoad;
    GfxStoreAction storeAction = kGfxStore;
    ColorRGBAf clearColor = ColorRGBAf::kClear;
    float clearDepth = 1.0F;
    uint32_t clearStencil = 0;
    int32_t mipLevel = 0;
    int32_t cubeFace = 0;
    int32_t depthSlice = 0;
};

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
