/*
 * Builds the shadow map of one light for one camera: its size and format, the nodes that throw
 * shadows, the view for each part, and the matrices with which shaders read it. FindCasters waits
 * for the cull, divides the casters into nodes shared with the camera and nodes of its own, and
 * begins to extract the latter. Prepare ends that and starts two jobs, which read the same nodes
 * but write different members. Their results may be read only once m_Prepared is done.
 */
#include "Runtime/Lighting/Shadows/ShadowMap.h"

#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/Culling/SharedRendererScene.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Camera/RenderNodes/RenderNodeExtraction.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/SharedObject.h"
#include "Runtime/Graphics/CubeFaces.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Jobs/JobBatchDispatcher.h"
#include "Runtime/Player/Settings/QualitySettings.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

static ProfilerMarker s_PrepareShadowMap("Shadows.PrepareShadowmap", kProfilerRender);
static ProfilerMarker s_PrepareJob("Shadows.PrepareJob", kProfilerRender);

// --- The map ---

static int32_t GetResolutionShift(const ShadowSettings& settings)
{
    const int32_t level =
        settings.m_Resolution >= 0 ? settings.m_Resolution : GetQualitySettings().GetCurrent().shadowResolution;
    // Level 3 gives the full size, and each level below halves it: level 1 gives a shift of 2, a
    // quarter. A negative setting of the light leaves the choice to the quality level.
    return 3 - std::clamp(level, 0, 3);
}

int32_t CalculateShadowMapSize(const ShadowCullData& view, const LightState& light, const Vector2f& screenExtent)
{
    constexpr float kEnoughMemory = 480;
    constexpr int32_t kAreaLightSize = 128;
    const GraphicsCaps& caps = GetGraphicsCaps();
    const int32_t shift = GetResolutionShift(light.m_Shadows), custom = light.m_Shadows.m_CustomResolution;
    const bool hasEnoughMemory = caps.m_VideoMemoryMB >= kEnoughMemory;
    const auto getSize = [&](float texels, int32_t lowest, int32_t usualLimit, uint32_t deviceLimit)
    {
        const int32_t limit = std::min(int32_t(deviceLimit), 16384);
        const int32_t wanted = custom > 0 ? custom : int32_t(texels);
        // Rounded up to a power of two, then shifted. A sun in a view of 1920 by 1080 wants about
        // 7296 texels, which become 8192, and 4096 with a shift of 1. The clamp keeps zero and
        // negative sizes out of the unsigned cast. A custom size is rounded too, but not shifted.
        const int32_t size =
            int32_t(std::bit_ceil(uint32_t(std::clamp(wanted, 1, 1 << 20)))) >> (custom > 0 ? 0 : shift);
        // The lowest size wins even over the limits. A custom size may pass the usual limit, but
        // not the device's or 16384.
        return size < lowest ? lowest : std::min(size, custom > 0 ? limit : std::min(limit, usualLimit));
    };
    const float extent = std::max(view.viewportWidth * screenExtent.x, view.viewportHeight * screenExtent.y);
    switch (light.m_Type)
    {
    case kLightDirectional:
        return getSize(std::floor(std::max(view.viewportWidth, view.viewportHeight)) * 3.8F, 32,
                       hasEnoughMemory || shift == 0 ? 4096 : 2048, caps.m_MaxRenderTextureSize);
    case kLightSpot:
        return getSize(2 * extent, 16, hasEnoughMemory ? 2048 : 1024, caps.m_MaxRenderTextureSize);
    case kLightPoint:
        return getSize(extent, 16, hasEnoughMemory ? 1024 : 512, caps.m_MaxCubeMapSize);
    default:
        return kAreaLightSize;
    }
}

