#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Transform/ComponentTypeInterests.h"
#include "Runtime/Transform/TransformAccess.h"

/// How the tree of transforms can change around one of them.
enum TransformHierarchyChange : uint32_t
{
    kHierarchyChangeStorage = 1,  ///< it lies in another hierarchy, or in another slot
    kHierarchyChangeChildren = 2, ///< children came, left or changed places, its own or below
    kHierarchyChangeParent = 4,   ///< it or an ancestor has another parent
    kHierarchyChangeDestroyed = 8,
    kHierarchyChangeReplaced = 16, ///< by a transform of another class on the same game object
    kHierarchyChangeCleared = 32,
};

/// The number of a system, and of its bit in every mask; -1 means none.
using TransformHierarchySystemHandle = int32_t;
constexpr int32_t kMaxTransformHierarchySystems = 31;

/// The transforms that changed and are watched. The array lasts as long as the call.
using TransformHierarchyChangeCallback = void (*)(const TransformAccess* transforms, uint32_t count);

/// Tells at once when the tree changes around watched transforms: for those who keep a place in a hierarchy, or know
/// an ancestor or a descendant.
///
///     s_Handle = dispatch.RegisterSystem("SortingGroup", kHierarchyChangeParent, &OnParentChanged);
///     dispatch.SetSystemInterested(access, s_Handle, true);
///
/// Moves and values are the TransformChangeDispatch's. Main thread only; the jobs of a hierarchy are complete when it
/// is passed here.
class TransformHierarchyChangeDispatch
{
public:
    static void InitializeClass();
    static void CleanupClass();
    static TransformHierarchyChangeDispatch& Get() { return *s_Instance; }

    /// `changes` must not be 0. Returns the lowest free handle; -1, and an error in the log, when all are taken.
    TransformHierarchySystemHandle RegisterSystem(core::string_ref name, uint32_t changes,
                                                  TransformHierarchyChangeCallback callback);
    /// Watches the transforms of all game objects that get a component of the class from now on.
    TransformHierarchySystemHandle RegisterSystemForType(core::string_ref name, const NativeTypeRecord& type,
                                                         uint32_t changes, TransformHierarchyChangeCallback callback);
    /// The handle becomes -1; one that is -1 already does nothing.
    void UnregisterSystem(TransformHierarchySystemHandle& handle);
    uint32_t GetTypeSystemsMask() const { return m_TypeInterests.GetSystems(); }

    void SetSystemInterested(TransformAccess transform, TransformHierarchySystemHandle handle, bool interested);
    bool IsSystemInterested(TransformAccess transform, TransformHierarchySystemHandle handle) const;

    /// Works the interests out from the classes of the game object's components.
    void UpdateTransformInterests(TransformAccess transform);
    void OnComponentAdded(TransformAccess transform, const Component& component);
    void OnComponentRemoved(TransformAccess transform, const Component& component);

    // Each system is called once, with all its transforms.
    void NotifyTransform(TransformAccess transform, uint32_t changes);
    /// Tells the transform first, the root last.
    void NotifyAncestors(TransformAccess transform, uint32_t changes);
    /// Tells the systems of the transforms in the order of the hierarchy.
    void NotifySubtree(TransformAccess transform, uint32_t changes);

private:
    struct System
    {
        uint32_t changes = 0; // 0: free
        TransformHierarchyChangeCallback callback = nullptr;
        core::string name;
    };

    template <class ForEachTransform>
    void Notify(uint32_t changes, uint32_t count, ForEachTransform forEachTransform);

    static TransformHierarchyChangeDispatch* s_Instance;

    System m_Systems[kMaxTransformHierarchySystems];
    ComponentTypeInterests<uint32_t> m_TypeInterests;
};
