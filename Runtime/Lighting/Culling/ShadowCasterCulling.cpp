/*
 * Finds, for each shadowed light, the nodes that may throw a shadow into the view. The calling
 * thread sets up the light's planes and a ShadowCasterCulling on the heap, which the jobs then
 * own. CullShadowCasterBlock narrows down one stretch of a node list by planes or occlusion, by
 * ShadowCasterFilter and by the light's reach; CombineShadowCasters joins the stretches and frees
 * the object. Jobs of directional lights depend on PrepareShadowCullers where occlusion is used;
 * those of local lights start at once. Entries of shadowedLights must stay in place until their
 * fences are done, since jobs hold references to them.
 */
#include "Runtime/Lighting/Culling/ShadowCasterCulling.h"

#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/Culling/OcclusionCullingInterface.h"
#include "Runtime/Camera/Culling/SceneNodeFilters.h"
#include "Runtime/Camera/GraphicsSettings.h"
#include "Runtime/Graphics/BatchRendererGroup/BatchRendererCulling.h"
#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Lighting/Culling/LightCulling.h"
#include "Runtime/Lighting/Culling/ShadowCullData.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <limits>

static ProfilerMarker s_CullDirectional("Shadows.CullDirectionalShadowCasters", kProfilerRender);
static ProfilerMarker s_CullLocal("Shadows.CullLocalLightShadowCasters", kProfilerRender);
static ProfilerMarker s_CullCasters("Shadows.CullShadowCasters", kProfilerRender);

// --- The volume in which casters lie ---

static Vector3f IntersectPlanes(const Plane& a, const Plane& b, const Plane& c)
{
    // Solves the three equations Dot(normal, p) + distance = 0 by Cramer's rule. The normals (1,
    // 0, 0), (0, 1, 0) and (0, 0, 1) with the distances -1, -2 and -3 give the point (1, 2, 3).
    // Two parallel planes would make the divisor 0.
    const Vector3f bc = Cross(b.normal, c.normal);
    return (bc * a.distance + Cross(c.normal, a.normal) * b.distance + Cross(a.normal, b.normal) * c.distance) /
           -Dot(a.normal, bc);
}

