#pragma once

#include "Runtime/Camera/RenderNodes/SceneNode.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Plane.h"

class OcclusionData;
class PortalStateBuffer;
struct IndexSlice;
struct SceneCullingParameters;

/// How large things look, by which levels of detail are chosen.
struct LODParameters
{
    bool isOrthographic = false;
    Vector3f cameraPosition = Vector3f::kZero;
    float fieldOfView = 60; ///< vertical, in degrees
    float orthoSize = 5;    ///< half the height
    int32_t cameraPixelHeight = 0;
};

enum LayerCullMode : int32_t
{
    kLayerCullPlanar = 1,
    kLayerCullSpherical = 2
};

/// The node lists of a cull, in this order.
enum SceneNodeListIndex
{
    kStaticNodes,             ///< of the renderer scene: those that the baked occlusion data know
    kDynamicNodes,            ///< of the renderer scene: all others
    kIntermediateNodes,       ///< draws that were asked for, for all cameras
    kCameraIntermediateNodes, ///< for this camera
    kTerrainNodes,            ///< make no nodes of their own: the terrain does
    kSpriteNodes,
    kBaseNodeListCount ///< the terrain may add more
};

/// The settings of one cull: its view, and what it looks for. The camera fills them in.
struct SceneCullingParameters
{
    static constexpr int kMaximumPlanes = 10;

    void Set(const LODParameters& lod, uint32_t mask, uint64_t sceneMask, const Plane* planes, int planeCount);

    LODParameters lodParameters;
    Plane cullingPlanes[kMaximumPlanes] = {};
    int32_t cullingPlaneCount = 0;
    uint32_t cullingMask = ~0U;                     ///< of layers
    uint64_t sceneCullingMask = 0x8000000000000000; ///< scenes that share no bit with it are left out
    int32_t cameraInstanceID = 0;
    float layerCullDistances[32] = {};               ///< 0 in spherical mode: the layer is never too far
    int32_t layerCullMode = 0;                       ///< a LayerCullMode
    Matrix4x4f cullingMatrix = Matrix4x4f::identity; ///< from the world to clip space
    Vector3f position = Vector3f::kZero;
    dynamic_array<SceneNodeList> sceneNodeLists{kMemRenderer};
    bool hasBakedShadows = false; ///< lightmapped renderers throw no shadows in real time
    bool needsLighting = false;
    bool needsReflectionProbes = false;
    bool isStereo = false;
    bool computesShadowCasterBounds = false;
    bool cullsPerObject = true; ///< each node gets a list of its own lights and reflection probes
    bool areShadowsEnabled = true;
    uint32_t renderingPath = 0;
    OcclusionData* occlusionData = nullptr; ///< of the renderer scene; null when there is none
    PortalStateBuffer* portalStates = nullptr;
    uint64_t limitsOcclusionQueryToOneJob = 0;
    uint32_t occlusionQueryOptions = 0; ///< handed to the occlusion module as it is
    uint32_t occlusionJobCount = 6;
    int32_t maximumVisibleLights = -1; ///< -1: no limit
    float shadowNearPlaneOffset = 0;   ///< shadows begin that much before the near plane
    int32_t viewType = 0;

    /// May remove nodes from the list. Null when there is nothing to remove.
    using CullCallback = void (*)(const SceneNode* nodes, const AABB* bounds, IndexSlice& visible,
                                  const SceneCullingParameters& parameters);
    CullCallback cullCallback = nullptr;
};
