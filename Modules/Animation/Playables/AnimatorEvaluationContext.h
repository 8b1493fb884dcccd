#pragma once

#include "Modules/Animation/Avatar/AnimationNodeOutput.h"
#include "Modules/Animation/Avatar/AvatarConstant.h"
#include "Modules/Animation/ClipBuilding/ClipBindingSet.h"
#include "Runtime/Transform/TransformAccess.h"

class Animator;
class AnimatorHandleBindings;

/// The data that an animator gives to its playables when it binds them. They are good until it unbinds them.
struct AnimatorEvaluationContext
{
    const ClipCurveMap* FindClip(const AnimationClip* clip) const;

    uint32_t version = 0;                       ///< no two have the same
    const ValueArrayConstant* layout = nullptr; ///< of all outputs: that of the clips, maybe without its end
    const ValueArray* defaultValues = nullptr;
    const AvatarConstant* avatar = nullptr;
    const ClipBindingSet* clips = nullptr;
    std::span<const ValueTQS> skeletonValues; ///< for each of the avatar's nodes
    ValueTQS rootValues;                      ///< of the animated object itself
    bool needsConstantCurves = true;          ///< else clips need only be evaluated as far as their map says
    TransformAccess transform;                ///< of the animated object
    Animator* animator = nullptr;
    const AnimatorHandleBindings* handles = nullptr; ///< what jobs of scripts reach. Null when there is nothing
};

/// The settings of one pass. Mixers change them from input to input.
struct AnimationPassInput
{
    /// The values that stay where a clip drives nothing.
    const ValueArray& GetDefaults(const AnimatorEvaluationContext& context) const
    {
        return defaultValues ? *defaultValues : *context.defaultValues;
    }

    float deltaTime = 0;
    int32_t targetBodyPart = -1; ///< asks where this part of the body is at the target time
    float targetTime = 0;
    bool needsRootMotion = false;
    /// The motion goes into the values of the object's own transform. See AnimationMotionXToDeltaPlayable.
    bool needsRootTransform = false;
    bool needsGoals = false;                     ///< asks where hands and feet are, also for clips that don't say it
    const ValueArrayMask* earlyFloats = nullptr; ///< floats that the root motion pass evaluates, too; null for none

    bool isAdditive = false;
    HumanPoseMask humanMask = FullHumanPoseMask();
    const ValueArray* defaultValues = nullptr;  ///< in place of the context's
    const ValueArray* previousValues = nullptr; ///< what layers below have made, for states that leave it as it is
};