// A caster lies on the way from a lit point back to the light. Planes that face the light bound
// this way and are kept, the others are dropped, and planes through the outline close the gaps.
// For a box-shaped view and a light shining straight down, only the bottom plane faces the light;
// its four edges add four upright planes, which makes five.
int ComputeShadowCasterCullingPlanes(const Plane (&viewPlanes)[6], uint32_t skippedPlanes, const Vector3f& light,
                                     bool isDirectional, Plane (&out)[kMaximumCasterPlanes])
{
    enum
    {
        kLeft,
        kRight,
        kBottom,
        kTop,
        kNear,
        kFar
    };
    int count = 0;
    bool facesLight[6]; // the light, or where it comes from, is on the inner side
    for (int i = 0; i < 6; ++i)
    {
        // Skipped planes are recorded too, since the outline depends on which way they face.
        facesLight[i] = (isDirectional ? -Dot(viewPlanes[i].normal, light) : viewPlanes[i].GetDistance(light)) > 0;
        if (facesLight[i] && !(skippedPlanes >> i & 1))
            out[count++] = viewPlanes[i];
    }

    constexpr uint8_t kCorners[8][3] = {{kNear, kRight, kBottom}, {kNear, kRight, kTop},   {kNear, kTop, kLeft},
                                        {kNear, kLeft, kBottom},  {kFar, kRight, kBottom}, {kFar, kRight, kTop},
                                        {kFar, kTop, kLeft},      {kFar, kLeft, kBottom}};
    Vector3f corners[8], center = Vector3f::kZero;
    for (int i = 0; i < 8; ++i)
    {
        corners[i] =
            IntersectPlanes(viewPlanes[kCorners[i][0]], viewPlanes[kCorners[i][1]], viewPlanes[kCorners[i][2]]);
        center += corners[i] / 8;
    }

    // Where the sides that face the light end, the outline of the view goes on towards the light.
    struct Edge
    {
        uint8_t from, to, planes[2];
    };
    constexpr Edge kEdges[12] = {{0, 1, {kNear, kRight}},  {1, 2, {kNear, kTop}},   {2, 3, {kNear, kLeft}},
                                 {3, 0, {kNear, kBottom}}, {4, 5, {kFar, kRight}},  {5, 6, {kFar, kTop}},
                                 {6, 7, {kFar, kLeft}},    {7, 4, {kFar, kBottom}}, {0, 4, {kBottom, kRight}},
                                 {1, 5, {kRight, kTop}},   {2, 6, {kTop, kLeft}},   {3, 7, {kLeft, kBottom}}};
    for (const Edge& edge : kEdges)
    {
        // An edge belongs to the outline only if just one of its two planes faces the light. Once
        // the array is full, further planes are left out, which makes the volume larger but loses
        // no caster.
        if (facesLight[edge.planes[0]] == facesLight[edge.planes[1]] || count == kMaximumCasterPlanes)
            continue;
        const Vector3f& from = corners[edge.from];
        // The plane holds the edge and the way to the light, which for a local light starts at the
        // edge's first corner.
        Vector3f normal = Cross(corners[edge.to] - from, isDirectional ? light : light - from);
        const float square = SqrMagnitude(normal);
        if (!(square > std::numeric_limits<float>::epsilon())) // along the light
            continue;
        normal /= __builtin_sqrtf(square);
        // The sign of the cross product depends on the order of the corners, so the middle of the
        // view decides which side is the inner one.
        if (Dot(center - from, normal) < 0)
            normal = -normal;
        out[count++] = {normal, -Dot(from, normal)};
    }
    return count;
}

/// Sets up the cull of the light's casters: the view's parameters, with planes of its own.
static void SetupShadowCasterCulling(const CullResults& cull, ShadowedLight& shadowed)
{
    const ShadowCullData& view = *cull.shadowCullData;
    const SharedLightData& light = *cull.activeLights.lights[size_t(shadowed.lightIndex)].lightData;
    const ShadowSettings& settings = light.m_Shadows;
    Plane planes[kMaximumCasterPlanes];
    int count;
    if (light.m_UseViewFrustumForShadowCasterCull)
    {
        // An orthographic matrix has 1 as its last element, a perspective one 0. With the former
        // the rays run in parallel, so the light's direction counts here, not its place.
        const bool isOrthographic =
            settings.m_UseCullingMatrixOverride && settings.m_CullingMatrixOverride.Get(3, 3) == 1;
        const bool isDirectional = light.m_Type == kLightDirectional || isOrthographic;
        count = ComputeShadowCasterCullingPlanes(view.shadowViewPlanes, 0,
                                                 isDirectional ? light.localToWorld.GetAxis(2) : light.GetPosition(),
                                                 isDirectional, planes);
    }
    else
    {
        // Planes this far away cut nothing off in practice, so the casters are limited only by the
        // later tests.
        constexpr float kFarAway = 1e12F;
        count = 6;
        for (int i = 0; i < count; ++i)
            planes[i] = {view.shadowViewPlanes[i].normal, kFarAway};
    }

    SceneCullingParameters& parameters = shadowed.cullingParameters;
    parameters = cull.parameters;
    // This also drops the view's distances of layers: shadows have others.
    parameters.Set(cull.parameters.lodParameters, view.cullingMask, cull.parameters.sceneCullingMask, planes, count);
    parameters.cullingMatrix = view.cullingMatrix;
    parameters.position = view.cameraPosition;
    parameters.cameraInstanceID = light.ownerID;

    // Each list gets room for all of its nodes, so every block can write at the offset of its own
    // first node without a lock, and no list has to grow within a job.
    shadowed.casterLists.resize(parameters.sceneNodeLists.size());
    for (size_t i = 0; i < parameters.sceneNodeLists.size(); ++i)
        shadowed.casterLists[i].Allocate(uint32_t(parameters.sceneNodeLists[i].count));
}

