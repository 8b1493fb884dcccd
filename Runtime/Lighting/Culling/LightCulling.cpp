#include "Runtime/Lighting/Culling/LightCulling.h"

#include "Runtime/Camera/Culling/CullResults.h"
#include "Runtime/Camera/Culling/OcclusionCullingInterface.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Jobs/JobBlocks.h"
#include "Runtime/Lighting/Culling/ShadowCasterCulling.h"
#include "Runtime/Lighting/Culling/ShadowCullData.h"
#include "Runtime/Lighting/Light.h"
#include "Runtime/Lighting/LightManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ClipSpaceBounds.h"
#include "Runtime/Modules/GlobalIlluminationInterface.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <cmath>

static ProfilerMarker s_CullAllVisibleLights("CullAllVisibleLights", kProfilerRender);
static ProfilerMarker s_FindActiveLights("FindActiveLights", kProfilerRender);
static ProfilerMarker s_CullLocalLights("FrustumAndOcculusionCullLocalLights", kProfilerRender);
static ProfilerMarker s_AddActiveLocalLights("AddActiveLocalLights", kProfilerRender);

static constexpr int32_t kNeverMainLight = 2; // a render mode

// --- Single lights ---

/// Whether it reaches anything.
static bool LightHasEffect(const LightState& light)
{
    if (light.m_Type == kLightPoint)
        return light.m_Range >= 1e-8F;
    return light.m_Type != kLightSpot || (light.m_Range >= 0.001F && light.m_SpotAngle >= 0.001F);
}

bool IsLightActive(const LightState& light, uint32_t cullingMask)
{
    return GetLightRuntimeRole(light) != kLightRoleBaked && (light.m_CullingMask.m_Bits & cullingMask) != 0 &&
           light.m_Intensity >= 0.001F && LightHasEffect(light);
}

Sphere CalculateLightSphere(const LightState& light)
{
    if (light.m_UseBoundingSphereOverride && light.m_Type != kLightRectangle)
        return {light.localToWorld.MultiplyPoint3(light.m_BoundingSphereOverride.GetXYZ()),
                light.m_BoundingSphereOverride.w};
    return {light.GetPosition(), light.GetRange() * (light.m_Type == kLightSpot ? light.spotSecant : 1)};
}

void CalculateLightPlanes(const LightState& light, const Matrix4x4f& projection, const Vector3f& origin,
                          Plane (&planes)[6])
{
    Matrix4x4f toClip = projection * light.worldToLocal;
    toClip.Translate(origin);
    ExtractProjectionPlanes(toClip, planes);
}

void CalculateSpotLightPlanes(const LightState& light, const Vector3f& origin, Plane (&planes)[6])
{
    constexpr float kNearest = 0.0001F;
    const float zNear = std::max(light.m_Range * 1e-5F, kNearest);
    Matrix4x4f projection;
    projection.SetPerspectiveCotan(light.spotCotangent, zNear, std::max(light.m_Range, zNear + kNearest));
    projection.Scale(Vector3f(1, 1, -1)); // lights look along z
    CalculateLightPlanes(light, projection, origin, planes);
}

static float GetImportance(const LightState& light)
{
    const ColorRGBAf& color = light.m_Color;
    const float brightness = (0.3F * color.r + 0.59F * color.g + 0.11F * color.b) * light.m_Intensity;
    return std::isnan(brightness) ? 0 : brightness; // or it would leave no order among the others
}

/// Fills in the fields that all kinds have.
static void FillActiveLight(ActiveLight& out, const SharedLightData& light)
{
    out.lightData = SharedObjectRef<const SharedLightData>(&light);
    out.bakingOutput = light.m_BakingOutput;
    out.runtimeRole = GetLightRuntimeRole(light);
    out.cullingMask = light.m_CullingMask.m_Bits;
    out.type = LightType(light.m_Type);
    out.renderMode = light.m_RenderMode;
    out.hasCookie = light.hasCookie;
    out.cookie = light.cookieBinding;
    out.importance = GetImportance(light);
}

static void FillDirectionalActiveLight(ActiveLight& out, const SharedLightData& light)
{
    FillActiveLight(out, light);
    out.castsShadows = out.isVisible = true;
    out.bounds = AABB(Vector3f::kZero, Vector3f::kInfinity);
    out.screenRects[0] = out.screenRects[1] = Rectf(0, 0, 1, 1);
}

