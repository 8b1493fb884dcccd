// A transform's place in the tree: in the lists of the Transform objects, and in the storage, which follows them.

#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Transform/RectTransform.h"
#include "Runtime/Transform/TransformChangeDispatch.h"
#include "Runtime/Transform/TransformHierarchyChangeDispatch.h"

#include <algorithm>

// --- Queries ---

Transform& Transform::GetRoot() const
{
    // The root has slot 0, so no walk is needed.
    return *GetTransformAccessUnsynced().hierarchy->transformPointers[0];
}

RuntimeScene* Transform::GetScene() const
{
    const Transform* root = this;
    while (!root->m_Scene && root->m_Father)
        root = root->m_Father;
    return root->m_Scene;
}

bool Transform::IsChildOf(const Transform& ancestor) const
{
    // Starts at the transform itself, which thus counts as its own child. CanSetParent relies on
    // that to refuse a transform as its own parent.
    const Transform* transform = this;
    while (transform && transform != &ancestor)
        transform = transform->m_Father;
    return transform != nullptr;
}

uint32_t Transform::GetDepth() const
{
    uint32_t depth = 0;
    for (const Transform* father = m_Father; father; father = father->m_Father)
        ++depth;
    return depth;
}

uint32_t Transform::GetSiblingIndex() const
{
    if (!m_Father)
        return 0;
    const dynamic_array<ObjectLink<Transform>>& siblings = m_Father->m_Children;
    return uint32_t(std::find(siblings.begin(), siblings.end(), this) - siblings.begin());
}

// Gives the last slot of this subtree's run in the hierarchy's list, by following the last child
// down. If root has the children a and c, and a has b, root gives c's slot and a gives b's. It
// reads m_Children and not nextIndex, so the answer changes with the object lists, even before the
// slots are linked.
uint32_t Transform::GetLastDescendantIndex() const
{
    const Transform* last = this;
    while (!last->m_Children.empty())
        last = last->m_Children.back();
    return last->m_HierarchyIndex;
}

// --- Messages ---

/// Receivers may destroy each other: they are found again, one by one.
void Transform::BroadcastMessage(const MessageIdentifier& message, MessageArgument argument)
{
    const TransformAccess access = GetTransformAccess();
    // All receivers are gathered before the first message goes out, because the walk allows no
    // change of structure. One that leaves the subtree meanwhile still gets the message; one that
    // joins does not.
    dynamic_array<int32_t> receivers(kMemTempAlloc);
    access.hierarchy->ForEachInSubtree(access.index,
                                       [&](uint32_t slot)
                                       {
                                           const GameObject* gameObject =
                                               access.hierarchy->transformPointers[slot]->GetGameObjectPtr();
                                           if (gameObject && gameObject->WillHandleMessage(message))
                                               receivers.push_back(gameObject->GetInstanceID());
                                       });
    for (const int32_t receiver : receivers)
        if (GameObject* gameObject = dynamic_object_cast<GameObject>(Object::FindLoaded(receiver)))
            gameObject->SendMessage(message, argument);
}

static void SendChildrenChanged(Transform* transform)
{
    if (GameObject* gameObject = transform ? transform->GetGameObjectPtr() : nullptr)
        gameObject->SendMessage(kOnTransformChildrenChanged, {});
}

static void NotifyChildrenChanged(const Transform* transform)
{
    if (transform)
        TransformHierarchyChangeDispatch::Get().NotifyAncestors(transform->GetTransformAccess(),
                                                                kHierarchyChangeChildren);
}

// --- Another place ---

void Transform::RemoveFromFathersList()
{
    // Needs a father whose list holds this transform, since erasing end() is undefined. m_Father
    // stays set; the caller changes it.
    dynamic_array<ObjectLink<Transform>>& siblings = m_Father->m_Children;
    siblings.erase(std::find(siblings.begin(), siblings.end(), this));
    ReportObjectChanged(m_Father);
}

/// A subtree's slots leave those of its father.
static void TakeOut(TransformHierarchy& hierarchy, TransformRange subtree, uint32_t father)
{
    hierarchy.UnlinkRange(subtree);
    // The count of the first slot covers the whole subtree: taking two transforms out below a root
    // that counts 4 leaves it 2.
    hierarchy.AddToDeepChildCount(father, -int32_t(hierarchy.deepChildCount[subtree.first]));
}