// --- Single casters ---

namespace
{
/// Decides which nodes throw a shadow from one light.
struct ShadowCasterFilter
{
    ShadowCasterFilter(const ShadowCullData& inView, const LightState& light) : view(inView)
    {
        cullingMask = view.cullingMask & light.m_CullingMask.m_Bits;
        excludesLightmapped = ShouldExcludeLightmapped(light, view.parameters->hasBakedShadows);
        for (size_t i = 0; i < std::size(layerDistances); ++i)
            layerDistances[i] = view.layerCullDistances[i];
    }

    // A light whose role isn't realtime excludes lightmapped nodes. A realtime one without a probe
    // occlusion index (-1) doesn't, and only with an index does its own mode count, where
    // kByProject takes the default.
    static bool ShouldExcludeLightmapped(const LightState& light, bool isDefault)
    {
        enum
        {
            kByProject,
            kNotLightmappedOnly
        };
        if (GetLightRuntimeRole(light) != kLightRoleRealtime)
            return true;
        if (light.m_BakingOutput.probeOcclusionLightIndex == -1)
            return false;
        return light.m_LightShadowCasterMode == kByProject ? isDefault
                                                           : light.m_LightShadowCasterMode == kNotLightmappedOnly;
    }

    /// The light may have shorter distances than the view. 0 has no end.
    void LimitLayerDistances(const dynamic_array<float>& distances)
    {
        // The smaller distance wins, with 0 as infinity: a view's 0 and a light's 50 give 50, 30
        // and 50 give 30, and a light's 0 changes nothing. There may be no more than 32 distances.
        for (size_t i = 0; i < distances.size(); ++i)
            if (distances[i] != 0 && !(layerDistances[i] != 0 && layerDistances[i] < distances[i]))
                layerDistances[i] = distances[i];
    }

    bool IsCandidate(const SceneNode& node, const AABB& box) const
    {
        // Masking keeps the shift and the index into the 32 distances in range.
        const uint32_t layer = node.layer & 31;
        if (node.shadowCastingMode == kShadowCastingOff || !(cullingMask >> layer & 1))
            return false;
        if (excludesLightmapped)
        {
            const RendererData& data = node.renderer->GetRendererData();
            if (data.lightmapIndex[kStaticLightmap] != RendererData::kNoLightmap ||
                data.lightmapIndex[kDynamicLightmap] != RendererData::kNoLightmap)
                return false;
        }
        const float distance = layerDistances[layer];
        if (distance == 0)
            return true;
        // Only the middle of the box counts here, not its size, unlike in the test against the
        // plane below.
        if (view.isLayerCullSpherical)
            return !(SqrMagnitude(box.GetCenter() - view.cameraPosition) > distance * distance);
        // This is the far plane of the shadows, moved to the layer's distance. SetupShadowCullData
        // adds baseFarDistance in the same way.
        return IntersectAABBPlane(box, {view.shadowViewPlanes[5].normal, distance + view.baseFarDistance});
    }

    const ShadowCullData& view;
    float layerDistances[32];
    uint32_t cullingMask;
    bool excludesLightmapped;
};

/// Looks for the casters of one light.
struct ShadowCasterCulling
{
    ShadowCasterCulling(const CullResults& inCull, ShadowedLight& inShadowed)
        : cull(inCull)
        , shadowed(inShadowed)
        , light(cull.activeLights.lights[size_t(shadowed.lightIndex)].lightData)
        , filter(*cull.shadowCullData, *light)
        , range(cull.activeLights.lights[size_t(shadowed.lightIndex)].boundingSphere)
    {
    }

