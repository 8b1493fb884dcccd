#include "Runtime/Graphics/LOD/LODGroupManager.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Camera/Culling/SceneCullingParameters.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Graphics/Billboards/BillboardRenderer.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

static ProfilerMarker s_ComputeLOD("LOD.ComputeLOD", kProfilerRender);

// The main manager comes first; places of managers that are gone are null until another takes them.
static dynamic_array<LODGroupManager*> s_Managers(kMemManager);

static TransformChangeSystemHandle s_MovedSystem = -1;
static TransformChangeSystemHandle s_ScaledSystem = -1;

LODGroupManager* GetLODGroupManagerPtr()
{
    return s_Managers.empty() ? nullptr : s_Managers.front();
}

static const InitializeCleanupRecord s_Record(
    [](void*)
    {
        TransformChangeDispatch& dispatch = TransformChangeDispatch::Get();
        s_MovedSystem = dispatch.RegisterSystem("kSystemLODGroupPositionRotation",
                                                kInterestGlobalPosition | kInterestGlobalRotation);
        s_ScaledSystem = dispatch.RegisterSystem("kSystemLODGroupScale", kInterestGlobalScale);
        NewWithLabel<LODGroupManager>(kMemRenderer, kMemRenderer);
    },
    [](void*)
    {
        DeleteWithLabel(GetLODGroupManagerPtr(), kMemRenderer);
        s_Managers.clear_dealloc();
        TransformChangeDispatch::Get().UnregisterSystem(s_MovedSystem);
        TransformChangeDispatch::Get().UnregisterSystem(s_ScaledSystem);
    },
    1); // after the transforms

LODGroupManager::LODGroupManager(MemLabelId label) : m_Groups(label), m_Cameras(label)
{
    m_Groups.emplace_back() = {};
    auto* place = std::find(s_Managers.begin(), s_Managers.end(), nullptr);
    if (place == s_Managers.end())
        place = &s_Managers.emplace_back();
    *place = this;
    m_Index = uint32_t(place - s_Managers.begin());
}

LODGroupManager::~LODGroupManager()
{
    s_Managers[m_Index] = nullptr;
}

// --- Groups ---

uint32_t LODGroupManager::AddLODGroup(LODGroup& group, const Vector3f& referencePoint, float size,
                                      bool followsTransform)
{
    constexpr size_t kMaxGroups = 1 << 28; // scene nodes have so many bits for the index
    if (m_Groups.size() == kMaxGroups)
    {
        LogWarningObject(group.GetInstanceID(), "Reaching maximum allowed number of LODGroups. Skipping.");
        return 0;
    }
    const auto index = uint32_t(m_Groups.size());
    m_Groups.emplace_back() = {};
    if (followsTransform)
        for (const TransformChangeSystemHandle system : {s_MovedSystem, s_ScaledSystem})
            TransformChangeDispatch::Get().SetSystemInterested(group.GetTransform().GetTransformAccess(), system, true);
    UpdateLODGroupData(index, group, referencePoint, size);
    for (CameraLODData& camera : m_Cameras)
    {
        camera.levels.masks.push_back(0);
        camera.levels.fades.push_back(0);
    }
    return index;
}

void LODGroupManager::RemoveLODGroup(uint32_t index)
{
    const TransformAccess transform = m_Groups[index].group->GetTransform().GetTransformAccess();
    for (const TransformChangeSystemHandle system : {s_MovedSystem, s_ScaledSystem})
        TransformChangeDispatch::Get().SetSystemInterested(transform, system, false);

    if (index != m_Groups.size() - 1)
        m_Groups.back().group->OnManagerIndexChanged(index);
    m_Groups.erase_swap_back(&m_Groups[index]);
    for (CameraLODData& camera : m_Cameras)
    {
        camera.levels.masks.erase_swap_back(&camera.levels.masks[index]);
        camera.levels.fades.erase_swap_back(&camera.levels.fades[index]);
    }
}

/// Whether the last level is a flat picture of the object.
static bool EndsWithBillboard(const LODGroup& group)
{
    const dynamic_array<LOD>& lods = group.GetLODs();
    if (lods.empty() || lods.back().renderers.size() != 1)
        return false;
    Renderer* const renderer = lods.back().renderers[0];
    return dynamic_object_cast<BillboardRenderer>(renderer) ||
           (group.GetLastLODIsBillboard() && dynamic_object_cast<MeshRenderer>(renderer));
}

