#pragma once

#include "Modules/Animation/Avatar/AvatarConstant.h"
#include "Modules/Animation/Binding/BoundCurves.h"
#include "Modules/Animation/ClipBuilding/ClipBindingSet.h"
#include "Runtime/Transform/TransformBatchWriter.h"

class Transform;

/// The transforms that an animator moves, each by one of its values. Keeps where they are, since asking each one takes
/// long.
class BoundTransforms
{
public:
    void Add(BoundCurve&& curve) { m_Curves.Add(std::move(curve)); }
    /// Called when all are added: from here on, destroyed transforms are noticed.
    void Watch();
    const BoundCurves& GetCurves() const { return m_Curves; } ///< the targets of destroyed transforms are null

    /// Calls `write(slot, curve, its kind, its property index)` for all transforms of the hierarchy. Any thread that
    /// has the hierarchy for itself may call it.
    template <class Write>
    void ForEachIn(const TransformHierarchy& hierarchy, Write write) const
    {
        if (m_Curves.GetTargetCount() != m_TargetCount)
            ForgetDestroyed();
        for (size_t i = 0; i < m_Places.size(); ++i)
            if (Place& place = m_Places[i]; IsIn(hierarchy, place))
                write(place.slot, i, place.kind, place.propertyIndex);
    }

private:
    struct Place
    {
        Transform* transform;
        uint32_t slot; // when it was last written
        uint32_t kind : 4;
        uint32_t propertyIndex : 28;
    };
    static bool IsIn(const TransformHierarchy& hierarchy, Place& place)
    {
        return place.transform &&
               ((place.slot < hierarchy.capacity && hierarchy.transformPointers[place.slot] == place.transform) ||
                Find(hierarchy, place));
    }
    static bool Find(const TransformHierarchy& hierarchy, Place& place);
    void ForgetDestroyed() const;

    BoundCurves m_Curves;
    mutable size_t m_TargetCount = 0;                     // the number of targets when m_Places were last right
    mutable dynamic_array<Place> m_Places{kMemAnimation}; // in the order of the curves
};

class AnimatorBindings;
class KeptDefaultValues;

/// How an animator's transforms are bound.
struct AnimatorBindingOptions
{
    bool hasTransformHierarchy = true;       ///< false: only exposed transforms are left; the skeleton has the others
    bool dropsConstantCurves = true;         ///< leaves out curves that change nothing
    const KeptDefaultValues* kept = nullptr; ///< of an earlier binding, which left out the same curves
    const AnimatorBindings* last = nullptr;  ///< the previous binding, which knows the values before any animation
};

/// The transforms of an avatar's nodes that the avatar itself moves: the bones of a human, and what carries them.
/// Without a transform hierarchy, all that are left. Skinned meshes among these go where their root bone goes.
class AvatarTransforms
{
public:
    AvatarTransforms(Transform& root, const AvatarConstant& avatar, bool hasTransformHierarchy);

    /// The transform of a node, or null when there is none.
    Transform* GetTransform(int32_t node) const;
    bool Contains(const Transform& transform) const;

    /// Writes position and rotation of all nodes but the root, and the scale of some. Transforms that have left the
    /// hierarchy stay as they are. Any thread that has the hierarchy for itself may call it.
    void Write(const SkeletonPose& pose, TransformBatchWriter& writer,
               const dynamic_array<bool>* scaledNodes = nullptr) const;
    /// Reads the pose from the transforms.
    void Read(SkeletonPose& pose) const;

private:
    void Add(Transform& transform, int32_t node, int32_t poseNode);

    BoundTransforms m_Transforms;                      // the property index of each is its node
    dynamic_array<int32_t> m_PoseNodes{kMemAnimation}; // the node to which each transform belongs
};

