/*
 * Keeps three things in step: the stored fields that files read and write, the links between
 * parent and children, and the slot in the TransformHierarchy that the whole tree shares. Loading
 * fills fields and links, CheckConsistency mends them, and the first call of GetTransformAccess
 * builds the hierarchy from them. From then on the slot holds the live pose, and the fields are
 * refreshed from it before writing. Code that writes to slots marks the changes first and queues
 * the hierarchy with the TransformChangeDispatch afterwards.
 */
#include "Runtime/Transform/Transform.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Transform/TransformChangeDispatch.h"
#include "Runtime/Transform/TransformHierarchyChangeDispatch.h"

#include <algorithm>
#include <cmath>

// --- Stored fields ---

template <class TransferFunction>
void Transform::Transfer(TransferFunction& transfer)
{
    if constexpr (TransferFunction::kIsWriting)
        SyncSerializedFromHierarchy();
    Super::Transfer(transfer);
    transfer.SetVersion(2);
    transfer.Transfer(m_LocalRotation, "m_LocalRotation");
    transfer.Transfer(m_LocalPosition, "m_LocalPosition");
    transfer.Transfer(m_LocalScale, "m_LocalScale");
    transfer.Align();
    if (!transfer.HasFlag(kTransferWithoutHierarchy))
    {
        // Once the tree is alive, it changes through SetParent alone.
        const bool isAlive = TransferFunction::kIsReading && m_Hierarchy;
        // A live tree still reads its stored links, but into these throwaway variables, so that
        // m_Children and m_Father keep agreeing with the slots.
        dynamic_array<ObjectLink<Transform>> ignoredChildren(kMemTempAlloc);
        ObjectLink<Transform> ignoredFather;
        transfer.Transfer(isAlive ? ignoredChildren : m_Children, "m_Children", kMetaHidden | kMetaHierarchy);
        transfer.Transfer(isAlive ? ignoredFather : m_Father, "m_Father", kMetaHidden);
        // Links fresh from a file are unchecked until MendLinks has run, which CheckConsistency
        // and RebuildHierarchy both see to.
        if (TransferFunction::kIsReading && !isAlive)
            m_LinksFit = false;
    }
    if constexpr (TransferFunction::kIsReading)
        if (m_Hierarchy)
            StoreSerializedInHierarchy();
}
IMPLEMENT_OBJECT_TRANSFER(Transform)
REGISTER_NATIVE_CLASS(Transform, "Core",
                      {.initialize = &Transform::InitializeClass, .cleanup = &Transform::CleanupClass})

void Transform::SyncSerializedFromHierarchy()
{
    // Without a hierarchy the fields are themselves the current values, and GetTransformAccess
    // would build one just to read them back.
    if (!m_Hierarchy)
        return;
    const TransformAccess access = GetTransformAccess();
    m_LocalRotation = access.GetLocalRotation();
    m_LocalPosition = access.GetLocalPosition();
    m_LocalScale = access.GetLocalScale();
}

void Transform::StoreSerializedInHierarchy()
{
    const LocalTransform local = {LoadFloat3(m_LocalPosition.GetPtr()), LoadFloat4(m_LocalRotation.GetPtr()),
                                  LoadFloat3(m_LocalScale.GetPtr())};
    // A job may still be writing to this slot. Nothing is marked as changed here: AwakeFromLoad
    // and EnterNewHierarchy do that after their call.
    m_Hierarchy->CompleteJobs();
    m_Hierarchy->SetLocalTRS(m_HierarchyIndex, local);
}

// --- Life ---

static TransformChangeSystemHandle s_HasChangedSystem = -1;

void Transform::InitializeClass()
{
    GetMessageHandler().Register<Transform, &Transform::OnDidAddComponent>(kOnDidAddComponent);
    GetMessageHandler().Register<Transform, &Transform::OnDidRemoveComponent>(kOnDidRemoveComponent);
    TransformChangeDispatch& dispatch = TransformChangeDispatch::Get();
    s_HasChangedSystem =
        dispatch.RegisterSystemForType("gHasChangedDeprecatedSystem", GetClassType(), kInterestGlobalTRS);
    // The handle serves as a bit number: handle 3 gives the mask 8. GetHasChangedMask reads the
    // mask back from the dispatch.
    dispatch.SetUnlistedSystems(1ull << s_HasChangedSystem);
}

uint64_t Transform::GetHasChangedMask()
{
    return TransformChangeDispatch::Get().GetUnlistedSystemsMask();
}

