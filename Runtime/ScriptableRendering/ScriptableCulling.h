#pragma once

#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/RendererScene.h"
#include "Runtime/ScriptableRendering/ShadowSplitData.h"

#include <memory>
#include <optional>

class GraphicsBuffer;

enum ScriptableCullingOptions : uint32_t
{
    kScriptableCullOccluded = 2,
    kScriptableCullLights = 4,
    kScriptableCullReflectionProbes = 8,
    kScriptableCullStereo = 16,
    kScriptableCullNotPerObject = 32, ///< objects get no lists of their lights and reflection probes
    kScriptableCullShadowCasters = 64
};

/// The settings of a cull for a render pipeline of the game's own. Scripts have the same struct, get it from a camera,
/// and may change it before they cull.
struct ScriptableCullingParameters
{
    uint32_t reserved = 0;
    LODParameters lodParameters;
    Plane cullingPlanes[SceneCullingParameters::kMaximumPlanes] = {};
    int32_t cullingPlaneCount = 0;
    uint32_t cullingMask = ~0U;
    uint64_t sceneCullingMask = 0;
    uint64_t viewID = 0;
    float layerCullDistances[32] = {};
    int32_t layerCullMode = kLayerCullPlanar;
    Matrix4x4f cullingMatrix = Matrix4x4f::identity;
    Vector3f origin = Vector3f::kZero;

    float shadowDistance = 0;
    float shadowNearPlaneOffset = 0;
    uint32_t options = 0; ///< ScriptableCullingOptions
    int32_t reflectionProbeSorting = 0;
    uint8_t cameraProperties[972] = {}; ///< ignored: the camera's own properties hold
    uint32_t cameraCullingMask = ~0U;
    int32_t cameraID = 0;
    uint32_t cameraState[3] = {};
    float occlusionThreshold = -1;
    int32_t occlusionJobCount = 6;
    Matrix4x4f stereoViewMatrix = Matrix4x4f::identity;
    Matrix4x4f stereoProjectionMatrix = Matrix4x4f::identity;
    float stereoSeparation = 0;
    int32_t maximumVisibleLights = -1; ///< -1: all
    bool usesConservativeSphere = false;
    int32_t sphereIterations = 64;
};
static_assert(offsetof(ScriptableCullingParameters, cullingPlaneCount) == 192);
static_assert(offsetof(ScriptableCullingParameters, shadowDistance) == 424);
static_assert(offsetof(ScriptableCullingParameters, cameraID) == 1416);
static_assert(sizeof(ScriptableCullingParameters) == 1584);

/// Gives what the camera sees now. Returns false when it can't render. With `isStereoAware`, it is what both eyes see,
/// if the camera draws for a headset.
bool GetScriptableCullingParameters(Camera& camera, ScriptableCullingParameters& parameters,
                                    bool isStereoAware = false);

/// The results of a render pipeline's cull. Scripts hold its address until their rendering ends, and read the tables in
/// place. Their lights are known by their places in the tables. Main thread only.
class ScriptableCullResults
{
public:
    struct VisibleLight
    {
        int32_t type;
        ColorRGBAf finalColor;
        Rectf screenRect; ///< in parts of the viewport
        Matrix4x4f localToWorld;
        float range;
        float spotAngle;
        int32_t lightID;
        uint32_t flags; ///< 1: reaches the near plane; 2: the far plane
    };
    static_assert(sizeof(VisibleLight) == 116);
    struct VisibleProbe
    {
        AABB bounds;
        Matrix4x4f localToWorld;
        Vector4f decodeValues;
        Vector3f center;
        float blendDistance;
        int32_t importance;
        int32_t hasBoxProjection;
        int32_t probeID;
        int32_t textureID;
    };
    static_assert(sizeof(VisibleProbe) == 136);
    struct Tables
    {
        const VisibleLight* visibleLights;
        const VisibleLight* offscreenLights; ///< that fade in or out
        const VisibleProbe* visibleProbes;
        int32_t visibleLightCount;
        int32_t offscreenLightCount;
        int32_t visibleProbeCount;
    };

    /// Returns null, with an error in the log, when there is nothing to cull for.
    static std::unique_ptr<ScriptableCullResults> Cull(const ScriptableCullingParameters& parameters);
    ~ScriptableCullResults();

    const Tables& GetTables() const { return m_Tables; }
    const CullResults& GetCullResults() const { return m_Cull; }
    SharedRendererScene& GetScene() const { return *m_Scene; }

    // Each object has lists of its lights and reflection probes, by their numbers, one list behind the other. Scripts
    // may give them other numbers; below 0, they are taken out of all lists.

    int32_t GetLightIndexCount() const;
    int32_t GetProbeIndexCount() const;
    const dynamic_array<int32_t>& GetLightIndexMap() const { return m_Cull.lightIndexMap; }
    const dynamic_array<int32_t>& GetProbeIndexMap() const { return m_Cull.reflectionProbeIndexMap; }
    void SetLightIndexMap(const int32_t* map);
    void SetProbeIndexMap(const int32_t* map);
    /// Writes all lights first, then all probes. Does nothing when the buffer is too small, as the log tells.
    void FillIndices(GraphicsBuffer* buffer) const;

    // Shadows: ScriptableShadowMatrices.cpp. These return false without shadows, and for lights of another type.

    bool GetShadowCasterBounds(int32_t light, AABB& bounds) const;
    struct ShadowMatrices
    {
        Matrix4x4f view = Matrix4x4f::identity;
        Matrix4x4f projection = Matrix4x4f::identity;
        ShadowSplitData split;
    };
    bool GetSpotShadowMatrices(int32_t light, ShadowMatrices& out) const;
    /// `fieldOfViewBias` tells by how many degrees a face sees more than its part.
    bool GetPointShadowMatrices(int32_t light, int32_t face, float fieldOfViewBias, ShadowMatrices& out) const;
    struct Cascade
    {
        int32_t index;
        int32_t count;
        Vector3f ends; ///< of all but the last, in parts of the shadow distance
        int32_t resolution;
        float nearPlaneOffset;
    };
    bool GetDirectionalShadowMatrices(int32_t light, const Cascade& cascade, ShadowMatrices& out) const;
    /// Returns null when the light throws none.
    const ShadowedLight* FindShadowedLight(int32_t light) const;

private:
    ScriptableCullResults() = default;
    void FillTables(int32_t probeSorting);
    const ShadowedLight* FindShadows(int32_t light, LightType type) const;

    int32_t m_CameraID = 0;
    bool m_HasConservativeSphere = false; ///< see CascadeFit
    int32_t m_SphereIterations = 0;
    CullResults m_Cull;
    std::optional<RendererSceneLock> m_Lock; ///< casters are known by their nodes until they are drawn
    SharedRendererScene* m_Scene = nullptr;  ///< the cull's
    dynamic_array<VisibleLight> m_Lights{kMemTempJobAlloc};
    dynamic_array<VisibleProbe> m_Probes{kMemTempJobAlloc};
    Tables m_Tables = {};
};
