#include "Modules/Physics/TransformSync.h"

#include "Modules/Physics/Articulations/ArticulationBody.h"
#include "Modules/Physics/Bodies/Rigidbody.h"
#include "Modules/Physics/Colliders/Collider.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformChangeDispatch.h"
#include "Runtime/Transform/TransformHierarchyChangeDispatch.h"

#include <utility>

namespace
{
struct ChangeSystems
{
    TransformChangeSystemHandle colliderScale = -1;
    TransformChangeSystemHandle colliderPose = -1;
    TransformChangeSystemHandle bodyPosition = -1;
    TransformChangeSystemHandle bodyRotation = -1;
    TransformChangeSystemHandle bodyAnimation = -1;
    TransformHierarchySystemHandle colliderParent = -1;
    TransformHierarchySystemHandle bodyParent = -1;
    TransformHierarchySystemHandle articulationParent = -1;
};
ChangeSystems s_Systems;
dynamic_array<int32_t> s_CollidersWithoutAsset(kMemPhysics); // their instance IDs

template <class Dispatch>
void SetInterested(Dispatch& dispatch, TransformAccess transform, int32_t handle, bool interested)
{
    if (handle >= 0 && dispatch.IsSystemInterested(transform, handle) != interested)
        dispatch.SetSystemInterested(transform, handle, interested);
}

Transform& GetTransform(const TransformAccess& access)
{
    return *access.hierarchy->transformPointers[access.index];
}

template <class T, class Function>
void ForEachComponent(const GameObject& gameObject, Function function)
{
    for (T& component : gameObject.GetComponents<T>())
        function(component);
}

/// Game objects whose parents have changed, by way of components that a change may remake. The transforms may move to
/// other slots meanwhile.
template <class T, class Function>
void ForEachComponent(const TransformAccess* transforms, uint32_t count, Function function)
{
    dynamic_array<T*> components(kMemTempAlloc);
    for (uint32_t i = 0; i < count; ++i)
        ForEachComponent<T>(GetTransform(transforms[i]).GetGameObject(),
                            [&](T& component) { components.push_back(&component); });
    for (T* component : components)
        function(*component);
}

void CollidersHaveNewParents(const TransformAccess* transforms, uint32_t count)
{
    ForEachComponent<Collider>(transforms, count, [](Collider& collider) { collider.ReattachIfBodyChanged(); });
}

void BodiesHaveNewParents(const TransformAccess* transforms, uint32_t count)
{
    ForEachComponent<Rigidbody>(transforms, count, [](Rigidbody& body) { body.HierarchyChanged(); });
}

void ArticulationsHaveNewParents(const TransformAccess* transforms, uint32_t count)
{
    ForEachComponent<ArticulationBody>(transforms, count, [](ArticulationBody& body) { body.HierarchyChanged(); });
}

uint64_t GetBodyMoves()
{
    return GetSystemBit(s_Systems.bodyPosition) | GetSystemBit(s_Systems.bodyRotation) |
           GetSystemBit(s_Systems.bodyAnimation);
}

void SyncBodies()
{
    dynamic_array<TransformChangeRecord> changes(kMemTempAlloc);
    TransformChangeDispatch::Get().GetChangedTransformsWithMasks(GetBodyMoves(), changes);
    for (const TransformChangeRecord& change : changes)
    {
        const Transform& transform = GetTransform({change.hierarchy, change.index});
        auto* body = transform.GetGameObject().GetComponent<Rigidbody>();
        if (!body)
            continue;
        const bool hasMoved = change.changedSystems & GetSystemBit(s_Systems.bodyPosition);
        const bool hasTurned = change.changedSystems & GetSystemBit(s_Systems.bodyRotation);
        // What an animation moves pushes others out of its way.
        const bool teleport =
            !(body->GetIsKinematic() && change.changedSystems & GetSystemBit(s_Systems.bodyAnimation));
        if (hasMoved && hasTurned)
            body->PushTransformToActor(teleport);
        else if (hasMoved)
            body->SetPosition(body->TakePlaceOfTransform(), teleport, true);
        else if (hasTurned)
            body->SetRotation(transform.GetRotation(), teleport, true);
    }
}

void SyncColliders()
{
    const uint64_t systems = GetSystemBit(s_Systems.colliderScale) | GetSystemBit(s_Systems.colliderPose);
    dynamic_array<TransformChangeRecord> changes(kMemTempAlloc);
    TransformChangeDispatch::Get().GetChangedTransformsWithMasks(systems, changes);
    for (const TransformChangeRecord& change : changes)
        ForEachComponent<Collider>(
            GetTransform({change.hierarchy, change.index}).GetGameObject(), [&](Collider& collider)
            { collider.TransformChanged(change.changedSystems & GetSystemBit(s_Systems.colliderScale)); });
}

void CreateLostColliders()
{
    for (const int32_t id : std::exchange(s_CollidersWithoutAsset, dynamic_array<int32_t>(kMemPhysics)))
        if (auto* collider = static_cast<Collider*>(Object::FindLoaded(id)))
            collider->CreateIfNeeded();
}
} // namespace

