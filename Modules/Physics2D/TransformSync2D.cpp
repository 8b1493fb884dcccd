#include "Modules/Physics2D/Colliders/Collider2D.h"
#include "Modules/Physics2D/Colliders/CompositeCollider2D.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Modules/Physics2D/Rigidbody2D.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"

namespace
{
template <class Dispatch>
void SetInterested(Dispatch& dispatch, const GameObject& gameObject, int32_t handle, bool isInterested)
{
    const TransformAccess transform = gameObject.GetTransform()->GetTransformAccess();
    if (handle >= 0 && dispatch.IsSystemInterested(transform, handle) != isInterested)
        dispatch.SetSystemInterested(transform, handle, isInterested);
}

GameObject& GetGameObject(const TransformAccess& access)
{
    return access.hierarchy->transformPointers[access.index]->GetGameObject();
}

dynamic_array<Collider2D*> GetEnabledColliders(const GameObject& gameObject)
{
    dynamic_array<Collider2D*> colliders(kMemTempAlloc);
    for (Collider2D& collider : gameObject.GetComponents<Collider2D>())
        if (collider.GetEnabled() && collider.IsAddedToManager())
            colliders.push_back(&collider);
    return colliders;
}

// Rebuilding may move transforms to other slots, so all components are looked up first.

void BodiesHaveNewParents(const TransformAccess* transforms, uint32_t count)
{
    dynamic_array<Rigidbody2D*> bodies(kMemTempAlloc);
    for (uint32_t i = 0; i < count; ++i)
        if (auto* body = GetGameObject(transforms[i]).GetComponent<Rigidbody2D>())
            bodies.push_back(body);
    for (Rigidbody2D* body : bodies)
        body->HierarchyChanged();
}

void CollidersHaveNewParents(const TransformAccess* transforms, uint32_t count)
{
    dynamic_array<Collider2D*> colliders(kMemTempAlloc);
    for (uint32_t i = 0; i < count; ++i)
        for (Collider2D* collider : GetEnabledColliders(GetGameObject(transforms[i])))
            colliders.push_back(collider);
    for (Collider2D* collider : colliders)
        collider->ReattachToRigidbody();
}
} // namespace

uint64_t Physics2DManager::GetSystemMask() const
{
    return GetSystemBit(m_Systems.bodyPosition) | GetSystemBit(m_Systems.bodyRotation) |
           GetSystemBit(m_Systems.bodyScale) | GetSystemBit(m_Systems.bodyAnimation) |
           GetSystemBit(m_Systems.bodyItself) | GetSystemBit(m_Systems.collider);
}

void Physics2DManager::SyncTransforms()
{
    if (TransformChangeDispatch::Get().HasChanges(GetSystemMask()))
    {
        SyncBodies();
        SyncColliders();
    }
    CompositeCollider2D::MergeChanged();
}

void Physics2DManager::AutoSyncTransforms()
{
    const Physics2DSettings* settings = GetPhysics2DSettings();
    if (settings && settings->GetAutoSyncTransforms())
        SyncTransforms();
    else
        CompositeCollider2D::MergeChanged();
}

void Physics2DManager::SyncBodies()
{
    dynamic_array<TransformChangeRecord> changes(kMemTempAlloc);
    TransformChangeDispatch::Get().GetChangedTransformsWithMasks(GetSystemMask() & ~GetSystemBit(m_Systems.collider),
                                                                 changes);
    for (const TransformChangeRecord& change : changes)
        if (auto* body = GetGameObject({change.hierarchy, change.index}).GetComponent<Rigidbody2D>())
            body->FollowTransform(change.changedSystems & GetSystemBit(m_Systems.bodyPosition),
                                  change.changedSystems & GetSystemBit(m_Systems.bodyRotation),
                                  change.changedSystems & GetSystemBit(m_Systems.bodyScale),
                                  change.changedSystems & GetSystemBit(m_Systems.bodyAnimation),
                                  change.changedSystems & GetSystemBit(m_Systems.bodyItself));
}