void FillLocalActiveLight(ActiveLight& out, const SharedLightData& light, const ShadowCullData& view,
                          const Sphere& sphere, const Rectf (&rects)[2], bool isVisible, float fade)
{
    FillActiveLight(out, light);
    out.isVisible = isVisible;
    out.fade = fade;
    out.hasSecondRect = view.isStereo;
    std::copy(std::begin(rects), std::end(rects), out.screenRects);
    out.boundingSphere = sphere;
    out.position = light.GetPosition();
    out.range = light.GetRange();

    const auto getDepth = [&](const Vector3f& point) { return Dot(view.cameraForward, point - view.cameraPosition); };
    const float depth = getDepth(sphere.center);
    float nearest = depth - sphere.radius;
    float first, last; // where it may cross the planes of the view
    if (light.m_Type == kLightSpot && !light.m_UseBoundingSphereOverride)
    {
        Vector3f points[5];
        CalculateSpotLightPyramid(light.localToWorld, light.m_Range, light.spotCotangent, points);
        MinMaxAABB bounds;
        first = __builtin_inff();
        last = -first;
        for (const Vector3f& point : points)
        {
            bounds.Encapsulate(point);
            first = std::min(first, getDepth(point));
            last = std::max(last, getDepth(point));
        }
        out.bounds = bounds.ToAABB();
        nearest = std::max(nearest, first);
        if (nearest > view.farPlane)
        {
            out.isVisible = false;
            out.screenRects[0] = out.screenRects[1] = Rectf(0, 0, 0, 0);
        }
    }
    else
    {
        constexpr float kMargin = 1.27F; // of the shape that is drawn for it
        out.bounds = AABB(sphere.center, Vector3f::kOne * sphere.radius);
        first = depth - kMargin * sphere.radius;
        last = depth + kMargin * sphere.radius;
    }
    out.intersectsNearPlane = view.nearPlane * 1.001F >= first;
    out.intersectsFarPlane = last >= view.farPlane * 0.999F;

    out.castsShadows = out.isVisible && nearest < view.shadowDistance && view.nearPlane < view.shadowDistance;
    if (out.castsShadows && view.usesShadowCullingSphere)
    {
        const float reach = sphere.radius + view.shadowCullingSphere.radius;
        out.castsShadows = SqrMagnitude(sphere.center - view.shadowCullingSphere.center) <= reach * reach &&
                           IsBoxInShadowRange(view, out.bounds);
    }
}

uint32_t ComputeLightScreenRects(const ShadowCullData& view, const LightState& light, const Sphere& sphere,
                                 Rectf (&rects)[2])
{
    const uint32_t eyeCount = view.isStereo ? 2 : 1;
    if (view.hasFullScreenLightRects)
    {
        rects[0] = rects[1] = Rectf(0, 0, 1, 1);
        return (1U << eyeCount) - 1;
    }

    Vector3f corners[8];
    std::span<const SolidFace> faces = kBoxFaces;
    if (light.m_Type == kLightSpot && !light.m_UseBoundingSphereOverride)
    {
        Vector3f pyramid[5];
        CalculateSpotLightPyramid(light.localToWorld, light.m_Range, light.spotCotangent, pyramid);
        std::copy(std::begin(pyramid), std::end(pyramid), corners);
        faces = kPyramidFaces;
    }
    else
    {
        const float size = light.m_UseBoundingSphereOverride ? sphere.radius : light.GetRange();
        AABB(sphere.center, Vector3f::kOne * size).GetVertices(corners);
        // Of lights that reach everywhere, what lies far beyond the view would round away what lies in it. A script's
        // own projection may reach further than the far plane.
        const Vector3f reach = Vector3f::kOne * std::max(100 * view.farPlane, 100000.0F);
        for (Vector3f& corner : corners)
            corner = Min(Max(corner, view.cameraPosition - reach), view.cameraPosition + reach);
    }

    uint32_t eyeMask = 0;
    for (uint32_t eye = 0; eye < eyeCount; ++eye)
    {
        const Matrix4x4f& worldToClip = view.isStereo ? view.eyeWorldToClip[eye] : view.worldToClip;
        const MinMaxAABB bounds = CalculateClipSpaceBounds(corners, faces, worldToClip);
        rects[eye] = Rectf(0, 0, 0, 0);
        if (bounds.IsEmpty())
            continue;
        const Vector3f size = (bounds.m_Max - bounds.m_Min) / 2;
        rects[eye] = Rectf((bounds.m_Min.x + 1) / 2, (bounds.m_Min.y + 1) / 2, size.x, size.y);
        eyeMask |= 1U << eye;
    }
    return eyeMask;
}