void LODGroupManager::UpdateLODGroupData(uint32_t index, LODGroup& group, const Vector3f& referencePoint, float size)
{
    constexpr float kLeastSize = 1e-6F, kLeastTransition = 1e-5F;
    LODGroupData& data = m_Groups[index];
    const dynamic_array<LOD>& lods = group.GetLODs();
    data = {.referencePoint = referencePoint,
            .size = size,
            .lodCount = uint32_t(lods.size()),
            .forcedMask = data.forcedMask,
            .group = &group};

    const int32_t mode = group.GetFadeMode();
    size_t firstFading = 0;
    if (mode == kLODSpeedTree && !lods.empty())
        firstFading = EndsWithBillboard(group) ? std::max<size_t>(lods.size(), 2) - 2 : lods.size() - 1;
    const bool fades =
        mode != kLODNoFading && (mode != kLODCrossFade || m_EnableLODCrossFade) && std::abs(size) > kLeastSize;
    for (size_t i = 0; i < lods.size(); ++i)
    {
        const float height = lods[i].screenRelativeHeight;
        const float distance = data.switchDistances[i] = size / height;
        data.cullDistance = std::max(data.cullDistance, distance);
        if (!fades)
            continue;
        if (i < firstFading)
        {
            if (mode == kLODSpeedTree)
                data.fades[i] = LODGroupData::kReportsProgress;
            continue;
        }
        const bool isLastOfAll = i == kLODGroupMaxLODs - 1;
        if (isLastOfAll && !lods[i].renderers.empty())
            LogWarningObject(group.GetInstanceID(), "Cross-fading from LOD%d to Culled is disabled.", int(i));
        if (group.GetAnimateCrossFading())
            data.fades[i] = i > firstFading ? LODGroupData::kFadesInAndOut : LODGroupData::kFadesOut;
        else if (!isLastOfAll && lods[i].fadeTransitionWidth > kLeastTransition)
        {
            const float previous = i > 0 ? lods[i - 1].screenRelativeHeight : 1;
            const float begin = height + lods[i].fadeTransitionWidth * (previous - height);
            data.fades[i] = std::max(distance - size / begin, 0.0F);
        }
    }
}

void LODGroupManager::Reserve(size_t count)
{
    m_Groups.reserve(count);
    for (CameraLODData& camera : m_Cameras)
    {
        camera.levels.masks.reserve(count);
        camera.levels.fades.reserve(count);
    }
}

void LODGroupManager::Clear()
{
    m_Groups.resize(1);
    for (CameraLODData& camera : m_Cameras)
    {
        camera.levels.masks.resize(1);
        camera.levels.fades.resize(1);
    }
}

void LODGroupManager::SetEnableLODCrossFade(bool isEnabled)
{
    if (std::exchange(m_EnableLODCrossFade, isEnabled) == isEnabled)
        return;
    for (uint32_t i = 1; i < m_Groups.size(); ++i)
        if (LODGroup& group = *m_Groups[i].group; group.GetFadeMode() == kLODCrossFade)
            UpdateLODGroupData(i, group, group.GetWorldReferencePoint(), group.GetWorldSize());
}

void LODGroupManager::UpdateTransformChanges()
{
    dynamic_array<TransformChangeRecord> changes(kMemTempAlloc);
    TransformChangeDispatch::Get().GetChangedTransformsWithMasks(1ULL << s_MovedSystem | 1ULL << s_ScaledSystem,
                                                                 changes);
    for (const TransformChangeRecord& change : changes)
    {
        auto* group = change.hierarchy->transformPointers[change.index]->GetGameObject().GetComponent<LODGroup>();
        if (!group || group->GetManagerIndex() == 0)
            continue;
        const uint32_t index = group->GetManagerIndex();
        if (change.changedSystems >> s_ScaledSystem & 1)
            UpdateLODGroupData(index, *group, group->GetWorldReferencePoint(), group->GetWorldSize());
        else
            m_Groups[index].referencePoint = group->GetWorldReferencePoint();
    }
}

// --- Selection ---

static bool FadesInTime(float fade)
{
    return fade <= LODGroupData::kFadesOut;
}