    struct Block
    {
        uint32_t list;
        // Counts nodes at first, and casters once the block's job has run. The start stays as it
        // was.
        JobBlock range;
        MinMaxAABB bounds;
    };

    SceneNodeFilter GetNodeFilter(uint32_t list) const
    {
        return {shadowed.cullingParameters, cull.lodData, shadowed.cullingParameters.sceneNodeLists[list]};
    }

    const CullResults& cull;
    ShadowedLight& shadowed;
    // Has to be declared before the filter, whose constructor reads it: members are initialized in
    // this order.
    const SharedObjectRef<const SharedLightData> light;
    ShadowCasterFilter filter;
    const Sphere range;                            // of a point light
    Plane frustum[6];                              // of a spot light
    bool usesFrustum = false;                      // for spot lights, and where scripts have set a matrix
    Vector3f frustumOrigin = Vector3f::kZero;      // to which the planes are relative
    dynamic_array<Block> blocks{kMemTempJobAlloc}; // list by list
};
} // namespace

/// The light's own view, into which its shadow is drawn.
static void SetupLightFrustum(ShadowCasterCulling& culling)
{
    const SharedLightData& light = *culling.light;
    const ShadowSettings& settings = light.m_Shadows;
    // A script's matrix wins over the type, so even a point light is then tested against planes
    // instead of its sphere.
    culling.usesFrustum = light.m_Type == kLightSpot || settings.m_UseCullingMatrixOverride;
    if (!culling.usesFrustum)
        return;
    // Planes relative to the camera keep the numbers small, and so precise, far from the world's
    // origin. IsInLightFrustum subtracts the same origin from the boxes.
    if (GetGraphicsSettings().m_CameraRelativeShadowCulling)
        culling.frustumOrigin = culling.filter.view.cameraPosition;
    if (settings.m_UseCullingMatrixOverride)
        CalculateLightPlanes(light, settings.m_CullingMatrixOverride, culling.frustumOrigin, culling.frustum);
    else
        CalculateSpotLightPlanes(light, culling.frustumOrigin, culling.frustum);
}

/// Tests the box around the renderer, then the renderer's own box, which may be turned.
static bool IsInLightFrustum(const ShadowCasterCulling& culling, const SceneNode& node, const AABB& box)
{
    if (!IntersectAABBPlaneBounds(AABB(box.m_Center - culling.frustumOrigin, box.m_Extent), culling.frustum, 6))
        return false;
    const RendererData& data = node.renderer->GetRendererData();
    const Vector3f center = data.worldMatrix.MultiplyPoint3(data.localBounds.m_Center) - culling.frustumOrigin;
    for (const Plane& plane : culling.frustum)
    {
        // How far the turned box extends along the plane's normal: the sum of what each half size
        // adds. A cube with half sizes of 1 that is turned by 45 degrees towards the plane reaches
        // 1.41 instead of 1, and is outside only if its centre lies further than that beyond the
        // plane.
        float reach = 0;
        for (int axis = 0; axis < 3; ++axis)
            reach +=
                __builtin_fabsf(Dot(plane.normal, data.worldMatrix.GetAxis(axis)) * data.localBounds.m_Extent[axis]);
        if (plane.GetDistance(center) + reach < 0)
            return false;
    }
    return true;
}

// --- Jobs ---

static IndexSlice CullNodes(const ShadowCasterCulling& culling, uint32_t list, uint32_t first, uint32_t end)
{
    const SceneNodeFilter nodes = culling.GetNodeFilter(list);
    uint32_t* const output = culling.shadowed.casterLists[list].indices + first;
    const OcclusionShadowCuller* culler = culling.shadowed.shadowCuller;
    // PrepareShadowCullers leaves the cullers alone if the occlusion query has failed, so they
    // mustn't be used then, although they exist.
    if (!culler || !culling.cull.visibleLists.usesOcclusionCulling)
        return CullShadowCasterNodes(nodes, first, end, output);
    OcclusionCullingInterface& occlusion = *GetOcclusionCullingInterface();
    IndexSlice casters = list == kStaticNodes
                             ? occlusion.CullStaticShadowCasters(*culler, first, end, output)
                             : occlusion.CullShadowCasters(*culler, nodes.list.bounds, first, end, output);
    // The occlusion calls aren't given the node filter, so it's applied to the indices they leave.
    FilterShadowCastingSceneNodes(nodes, casters);
    return casters;
}