// --- Directional lights ---

/// Puts the main one first: the brightest, where shadows count for a lot.
static void AddDirectionalLights(const dynamic_array<const SharedLightData*>& candidates, ActiveLights& active)
{
    const SharedLightData* mainLight = nullptr;
    float best = -1;
    for (const SharedLightData* light : candidates)
    {
        const float weight =
            GetImportance(*light) * (light->m_Shadows.m_Type != kShadowNone ? kPreferenceOfShadows : 1);
        if (light->m_RenderMode != kNeverMainLight && weight > best)
        {
            best = weight;
            mainLight = light;
        }
    }
    active.hasMainLight = mainLight != nullptr;
    if (mainLight)
        FillDirectionalActiveLight(active.lights.emplace_back(), *mainLight);
    for (const SharedLightData* light : candidates)
    {
        active.hasShadowedDirectionalLight |= light->m_Shadows.m_Type != kShadowNone;
        if (light != mainLight)
            FillDirectionalActiveLight(active.lights.emplace_back(), *light);
    }
    for (const ActiveLight& light : active.lights)
        active.hasDirectionalShadowMaskLight |= HasShadowMask(*light.lightData);
    active.directionalLightCount = active.lights.size();
}

// --- All others, on jobs ---

namespace
{
constexpr LightType kLocalKinds[] = {kLightSpot, kLightPoint, kLightRectangle};

/// One of the lights that may be in view.
struct LocalLight
{
    SharedObjectRef<const SharedLightData> data;
    Rectf rects[2];
    uint32_t eyeMask;
    float fade;
};

struct LocalLightCulling
{
    explicit LocalLightCulling(CullResults& inCull) : cull(inCull) {}

    const ShadowCullData& GetView() const { return *cull.shadowCullData; }

    CullResults& cull;
    // An entry for each light.
    dynamic_array<LocalLight> lights{kMemTempJobAlloc};
    dynamic_array<Sphere> spheres{kMemTempJobAlloc};
    dynamic_array<uint8_t> hasFullShadows{kMemTempJobAlloc};
    // Indices of lights. The room of a block begins at its first light.
    dynamic_array<uint32_t> visible{kMemTempJobAlloc};
    dynamic_array<uint32_t> fading{kMemTempJobAlloc};

    JobBlock blocks[kMaximumJobBlocks]; // each count becomes that of its visible lights
    JobBlock fadingBlocks[kMaximumJobBlocks];

    dynamic_array<ActiveLight> customLights{kMemTempJobAlloc}; // those of the first kind, then of the next
    size_t customLightCounts[std::size(kLocalKinds)] = {};
};
} // namespace

static void CullLocalLightBlock(void* userData, uint32_t index)
{
    const ProfilerMarker::AutoSample sample(s_CullLocalLights);
    LocalLightCulling& culling = *static_cast<LocalLightCulling*>(userData);
    const SceneCullingParameters& parameters = culling.cull.parameters;
    JobBlock& block = culling.blocks[index];
    IndexSlice visible = {culling.visible.data() + block.first, 0}, fading = {culling.fading.data() + block.first, 0};
    for (uint32_t i = uint32_t(block.first); i < block.first + block.count; ++i)
    {
        const Sphere& sphere = culling.spheres[i];
        LocalLight& light = culling.lights[i];
        float outside = 0; // how far its centre is beyond the worst plane
        for (int plane = 0; plane < parameters.cullingPlaneCount && outside < 2 * sphere.radius; ++plane)
            outside = std::max(outside, -parameters.cullingPlanes[plane].GetDistance(sphere.center));
        light.fade = 1;
        if (sphere.radius > outside)
        {
            light.eyeMask = ComputeLightScreenRects(culling.GetView(), *light.data, sphere, light.rects);
            visible.indices[visible.size++] = i;
        }
        else if (2 * sphere.radius > outside)
        {
            light.fade = 1 - (outside - sphere.radius) / sphere.radius;
            fading.indices[fading.size++] = i;
        }
    }
    const VisibleLists& lists = culling.cull.visibleLists;
    if (lists.usesOcclusionCulling)
        GetOcclusionCullingInterface()->CullLocalLights(*lists.occlusionVisibility, culling.spheres.data(),
                                                        culling.hasFullShadows.data(), visible);
    block.count = visible.size;
    culling.fadingBlocks[index].count = fading.size;
}