GraphicsFormat GetShadowMapDepthFormat()
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    const bool prefers32Bits = GetGraphicsSettings().GetCurrentTierSettings().prefer32BitShadowMaps &&
                               GetGfxDeviceRendererType() != kGfxDeviceOpenGLCore;
    const GraphicsFormat preferred = prefers32Bits ? kFormatD32_SFloat : kFormatD16_UNorm;
    const GraphicsFormat usual = caps.GetDefaultGraphicsFormat(kDefaultFormatShadow);
    // The format with more depth bits wins, so the preference can't go below the device's usual
    // precision. On a tie the preferred one stays.
    return GetDepthBits(preferred) < GetDepthBits(usual) ? usual : preferred;
}

// --- Preparation ---

/// Orthographic cameras see everything in the same size.
static int32_t GetCascadeCount(const LightState& light, const ShadowCullData& view)
{
    return light.m_Type == kLightDirectional && !view.isOrthographic &&
                   GetGraphicsSettings().GetCurrentTierSettings().useCascadedShadowMaps
               ? std::clamp(GetQualitySettings().GetCurrent().shadowCascades, 1, kMaximumCascades)
               : 1;
}

/// Meshes look the same from everywhere. Others may turn to whoever looks at them.
static bool IsMesh(const SceneNode& node)
{
    return node.type == kRendererMesh || node.type == kRendererSkinnedMesh;
}

void ShadowMap::ShareNodes(const CullResults& cull, const dynamic_array<IndexList>& casters, SharedRendererScene& scene)
{
    const dynamic_array<SceneNodeList>& lists = cull.parameters.sceneNodeLists;
    const auto getHandle = [&](size_t list, uint32_t index) // the scene has its static nodes first
    { return index + (list == kDynamicNodes ? lists[kStaticNodes].count : 0); };
    if (m_Light->m_Type == kLightDirectional) // lamps have few casters
    {
        m_Scene = SharedObjectRef<SharedRendererScene>(&scene);
        m_SharedCount = scene.renderNodes.GetRendererNodeCount();
        m_Nodes.ShareNodes(scene.renderNodes);
        m_Sharing.resize(lists[kStaticNodes].count + lists[kDynamicNodes].count, kUnseen);
        for (const size_t list : {kStaticNodes, kDynamicNodes})
            for (uint32_t i = 0; i < cull.visibleLists.lists[list].size; ++i)
                m_Sharing[getHandle(list, cull.visibleLists.lists[list].indices[i])] = kSeen;
    }
    for (size_t list = 0; list < casters.size(); ++list)
    {
        IndexList& others = m_OtherCasters.emplace_back();
        others.Allocate(casters[list].size);
        for (uint32_t i = 0; i < casters[list].size; ++i)
        {
            const uint32_t index = casters[list].indices[i];
            // Only static and dynamic nodes have a place in m_Sharing. A mesh that the camera sees
            // too is just marked, and FindPasses picks up the node it already has. All else goes
            // to the lists from which new nodes are extracted.
            uint8_t* const sharing = m_Scene && list <= kDynamicNodes ? &m_Sharing[getHandle(list, index)] : nullptr;
            if (sharing && *sharing == kSeen && IsMesh(lists[list].nodes[index]))
                *sharing = kShared;
            else
                others.indices[others.size++] = index;
        }
    }
}

SharedObjectRef<ShadowMap> ShadowMap::FindCasters(const ActiveLight& light, const CullResults& cull,
                                                  SharedRendererScene& scene)
{
    const ProfilerMarker::AutoSample sample(s_PrepareShadowMap);
    if (light.shadowIndex == ActiveLight::kNoShadow || !cull.shadowCullData)
        return {};
    const ShadowedLight& shadowed = cull.shadowedLights[light.shadowIndex];
    // The lists of casters mustn't be read before this fence is done. Syncing changes the fence,
    // hence the cast.
    SyncFence(const_cast<JobFence&>(shadowed.casterFence));
    InvokeShadowCasterCallbacks(shadowed.casterLists, *cull.shadowCullData, *light.lightData,
                                {cull.replacementShader, cull.replacementTag});

    auto map = Adopt(NewWithLabel<ShadowMap>(kMemTempJobAlloc, light, cull));
    map->ShareNodes(cull, shadowed.casterLists, scene);
    JobBatchDispatcher dispatcher;
    map->m_Extraction = BeginRenderQueueExtraction(
        map->m_Nodes, {map->m_OtherCasters, cull.parameters.sceneNodeLists, cull.lodData, shadowed.batchRendererGroups},
        0, dispatcher);
    return map;
}