void Transform::CleanupClass()
{
    TransformChangeDispatch::Get().UnregisterSystem(s_HasChangedSystem);
}

void Transform::OnDidAddComponent(Component* component)
{
    TransformChangeDispatch::Get().OnComponentAdded(*this, *component);
}

void Transform::OnDidRemoveComponent(Component* component)
{
    TransformChangeDispatch::Get().OnComponentRemoved(*this, *component);
}

void Transform::Reset()
{
    // Only the stored fields are reset. A live hierarchy keeps its pose until
    // StoreSerializedInHierarchy copies them over, as AwakeFromLoad does in its default mode.
    m_LocalRotation = Quaternionf::kIdentity;
    m_LocalPosition = Vector3f::kZero;
    m_LocalScale = Vector3f::kOne;
}

void Transform::CheckConsistency()
{
    Super::CheckConsistency();
    for (Vector3f* vector : {&m_LocalPosition, &m_LocalScale})
        for (int i = 0; i < 3; ++i)
            if (!std::isfinite((*vector)[i]))
                (*vector)[i] = 0;
    // Must come before the length test: a NaN would make the comparison false, and the rotation
    // would stay as it is. (NaN, 0, 0, 2) becomes (0, 0, 0, 2) here and (0, 0, 0, 1) below.
    for (int i = 0; i < 4; ++i)
        if (!std::isfinite(m_LocalRotation[i]))
            m_LocalRotation[i] = 0;
    if (std::abs(Magnitude(m_LocalRotation) - 1) >= 0.00001F)
        m_LocalRotation = NormalizeSafe(m_LocalRotation);
    MendLinks();
}

void Transform::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    const TransformAccess access = GetTransformAccess();
    if (mode == kAwakeDefault)
    {
        StoreSerializedInHierarchy();
        const TransformChangeDispatch& dispatch = TransformChangeDispatch::Get();
        // The second mask leaves out systems interested only in local values: a new pose here
        // moves the descendants in the world, but not relative to their parents.
        access.hierarchy->MarkSubtreeChanged(access.index,
                                             dispatch.GetSystemMaskForInterests(kInterestLocalTRS | kInterestGlobalTRS),
                                             dispatch.GetSystemMaskForInterests(kInterestGlobalTRS));
        PrepareHierarchyForChanges();
    }

    GameObject* gameObject = GetGameObjectPtr();
    if (m_Scene || !gameObject || !IsSceneRoot())
        return;
    RuntimeScene* scene = GetSceneManager().GetIntegratingScene();
    if (!scene)
        scene = GetSceneManager().GetActiveScene();
    if (!scene)
        return;
    scene->AttachRootTransform(*this);
    NotifyGameObjectSceneChanged(*gameObject, scene, nullptr);
}

void Transform::MainThreadCleanup()
{
    // Has to precede DissolveTree, which clears m_Father: after it, a child would look like a
    // root.
    if (!m_Father)
        DetachTransformFromScene(*this);
    if (m_Hierarchy)
        DissolveTree();
}

// --- Building a hierarchy ---

/// Files may hold any links. A child stays where its father lists it, once, and where it names that father; any other
/// becomes a root, and so does one in a ring of fathers. What is not the transform of a game object stands alone.
void Transform::MendLinks()
{
    if (m_LinksFit)
        return;
    Transform* root = this;
    root->m_LinksFit = true;
    if (!IsTransformOfGameObject())
    {
        m_Father = nullptr;
        m_Children.clear_dealloc();
        return;
    }
    // m_LinksFit doubles as the mark of visited transforms, which ends the climb in a ring. If A
    // and B name and list each other, a climb from A reaches B, finds A marked and makes B the
    // root. The descent then keeps A below B and drops B from A's children.
    while (Transform* father = root->m_Father)
    {
        // If the father was visited before, it doesn't have this child, or it lies below the child in a ring.
        if (father->m_LinksFit || !father->IsTransformOfGameObject() || !contains(father->m_Children, root))
        {
            root->m_Father = nullptr;
            break;
        }
        root = father;
        root->m_LinksFit = true;
    }

    dynamic_array<Transform*> unseen(kMemTempAlloc);
    unseen.push_back(root);
    // Each kept child names the transform that lists it, and the root names none, so nothing is
    // reached twice and the loop ends.
    while (!unseen.empty())
    {
        Transform* transform = unseen.back();
        unseen.pop_back();
        transform->m_LinksFit = true;
        transform->DropUnmatchedChildren();
        for (Transform* child : transform->m_Children)
            unseen.push_back(child);
    }
}