/// Keeps so many of them: first those that cover something, the nearest before the others.
static void KeepBestLights(LocalLightCulling& culling, size_t count)
{
    dynamic_array<uint32_t>& visible = culling.visible;
    if (count >= visible.size())
        return;
    const auto getKey = [&](uint32_t i)
    {
        return std::pair(culling.lights[i].eyeMask == 0,
                         SqrMagnitude(culling.spheres[i].center - culling.GetView().cameraPosition));
    };
    std::partial_sort(visible.begin(), visible.begin() + count, visible.end(),
                      [&](uint32_t a, uint32_t b) { return getKey(a) < getKey(b); });
    visible.resize(count);
}

static void CombineLocalLights(void* userData)
{
    LocalLightCulling& culling = *static_cast<LocalLightCulling*>(userData);
    culling.visible.resize(CompactJobBlocks(culling.visible.data(), culling.blocks));
    culling.fading.resize(CompactJobBlocks(culling.fading.data(), culling.fadingBlocks));
    const int32_t maximum = culling.cull.parameters.maximumVisibleLights;
    if (maximum >= 0)
        KeepBestLights(
            culling, size_t(std::max<int64_t>(maximum - int64_t(culling.cull.activeLights.directionalLightCount), 0)));
}

static void AddActiveLocalLights(LocalLightCulling& culling)
{
    const ProfilerMarker::AutoSample sample(s_AddActiveLocalLights);
    ActiveLights& active = culling.cull.activeLights;
    const auto addAll = [&](const dynamic_array<uint32_t>& lights, LightType kind, bool isVisible)
    {
        const size_t countBefore = active.lights.size();
        for (const uint32_t i : lights)
        {
            const LocalLight& light = culling.lights[i];
            if (light.data->m_Type == kind && (!isVisible || light.eyeMask != 0))
                FillLocalActiveLight(active.lights.emplace_back(), *light.data, culling.GetView(), culling.spheres[i],
                                     light.rects, isVisible, light.fade);
        }
        return active.lights.size() - countBefore;
    };

    // Lights that cover nothing on the screen go to those that fade.
    for (const uint32_t i : culling.visible)
        if (culling.lights[i].eyeMask == 0)
            culling.fading.push_back(i);

    size_t* const visibleCounts[] = {&active.spotLightCount, &active.pointLightCount, &active.areaLightCount};
    const ActiveLight* custom = culling.customLights.begin();
    for (size_t kind = 0; kind < std::size(kLocalKinds); ++kind)
    {
        const size_t customCount = culling.customLightCounts[kind];
        *visibleCounts[kind] = addAll(culling.visible, kLocalKinds[kind], true) + customCount;
        active.lights.insert(active.lights.end(), custom, custom + customCount);
        custom += customCount;
    }
    for (size_t i = active.directionalLightCount; i < active.lights.size(); ++i)
        active.hasLocalShadowMaskLight |= HasShadowMask(*active.lights[i].lightData);

    size_t* const fadingCounts[] = {&active.fadingSpotLightCount, &active.fadingPointLightCount,
                                    &active.fadingAreaLightCount};
    for (size_t kind = 0; kind < std::size(kLocalKinds); ++kind)
        *fadingCounts[kind] = addAll(culling.fading, kLocalKinds[kind], false);
}

/// Gives each light from `first` on that throws shadows a record for its casters.
static void AddShadowedLights(CullResults& cull, size_t first)
{
    if (!cull.parameters.areShadowsEnabled)
        return;
    dynamic_array<ActiveLight>& lights = cull.activeLights.lights;
    for (size_t i = first; i < lights.size(); ++i)
    {
        if (!lights[i].isVisible || !lights[i].castsShadows || lights[i].lightData->m_Shadows.m_Type == kShadowNone)
            continue;
        lights[i].shadowIndex = int32_t(cull.shadowedLights.size());
        cull.shadowedLights.emplace_back().lightIndex = int32_t(i);
    }
}

static void FinishLights(void* userData)
{
    LocalLightCulling& culling = *static_cast<LocalLightCulling*>(userData);
    CullResults& cull = culling.cull;
    AddActiveLocalLights(culling);
    if (cull.parameters.renderingPath != 0)
    {
        const size_t first = cull.shadowedLights.size();
        AddShadowedLights(cull, cull.activeLights.directionalLightCount);
        CullLocalLightShadowCasters(cull, first);
    }
    DeleteWithLabel(&culling, kMemTempJobAlloc);
}

// --- The whole ---

