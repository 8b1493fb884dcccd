#include "Runtime/Lighting/ReflectionProbes/ReflectionProbeAnchorManager.h"

#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/HashSet.h"
#include "Runtime/Core/StaticObject.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Lighting/ReflectionProbes/ReflectionProbe.h"
#include "Runtime/Modules/TerrainModuleInterface.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformChangeDispatch.h"
#include "Runtime/Transform/TransformHierarchy.h"
#include "Runtime/Transform/TransformHierarchyChangeDispatch.h"

#include <iterator>

namespace
{
struct Anchor
{
    Vector3f position = Vector3f::kZero;
    uint32_t users = 0;
    bool isWatched = false; ///< changes of its place are noticed
};

/// The anchors that the manager knows. The job writes positions of watched anchors; everybody else waits for it.
struct Anchors
{
    Anchors()
        : changeSystem(TransformChangeDispatch::Get().RegisterSystem("ReflectionProbeAnchorManager::kChangeSystem",
                                                                     kInterestGlobalPosition))
        , hierarchySystem(TransformHierarchyChangeDispatch::Get().RegisterSystem(
              "ReflectionProbeAnchorManager::kHierarchyChangeSystem",
              kHierarchyChangeDestroyed | kHierarchyChangeCleared, &OnHierarchyChanged))
    {
    }
    Anchors(const Anchors&) = delete;
    ~Anchors()
    {
        SyncFence(fence);
        TransformChangeDispatch::Get().UnregisterSystem(changeSystem);
        TransformHierarchyChangeDispatch::Get().UnregisterSystem(hierarchySystem);
    }

    void SetWatched(TransformAccess transform, bool isWatched) const
    {
        TransformChangeDispatch::Get().SetSystemInterested(transform, changeSystem, isWatched);
        TransformHierarchyChangeDispatch::Get().SetSystemInterested(transform, hierarchySystem, isWatched);
    }
    /// Returns false as long as there is no such transform.
    bool Watch(int32_t transformID)
    {
        const auto* const transform = dynamic_object_cast<Transform>(Object::FindLoaded(transformID));
        if (!transform)
            return false;
        SetWatched(transform->GetTransformAccess(), true);
        Anchor& anchor = byTransform[transformID];
        anchor.position = transform->GetPosition();
        anchor.isWatched = true;
        return true;
    }

    static void OnHierarchyChanged(const TransformAccess* transforms, uint32_t count);
    static void UpdatePositionsJob(void* anchors, uint32_t, const TransformChangeRecord* changes, uint32_t count);

    core::hash_map<int32_t, Anchor> byTransform; ///< by instance ID
    core::hash_set<int32_t> missing;             ///< those of them that aren't loaded
    JobFence fence;
    TransformChangeSystemHandle changeSystem;
    TransformHierarchySystemHandle hierarchySystem;
};

StaticObject<Anchors> s_Anchors(kMemManager, 1); // after the transforms

int32_t GetInstanceID(const TransformAccess& transform)
{
    return transform.hierarchy->transformPointers[transform.index]->GetInstanceID();
}

/// The transform may come again, when its scene is loaded again.
void Anchors::OnHierarchyChanged(const TransformAccess* transforms, uint32_t count)
{
    Anchors& all = *s_Anchors;
    SyncFence(all.fence);
    for (uint32_t i = 0; i < count; ++i)
    {
        all.SetWatched(transforms[i], false);
        const int32_t transformID = GetInstanceID(transforms[i]);
        all.byTransform[transformID].isWatched = false;
        all.missing.insert(transformID);
    }
}

void Anchors::UpdatePositionsJob(void* anchors, uint32_t, const TransformChangeRecord* changes, uint32_t count)
{
    Anchors& all = *static_cast<Anchors*>(anchors);
    for (uint32_t i = 0; i < count; ++i)
    {
        const TransformAccess transform = {changes[i].hierarchy, changes[i].index};
        const auto found = all.byTransform.find(GetInstanceID(transform));
        if (found != all.byTransform.end())
            found->second.position = transform.GetPosition();
    }
}

ReflectionProbeSamplingBounds GetSamplingBoundsAt(const Transform& anchor, const Vector3f& position,
                                                  const AABB& rendererBounds)
{
    static const NativeTypeRecord* const s_TerrainType = TypeRegistry::FindTypeByName("Terrain");
    const GameObject* const object = anchor.GetGameObjectPtr();
    if (!object) // a damaged file may hold transforms that belong to nobody
        return {{position, rendererBounds.m_Extent}};
    ReflectionProbe* const probe = object->GetComponent<ReflectionProbe>();
    if (probe && probe->m_Type == kReflectionProbeCube && probe->GetRecordIndex() != ReflectionProbe::kNoRecord)
        return {rendererBounds, probe};
    const TerrainModuleInterface* const module = s_TerrainType ? GetTerrainModuleInterface() : nullptr;
    if (const Component* const terrain = module ? object->QueryComponentByType(*s_TerrainType) : nullptr)
    {
        const AABB bounds = module->GetBounds(*terrain);
        return {{bounds.m_Center + position, bounds.m_Extent}};
    }
    return {{position, rendererBounds.m_Extent}};
}
} // namespace