void SyncTransforms()
{
    CreateLostColliders();
    const uint64_t systems = GetPhysicsSystemMask() | GetSystemBit(s_Systems.bodyAnimation);
    if (!TransformChangeDispatch::Get().HasChanges(systems))
        return;
    SyncBodies();
    SyncColliders();
}

bool HasMovedSinceSync(const Transform& transform)
{
    const auto [hierarchy, index] = transform.GetTransformAccess();
    return hierarchy->changedMask[index] & (GetBodyMoves() | GetSystemBit(s_Systems.colliderPose));
}

void RequestColliderSync(const GameObject& gameObject)
{
    const auto [hierarchy, index] = gameObject.GetTransform()->GetTransformAccess();
    const uint64_t systems = hierarchy->interestedMask[index] & GetSystemBit(s_Systems.colliderPose);
    hierarchy->changedMask[index] |= systems;
    hierarchy->combinedChangedMask |= systems;
    TransformChangeDispatch::Get().QueueHierarchy(*hierarchy);
}

void ColliderLostAsset(const Collider& collider)
{
    s_CollidersWithoutAsset.push_back(collider.GetInstanceID());
}

void SyncTransformsIfAutomatic()
{
    const PhysicsManager* manager = GetPhysicsManagerPtr();
    if (manager && manager->GetSettings().autoSyncTransforms)
        SyncTransforms();
}

uint64_t GetPhysicsSystemMask()
{
    return GetSystemBit(s_Systems.colliderScale) | GetSystemBit(s_Systems.colliderPose) |
           GetSystemBit(s_Systems.bodyPosition) | GetSystemBit(s_Systems.bodyRotation);
}

// --- Who is watched ---

void SetColliderNotifications(const GameObject& gameObject, bool enabled)
{
    const TransformAccess transform = gameObject.GetTransform()->GetTransformAccess();
    SetInterested(TransformChangeDispatch::Get(), transform, s_Systems.colliderScale, enabled);
    SetInterested(TransformChangeDispatch::Get(), transform, s_Systems.colliderPose, enabled);
    SetInterested(TransformHierarchyChangeDispatch::Get(), transform, s_Systems.colliderParent, enabled);
}

void SetBodyNotifications(const Rigidbody& body, bool enabled)
{
    const TransformAccess transform = body.GetTransform().GetTransformAccess();
    SetInterested(TransformChangeDispatch::Get(), transform, s_Systems.bodyPosition, enabled);
    SetInterested(TransformChangeDispatch::Get(), transform, s_Systems.bodyRotation, enabled);
    SetInterested(TransformChangeDispatch::Get(), transform, s_Systems.bodyAnimation, enabled);
    SetInterested(TransformHierarchyChangeDispatch::Get(), transform, s_Systems.bodyParent, enabled);
}

void SetArticulationNotifications(const ArticulationBody& body, bool enabled)
{
    const TransformAccess transform = body.GetTransform().GetTransformAccess();
    SetInterested(TransformHierarchyChangeDispatch::Get(), transform, s_Systems.articulationParent, enabled);
}

void RegisterTransformSystems()
{
    TransformChangeDispatch& changes = TransformChangeDispatch::Get();
    s_Systems.colliderScale = changes.RegisterSystem("gColliderChangeHandle_S", kInterestGlobalScale);
    s_Systems.colliderPose =
        changes.RegisterSystem("gColliderChangeHandle_TR", kInterestGlobalPosition | kInterestGlobalRotation);
    s_Systems.bodyPosition = changes.RegisterSystem("gBodyChangeHandleT", kInterestGlobalPosition);
    s_Systems.bodyRotation = changes.RegisterSystem("gBodyChangeHandleR", kInterestGlobalRotation);
    s_Systems.bodyAnimation = changes.RegisterSystem("gBodyPhysisAnimationHandle", kInterestAnimation);

    TransformHierarchyChangeDispatch& parents = TransformHierarchyChangeDispatch::Get();
    s_Systems.colliderParent =
        parents.RegisterSystem("gColliderHierarchyChangeHandle", kHierarchyChangeParent, &CollidersHaveNewParents);
    s_Systems.bodyParent =
        parents.RegisterSystem("gRigidbodyHierarchyChangeHandle", kHierarchyChangeParent, &BodiesHaveNewParents);
    s_Systems.articulationParent = parents.RegisterSystem("gArticulationHierarchyChangeHandle", kHierarchyChangeParent,
                                                          &ArticulationsHaveNewParents);
}

void UnregisterTransformSystems()
{
    s_CollidersWithoutAsset.clear_dealloc();
    for (TransformChangeSystemHandle* handle :
         {&s_Systems.colliderScale, &s_Systems.colliderPose, &s_Systems.bodyPosition, &s_Systems.bodyRotation,
          &s_Systems.bodyAnimation})
        TransformChangeDispatch::Get().UnregisterSystem(*handle);
    for (TransformHierarchySystemHandle* handle :
         {&s_Systems.colliderParent, &s_Systems.bodyParent, &s_Systems.articulationParent})
        TransformHierarchyChangeDispatch::Get().UnregisterSystem(*handle);
}
