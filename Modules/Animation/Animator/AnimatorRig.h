#pragma once

#include "Modules/Animation/Animator/AnimatorBindings.h"
#include "Modules/Animation/Avatar/AvatarInstance.h"
#include "Modules/Animation/Playables/AnimatorEvaluationContext.h"
#include "Runtime/Math/Matrix4x4f.h"

class AnimationPlayable;

/// One of the playables that an animator plays, with the settings of its output.
struct AnimatorSource
{
    AnimationPlayable* playable;
    float weight;
    int32_t sortingOrder;
    bool buildsOnOthers; ///< starts from the result of the sources before it
};

/// An animated object with its avatar and, once clips are bound, all that playables need to be evaluated for it:
///
///     AnimatorRig rig(transform, root, avatar, true);
///     rig.Bind(clips, {});
///     ...                                      // playables get their memory for rig.context
///     rig.ReadRoot();
///     rig.ProcessRootMotion(sources, input);   // how the object moves; the rest of the frame can be left out
///     rig.ProcessAnimation(sources, input);
///     rig.WriteTransforms({});
///
/// The passes run on any thread that has the transform's hierarchy for itself; everything else on the main thread. The
/// avatar's data must live as long.
class AnimatorRig
{
public:
    /// Makes a rig whose avatar begins with the transform `root`. Without an avatar, clips drive transforms and
    /// properties all the same.
    AnimatorRig(Transform& animated, Transform& root, const AvatarConstant* avatar, bool hasTransformHierarchy);
    ~AnimatorRig();

    /// Binds the clips. With the default values of an earlier binding, it leaves out the same curves as that one.
    /// `last` tells what the objects were like before they were animated.
    void Bind(std::shared_ptr<const ClipBindingSet> clips, bool dropsConstantCurves,
              const KeptDefaultValues* kept = nullptr, const AnimatorBindings* last = nullptr);
    /// Gives up the binding, which is null if there was none. Memory that playables have for the context must be gone
    /// before.
    std::unique_ptr<AnimatorBindings> Unbind();
    /// Sets the default values to those of an earlier binding.
    void SetDefaultValues(const ValueArray& values);
    bool IsBound() const { return m_Bindings != nullptr; }
    const AnimatorBindings& GetBindings() const { return *m_Bindings; } ///< only while it is bound

    /// Reads where the object stands. RefreshAccess comes first, on the main thread, whenever transforms may have been
    /// moved about.
    void ReadRoot() { avatar.StandAt(GetRoot()); }
    xform GetRoot() const;
    void RefreshAccess();

    // The sources come in the order in which they lie over each other.

    void ProcessRootMotion(std::span<const AnimatorSource> sources, AnimationPassInput input);
    void ProcessAnimation(std::span<const AnimatorSource> sources, AnimationPassInput input);

    /// Writes all transforms but that of the object itself. Returns whether anything has changed: the hierarchy must be
    /// queued then.
    bool WriteTransforms(const TransformWriteOptions& options);
    /// Moves the object to where its avatar has got to.
    bool WriteRoot(const TransformWriteOptions& options) const;
    /// Writes the values that everything had before any clip was played.
    void WriteDefaultValues(bool keepsRoot, const TransformWriteOptions& options);
    /// The skeleton as it is shown, seen from `root`. Empty with a transform hierarchy.
    const dynamic_array<Matrix4x4f>& GetGlobalMatrices() const { return m_GlobalMatrices; }

    Transform& animated;
    Transform& root;
    const bool hasTransformHierarchy;
    AvatarInstance avatar;
    const AvatarTransforms transforms;
    AnimatorEvaluationContext context;

private:
    struct Mix;
    template <class Pass>
    void Process(std::span<const AnimatorSource> sources, AnimationPassInput& input, Pass pass);
    bool WriteExposedTransforms(const TransformWriteOptions& options);
    void UpdateGlobalPose();

    HeapRuntimeAllocator m_Allocator{kMemAnimation};
    std::unique_ptr<AnimatorBindings> m_Bindings;
    ValueArray* m_Shown = nullptr;         // what the object shows now, for clips that leave a part of it as it is
    std::unique_ptr<Mix> m_Mix;            // needed for several sources
    SkeletonPose* m_DefaultPose = nullptr; // of a human's transforms

    // Without a transform hierarchy
    SkeletonPose* m_Global = nullptr;
    dynamic_array<Matrix4x4f> m_GlobalMatrices{kMemAnimation}; // matrices, since bones below an uneven scale are skewed
};
