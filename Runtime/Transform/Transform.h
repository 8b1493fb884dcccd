#pragma once

#include "Runtime/BaseClasses/MessageIdentifier.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/Math/QuaternionMath.h"
#include "Runtime/Transform/TransformAccess.h"
#include "Runtime/Transform/TransformHierarchy.h"

#include <iterator>

class RuntimeScene;

inline MessageIdentifier kOnBeforeTransformParentChanged("OnBeforeTransformParentChanged", kMessageToScripts);
inline MessageIdentifier kOnTransformParentChanged("OnTransformParentChanged", kMessageToScripts);
inline MessageIdentifier kOnTransformChildrenChanged("OnTransformChildrenChanged", kMessageToScripts);

/// The position, rotation and scale of a game object, and its place in the tree of game objects.
///
///     transform.SetPosition(Vector3f(0, 1, 0));                            // in the world
///     transform.SetParent(room.GetTransform(), Transform::kKeepWorldPose); // the room is a game object
///     for (Transform& child : transform.GetChildren())
///         child.SetLocalScale(Vector3f::kOne);
///
/// The whole tree keeps its positions, rotations and scales in one TransformHierarchy, where jobs may write them; each
/// call here first waits for such jobs. The objects know the tree itself: parent, children and their order. Systems
/// that follow transforms hear of changes through the TransformChangeDispatch and the TransformHierarchyChangeDispatch.
/// Main thread only.
class Transform : public Component
{
    DECLARE_NATIVE_CLASS(Transform, Component, 4)
    DECLARE_OBJECT_TRANSFER()

public:
    Transform(MemLabelId label, ObjectCreationMode mode) : Component(label, mode), m_Children(label) {}

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    /// Called when a transform of this class has taken the place of a plain one.
    virtual void ResetAfterReplacement() {}

    // --- In the parent's space ---

    Vector3f GetLocalPosition() const { return GetTransformAccess().GetLocalPosition(); }
    Quaternionf GetLocalRotation() const { return GetTransformAccess().GetLocalRotation(); }
    Vector3f GetLocalScale() const { return GetTransformAccess().GetLocalScale(); }
    void GetLocalPositionAndRotation(Vector3f& position, Quaternionf& rotation) const;
    /// Angles are in degrees.
    Vector3f GetLocalEulerAngles(RotationOrder order = kRotationOrderDefault) const;

    void SetLocalPosition(const Vector3f& position);
    void SetLocalRotation(const Quaternionf& rotation); ///< of any length
    void SetLocalScale(const Vector3f& scale);
    void SetLocalPositionAndRotation(const Vector3f& position, const Quaternionf& rotation);
    void SetLocalEulerAngles(const Vector3f& degrees, RotationOrder order = kRotationOrderDefault);
    /// The angle is in radians. A very short axis does nothing.
    void RotateAroundLocal(const Vector3f& axis, float angle);

    // --- In the world ---

    Vector3f GetPosition() const { return GetTransformAccess().GetPosition(); }
    Quaternionf GetRotation() const { return GetTransformAccess().GetRotation(); }
    void GetPositionAndRotation(Vector3f& position, Quaternionf& rotation) const;
    /// See TransformAccess. The matrix is not diagonal when a parent's uneven scale shears.
    Matrix3x3f GetWorldScale() const { return GetTransformAccess().GetWorldScale(); }
    /// Leaves out the shear.
    Vector3f GetWorldScaleLossy() const;
    /// The TransformTypeBits of all transforms up to the root.
    uint8_t GetTransformType() const;

    void SetPosition(const Vector3f& position);
    void SetRotation(const Quaternionf& rotation);
    void SetPositionAndRotation(const Vector3f& position, const Quaternionf& rotation);
    /// Does the same without telling these systems, such as the one that has computed the place.
    void SetPositionAndRotationExcluding(const Vector3f& position, const Quaternionf& rotation,
                                         uint64_t excludedSystems);
    /// Moves the transform so that its point `localOffset` comes to lie at `position`.
    void SetPositionWithLocalOffset(const Vector3f& position, const Vector3f& localOffset);
    void RotateAround(const Vector3f& axis, float angle); ///< in radians
    /// Turns z towards the point, and y as near to `up` as that allows.
    void LookAt(const Vector3f& point, const Vector3f& up);