bool ShadowMap::Prepare(const MinMaxAABB& receivers)
{
    const ProfilerMarker::AutoSample sample(s_PrepareShadowMap);
    JobBatchDispatcher dispatcher;
    // The extraction stands first in the condition because it must end in any case: the operator
    // can skip only the search for shared casters. For the same reason the receivers are tested
    // afterwards.
    const bool hasNodes = EndRenderQueueExtraction(std::exchange(m_Extraction, nullptr), dispatcher) ||
                          std::ranges::find(m_Sharing, kShared) != m_Sharing.end();
    if (receivers.IsEmpty() || !(hasNodes || m_TerrainCasters.size > 0))
        return false;
    m_Receivers = receivers;
    const JobFunctionAndData jobs[] = {{[](void* self) { static_cast<ShadowMap*>(self)->FindPasses(); }, this},
                                       {[](void* self) { static_cast<ShadowMap*>(self)->FindParts(); }, this}};
    ScheduleDifferentJobsConcurrent(m_Prepared, jobs, std::size(jobs));
    return true;
}

static IndexSlice GetTerrainCasters(const ShadowedLight& light)
{
    return light.casterLists.size() > kTerrainNodes ? IndexSlice(light.casterLists[kTerrainNodes]) : IndexSlice();
}

// Needs a light with a shadow index and a cull with shadow data, which FindCasters checks first.
// The last initializer reads m_Light and m_View, so these must stay declared before
// m_CascadeCount.
ShadowMap::ShadowMap(const ActiveLight& light, const CullResults& cull)
    : SharedObject(kMemTempJobAlloc)
    , m_Light(light.lightData)
    , m_Terrains(cull.terrainCulling)
    , m_TerrainCasters(GetTerrainCasters(cull.shadowedLights[light.shadowIndex]))
    , m_View(*cull.shadowCullData)
    , m_Replacement{cull.replacementShader, cull.replacementTag}
    , m_IsStable(GetQualitySettings().GetCurrent().shadowProjection == 1)
    , m_NearPlaneOffset(GetQualitySettings().GetCurrent().shadowNearPlaneOffset)
    , m_CascadeCount(GetCascadeCount(*m_Light, m_View))
{
    Vector2f extent(light.screenRects[0].width, light.screenRects[0].height);
    if (light.hasSecondRect)
        extent =
            Vector2f(std::max(extent.x, light.screenRects[1].width), std::max(extent.y, light.screenRects[1].height));
    m_Width = m_Height = CalculateShadowMapSize(m_View, *m_Light, extent);
    // Two cascades lie side by side, so half the height keeps them square: 4096 by 2048 holds two
    // of 2048 by 2048. Three or four lie in two rows and need the full height.
    if (m_CascadeCount == 2)
        m_Height /= 2;
    // Points in missing cascades never lie in shadow.
    for (Matrix4x4f& matrix : m_WorldToShadow)
    {
        // Sends every point to one corner of the map, at the depth nearest to the light: 1 when
        // the buffer is reversed, otherwise 0. FindParts replaces the matrix only where a split is
        // enabled.
        matrix = Matrix4x4f(0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1);
        matrix.Get(2, 3) = GetGraphicsCaps().m_UsesReversedZBuffer ? 1 : 0;
    }
}

ShadowMap::~ShadowMap()
{
    // The jobs hold a plain pointer to this object, so its members must not go before they have
    // ended.
    SyncFence(m_Prepared);
}