static void PutIn(TransformHierarchy& hierarchy, TransformRange subtree, uint32_t father, uint32_t after)
{
    // `after` is the slot that the run will follow: the father's last descendant, if the subtree
    // is to be its last child. The run must not be linked elsewhere.
    hierarchy.LinkRangeAfter(after, subtree);
    hierarchy.AddToDeepChildCount(father, int32_t(hierarchy.deepChildCount[subtree.first]));
    hierarchy.parentIndices[subtree.first] = father;
}

/// The object links first; then the slots follow, with all their values, and the change is marked. Returns what changed
/// for the transforms in the subtree.
uint32_t Transform::MoveTo(Transform* parent)
{
    constexpr uint32_t kMovedToOtherStorage = kHierarchyChangeParent | kHierarchyChangeStorage;

    TransformHierarchy* from = GetTransformAccess().hierarchy;
    const uint32_t count = from->deepChildCount[m_HierarchyIndex];
    // Read while the old links stand, since GetScene climbs through m_Father.
    RuntimeScene* scene = GetScene();
    Transform* oldFather = m_Father;

    if (oldFather)
        RemoveFromFathersList();
    else
        DetachTransformFromScene(*this);
    uint32_t insertAfter = TransformHierarchy::kNoIndex;
    if (parent)
    {
        // Another tree needs free slots for the whole subtree; within one tree the slots are only
        // linked anew. insertAfter is read afterwards, so it belongs to the storage the parent has
        // then.
        if (parent->GetTransformAccess().hierarchy != from)
            parent->EnsureHierarchyCapacity(count);
        // Must come after the removal from the old father and before push_back, or the walk could
        // end inside the moved subtree. In a chain root, a, b, moving b to root would find b
        // itself while a still lists it.
        insertAfter = parent->GetLastDescendantIndex();
        parent->m_Children.push_back(this);
        ReportObjectChanged(parent);
    }
    m_Father = parent;
    if (!parent && scene && !IsPersistent())
        scene->AttachRootTransform(*this);

    const TransformRange range = {m_HierarchyIndex, GetLastDescendantIndex()};
    uint32_t change = kHierarchyChangeParent;
    // Within one tree the slots keep their numbers. oldFather is not null here: a root could only
    // go below its own descendant, which CanSetParent refuses.
    if (parent && parent->m_Hierarchy == from)
    {
        TakeOut(*from, range, oldFather->m_HierarchyIndex);
        PutIn(*from, range, parent->m_HierarchyIndex, insertAfter);
    }
    else
    {
        TransformHierarchy* to = parent ? parent->m_Hierarchy : TransformHierarchy::Create(count, GetMemoryLabel());
        const TransformRange copy = to->CopySubtree(*from, range.first);
        // The copy is made by now, so the old slots can go. With an old father only this run is
        // freed; without one the subtree was the whole tree, and its storage goes too.
        if (oldFather)
        {
            TakeOut(*from, range, oldFather->m_HierarchyIndex);
            from->FreeRange(range);
        }
        else
        {
            TransformHierarchy::Destroy(from);
        }
        if (parent)
            PutIn(*to, copy, parent->m_HierarchyIndex, insertAfter);
        // Until here the objects of the subtree name their old slots, so PutIn works with `copy`,
        // and the marking below has to wait.
        AdoptSlots(*to, copy.first);
        change = kMovedToOtherStorage;
    }

    // World space follows from the ancestors, so the whole subtree counts as changed although its
    // local values came along as they were.
    const uint64_t systems =
        TransformChangeDispatch::Get().GetSystemMaskForInterests(kInterestGlobalTRS | kInterestParent);
    m_Hierarchy->MarkSubtreeChanged(m_HierarchyIndex, systems, systems);
    TransformChangeDispatch::Get().QueueHierarchy(*m_Hierarchy);
    return change;
}

/// Whether it is destroyed, by itself or with an ancestor. Its destruction would take along transforms that join it
/// now.
static bool IsBeingDestroyed(const Transform* transform)
{
    while (transform && !(transform->GetGameObjectPtr() && transform->GetGameObject().IsDestroying()))
        transform = transform->GetParent();
    return transform != nullptr;
}