void SelectLOD(const LODGroupData& group, uint32_t firstLevel, float distance, float fadeStep, uint8_t& mask,
               float& fade)
{
    const auto show = [&](uint32_t newMask, float newFade)
    {
        mask = uint8_t(newMask);
        fade = newFade;
    };
    if (group.forcedMask)
        return show(group.forcedMask, 0);

    if (group.lodCount <= firstLevel || distance >= group.cullDistance)
    {
        if (group.lodCount == 0 || group.lodCount == kLODGroupMaxLODs || !FadesInTime(group.fades[group.lodCount - 1]))
            return show(0, 0);
        const uint32_t culled = 1U << group.lodCount, last = culled / 2;
        if (fadeStep <= 0)
            return show(culled, 0);
        if (mask == last)
            return show(last | culled, 1);
        if (mask != (last | culled) || fade <= fadeStep)
            return show(culled, 0);
        fade -= fadeStep;
        return;
    }

    uint32_t level = firstLevel;
    while (distance >= group.switchDistances[level])
        if (++level == group.lodCount)
            return show(0, 0);
    const uint32_t bit = 1U << level, previous = bit / 2, next = bit * 2;
    const float end = group.switchDistances[level], width = group.fades[level];
    if (width > 0)
        return end - distance < width ? show(bit | next, (end - distance) / width) : show(bit, 0);
    if (width == LODGroupData::kReportsProgress)
    {
        const float begin = level > 0 ? group.switchDistances[level - 1] : group.size;
        return show(bit, distance > begin ? (distance - begin) / (end - begin) : 0);
    }
    if (fadeStep <= 0 || !FadesInTime(width))
        return show(bit, 0);

    if (width == LODGroupData::kFadesInAndOut)
    {
        if (mask == previous)
            return show(previous | bit, 1);
        if (mask == (previous | bit))
        {
            fade -= fadeStep;
            return fade > 0 ? void() : show(bit, 0);
        }
    }
    // The camera may have come closer.
    if (level == kLODGroupMaxLODs - 1)
        return show(bit, 0);
    if (mask == next)
        return show(bit | next, 0);
    fade += fadeStep;
    if (mask != (bit | next) || fade >= 1)
        show(bit, 0);
}

/// The part of a fade that has passed since then. 0: the game stands, and nothing fades.
static float GetFadeStep(double lastTime, float duration)
{
    const TimeManager& time = GetTimeManager();
    if (time.GetDeltaTime() <= 0)
        return 0;
    constexpr float kSameFrame = std::numeric_limits<float>::min(); // fades wait, but they aren't over
    return std::max(kSameFrame, float(time.GetCurTime() - lastTime) / duration);
}

const LODDataArray& LODGroupManager::SelectForCamera(int32_t cameraID, const LODParameters& parameters)
{
    auto* camera = std::find_if(m_Cameras.begin(), m_Cameras.end(),
                                [=](const CameraLODData& entry) { return entry.cameraID == cameraID; });
    if (camera == m_Cameras.end())
    {
        camera = &m_Cameras.emplace_back();
        camera->cameraID = cameraID;
        camera->time = GetTimeManager().GetCurTime();
        camera->levels.masks.resize(m_Groups.size(), 0);
        camera->levels.fades.resize(m_Groups.size(), 0);
    }
    const ProfilerMarker::AutoSample sample(s_ComputeLOD);
    const float halfAngle = parameters.fieldOfView / 360 * std::numbers::pi_v<float>;
    const float scale = 2 * (parameters.isOrthographic ? parameters.orthoSize : std::tan(halfAngle)) / lodBias;
    const float fadeStep = GetFadeStep(camera->time, crossFadeAnimationDuration);
    camera->time = GetTimeManager().GetCurTime();
    for (size_t i = 1; i < m_Groups.size(); ++i)
    {
        const LODGroupData& group = m_Groups[i];
        const float distance =
            parameters.isOrthographic ? scale : Magnitude(parameters.cameraPosition - group.referencePoint) * scale;
        SelectLOD(group, uint32_t(maximumLODLevel), distance, fadeStep, camera->levels.masks[i],
                  camera->levels.fades[i]);
    }
    return camera->levels;
}

void LODGroupManager::RemoveStaleCameraLODData()
{
    const double now = GetTimeManager().GetCurTime();
    erase_if(m_Cameras,
             [&](const CameraLODData& camera) { return float(now - camera.time) > crossFadeAnimationDuration; });
}

void LODGroupManager::GetCameraLODData(int32_t cameraID, const LODParameters& parameters,
                                       dynamic_array<LODDataArray>& lodData)
{
    if (LODGroupManager* main = GetLODGroupManagerPtr())
        main->UpdateTransformChanges();
    for (LODGroupManager* manager : s_Managers)
    {
        if (manager)
            manager->RemoveStaleCameraLODData();
        lodData.push_back(manager ? manager->SelectForCamera(cameraID, parameters) : LODDataArray());
    }
}

void LODGroupManager::RemoveCameraLODData(int32_t cameraID)
{
    for (LODGroupManager* manager : s_Managers)
        if (manager)
            erase_if(manager->m_Cameras, [=](const CameraLODData& camera) { return camera.cameraID == cameraID; });
}
