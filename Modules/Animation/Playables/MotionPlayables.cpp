/*
 * Three playables that let their inputs produce root motion first and then rewrite the root part
 * of the output in place: one puts an offset before it, one turns the animated transform into a
 * motion per step, one divides scale out. Root values are found through context.rootValues, where
 * -1 means there is no such value, and the output's mask tells which were written.
 * AnimationMotionXToDeltaPlayable also carries m_Previous and m_HasPrevious from step to step, so
 * its result depends on the steps before.
 */
#include "Modules/Animation/Playables/MotionPlayables.h"

#include "Modules/Animation/AnimationScriptingClasses.h"
#include "Modules/Animation/Data/XformConversion.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"

// A playable matches its own scripting class as well as whatever AnimationPlayable accepts.
#define DEFINE_SCRIPTING_TYPE(Class, member)                                                                           \
    ScriptingClassPtr Class::GetScriptingType() const                                                                  \
    {                                                                                                                  \
        return GetAnimationScriptingClasses().member;                                                                  \
    }                                                                                                                  \
    bool Class::IsOfType(ScriptingClassPtr type) const                                                                 \
    {                                                                                                                  \
        return type == GetAnimationScriptingClasses().member || AnimationPlayable::IsOfType(type);                     \
    }
DEFINE_SCRIPTING_TYPE(AnimationOffsetPlayable, animationOffsetPlayable)
DEFINE_SCRIPTING_TYPE(AnimationMotionXToDeltaPlayable, animationMotionXToDeltaPlayable)
DEFINE_SCRIPTING_TYPE(AnimationRemoveScalePlayable, animationRemoveScalePlayable)

/// The transform of the object itself. Parts that nobody has written are those of `fallback`.
static xform GetRootValues(const AnimatorEvaluationContext& context, const AnimationNodeOutput& output,
                           const xform& fallback)
{
    const ValueTQS& tqs = context.rootValues;
    // The parts are decided one by one: with only a position written, the rotation is the
    // fallback's. The scale is the fallback's in any case.
    xform root = fallback;
    if (tqs.position != -1 && output.mask.m_PositionValues[tqs.position])
        root.t = output.values.m_PositionValues[tqs.position];
    if (tqs.quaternion != -1 && output.mask.m_QuaternionValues[tqs.quaternion])
        root.q = output.values.m_QuaternionValues[tqs.quaternion];
    return root;
}

// GetRootValues cannot tell a fallback from a written value, so callers that must know ask here.
// One written part is enough.
static bool HasRootValues(const AnimatorEvaluationContext& context, const AnimationNodeOutput& output)
{
    const ValueTQS& tqs = context.rootValues;
    return (tqs.position != -1 && output.mask.m_PositionValues[tqs.position]) ||
           (tqs.quaternion != -1 && output.mask.m_QuaternionValues[tqs.quaternion]);
}

// The mask is set along with each value, as readers such as GetRootValues skip values that are not
// marked. The scale of `root` is not stored.
static void SetRootValues(const AnimatorEvaluationContext& context, const xform& root, AnimationNodeOutput& output)
{
    const ValueTQS& tqs = context.rootValues;
    if (tqs.position != -1)
    {
        output.values.m_PositionValues[tqs.position] = root.t;
        output.mask.m_PositionValues[tqs.position] = true;
    }
    if (tqs.quaternion != -1)
    {
        output.values.m_QuaternionValues[tqs.quaternion] = root.q;
        output.mask.m_QuaternionValues[tqs.quaternion] = true;
    }
}

// A divisor for motion; 1 leaves the motion of avatars that are not human unchanged.
static float GetHumanScale(const AnimatorEvaluationContext& context)
{
    return context.avatar->IsHuman() ? context.avatar->m_Human->m_Scale : 1;
}

// --- Offset ---

void AnimationOffsetPlayable::ProcessRootMotion(const AnimatorEvaluationContext& context,
                                                const AnimationPassInput& input, AnimationNodeOutput& output)
{
    AnimationPlayable::ProcessRootMotion(context, input, output);
    // The offset is the outer factor, so its rotation also turns the root's position around the
    // offset's origin. An unrotated offset of (0, 0, 5) takes a root at (1, 0, 0) to (1, 0, 5).
    // The result is marked as written even if no input wrote a root.
    SetRootValues(context, xform{ToLanes(position), ToLanes(rotation)} * GetRootValues(context, output, {}), output);
}

// --- From the transform to motion ---

/// Drives the object's own transform, so that every animator that plays it has values for it.
static AnimationClip* GetRootClip()
{
    // One clip is shared by all callers, and it is made again if the pointer no longer leads to an
    // object.
    static PPtr<AnimationClip> s_Clip;
    if (AnimationClip* clip = s_Clip)
        return clip;
    auto* clip = CreateEngineObject<AnimationClip>(kHiddenAndNeverSaved);
    AnimationCurveVec3 positions;
    // The keys' values do not become motion here: the clip is only collected, for the position and
    // rotation curves it has.
    positions.AddKey({0, Vector3f::kZero});
    positions.AddKey({1, Vector3f::kOne});
    clip->AddPositionCurve(positions, "");
    AnimationCurveQuat rotations;
    rotations.AddKey({0, Quaternionf::kIdentity});
    rotations.AddKey({1, Quaternionf(1, 1, 1, 1)});
    clip->AddRotationCurve(rotations, "");
    clip->GenerateMuscleClip();
    s_Clip = clip;
    return clip;
}

void AnimationMotionXToDeltaPlayable::CollectAnimationClips(dynamic_array<AnimationClip*>& clips)
{
    clips.push_back(GetRootClip());
    AnimationPlayable::CollectAnimationClips(clips);
}