/// Where the values go that an animator's clips drive, together with their layout and what they are by default. Targets
/// that are destroyed are left out from then on.
///
/// Made, and written except for transforms, on the main thread.
class AnimatorBindings
{
public:
    AnimatorBindings(std::shared_ptr<const ClipBindingSet> clips, Transform& root, const AvatarConstant& avatar,
                     const AnimatorBindingOptions& options);
    ~AnimatorBindings();
    AnimatorBindings(const AnimatorBindings&) = delete;

    const std::shared_ptr<const ClipBindingSet>& GetClips() const { return m_Clips; }
    /// The layout of the clips' values. Animators may leave out its end.
    const ValueArrayConstant& GetLayout() const { return *m_Layout; }
    ValueArray& GetDefaultValues() const { return *m_DefaultValues; }
    /// Takes over the default values of everything that both drive, whatever it shows now.
    void TakeDefaultValues(const AnimatorBindings& last);
    /// Takes over the default values of the original, for a clone. The clone may stand elsewhere.
    void TakeDefaultValues(const KeptDefaultValues& original) const;
    std::span<const ValueTQS> GetSkeletonValues() const { return m_SkeletonValues; }
    /// Without a transform hierarchy: the nodes that clips scale, directly or by an ancestor.
    const dynamic_array<bool>& GetScaledNodes() const { return m_ScaledNodes; }
    const ValueTQS& GetRootValues() const { return m_RootValues; } ///< of the animated object itself
    bool NeedsConstantCurves() const { return m_NeedsConstantCurves; }
    uint32_t GetTransformCount() const { return m_TransformCount; }

    // These only mark what has changed. Targets are told once for each run of changes.

    /// Writes everything but transforms. Scripts may hear of it: see Animator::PropertyWriting.
    void WriteProperties(const ValueArray& values) const;
    /// Transforms that have left the hierarchy stay as they are. Any thread that has the hierarchy for itself may call
    /// it.
    void WriteTransforms(const ValueArray& values, const Transform* excluded, TransformBatchWriter& writer) const;
    /// Writes where the object itself stands. If it moves on its own, only its scale is written.
    bool WriteRoot(const ValueArray& values, const TransformAccess& root, bool movesItself,
                   const TransformWriteOptions& options) const;

    /// Lists the renderers whose material properties are driven.
    void GetMaterialRenderers(dynamic_array<int32_t>& renderers) const;

private:
    class Builder;
    class LastTransforms;
    template <class Write>
    void WriteProperties(size_t first, size_t count, Write write) const;

    std::shared_ptr<const ClipBindingSet> m_Clips;
    HeapRuntimeAllocator m_Allocator{kMemAnimation};
    ValueArrayConstant* m_Layout = nullptr;
    ValueArray* m_DefaultValues = nullptr;
    dynamic_array<ValueTQS> m_SkeletonValues{kMemAnimation};
    dynamic_array<bool> m_ScaledNodes{kMemAnimation};
    ValueTQS m_RootValues;
    bool m_NeedsConstantCurves = true;
    uint32_t m_TransformCount = 0; // how many of the clips' transforms are written
    BoundCurves m_Properties;      // floats, ints and objects
    BoundTransforms m_Transforms;  // in the order of their values
};

/// Keeps the default values of a binding for a later one of the same clips.
class KeptDefaultValues
{
public:
    explicit KeptDefaultValues(const AnimatorBindings& bindings);
    ~KeptDefaultValues() { DestroyValueArray(m_Values, m_Allocator); }
    KeptDefaultValues(const KeptDefaultValues&) = delete;

    bool Fit(const AnimatorBindings& bindings) const
    {
        return bindings.GetClips() == m_Clips && bindings.GetTransformCount() == m_TransformCount;
    }
    const ValueArray& GetValues() const { return *m_Values; }
    const std::shared_ptr<const ClipBindingSet>& GetClips() const { return m_Clips; }
    uint32_t GetTransformCount() const { return m_TransformCount; }

private:
    std::shared_ptr<const ClipBindingSet> m_Clips;
    const uint32_t m_TransformCount;
    HeapRuntimeAllocator m_Allocator{kMemAnimation};
    ValueArray* m_Values;
};