bool Transform::CanSetParent(const Transform* parent) const
{
    const GameObject* gameObject = GetGameObjectPtr();
    const GameObject* newFather = parent ? parent->GetGameObjectPtr() : nullptr;
    const GameObject* oldFather = m_Father ? m_Father->GetGameObjectPtr() : nullptr;
    if (!gameObject || (parent && !newFather))
    {
        LogError("Cannot set Transform parent during initialization or destruction.");
        return false;
    }
    // Only its own game object is asked, not its ancestors: this check lets a child leave a tree
    // whose root is being destroyed.
    if (gameObject->IsDestroying())
    {
        LogError("Cannot set the parent of the GameObject '%s' while it is being destroyed.", GetName());
        return false;
    }
    if (IsBeingDestroyed(parent))
    {
        LogError("Cannot set the parent of the GameObject '%s' while its new parent '%s' is being destroyed", GetName(),
                 parent->GetName());
        return false;
    }
    if ((oldFather && oldFather->IsActivating()) || (newFather && newFather->IsActivating()))
    {
        LogError("Cannot set the parent of the GameObject '%s' while activating or deactivating the parent GameObject "
                 "'%s'.",
                 GetName(), (oldFather ? oldFather : newFather)->GetName());
        return false;
    }
    // Refuses, without a log entry, the transform itself and its descendants, which would close
    // the tree into a ring.
    return !parent || !parent->IsChildOf(*this);
}

namespace
{
/// While it lives, nobody replaces the transform by one of another class.
class ParentChangeRestriction
{
public:
    explicit ParentChangeRestriction(int32_t instanceID)
        : m_InstanceID(instanceID), m_Previous(GetObjectExecutionRestrictions(instanceID))
    {
        // Adds to the restrictions already there. If SetParent is nested for one transform, the
        // inner call puts back a value that still holds the outer one's bit.
        SetObjectExecutionRestrictions(instanceID, m_Previous | kParentChanges);
    }
    ParentChangeRestriction(const ParentChangeRestriction&) = delete;
    ~ParentChangeRestriction() { SetObjectExecutionRestrictions(m_InstanceID, m_Previous); }

private:
    // An ID and not a pointer, because scripts may destroy the transform while the restriction
    // lives.
    int32_t m_InstanceID;
    uint32_t m_Previous;
};
} // namespace

// Checks the move, announces it, checks again, moves links and slots with MoveTo, then tells the
// systems and after them the scripts. Returns true if the parent is already the wanted one or the
// move was made, even if scripts destroy the transform afterwards; false if it was refused or
// either transform vanished before it.
bool Transform::SetParent(Transform* parent, SetParentOption option)
{
    if (m_Father == parent)
        return true;
    if (!CanSetParent(parent))
        return false;

    // Scripts hear of the change three times, and may destroy or move anybody.
    const PPtr<Transform> self(this), newFather(parent);
    const ParentChangeRestriction restriction(GetInstanceID());
    BroadcastMessage(kOnBeforeTransformParentChanged, {});
    // `self` is asked before `this` is touched, since the message may have destroyed it.
    RectTransform* rectTransform =
        self && option == kKeepWorldPose ? dynamic_object_cast<RectTransform>(this) : nullptr;
    if (rectTransform)
        rectTransform->GetRect(); // scripts hear of it, if it was out of date
    if (!self || (parent && !newFather))
        return false;
    // The scripts may have made this very move, or put the new parent below this transform, so
    // both questions are asked again.
    if (m_Father == parent)
        return true;
    if (!CanSetParent(parent))
        return false;

    const PPtr<Transform> oldFather(m_Father);
    const RuntimeScene* oldScene = GetScene();
    // Scripts run before the old scene is needed again. By then its pointer is only compared, and
    // the scene is looked up by its handle.
    const int32_t oldSceneHandle = oldScene ? oldScene->GetHandle() : 0;
    Vector3f position;
    Quaternionf rotation;
    Matrix3x3f worldScale;
    // Must be read before MoveTo, which changes the ancestors that world space follows from.
    if (option == kKeepWorldPose)
    {
        GetPositionAndRotation(position, rotation);
        worldScale = GetWorldScale();
    }
    Vector2f rectSize;
    if (rectTransform)
        rectTransform->GetWorldPositionAndRectSize(position, rectSize);

    const uint32_t change = MoveTo(parent);
    // Fits the local values to the new ancestors. A transform at local x 2 under a father at x 10,
    // without rotation or scale, gets local x 12 as a root. With another option it keeps 2, and
    // its world position jumps.
    if (option == kKeepWorldPose)
        QueueHierarchyIf(SetWorldPoseOfTransformAccess(GetTransformAccess(), position, rotation, worldScale));
    // Links and slots are final here, so callbacks see the finished tree. Watched ancestors that
    // both fathers share are told twice.
    TransformHierarchyChangeDispatch::Get().NotifySubtree(GetTransformAccess(), change);
    NotifyChildrenChanged(oldFather);
    NotifyChildrenChanged(parent);

    // From here on scripts run.
    if (rectTransform)
        rectTransform->RestoreWorldPositionAndSize(position, rectSize, true);
    RectTransform::UpdateReparentedRectTransforms();
    // Each of these steps may destroy the transform, so `self` is asked again before the next.
    if (self)
        GetGameObject().ReevaluateActiveState();
    if (self)
        BroadcastMessage(kOnTransformParentChanged, {});
    SendChildrenChanged(oldFather);
    SendChildrenChanged(newFather);
    // The move was made, so this is still a success.
    if (!self)
        return true;
    RuntimeScene* scene = GetScene();
    if (scene != oldScene)
        NotifyGameObjectSceneChanged(GetGameObject(), scene, GetSceneManager().GetSceneByHandle(oldSceneHandle));
    ReportObjectChanged(this);
    return true;
}