void AnimationMotionXToDeltaPlayable::ProcessRootMotion(const AnimatorEvaluationContext& context,
                                                        const AnimationPassInput& input, AnimationNodeOutput& output)
{
    // The caller's request stays as it is; only the inputs are told to deliver the transform. An
    // AnimationRemoveScalePlayable among them then rescales the root position, which is read
    // below, and not the delta.
    AnimationPassInput sourceInput = input;
    sourceInput.needsRootTransform = true;
    AnimationPlayable::ProcessRootMotion(context, sourceInput, output);
    // Parts that the animation leaves out come from where the object is now, so in absolute mode
    // they add no movement.
    const xform root = GetRootValues(context, output, GetLocalXform(context.transform));
    if (input.needsRootMotion)
        WriteMotion(context, input, root, output);
    else if (!isAbsolute && HasRootValues(context, output))
        AnchorTransform(context, root, output);
}

void AnimationMotionXToDeltaPlayable::ProcessAnimation(const AnimatorEvaluationContext& context,
                                                       const AnimationPassInput& input, AnimationNodeOutput& output)
{
    // The same request as in ProcessRootMotion, so that the inputs work on the same terms in both
    // passes.
    AnimationPassInput sourceInput = input;
    sourceInput.needsRootTransform = true;
    AnimationPlayable::ProcessAnimation(context, sourceInput, output);
}

void AnimationMotionXToDeltaPlayable::AnchorTransform(const AnimatorEvaluationContext& context, const xform& root,
                                                      AnimationNodeOutput& output)
{
    // In this path m_Previous is an anchor that is set once and then kept, whereas WriteMotion
    // stores the last root in it.
    if (!std::exchange(m_HasPrevious, true))
    {
        const xform local = GetLocalXform(context.transform);
        const Float4 scale = local.s * TransformMath::InvertScale(local.s); // 1, or 0 where there is no extent
        const Float4 back = QuatConjugate(root.q);
        // Chosen so that anchor * root gives the object's present place, and the animation goes on
        // from there. Without rotation, an object at x = 10 and a root at x = 3 give an anchor of
        // 7; a later root at 4 puts the object at 11.
        m_Previous = {local.t + QuatRotate(local.q, scale * QuatRotate(back, -root.t)), QuatMul(local.q, back), scale};
    }
    SetRootValues(context, m_Previous * root, output);
}

void AnimationMotionXToDeltaPlayable::WriteMotion(const AnimatorEvaluationContext& context,
                                                  const AnimationPassInput& input, const xform& root,
                                                  AnimationNodeOutput& output)
{
    xform previous = m_Previous, current = root;
    current.s = GetLocalXform(context.transform).s;
    // Remembers whether this step had values and yields what the last one had. A step without
    // values thus breaks the chain, and the next one with values starts anew.
    const bool hadPrevious = std::exchange(m_HasPrevious, HasRootValues(context, output));
    if (isAbsolute)
    {
        // The motion starts from where the object really is, not from the last root, so it leads
        // to the animated place even if something else has moved the object. Both ends are taken
        // to world space.
        const xform above = GetParentWorldXform(context.transform);
        previous = above * GetLocalXform(context.transform);
        current = above * current;
    }
    else if (!hadPrevious)
    {
        // Kept as the start for the next step: roots at 5 and then 5.2 give no motion first and
        // 0.2 afterwards.
        m_Previous = current;
        return output.ResetMotion(); // the way since the clip's start is not the motion of this step
    }
    // Without root values the motion that the inputs produced is left alone.
    if (!m_HasPrevious)
        return;
    xform delta = RelativeTo(previous, current);
    // Only the position is divided: 1.8 at a human scale of 0.9 is written as 2.
    delta.t /= GetHumanScale(context);
    MotionOutput& motion = output.motion;
    motion.deltaTime = input.deltaTime;
    motion.SetDelta(delta);
    motion.motionX = {};
    // It gets exactly there: neither gravity nor a foot that stands leads it elsewhere. The feet stay, for mixes with a
    // motion that follows them.
    motion.gravityWeight = motion.planarWeight = 0;
    output.hasRootMotion = true;
    // In absolute mode `current` is in world space by now, so the root as animated is stored
    // instead.
    m_Previous = isAbsolute ? root : current;
}

// --- Scale ---

void AnimationRemoveScalePlayable::ProcessRootMotion(const AnimatorEvaluationContext& context,
                                                     const AnimationPassInput& input, AnimationNodeOutput& output)
{
    AnimationPlayable::ProcessRootMotion(context, input, output);
    if (!input.needsRootMotion)
        return;
    const float humanScale = GetHumanScale(context);
    // Applies to both cases below, even if no root position was written.
    output.motion.gravityWeight = 0;
    // Without a request for the transform the result is the delta, which is divided by the human
    // scale alone. With one, the root position itself is rescaled, by the object's own scale as
    // well.
    if (!input.needsRootTransform)
    {
        output.motion.deltaPosition /= humanScale;
        return;
    }
    const int32_t position = context.rootValues.position;
    // A position that nobody wrote holds nothing to rescale.
    if (position == -1 || !output.mask.m_PositionValues[position])
        return;
    const Float4 scale = GetLocalXform(context.transform).s * humanScale;
    // A scale of 0 is replaced by 1 to avoid dividing by zero. With an object scale of 2 and a
    // human scale of 1, a position of 6 becomes 3.
    output.values.m_PositionValues[position] /= scale == 0 ? Splat(1) : scale;
}
