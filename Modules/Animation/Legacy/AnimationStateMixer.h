#pragma once

#include "Modules/Animation/Binding/BoundCurves.h"
#include "Modules/Animation/Legacy/AnimationState.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Math/Float4.h"

#include <memory>
#include <span>

struct TransformHierarchy;

using AnimationStateList = dynamic_array<std::unique_ptr<AnimationState>>;

/// Animates a tree of game objects by what the states of an Animation component say together. Higher layers take their
/// share of each value first, up to the whole; within a layer the weights decide:
///
///     if (mixer.NeedsBinding())
///         mixer.Bind(states, root);
///     if (mixer.WritePose(states, root, false))
///         root.PrepareHierarchyForChanges();
///     mixer.WriteProperties();     // may run scripts
///
/// The states are in the order of their layers. Main thread only.
class AnimationStateMixer
{
public:
    /// True at first, and when something animated has been destroyed.
    bool NeedsBinding() const { return !m_Curves || m_Curves->IsDirty(); }
    /// Finds what the states' curves drive below the root.
    void Bind(const AnimationStateList& states, Transform& root);
    /// Forgets the binding. Scripts may cause this while WriteProperties runs.
    void Unbind();
    /// Takes the animated properties away from the materials of renderers.
    void ReleaseMaterialProperties();

    /// Whether the states drive nothing but transforms of this hierarchy. If so, any thread that has it for itself may
    /// write the pose.
    bool DrivesOnly(const TransformHierarchy& hierarchy);
    /// Moves the transforms, and computes the properties. The root may be another one by now. Returns whether its
    /// hierarchy has changed: it must be queued then.
    bool WritePose(const AnimationStateList& states, const Transform& root, bool animatesPhysics);
    void WriteProperties();

private:
    struct PropertyValue
    {
        uint32_t curve; // in m_Curves
        float value;
    };
    /// A transform that only additive states drive must not start from what they made of it.
    struct AdditiveResult
    {
        Float4 before{}, after{};
    };
    /// The part of a curve that is needed in each frame, apart from the rest.
    struct AnimatedTransform
    {
        Transform* transform;
        uint32_t slot; // where the transform was last: asking it takes long
        uint32_t kind; // an AnimatedPropertyKind
    };
    using ActiveStates = std::span<AnimationState* const>;

    class Keys;
    class TransformWriter;

    template <class T, class Write>
    void ForEachValue(ActiveStates states, Write write);
    template <class T>
    void BlendPose(ActiveStates states, TransformWriter& writer);
    void BlendProperties(ActiveStates states);
    template <class T>
    void AddPose(ActiveStates states, TransformWriter& writer);

    template <class T>
    uint32_t GetFirst() const; // the first curve of this type
    template <class T>
    uint32_t GetEnd() const;

    std::unique_ptr<BoundCurves> m_Curves;                        // rotations, vectors, then numbers
    dynamic_array<AnimatedTransform> m_Transforms{kMemAnimation}; // of rotations and vectors
    uint32_t m_FirstVector = 0;
    uint32_t m_FirstNumber = 0;
    bool m_IsWriting = false;
    bool m_UnbindsAfterWriting = false;
    dynamic_array<PropertyValue> m_Values{kMemAnimation};
    core::hash_map<uint64_t, AdditiveResult> m_AdditiveResults; // by transform and kind
    dynamic_array<int32_t> m_MaterialRenderers{kMemAnimation};
};