/// Leads from clip space to a texture's, with the depth as a texture holds it.
static Matrix4x4f GetClipToTexture(const RectInt& viewport, float width, float height)
{
    // Clip space from -1 to 1 goes to the part's share of the map. For a part at x 2048, 2048
    // wide, in a map of 4096, the scale is 0.25 and the offset 0.75, so -1 lands at 0.5 and 1 at
    // 1. A reversed buffer turns the depth round: -1 becomes 1, and 1 becomes 0.
    const float x = float(viewport.width) / (2 * width), y = float(viewport.height) / (2 * height);
    const float depth = GetGraphicsCaps().m_UsesReversedZBuffer ? -0.5F : 0.5F;
    Matrix4x4f matrix = Matrix4x4f::identity;
    matrix.Get(0, 0) = x;
    matrix.Get(1, 1) = y;
    matrix.Get(2, 2) = depth;
    matrix.Get(0, 3) = x + float(viewport.x) / width;
    matrix.Get(1, 3) = y + float(viewport.y) / height;
    matrix.Get(2, 3) = 0.5F;
    return matrix;
}

void ShadowMap::FindPasses()
{
    const ProfilerMarker::AutoSample sample(s_PrepareJob);
    m_Passes.clear();
    m_Passes.reserve(m_SharedCount);
    // Goes through all nodes of the scene, as sharing is known by handle, not by node. A negative
    // handle has no entry in m_Sharing. Lights that share nothing have a count of 0, so their null
    // m_Scene isn't touched.
    for (uint32_t i = 0; i < m_SharedCount; ++i)
        if (const int32_t handle = m_Scene->renderNodes.GetNode(i).sceneHandle;
            handle >= 0 && m_Sharing[handle] == kShared)
            AddPassesOfNode(m_Nodes, i | RenderNodeQueue::kSharedNode, m_Replacement, kPassesForShadows, m_Passes);
    AddNodePasses(m_Nodes, m_Replacement, kPassesForShadows, m_Passes);
    SortNodePasses(m_Nodes, m_View.cameraWorldToClip, m_Passes);
}

void ShadowMap::FindParts()
{
    const ProfilerMarker::AutoSample sample(s_PrepareJob);
    // All bits are set at first, so a node counts for every part until masks are computed. Spot
    // lights compute none and rely on this.
    m_PartsOfNodes.resize(m_SharedCount + m_Nodes.GetNodeCount(), 0xFF);
    dynamic_array<AABB> casters(kMemTempAlloc);
    casters.reserve(m_PartsOfNodes.size());
    // The order must be that of GetPlace: shared nodes first, then the map's own, since the masks
    // are looked up by these places.
    for (uint32_t i = 0; i < m_SharedCount; ++i)
        casters.push_back(m_Scene->renderNodes.GetNode(i).worldBounds);
    for (uint32_t i = 0; i < m_Nodes.GetNodeCount(); ++i)
        casters.push_back(m_Nodes.GetNode(i).worldBounds);
    if (m_Light->m_Type == kLightDirectional)
        FitDirectionalLight(casters);
    else if (m_Light->m_Type == kLightPoint)
        FitPointLight(casters);
    else
        FitSpotLight();
    if (m_Light->m_Type == kLightPoint)
        return; // shaders read it by the direction
    for (int i = 0; i < m_PartCount; ++i)
        if (m_Splits[i].isEnabled)
            m_WorldToShadow[i] = GetClipToTexture(m_Parts[i].viewport, float(m_Width), float(m_Height)) *
                                 m_Parts[i].projection * m_Parts[i].view;
}