// Writes only to its own block and its own stretch of the list, so blocks don't disturb each
// other. The planes or the occlusion test come first, as they produce the indices; the later steps
// work on those.
static void CullShadowCasterBlock(void* userData, uint32_t index)
{
    const ProfilerMarker::AutoSample sample(s_CullCasters);
    ShadowCasterCulling& culling = *static_cast<ShadowCasterCulling*>(userData);
    ShadowCasterCulling::Block& block = culling.blocks[index];
    const SceneNodeList& list = culling.shadowed.cullingParameters.sceneNodeLists[block.list];
    IndexSlice casters =
        CullNodes(culling, block.list, uint32_t(block.range.first), uint32_t(block.range.first + block.range.count));

    const auto keepIf = [&](auto isReached)
    {
        casters.KeepIf(
            [&](uint32_t i) {
                return culling.filter.IsCandidate(list.nodes[i], list.bounds[i]) &&
                       isReached(list.nodes[i], list.bounds[i]);
            });
    };
    if (culling.usesFrustum)
        keepIf([&](const SceneNode& node, const AABB& box) { return IsInLightFrustum(culling, node, box); });
    else if (culling.light->m_Type == kLightPoint)
        keepIf([&](const SceneNode&, const AABB& box) { return IntersectAABBSphere(box, culling.range); });
    else
        keepIf([](const SceneNode&, const AABB&) { return true; });

    // The callback gets the parameters of the view, not those made for the light.
    const SceneCullingParameters& parameters = *culling.filter.view.parameters;
    if (parameters.cullCallback)
        parameters.cullCallback(list.nodes, list.bounds, casters, parameters);
    block.range.count = casters.size;
    if (parameters.computesShadowCasterBounds)
        block.bounds = ComputeBoundsOfList(list.bounds, casters);
}

// Runs after the blocks and closes the gaps between them. If the first block of 4096 nodes has
// left 100 casters and the second 50, those 50 move from index 4096 to 100, and the size becomes
// 150. The blocks of a list must come in ascending order: then the target never lies behind the
// source, and no index is overwritten before it's copied.
static void CombineShadowCasters(void* userData)
{
    ShadowCasterCulling& culling = *static_cast<ShadowCasterCulling*>(userData);
    for (const ShadowCasterCulling::Block& block : culling.blocks)
    {
        IndexList& casters = culling.shadowed.casterLists[block.list];
        std::copy_n(casters.indices + block.range.first, block.range.count, casters.indices + casters.size);
        casters.size += uint32_t(block.range.count);
        culling.shadowed.casterBounds.Encapsulate(block.bounds);
    }
    DeleteWithLabel(&culling, kMemTempJobAlloc);
}

static void ScheduleShadowCasterCulling(ShadowCasterCulling& culling, const JobFence& dependency)
{
    const dynamic_array<SceneNodeList>& lists = culling.shadowed.cullingParameters.sceneNodeLists;
    for (uint32_t list = 0; list < lists.size(); ++list)
    {
        JobBlock blocks[kMaximumJobBlocks];
        const size_t count = lists[list].count > 0 ? SplitIntoJobBlocks(blocks, lists[list].count, 4096) : 0;
        for (size_t i = 0; i < count; ++i)
            culling.blocks.push_back({list, blocks[i], MinMaxAABB()});
    }
    // Without blocks no job runs, so CombineShadowCasters can't free the object and it's done
    // here. The fence then stays as it was.
    if (culling.blocks.empty())
        return DeleteWithLabel(&culling, kMemTempJobAlloc);
    ScheduleJobForEachDepends(culling.shadowed.casterFence, &CullShadowCasterBlock, &culling,
                              uint32_t(culling.blocks.size()), dependency, &CombineShadowCasters);
}

