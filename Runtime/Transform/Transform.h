#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/IntrusiveList.h"
#include "Runtime/GameCode/Component.h"
#include "Runtime/Math/Quaternionf.h"
#include "Runtime/Math/Vector3f.h"

class RuntimeScene;

/// Where a game object is, and its place in the tree of game objects.
// Provisional: knows the tree and the stored values; hierarchies, world space and parenting are missing.
class Transform : public Component
{
    DECLARE_NATIVE_CLASS(Transform, Component, 4)
    DECLARE_OBJECT_TRANSFER()

public:
    Transform(MemLabelId label, ObjectCreationMode mode) : Component(label, mode), m_Children(label) {}

    void Reset() override;

    Transform* GetParent() const { return m_Father; }
    uint32_t GetChildCount() const { return uint32_t(m_Children.size()); }
    Transform& GetChild(uint32_t index) const { return *m_Children[index]; }

    /// The scene of the root; null for assets.
    RuntimeScene* GetScene() const;
    bool IsSceneRoot() const { return !m_Father && !IsPersistent(); }

    /// In its father, over its children and in the hierarchy.
    void TakePlaceOf(Transform& replaced);

    /// When its game object is destroyed.
    void RemoveFromParentOnDestroy();
    /// Leaves its father, which is destroyed while this one must stay.
    void DetachAsSceneRoot();
    /// They have no father any more.
    dynamic_array<Transform*> TakeChildrenForDestruction();

private:
    friend class RuntimeScene;
    friend void DetachTransformFromScene(Transform& transform);

    Quaternionf m_LocalRotation;
    Vector3f m_LocalPosition;
    Vector3f m_LocalScale;
    dynamic_array<ObjectLink<Transform>> m_Children;
    ObjectLink<Transform> m_Father;
    ListNode<Transform> m_RootNode{this};
    RuntimeScene* m_Scene = nullptr; // of roots
};