void Transform::DetachChildren()
{
    const PPtr<Transform> self(this);
    // Looks at the list anew each time, since SetParent shortens it and its scripts may change it
    // or destroy this transform.
    while (self && !m_Children.empty())
    {
        Transform& child = *m_Children.front();
        if (!child.m_Father) // it could never be taken out, and the loop would not end
        {
            LogErrorObject(child.GetInstanceID(),
                           "Transform is in the children lists, but its parent is null. Are you trying to access scene "
                           "objects from assets (ScriptableObject.OnValidate)?");
            return;
        }
        // A refused child stays at the front and would come up forever, so the remaining children
        // stay as well.
        if (!child.SetParent(nullptr))
            return;
    }
}

// --- Another place among its siblings ---

void Transform::SetSiblingIndex(int32_t index, bool notify)
{
    if (!m_Father)
        return;
    if (const GameObject* father = m_Father->GetGameObjectPtr(); father && father->IsActivating())
    {
        LogError("Cannot change the sibling position of GameObject '%s' while activating or deactivating the parent "
                 "GameObject %s",
                 GetName(), father->GetName());
        return;
    }
    dynamic_array<ObjectLink<Transform>>& siblings = m_Father->m_Children;
    // The cast makes a negative index huge, so it means the last place: with 4 children, -1 and 9
    // both give 3. The list holds at least this transform, so the subtraction can't wrap.
    const uint32_t newIndex = std::min(uint32_t(index), uint32_t(siblings.size()) - 1);
    const uint32_t oldIndex = GetSiblingIndex();
    if (newIndex == oldIndex)
        return;
    // newIndex counts after the removal. Moving A to 2 in A, B, C, D first leaves B, C, D and then
    // gives B, C, A, D.
    siblings.erase(siblings.begin() + oldIndex);
    siblings.insert(siblings.begin() + newIndex, this);

    TransformHierarchy& hierarchy = *GetTransformAccess().hierarchy;
    const TransformRange range = {m_HierarchyIndex, GetLastDescendantIndex()};
    // The father and all counts stay the same, so only the links change, without TakeOut and
    // PutIn.
    hierarchy.UnlinkRange(range);
    // The object list is in its new order already. A first child follows its father; any other
    // follows the whole subtree of the sibling now before it, so A above goes behind C's last
    // descendant.
    hierarchy.LinkRangeAfter(
        newIndex == 0 ? m_Father->m_HierarchyIndex : siblings[newIndex - 1]->GetLastDescendantIndex(), range);
    if (!notify)
        return;

    ReportObjectChanged(m_Father);
    ReportObjectChanged(this);
    NotifyChildrenChanged(m_Father);
    const uint64_t systems = TransformChangeDispatch::Get().GetSystemMaskForInterests(kInterestSiblingOrder);
    hierarchy.MarkSubtreeChanged(m_HierarchyIndex, systems, systems);
    TransformChangeDispatch::Get().QueueHierarchy(hierarchy);
    // Comes last, because scripts run here and may destroy either transform.
    SendChildrenChanged(m_Father);
}

void Transform::MoveAfterSibling(const Transform* sibling, bool notify)
{
    if (!sibling)
    {
        SetSiblingIndex(0, notify);
        return;
    }
    // Two roots pass this test, but SetSiblingIndex does nothing without a father.
    if (sibling == this || sibling->m_Father != m_Father)
        return;
    const uint32_t index = sibling->GetSiblingIndex();
    // If this transform stands before the sibling, its removal shifts the sibling down by one. In
    // A, B, C, D, putting D behind A needs index 1, while putting A behind C needs 2.
    SetSiblingIndex(int32_t(GetSiblingIndex() > index ? index + 1 : index), notify);
}