    // --- From one into the other. Arrays may be converted in place; a count below 1 does nothing. ---

    Matrix4x4f GetLocalToWorldMatrix() const { return GetTransformAccess().GetLocalToWorldMatrix(); }
    Matrix4x4f GetWorldToLocalMatrix() const { return GetTransformAccess().GetWorldToLocalMatrix(); }
    Matrix4x4f GetLocalToWorldMatrixNoScale() const;
    Matrix4x4f GetWorldToLocalMatrixNoScale() const;

    Vector3f TransformPoint(const Vector3f& point) const { return GetTransformAccess().TransformPoint(point); }
    Vector3f TransformVector(const Vector3f& vector) const { return GetTransformAccess().TransformVector(vector); }
    Vector3f TransformDirection(const Vector3f& direction) const
    {
        return GetTransformAccess().TransformDirection(direction);
    }
    Vector3f InverseTransformPoint(const Vector3f& point) const
    {
        return GetTransformAccess().InverseTransformPoint(point);
    }
    Vector3f InverseTransformVector(const Vector3f& vector) const
    {
        return GetTransformAccess().InverseTransformVector(vector);
    }
    Vector3f InverseTransformDirection(const Vector3f& direction) const
    {
        return GetTransformAccess().InverseTransformDirection(direction);
    }
    void TransformPoints(const Vector3f* points, int32_t count, Vector3f* out) const;
    void TransformVectors(const Vector3f* vectors, int32_t count, Vector3f* out) const;
    void TransformDirections(const Vector3f* directions, int32_t count, Vector3f* out) const;
    void InverseTransformPoints(const Vector3f* points, int32_t count, Vector3f* out) const;
    void InverseTransformVectors(const Vector3f* vectors, int32_t count, Vector3f* out) const;
    void InverseTransformDirections(const Vector3f* directions, int32_t count, Vector3f* out) const;

    // --- The tree ---

    /// The children in their order. A loop goes by their index, so it may change the list.
    struct ChildRange
    {
        ChildRange begin() const { return *this; }
        std::default_sentinel_t end() const { return {}; }

        Transform& operator*() const { return parent.GetChild(index); }
        ChildRange& operator++()
        {
            ++index;
            return *this;
        }
        bool operator==(std::default_sentinel_t) const { return index >= parent.GetChildCount(); }

        const Transform& parent;
        uint32_t index = 0;
    };

    Transform* GetParent() const { return m_Father; } ///< null for a root
    uint32_t GetChildCount() const { return uint32_t(m_Children.size()); }
    Transform& GetChild(uint32_t index) const { return *m_Children[index]; }
    ChildRange GetChildren() const { return {*this}; }
    Transform& GetRoot() const;
    bool IsChildOf(const Transform& ancestor) const; ///< also of itself
    uint32_t GetDepth() const;                       ///< 0 for a root

    enum SetParentOption : uint32_t
    {
        kKeepWorldPose = 1,
        kKeepLocalPose = 2,
    };
    /// Null makes it a root. Returns false, and changes nothing, when that isn't possible: the log tells why, unless
    /// the parent lies below the transform. Scripts hear of the change and may destroy any of those concerned.
    bool SetParent(Transform* parent, SetParentOption option = kKeepWorldPose);
    /// Every child becomes a root, and keeps its place in the world.
    void DetachChildren();

    uint32_t GetSiblingIndex() const; ///< 0 for a root
    /// An index that is negative or too large means the last place. Roots stay where they are in their scene.
    void SetSiblingIndex(int32_t index, bool notify = true);
    /// Null means the first place. Does nothing when the other transform has another parent.
    void MoveAfterSibling(const Transform* sibling, bool notify = true);

    /// The message goes to the game objects of the whole subtree, parents first.
    void BroadcastMessage(const MessageIdentifier& message, MessageArgument argument);

    /// The scene of the root; null for assets.
    RuntimeScene* GetScene() const;
    bool IsSceneRoot() const { return !m_Father && !IsPersistent(); }

    // --- Watching ---

    /// Tells scripts whether the transform moved, turned or changed its scale since the flag was cleared.
    bool GetHasChanged() const;
    void SetHasChanged(bool hasChanged);
    static uint64_t GetHasChangedMask(); ///< the bit of the flag among the changes

    // --- The hierarchy ---