/// Nobody sees a shadow that falls only on hidden objects. So the occlusion data are told what is visible.
static void PrepareShadowCullers(void* userData)
{
    CullResults& cull = *static_cast<CullResults*>(userData);
    if (!cull.visibleLists.usesOcclusionCulling) // the query has failed
        return;
    dynamic_array<AABB> boxes(kMemTempAlloc);
    for (size_t list = kStaticNodes + 1; list < cull.visibleLists.lists.size(); ++list)
    {
        const IndexSlice& visible = cull.visibleLists.lists[list];
        for (uint32_t i = 0; i < visible.size; ++i)
            boxes.push_back(cull.parameters.sceneNodeLists[list].bounds[visible.indices[i]]);
    }
    for (size_t i = 0; i < cull.activeLights.directionalLightCount; ++i)
        if (const int32_t shadow = cull.activeLights.lights[i].shadowIndex; shadow != ActiveLight::kNoShadow)
            GetOcclusionCullingInterface()->PrepareShadowCuller(
                *cull.shadowedLights[size_t(shadow)].shadowCuller, cull.parameters,
                cull.activeLights.lights[i].lightData->localToWorld.GetAxis(2), boxes);
}

void CullDirectionalShadowCasters(CullResults& cull)
{
    if (cull.shadowedLights.empty() || cull.parameters.renderingPath == 0)
        return;
    const ProfilerMarker::AutoSample sample(s_CullDirectional);
    // Every light needs its culler before the job is scheduled, since the job prepares them. It
    // waits for the culling of the scene's objects, whose visible lists it reads.
    if (cull.visibleLists.occlusionVisibility)
    {
        for (ShadowedLight& shadowed : cull.shadowedLights)
            shadowed.shadowCuller = GetOcclusionCullingInterface()->CreateShadowCuller();
        ScheduleJobDepends(cull.shadowCullingFence, &PrepareShadowCullers, &cull, cull.sceneObjectCullingFence);
    }
    for (ShadowedLight& shadowed : cull.shadowedLights)
    {
        SetupShadowCasterCulling(cull, shadowed);
        shadowed.casterBounds = GetBatchRendererGroupsBounds();
        auto* culling = NewWithLabel<ShadowCasterCulling>(kMemTempJobAlloc, cull, shadowed);
        // Has to happen before the jobs are scheduled, as they read these distances.
        culling->filter.LimitLayerDistances(culling->light->layerShadowCullDistances);
        ScheduleShadowCasterCulling(*culling, cull.shadowCullingFence);
    }
}

void CullLocalLightShadowCasters(CullResults& cull, size_t first)
{
    const ProfilerMarker::AutoSample sample(s_CullLocal);
    for (size_t i = first; i < cull.shadowedLights.size(); ++i)
    {
        ShadowedLight& shadowed = cull.shadowedLights[i];
        SetupShadowCasterCulling(cull, shadowed);
        shadowed.casterBounds = GetBatchRendererGroupsBounds();
        auto* culling = NewWithLabel<ShadowCasterCulling>(kMemTempJobAlloc, cull, shadowed);
        SetupLightFrustum(*culling);
        // An empty fence means no waiting: no occlusion culler is made here for these lights, so
        // they don't need the visible objects.
        if (culling->usesFrustum || culling->light->m_Type == kLightPoint)
            ScheduleShadowCasterCulling(*culling, JobFence());
        else
            DeleteWithLabel(culling, kMemTempJobAlloc); // area lights throw no shadows
    }
}