bool Transform::IsTransformOfGameObject() const
{
    const GameObject* gameObject = GetGameObjectPtr();
    return gameObject && gameObject->GetTransform() == this;
}

void Transform::DropUnmatchedChildren()
{
    // The test changes what it tests, so it must see each entry once. In the list B, B, C, where C
    // names another father, the first B stays and loses its father for now, the second B no longer
    // matches, and C goes too.
    erase_if(m_Children,
             [&](Transform* child)
             {
                 if (!child || child->m_Father != this || !child->IsTransformOfGameObject())
                     return true;
                 child->m_Father = nullptr; // so that a second entry of the child goes
                 return false;
             });
    for (Transform* child : m_Children)
        child->m_Father = this;
}

void Transform::RebuildHierarchy()
{
    MendLinks();
    Transform* root = this;
    while (root->m_Father)
        root = root->m_Father;

    // Parents before children, siblings in their order.
    dynamic_array<Transform*> transforms(kMemTempAlloc);
    dynamic_array<Transform*> waiting(kMemTempAlloc);
    waiting.push_back(root);
    while (!waiting.empty())
    {
        Transform* transform = waiting.back();
        waiting.pop_back();
        transforms.push_back(transform);
        // Pushed from last to first, so that the first child is popped next. A root R with
        // children A and B, where A has a child C, gives R, A, C, B.
        for (size_t i = transform->m_Children.size(); i-- != 0;)
            waiting.push_back(transform->m_Children[i]);
    }

    const uint32_t count = uint32_t(transforms.size());
    TransformHierarchy* hierarchy = TransformHierarchy::Create(count, root->GetMemoryLabel());
    hierarchy->AllocateInitialRange(count);
    for (uint32_t slot = 0; slot < count; ++slot)
        transforms[slot]->EnterNewHierarchy({hierarchy, slot});
    // Each count starts at 1 for the transform itself. Going backwards completes a slot's count
    // before its parent receives it: with R, A, C, B in slots 0 to 3, B makes R 2, C makes A 2,
    // and A makes R 4.
    for (uint32_t slot = count; --slot != 0;) // 0 is the root
        hierarchy->deepChildCount[hierarchy->parentIndices[slot]] += hierarchy->deepChildCount[slot];
    TransformChangeDispatch::Get().QueueHierarchy(*hierarchy);
    TransformHierarchyChangeDispatch::Get().NotifySubtree({hierarchy, 0}, kHierarchyChangeStorage);
}

/// The father has entered before.
void Transform::EnterNewHierarchy(const TransformAccess& place)
{
    // Set before the calls below: StoreSerializedInHierarchy writes through it, and
    // GetTransformAccess would start another rebuild while it is null.
    m_Hierarchy = place.hierarchy;
    m_HierarchyIndex = place.index;
    m_Hierarchy->transformPointers[place.index] = this;
    m_Hierarchy->parentIndices[place.index] = m_Father ? m_Father->m_HierarchyIndex : TransformHierarchy::kNoIndex;
    m_Hierarchy->deepChildCount[place.index] = 1;
    m_Hierarchy->hierarchySystemMask[place.index] = 0;
    m_Hierarchy->interestedMask[place.index] = 0;
    StoreSerializedInHierarchy();
    TransformChangeDispatch::Get().OnTransformInterestsChanged(*this);
    m_Hierarchy->SetChangedBits(place.index, GetHasChangedMask(), true);
}

/// Ends the hierarchy, and leaves each of its transforms alone: one was deleted without the others, as unused assets
/// are.
void Transform::DissolveTree()
{
    TransformHierarchy* hierarchy = GetTransformAccess().hierarchy;
    TransformHierarchyChangeDispatch::Get().NotifySubtree({hierarchy, 0}, kHierarchyChangeDestroyed);
    hierarchy->ForEachInSubtree(0,
                                [&](uint32_t slot)
                                {
                                    Transform& transform = *hierarchy->transformPointers[slot];
                                    transform.m_Hierarchy = nullptr;
                                    transform.m_HierarchyIndex = 0;
                                    transform.m_Father = nullptr;
                                    transform.m_Children.clear_dealloc();
                                });
    TransformHierarchy::Destroy(hierarchy);
}

// --- Room in the hierarchy ---

void Transform::PrepareHierarchyForChanges()
{
    TransformChangeDispatch::Get().QueueHierarchy(*GetTransformAccess().hierarchy);
}