void ReflectionProbeAnchorManager::AddAnchor(int32_t transformID)
{
    if (transformID == 0)
        return;
    SyncFence(s_Anchors->fence);
    if (s_Anchors->byTransform[transformID].users++ == 0 && !s_Anchors->Watch(transformID))
        s_Anchors->missing.insert(transformID);
}

void ReflectionProbeAnchorManager::RemoveAnchor(int32_t transformID)
{
    SyncFence(s_Anchors->fence);
    const auto found = s_Anchors->byTransform.find(transformID);
    if (found == s_Anchors->byTransform.end() || --found->second.users > 0)
        return;
    if (!found->second.isWatched)
        s_Anchors->missing.erase(transformID);
    else if (const auto* const transform = dynamic_object_cast<Transform>(Object::FindLoaded(transformID)))
        s_Anchors->SetWatched(transform->GetTransformAccess(), false);
    s_Anchors->byTransform.erase(found);
}

void ReflectionProbeAnchorManager::Update()
{
    SyncFence(s_Anchors->fence);
    for (auto each = s_Anchors->missing.begin(); each != s_Anchors->missing.end();)
        each = s_Anchors->Watch(*each) ? s_Anchors->missing.erase(each) : std::next(each);
    const uint64_t system = 1ULL << s_Anchors->changeSystem;
    TransformChangeDispatch& dispatch = TransformChangeDispatch::Get();
    if (dispatch.HasChanges(system))
        s_Anchors->fence = dispatch.ProcessChanges(system, &Anchors::UpdatePositionsJob, nullptr, &*s_Anchors);
}

Vector3f ReflectionProbeAnchorManager::GetAnchorPosition(const Transform& anchor)
{
    WaitForFence(s_Anchors->fence, true);
    const auto found = s_Anchors->byTransform.find(anchor.GetInstanceID());
    return found != s_Anchors->byTransform.end() && found->second.isWatched ? found->second.position
                                                                            : anchor.GetPosition();
}

bool ReflectionProbeAnchorManager::IsAnchor(const Transform& transform)
{
    return s_Anchors->byTransform.contains(transform.GetInstanceID());
}

ReflectionProbeSamplingBounds ReflectionProbeAnchorManager::GetSamplingBounds(const Transform* anchor,
                                                                              const AABB& rendererBounds)
{
    return anchor ? GetSamplingBoundsAt(*anchor, GetAnchorPosition(*anchor), rendererBounds)
                  : ReflectionProbeSamplingBounds{rendererBounds};
}

ReflectionProbeSamplingBounds ReflectionProbeAnchorManager::GetSamplingBoundsFromTransform(const Transform* anchor,
                                                                                           const AABB& rendererBounds)
{
    return anchor ? GetSamplingBoundsAt(*anchor, anchor->GetPosition(), rendererBounds)
                  : ReflectionProbeSamplingBounds{rendererBounds};
}