/// Sorts the lights that matter by what is to be done with them.
static void FindActiveLights(const SceneCullingParameters& parameters,
                             dynamic_array<const SharedLightData*>& directional, LocalLightCulling& local)
{
    const ProfilerMarker::AutoSample sample(s_FindActiveLights);
    for (const Light* light : GetLightManager().GetRealtimeLights())
    {
        const SharedLightData& data = light->GetData();
        if (!IsLightActive(data, parameters.cullingMask) ||
            (light->GetGameObject().GetSceneCullingMask() & parameters.sceneCullingMask) == 0)
            continue;
        switch (data.m_Type)
        {
        case kLightDirectional:
            if (parameters.maximumVisibleLights < 0 || directional.size() < size_t(parameters.maximumVisibleLights))
                directional.push_back(&data);
            break;
        case kLightSpot:
        case kLightPoint:
        case kLightRectangle:
            local.lights.emplace_back().data = SharedObjectRef<const SharedLightData>(&data);
            local.spheres.push_back(CalculateLightSphere(data));
            local.hasFullShadows.push_back(data.m_Type != kLightRectangle && data.m_Shadows.m_Type != kShadowNone &&
                                           data.m_Shadows.m_Strength >= 1);
            break;
        default:
            LogErrorObject(light->GetInstanceID(), "Unsupported light type");
        }
    }
}

/// Lights that are no components, of particles for example.
static void FindCustomLights(LocalLightCulling& local)
{
    for (size_t kind = 0; kind < std::size(kLocalKinds); ++kind)
    {
        if (kLocalKinds[kind] == kLightRectangle)
            continue;
        const size_t countBefore = local.customLights.size();
        GlobalCallbacks::Get().addCustomActiveLights.Invoke(local.cull, local.customLights, kLocalKinds[kind]);
        local.customLightCounts[kind] = local.customLights.size() - countBefore;
    }
    if (GlobalIlluminationInterface* illumination = GetGlobalIlluminationInterface())
        illumination->SetLights(local.customLights);
}

void CullAllVisibleLights(CullResults& cull)
{
    const ProfilerMarker::AutoSample sample(s_CullAllVisibleLights);
    const bool hasCustomLights = GlobalCallbacks::Get().addCustomActiveLights.GetCount() > 0;
    if (hasCustomLights)
        SyncFence(cull.prepareSceneNodesFence); // renderers bring such lights
    else if (GetLightManager().GetRealtimeLights().empty())
        return;
    GetLightManager().UpdateChangedTransforms();
    GetLightManager().ForgetDestroyedCookies();

    auto* local = NewWithLabel<LocalLightCulling>(kMemTempJobAlloc, cull);
    dynamic_array<const SharedLightData*> directional(kMemTempAlloc);
    FindActiveLights(cull.parameters, directional, *local);
    AddDirectionalLights(directional, cull.activeLights);
    if (hasCustomLights)
        FindCustomLights(*local);

    // Jobs hold pointers to the shadowed lights, while others are added.
    const size_t localCount = local->lights.size();
    const size_t totalCount = directional.size() + localCount + local->customLights.size();
    cull.activeLights.lights.reserve(totalCount);
    const auto hasShadows = [](const auto& light) { return light->m_Shadows.m_Type != kShadowNone; };
    cull.shadowedLights.reserve(
        size_t(std::count_if(directional.begin(), directional.end(), hasShadows) +
               std::count_if(local->lights.begin(), local->lights.end(),
                             [&](const LocalLight& light) { return hasShadows(light.data); }) +
               std::count_if(local->customLights.begin(), local->customLights.end(),
                             [&](const ActiveLight& light) { return hasShadows(light.lightData); })));
    cull.lightIndexMap.resize_uninitialized(totalCount);
    for (size_t i = 0; i < totalCount; ++i)
        cull.lightIndexMap[i] = int32_t(i);
    AddShadowedLights(cull, 0);

    if (localCount > 0)
    {
        local->visible.resize_uninitialized(localCount);
        local->fading.resize_uninitialized(localCount);
        const size_t blockCount = SplitIntoJobBlocks(local->blocks, localCount, 16);
        std::copy_n(local->blocks, blockCount, local->fadingBlocks);
        ScheduleJobForEachDepends(cull.localLightCullingFence, &CullLocalLightBlock, local, uint32_t(blockCount),
                                  cull.occlusionQueryFence, &CombineLocalLights);
    }
    CullDirectionalShadowCasters(cull);
    ScheduleJobDepends(cull.lightsFinishedFence, &FinishLights, local, cull.localLightCullingFence);
}