void Physics2DManager::SyncColliders()
{
    dynamic_array<TransformAccess> changes(kMemTempAlloc);
    TransformChangeDispatch::Get().GetChangedTransforms(m_Systems.collider, changes);
    const CompositeCollider2D::MergeLater mergesOnce;
    for (const TransformAccess& change : changes)
        for (Collider2D* collider : GetEnabledColliders(GetGameObject(change)))
            collider->TransformChanged();
}

// --- Who is watched ---

void Physics2DManager::SetBodyNotifications(const Rigidbody2D& body, bool isInterested)
{
    const GameObject& gameObject = body.GetGameObject();
    for (const TransformChangeSystemHandle handle :
         {m_Systems.bodyPosition, m_Systems.bodyRotation, m_Systems.bodyScale, m_Systems.bodyAnimation,
          m_Systems.bodyItself})
        SetInterested(TransformChangeDispatch::Get(), gameObject, handle, isInterested);
    SetInterested(TransformHierarchyChangeDispatch::Get(), gameObject, m_Systems.bodyParent, isInterested);
}

void Physics2DManager::SetColliderNotifications(const GameObject& gameObject, bool isInterested)
{
    SetInterested(TransformChangeDispatch::Get(), gameObject, m_Systems.collider, isInterested);
    SetInterested(TransformHierarchyChangeDispatch::Get(), gameObject, m_Systems.colliderParent, isInterested);
}

void Physics2DManager::AddCollider(const Collider2D& collider)
{
    if (++m_ColliderCounts[collider.GetGameObject().GetInstanceID()] == 1)
        SetColliderNotifications(collider.GetGameObject(), true);
}

void Physics2DManager::RemoveCollider(const Collider2D& collider)
{
    const auto count = m_ColliderCounts.find(collider.GetGameObject().GetInstanceID());
    if (count == m_ColliderCounts.end() || --count->second > 0)
        return;
    m_ColliderCounts.erase(count);
    SetColliderNotifications(collider.GetGameObject(), false);
}

void Physics2DManager::RegisterTransformSystems()
{
    TransformChangeDispatch& changes = TransformChangeDispatch::Get();
    m_Systems.bodyPosition =
        changes.RegisterSystem("m_RigidbodyTransformChangeSystemHandle_T", kInterestGlobalPosition);
    m_Systems.bodyRotation =
        changes.RegisterSystem("m_RigidbodyTransformChangeSystemHandle_R", kInterestGlobalRotation);
    m_Systems.bodyScale = changes.RegisterSystem("m_RigidbodyTransformChangeSystemHandle_S", kInterestGlobalScale);
    m_Systems.bodyAnimation = changes.RegisterSystem("m_RigidbodyTransformChangeSystemHandle_Anim", kInterestAnimation);
    m_Systems.bodyItself =
        changes.RegisterSystem("m_RigidbodyTransformChangeSystemHandle_Local", kInterestLocalPosition);
    m_Systems.collider = changes.RegisterSystem("m_ColliderTransformChangeSystemHandle_TRS", kInterestGlobalTRS);

    TransformHierarchyChangeDispatch& parents = TransformHierarchyChangeDispatch::Get();
    m_Systems.bodyParent = parents.RegisterSystem("m_RigidbodyTransformChangeParentHierarchy", kHierarchyChangeParent,
                                                  &BodiesHaveNewParents);
    m_Systems.colliderParent = parents.RegisterSystem("m_ColliderTransformChangeParentHierarchy",
                                                      kHierarchyChangeParent, &CollidersHaveNewParents);
}

void Physics2DManager::UnregisterTransformSystems()
{
    for (TransformChangeSystemHandle* handle : {&m_Systems.bodyPosition, &m_Systems.bodyRotation, &m_Systems.bodyScale,
                                                &m_Systems.bodyAnimation, &m_Systems.bodyItself, &m_Systems.collider})
        TransformChangeDispatch::Get().UnregisterSystem(*handle);
    for (TransformHierarchySystemHandle* handle : {&m_Systems.bodyParent, &m_Systems.colliderParent})
        TransformHierarchyChangeDispatch::Get().UnregisterSystem(*handle);
}