/// Called after slots were copied with their Transform objects.
void Transform::AdoptSlots(TransformHierarchy& hierarchy, uint32_t firstSlot)
{
    hierarchy.ForEachInSubtree(firstSlot,
                               [&](uint32_t slot)
                               {
                                   Transform& transform = *hierarchy.transformPointers[slot];
                                   transform.m_Hierarchy = &hierarchy;
                                   transform.m_HierarchyIndex = slot;
                                   // The parent's slot comes from the object, as the copied entry
                                   // may still hold a slot of the old hierarchy. Fathers must
                                   // therefore be visited before their children, and the father of
                                   // the first slot, if it has one, must already lie in this
                                   // hierarchy.
                                   const Transform* father = transform.m_Father;
                                   hierarchy.parentIndices[slot] =
                                       father ? father->m_HierarchyIndex : TransformHierarchy::kNoIndex;
                               });
}

void Transform::SetHierarchyCapacity(uint32_t capacity)
{
    TransformHierarchy* old = GetTransformAccess().hierarchy;
    if (old->capacity == capacity)
        return;
    TransformHierarchy* hierarchy = TransformHierarchy::Create(capacity, old->transformPointers[0]->GetMemoryLabel());
    hierarchy->CopySubtree(*old, 0);
    AdoptSlots(*hierarchy, 0);
    // AdoptSlots has turned the transforms to the new storage by now. A TransformAccess obtained
    // earlier still points to the old one and must be fetched again.
    TransformHierarchy::Destroy(old);
    TransformChangeDispatch::Get().QueueHierarchy(*hierarchy);
    TransformHierarchyChangeDispatch::Get().NotifySubtree({hierarchy, 0}, kHierarchyChangeStorage);
}

void Transform::SetHierarchyCapacityFromScript(int32_t capacity)
{
    const int32_t count = int32_t(GetHierarchyCount());
    if (count > capacity)
    {
        LogWarning("Changing desired transform hierarchy capacity (%i) to the current transform count (%i)", capacity,
                   count);
        capacity = count;
    }
    // Room to spare only saves time: a hierarchy grows by itself.
    constexpr int32_t kMostReserved = 1 << 22;
    // With 100 transforms, a request for 10,000,000 yields 4,194,304. With 5,000,000 transforms it
    // yields 5,000,000, so the limit never cuts below the count.
    SetHierarchyCapacity(std::min(capacity, std::max(count, kMostReserved)));
}

void Transform::EnsureHierarchyCapacity(uint32_t extra)
{
    const TransformHierarchy& hierarchy = *GetTransformAccess().hierarchy;
    const uint32_t needed = hierarchy.GetCount() + extra;
    // Taking twice the need keeps repeated small additions from copying the tree each time: 6
    // transforms and 3 more, in a capacity of 8, give 18. Growth replaces the hierarchy, so the
    // reference above is stale afterwards.
    if (needed > hierarchy.capacity)
        SetHierarchyCapacity(2 * needed);
}

// --- Clones ---

void Transform::RelinkClonedHierarchy(TransformHierarchy& hierarchy, Transform* const* sourcePerSlot,
                                      const uint32_t* sourceToCloneSlot, uint32_t startSlot)
{
    for (uint32_t slot = startSlot; slot != TransformHierarchy::kNoIndex; slot = hierarchy.nextIndex[slot])
    {
        Transform& clone = *hierarchy.transformPointers[slot];
        clone.m_Hierarchy = &hierarchy;
        clone.m_HierarchyIndex = slot;
        const uint32_t parent = hierarchy.parentIndices[slot];
        // Here the slots already hold the right parents and the object links are derived from
        // them, the reverse of AdoptSlots.
        clone.m_Father = parent == TransformHierarchy::kNoIndex ? nullptr : hierarchy.transformPointers[parent];
        clone.m_LinksFit = true;

        const Transform& source = *sourcePerSlot[slot];
        clone.m_Children.resize(source.m_Children.size());
        // Leads from the source's child to its slot, to the clone's slot, to the object there: a
        // child in slot 5 with sourceToCloneSlot[5] = 2 becomes the transform in slot 2. The
        // source must still have the slots the table was made with.
        for (size_t i = 0; i < source.m_Children.size(); ++i)
            clone.m_Children[i] =
                hierarchy.transformPointers[sourceToCloneSlot[source.m_Children[i]->m_HierarchyIndex]];
    }
}