void ShadowMap::FitDirectionalLight(dynamic_array<AABB>& casters)
{
    const CascadeLayout layout(m_View, m_CascadeCount, m_Width, m_Height);
    std::copy(std::begin(layout.distances), std::end(layout.distances), m_SplitDistances);
    m_PartCount = m_CascadeCount;
    for (int i = 0; i < m_PartCount; ++i)
        FitCascade(m_View, m_Light->localToWorld, m_Receivers, layout, i,
                   {.isStable = m_IsStable, .nearPlaneOffset = m_NearPlaneOffset}, m_Splits[i], m_Parts[i]);
    ComputeCasterCascadeMasks(m_PartsOfNodes.data(), casters, {m_Splits, size_t(m_PartCount)}, m_Light->localToWorld,
                              m_IsStable, m_View);
}

float GetShadowNearPlane(const LightState& light)
{
    // One percent of the range, but at most 0.1, unless the light's own setting is larger: a range
    // of 5 gives 0.05, a range of 50 gives 0.1, and a setting of 0.2 wins over both.
    return std::max(std::min(0.01F * light.GetRange(), 0.1F), light.m_Shadows.m_NearPlane);
}

ShadowProjection GetSpotShadowProjection(const LightState& light)
{
    ShadowProjection result;
    // The light shines along its positive z axis, but the projection looks along negative z, so z
    // is flipped after the step into the light's space.
    result.view.SetScale(Vector3f(1, 1, -1));
    result.view *= light.worldToLocal;
    result.projection.SetPerspectiveCotan(light.spotCotangent, GetShadowNearPlane(light), light.GetRange());
    return result;
}

ShadowProjection GetPointShadowProjection(const LightState& light, int face, float fieldOfView)
{
    const CubeFaceAxes& axes = kCubeFaceAxes[face];
    Matrix4x4f toLight;
    toLight.SetTranslate(-light.GetPosition());
    ShadowProjection result;
    // A rotation's transpose is its inverse, so this leads from the world's axes to those of the
    // face. The move to the light stands on the right below, as it must come first.
    result.view.SetBasisTransposed(axes.columns, axes.rows, axes.back);
    result.view = result.view * toLight;
    // The far plane lies one percent beyond the range, so that what stands right at its end isn't
    // cut off.
    result.projection.SetPerspective(fieldOfView, 1, GetShadowNearPlane(light), 1.01F * light.GetRange());
    return result;
}

void ShadowMap::FitPointLight(dynamic_array<AABB>& casters)
{
    m_PartCount = kCubeFaceCount;
    Matrix4x4f views[kCubeFaceCount], projections[kCubeFaceCount];
    for (int i = 0; i < kCubeFaceCount; ++i)
    {
        m_Parts[i] = GetPointShadowProjection(*m_Light, i);
        m_Parts[i].viewport = {0, 0, m_Width, m_Height};
        views[i] = m_Parts[i].view;
        projections[i] = m_Parts[i].projection;
    }
    ComputeCasterFaceMasks(m_PartsOfNodes.data(), casters, views, projections, &m_View);
}

void ShadowMap::FitSpotLight()
{
    m_Parts[0] = GetSpotShadowProjection(*m_Light);
    m_Parts[0].viewport = {0, 0, m_Width, m_Height};
}

// --- For shaders ---

CachedShadowMap ShadowMap::GetSamplingData(RenderTexture* texture) const
{
    CachedShadowMap result;
    result.shadowTexture = texture;
    result.cascadeCount = m_CascadeCount;
    std::copy(std::begin(m_WorldToShadow), std::end(m_WorldToShadow), result.worldToShadow);
    std::copy(std::begin(m_SplitDistances), std::end(m_SplitDistances), result.splitDistances);
    for (int i = 0; i < kMaximumCascades; ++i)
    {
        const Sphere& sphere = m_Splits[i].sphere;
        // The squared radius can be compared with a squared distance, without a root. Past the
        // last cascade it is minus infinity, so no point counts as inside.
        result.splitSpheres[i] = i < m_CascadeCount ? Vector4f(sphere.center, sphere.radius * sphere.radius)
                                                    : Vector4f(0, 0, 0, -std::numeric_limits<float>::infinity());
    }
    return result;
}