// --- Game objects that are put together or destroyed ---

void Transform::AppendClonedChild(Transform& child)
{
    // The child's slots must already lie in this transform's hierarchy, as a run not yet linked
    // below a father. The last descendant is looked up before the child joins m_Children;
    // afterwards it would lie in the child's own subtree.
    PutIn(*child.m_Hierarchy, {child.m_HierarchyIndex, child.GetLastDescendantIndex()}, m_HierarchyIndex,
          GetLastDescendantIndex());
    m_Children.push_back(&child);
}

void Transform::TakePlaceOf(Transform& replaced)
{
    const TransformAccess access = replaced.GetTransformAccess();
    access.hierarchy->ForEachInSubtree(
        access.index,
        [&](uint32_t slot)
        {
            if (auto* rectTransform = dynamic_object_cast<RectTransform>(access.hierarchy->transformPointers[slot]))
                rectTransform->SyncAnchoredPositions(false); // else the new transform would put it back where it was
        });
    // The slot changes its owner but not its place, so its values, links and descendants need no
    // copying. `access` was taken before the swap and still names it.
    std::swap(m_Hierarchy, replaced.m_Hierarchy);
    std::swap(m_HierarchyIndex, replaced.m_HierarchyIndex);
    access.hierarchy->transformPointers[access.index] = this;

    m_Father = replaced.m_Father;
    replaced.m_Father = nullptr;
    if (m_Father)
        *std::find(m_Father->m_Children.begin(), m_Father->m_Children.end(), &replaced) = this;
    if (replaced.m_Scene)
        replaced.m_Scene->ReplaceRootTransform(replaced, *this);
    m_Children = std::move(replaced.m_Children);
    for (Transform* child : m_Children)
        child->m_Father = this;
    m_LinksFit = true;

    // Has to run before m_LocalPosition is read below.
    SyncSerializedFromHierarchy();
    if (RectTransform* rectTransform = dynamic_object_cast<RectTransform>(this))
        rectTransform->SetAnchoredPositionRaw(Vector2f(m_LocalPosition.x, m_LocalPosition.y));
    SetGameObjectInternal(replaced.GetGameObjectPtr());
    TransformChangeDispatch::Get().OnTransformInterestsChanged(*this);
    TransformHierarchyChangeDispatch::Get().NotifyTransform(access, kHierarchyChangeReplaced);
}

void Transform::RemoveFromParentOnDestroy()
{
    const TransformAccess access = GetTransformAccess();
    // The systems hear of it first, while the transforms of the subtree still know their slots.
    TransformHierarchyChangeDispatch::Get().NotifySubtree(access, kHierarchyChangeDestroyed);
    // Taken before the walk sets m_HierarchyIndex to 0. The descendants forget their slots too,
    // since the storage of the whole subtree is given up below.
    const TransformRange range = {m_HierarchyIndex, GetLastDescendantIndex()};
    access.hierarchy->ForEachInSubtree(access.index,
                                       [&](uint32_t slot)
                                       {
                                           Transform* transform = access.hierarchy->transformPointers[slot];
                                           transform->m_Hierarchy = nullptr;
                                           transform->m_HierarchyIndex = 0;
                                       });
    if (!m_Father)
    {
        TransformHierarchy::Destroy(access.hierarchy);
        return;
    }

    // RemoveFromFathersList needs m_Father, and the steps after it need the father once that is
    // cleared.
    Transform* father = m_Father;
    RemoveFromFathersList();
    m_Father = nullptr;
    ReportObjectChanged(this);
    TakeOut(*access.hierarchy, range, father->m_HierarchyIndex);
    access.hierarchy->FreeRange(range);
    NotifyChildrenChanged(father);
    SendChildrenChanged(father);
}

void Transform::DetachAsSceneRoot()
{
    if (!m_Father)
        return;
    // Skips the checks, the messages and the world pose of SetParent: the local values stay and
    // now count as world values.
    const uint32_t change = MoveTo(nullptr);
    TransformHierarchyChangeDispatch::Get().NotifySubtree(GetTransformAccess(), change);
}

dynamic_array<Transform*> Transform::TakeChildrenForDestruction()
{
    dynamic_array<Transform*> children(kMemTempAlloc);
    // Cuts the object links only; the slots stay as they are. GetLastDescendantIndex no longer
    // finds the children afterwards, so the range of the subtree has to be taken before this.
    for (Transform* child : m_Children)
    {
        child->m_Father = nullptr;
        children.push_back(child);
    }
    m_Children.clear_dealloc();
    return children;
}
