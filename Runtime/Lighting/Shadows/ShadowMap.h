#pragma once

#include "Runtime/Camera/Batches/NodePasses.h"
#include "Runtime/Camera/Culling/IndexList.h"
#include "Runtime/Camera/TemporaryTargetMap.h"
#include "Runtime/GfxDevice/GraphicsFormat.h"
#include "Runtime/Lighting/Culling/ActiveLight.h"
#include "Runtime/Lighting/Culling/ShadowCullData.h"
#include "Runtime/Lighting/Shadows/ShadowCascades.h"

class SharedRendererScene;
class TerrainCulling;
struct CullResults;
struct RenderQueueExtractionContext;

/// How many texels a side of a light's shadow map has. `screenExtent` is the light's size on the screen, from 0 to 1.
int32_t CalculateShadowMapSize(const ShadowCullData& view, const LightState& light, const Vector2f& screenExtent);
/// All shadow maps have this format.
GraphicsFormat GetShadowMapDepthFormat();

/// The depth range of a point light's map, its bias, and a factor against rounding, as shaders compare distances.
Vector4f GetPointLightProjectionParams(const LightState& light);

/// How far from a light the first shadows are thrown.
float GetShadowNearPlane(const LightState& light);
/// The views of a spot light, and of a point light on a side of the cube around it, or a little more. They have no
/// viewport.
ShadowProjection GetSpotShadowProjection(const LightState& light);
ShadowProjection GetPointShadowProjection(const LightState& light, int face, float fieldOfView = 90);

/// The depths that a light sees: whatever lies behind them is in shadow. Made for one camera in one frame, in three
/// steps. In between, jobs find out what throws shadows, and into which part of the map:
///
///     const SharedObjectRef<ShadowMap> map = ShadowMap::FindCasters(light, cull, scene);
///     ...                                                    // null: there are no shadows
///     if (map->Prepare(receivers))
///     {
///         ...
///         if (RenderTexture* texture = map->Render(shaderContext))
///             ...                                            // lent
///     }
///
/// Main thread.
class ShadowMap final : public SharedObject
{
public:
    static constexpr int kMaximumParts = 6;

    /// The cull must stay until Render has returned; the scene is what was made of it. Prepare each map before you look
    /// for the casters of the next.
    static SharedObjectRef<ShadowMap> FindCasters(const ActiveLight& light, const CullResults& cull,
                                                  SharedRendererScene& scene);
    /// `receivers` is the box around all that shadows fall on. Always call it: it ends the first step. Returns false
    /// when there are no shadows.
    bool Prepare(const MinMaxAABB& receivers);

    /// Changes the render target, the matrices and the light's constants. Returns null when there is no such texture.
    RenderTexture* Render(GlobalShaderProperties& shaderContext);

    /// The values with which shaders read the map. Ask after Render.
    CachedShadowMap GetSamplingData(RenderTexture* texture) const;

    /// FindCasters makes these objects.
    ShadowMap(const ActiveLight& light, const CullResults& cull);

private:
    friend struct ShadowCasterJob;

    ~ShadowMap() override;

    /// The nodes that the camera has for what it sees serve for a sun's shadows, too.
    void ShareNodes(const CullResults& cull, const dynamic_array<IndexList>& casters, SharedRendererScene& scene);
    /// Where m_PartsOfNodes has the node.
    size_t GetPlace(uint32_t node) const
    {
        return node & RenderNodeQueue::kSharedNode ? node & ~RenderNodeQueue::kSharedNode : m_SharedCount + node;
    }

    // These run on jobs, the first two at once.
    void FindPasses();
    void FindParts();
    void FitDirectionalLight(dynamic_array<AABB>& casters);
    void FitPointLight(dynamic_array<AABB>& casters);
    void FitSpotLight();

    /// Call it only when the parts are known.
    void AddTerrains();
    RenderTexture* GetTempTexture() const;
    void SetLightConstants(BuiltinShaderParams& constants) const;
    void DrawPart(uint32_t part, GlobalShaderProperties& shaderContext);

    const SharedObjectRef<const SharedLightData> m_Light;
    TerrainCulling* const m_Terrains;
    const IndexSlice m_TerrainCasters;
    ShadowCullData m_View;
    const ReplacementShader m_Replacement;
    MinMaxAABB m_Receivers;
    const bool m_IsStable;
    const float m_NearPlaneOffset;
    int32_t m_Width, m_Height;
    const int32_t m_CascadeCount;

    enum Sharing : uint8_t
    {
        kUnseen,
        kSeen,
        kShared // seen, and throws a shadow
    };
    SharedObjectRef<SharedRendererScene> m_Scene;       // whose nodes are shared; or null
    uint32_t m_SharedCount = 0;                         // of all its nodes
    dynamic_array<uint8_t> m_Sharing{kMemTempJobAlloc}; // of each renderer, by its handle
    dynamic_array<IndexList> m_OtherCasters{kMemTempJobAlloc};
    RenderNodeQueue m_Nodes{kMemTempJobAlloc};
    RenderQueueExtractionContext* m_Extraction = nullptr; // of these nodes, between the first two steps
    JobFence m_Prepared;

    // These are ready after the fence
    dynamic_array<NodePass> m_Passes{kMemTempJobAlloc};
    // A bit for each part into which the node throws a shadow. Those of the scene come first
    dynamic_array<uint8_t> m_PartsOfNodes{kMemTempJobAlloc};
    int m_PartCount = 1;
    ShadowProjection m_Parts[kMaximumParts];
    ShadowSplit m_Splits[kMaximumCascades];
    float m_SplitDistances[kMaximumCascades + 1] = {};
    Matrix4x4f m_WorldToShadow[kMaximumCascades];
};
