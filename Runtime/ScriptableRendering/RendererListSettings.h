#pragma once

#include "Runtime/GfxDevice/GfxStates.h"
#include "Runtime/Math/Matrix4x4f.h"

#include <cstdint>
#include <span>

class ScriptableCullResults;

// The settings by which render pipelines choose the objects that they want to draw. Scripts have the same structs.

enum RendererSortingCriteria : uint32_t
{
    kSortBySortingLayer = 1,
    kSortByRenderQueue = 2,
    kSortBackToFront = 4,
    kSortQuantizedFrontToBack = 8, ///< in steps, so that much can still be drawn together
    kSortByStateChanges = 16,
    kSortByCanvasOrder = 32,
    kSortByRendererPriority = 64
};

struct RendererSortSettings
{
    enum DistanceMetric : int32_t
    {
        kPerspective,
        kOrthographic,
        kAlongAxis
    };

    Matrix4x4f worldToCamera;
    Vector3f cameraPosition;
    Vector3f axis;
    uint32_t criteria; ///< RendererSortingCriteria; the first difference decides
    DistanceMetric distanceMetric;
};
static_assert(sizeof(RendererSortSettings) == 96);

/// The properties of each object that shaders get.
enum PerObjectData : uint32_t
{
    kPerObjectLightProbe = 1,
    kPerObjectReflectionProbes = 2,
    kPerObjectProbeVolume = 4,
    kPerObjectLightmaps = 8,
    kPerObjectLightData = 16,
    kPerObjectMotionVectors = 32,
    kPerObjectLightIndices = 64,
    kPerObjectReflectionProbeData = 128,
    kPerObjectProbeOcclusion = 256,
    kPerObjectProbeVolumeOcclusion = 512,
    kPerObjectShadowMask = 1024
};

struct RendererDrawingSettings
{
    enum Flags : uint32_t
    {
        kDynamicBatching = 1,
        kInstancing = 2
    };
    static constexpr int kMaximumPassNames = 16;

    RendererSortSettings sorting;
    /// The tags of the passes, each of which is drawn. Below 0 there is none.
    int32_t passNames[kMaximumPassNames] = {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1};
    uint32_t perObjectData; ///< PerObjectData
    uint32_t flags;
    // Instance IDs, and passes of them; 0 stands for none
    int32_t overrideShader;
    int32_t overrideShaderPass;
    int32_t overrideMaterial;
    int32_t overrideMaterialPass;
    int32_t fallbackMaterial;    ///< for objects that move, whose material doesn't have the pass
    int32_t mainLightIndex = -1; ///< -1: none
    bool usesBatcher;
};

/// Lets all pass, unless something else is set.
struct RendererFilterSettings
{
    int32_t firstQueue = 0, lastQueue = 5000;
    uint32_t layerMask = ~0U;
    uint32_t renderingLayerMask = ~0U;
    uint32_t excludesMovingObjects = 0;
    int16_t firstSortingLayer = INT16_MIN, lastSortingLayer = INT16_MAX;
};
static_assert(sizeof(RendererFilterSettings) == 24);

/// States that replace those of the pass.
struct RenderStateBlock
{
    GfxBlendState blend;
    GfxRasterState raster;
    GfxDepthState depth;
    GfxStencilState stencil;
    int32_t stencilRef;
    uint32_t mask; ///< RenderStateOverride::Mask
};
static_assert(sizeof(RenderStateBlock) == 108);

struct RendererListDescription
{
    const ScriptableCullResults* cullResults;
    const RendererDrawingSettings& drawing;
    const RendererFilterSettings& filter;
    // The states are for objects whose shader, or pass, has the block's value for this tag. 0 stands for all.
    int32_t stateTag = 0;
    bool isPassTag = false;
    std::span<const int32_t> stateTagValues = {};
    const RenderStateBlock* stateBlocks = nullptr;
};
