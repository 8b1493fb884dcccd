#pragma once

#include "Runtime/Camera/Culling/IndexList.h"
#include "Runtime/Camera/Culling/SceneCullingParameters.h"
#include "Runtime/Graphics/LOD/LODDataArray.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Lighting/Culling/ActiveLight.h"
#include "Runtime/Lighting/Culling/ShadowedLight.h"
#include "Runtime/Lighting/Culling/VisibleReflectionProbe.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Shaders/ReplacementShader.h"

class BatchRendererCullingOutputs;
class Camera;
class OcclusionVisibility;
class LightProbeContext;
class RenderNodeMemory;
class Shader;
class SharedRendererScene;
class TerrainCulling;
struct CullingViewInfo;
struct ShadowCullData;

/// The indices of a cull's visible nodes, and its other results that extraction reads.
struct VisibleLists
{
    dynamic_array<IndexList> lists{kMemRenderer}; ///< one for each node list
    bool usesOcclusionCulling = false;            ///< after occlusionQueryFence
    OcclusionVisibility* occlusionVisibility = nullptr;
    BatchRendererCullingOutputs* batchRendererGroups = nullptr; ///< null: none are drawn
};

/// A module's own renderers, which are in no node list.
class CustomCullingOutput
{
public:
    /// Writes nodes from this index on, and returns the next free one.
    virtual uint32_t AddRenderNodes(RenderNodeQueue& queue, uint32_t nodeIndex, const dynamic_array<LODDataArray>& lods,
                                    const LightProbeContext* lightProbes, RenderNodeMemory& memory) = 0;
    virtual ~CustomCullingOutput() = default;

    uint32_t nodeCount = 0; ///< at most so many
};

/// Everything that one cull of one view finds. It lives on the stack of the rendering function:
///
///     CullResults cull;
///     ... fill in cull.parameters, except for the node lists ...
///     ScheduleOcclusionVisibilityQuery(cull);              // SceneObjectCulling.h
///     ... bring renderers up to date, and list their nodes ...
///     cull.AllocateVisibleLists();
///     SceneCulling(cull);
///     SharedRendererScene& scene = cull.GetOrCreateSharedRendererScene();
///
/// Lights, probes and shadows may still be worked on when SceneCulling returns: wait for their fence before reading.
/// The destructor waits for everything. Until the nodes are in the shared scene, renderers must neither come nor go:
/// before calling scripts in between, call SyncSceneReaders, and lock the scene and the camera (RendererSceneLock).
struct CullResults
{
    CullResults();
    CullResults(const CullResults&) = delete;
    ~CullResults();

    /// Call it after the parameters have got their node lists.
    void AllocateVisibleLists();
    void SyncAllJobs();
    /// Waits for those that read scene nodes and renderers: before scripts run, and before renderers are updated.
    void SyncSceneReaders();

    /// The copy that jobs may read while they render, long after the cull has gone. Made at the first call.
    SharedRendererScene& GetOrCreateSharedRendererScene();

    SceneCullingParameters parameters;
    VisibleLists visibleLists;
    dynamic_array<LODDataArray> lodData{kMemRenderer}; ///< one for each LOD group manager
    dynamic_array<CustomCullingOutput*> customCullingOutputs{kMemRenderer};

    ActiveLights activeLights; ///< after lightsFinishedFence
    dynamic_array<ShadowedLight> shadowedLights{kMemRenderer};
    /// Ready after reflectionProbesFinishedFence.
    dynamic_array<VisibleReflectionProbe> visibleReflectionProbes{kMemRenderer};
    ShadowCullData* shadowCullData = nullptr; ///< null without lighting. Owned.
    // With these, scripts may bring lights and reflection probes into another order.
    dynamic_array<int32_t> lightIndexMap{kMemRenderer};
    dynamic_array<int32_t> reflectionProbeIndexMap{kMemRenderer};

    dynamic_array<BaseRenderer*> willRenderObjectRenderers{kMemRenderer};    ///< with scripts that hear of it
    dynamic_array<BaseRenderer*> visibleRenderersByType[kRendererTypeCount]; ///< where somebody prepares that type

    JobFence occlusionQueryFence;
    JobFence sceneObjectCullingFence;
    JobFence prepareSceneNodesFence;
    JobFence lightsFinishedFence;
    JobFence localLightCullingFence;
    JobFence shadowCullingFence;
    JobFence reflectionProbesFinishedFence;

    Shader* replacementShader = nullptr; ///< draws everything instead of the materials' own
    int32_t replacementTag = 0;          ///< by whose value its sub-shaders are chosen

    TerrainCulling* terrainCulling = nullptr;
    bool isCulled = false;

private:
    SharedRendererScene* m_SharedRendererScene = nullptr;
};

/// Finds out what is visible. Scripts hear "OnBecameVisible" and "OnWillRenderObject" meanwhile.
void SceneCulling(CullResults& cull);

/// A view, for code that prepares renderers before they are drawn.
struct CullingViewInfo
{
    static CullingViewInfo FromDeviceMatrices(const Matrix4x4f& view, const Matrix4x4f& projection);
    static CullingViewInfo FromCamera(Camera& camera, const Matrix4x4f& view);
    static CullingViewInfo FromShadowCullData(const ShadowCullData& data, const Matrix4x4f& view);

    uint32_t cameraType = 1;
    Matrix4x4f viewMatrix;          ///< of this pass. Never mirrored: what turns to the viewer would be inside out
    Matrix4x4f worldToCameraMatrix; ///< of the camera
    Matrix4x4f worldToClipMatrix;
    Quaternionf rotation = Quaternionf::kIdentity;
    Vector3f velocity = Vector3f::kZero;
    float viewDistance = 100000;
    float nearPlane = 0;
    float farPlane = 0;
    bool isOrthographic = false;   ///< the camera
    bool isSeenInParallel = false; ///< in this pass: by an orthographic camera, or by a directional light
    bool isShadowPass = false;
    ReplacementShader replacement; ///< draws this pass, or at least some of it, in place of the materials' own shaders
};

/// Calls the code that prepares renderers, type by type. `renderers` has an array for each type.
void InvokeRendererTypeWillRender(const dynamic_array<BaseRenderer*>* renderers, const CullingViewInfo& view);