    bool HasHierarchy() const { return m_Hierarchy != nullptr; }

    /// Waits for the hierarchy's jobs.
    TransformAccess GetTransformAccess() const
    {
        const TransformAccess access = GetTransformAccessUnsynced();
        access.hierarchy->CompleteJobs();
        return access;
    }
    /// Doesn't wait: the caller makes sure that no job writes to the hierarchy.
    TransformAccess GetTransformAccessUnsynced() const
    {
        if (!m_Hierarchy) [[unlikely]]
            const_cast<Transform*>(this)->RebuildHierarchy();
        return {m_Hierarchy, m_HierarchyIndex};
    }

    /// Call it once for each hierarchy after writing through the access, when all changes are marked.
    void PrepareHierarchyForChanges();

    uint32_t GetHierarchyCapacity() const { return GetTransformAccess().hierarchy->capacity; }
    uint32_t GetHierarchyCount() const { return GetTransformAccess().hierarchy->GetCount(); }
    /// The capacity must not be below the count.
    void SetHierarchyCapacity(uint32_t capacity);
    /// If the request is below the count, the capacity becomes the count, with a warning. A request for millions more
    /// gets a part of them.
    void SetHierarchyCapacityFromScript(int32_t capacity);
    /// Makes room for more transforms in the same tree.
    void EnsureHierarchyCapacity(uint32_t extra);

    /// Makes a hierarchy for the whole tree, which has none yet. This happens by itself when the first of its
    /// transforms awakes, or is asked for anything.
    void RebuildHierarchy();
    /// The last in the order of the hierarchy.
    uint32_t GetLastDescendantIndex() const;

    /// For a tree that was cloned slot by slot, from `startSlot` to the end of the list: the clones take their slots,
    /// and children in the order of their source's. `sourcePerSlot` leads from clone to source, `sourceToCloneSlot`
    /// from the source's slot to the clone's.
    static void RelinkClonedHierarchy(TransformHierarchy& hierarchy, Transform* const* sourcePerSlot,
                                      const uint32_t* sourceToCloneSlot, uint32_t startSlot);
    /// The root of a clone joins its new parent, in whose hierarchy it lies already.
    void AppendClonedChild(Transform& child);

    /// Stored values follow the hierarchy only when this is called, or when they are written.
    void SyncSerializedFromHierarchy();

    // --- For game objects that are put together or destroyed ---

    /// Takes the other's place in its parent or scene, over its children and in the hierarchy.
    void TakePlaceOf(Transform& replaced);
    /// Removes the transform with all its descendants. Its parent hears of it.
    void RemoveFromParentOnDestroy();
    /// Leaves its parent, which is destroyed while this one must stay. Its rectangle is for the caller to update.
    void DetachAsSceneRoot();
    /// Gives the children, which have no parent any more.
    dynamic_array<Transform*> TakeChildrenForDestruction();

    static void InitializeClass();
    static void CleanupClass();

protected:
    void QueueHierarchyIf(bool changed)
    {
        if (changed)
            PrepareHierarchyForChanges();
    }

private:
    friend class RuntimeScene;
    friend void DetachTransformFromScene(Transform& transform);

    void OnDidAddComponent(Component* component);
    void OnDidRemoveComponent(Component* component);
    void StoreSerializedInHierarchy();

    bool IsTransformOfGameObject() const;
    void MendLinks();
    void DropUnmatchedChildren();
    void EnterNewHierarchy(const TransformAccess& place);
    static void AdoptSlots(TransformHierarchy& hierarchy, uint32_t firstSlot);
    void DissolveTree();

    bool CanSetParent(const Transform* parent) const;
    void RemoveFromFathersList();
    uint32_t MoveTo(Transform* parent);

    TransformHierarchy* m_Hierarchy = nullptr;
    uint32_t m_HierarchyIndex = 0;
    Quaternionf m_LocalRotation; // what is stored; the live values lie in the hierarchy
    Vector3f m_LocalPosition;
    Vector3f m_LocalScale;
    bool m_LinksFit = false; // whether parent and children agree: files may hold anything
    dynamic_array<ObjectLink<Transform>> m_Children;
    ObjectLink<Transform> m_Father;
    ListNode<Transform> m_RootNode{this};
    RuntimeScene* m_Scene = nullptr; // of roots
};
