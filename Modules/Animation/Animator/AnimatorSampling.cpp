#include "Modules/Animation/Animator/Animator.h"
#include "Modules/Animation/Animator/PropertyWriting.h"
#include "Modules/Animation/Avatar/SkeletonValues.h"
#include "Modules/Animation/ClipEvaluation/ClipEvaluation.h"
#include "Modules/Animation/ClipEvaluation/ClipHumanPose.h"
#include "Modules/Animation/ClipEvaluation/ClipTransform.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Data/XformConversion.h"
#include "Modules/Animation/Human/HumanPoseOperations.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Transform/Transform.h"

/// Poses the rig as the clip does at this time. Returns where the clip places the object.
static RootMotionResult EvaluateSample(const ClipMuscleConstant& constant, float time, bool movesObject,
                                       AnimatorRig& rig)
{
    HeapRuntimeAllocator allocator(kMemAnimation);
    ClipMemory* memory = CreateClipMemory(*constant.m_Clip, allocator);
    dynamic_array<float> values(constant.m_Clip->GetCurveCount(), 0.0F, kMemTempAlloc);
    EvaluateClip(*constant.m_Clip, *memory, time, values.data());
    DestroyClipMemory(memory, allocator);

    const ClipCurveMap& map = rig.context.clips->clips[0];
    AnimationNodeOutput& output = *rig.avatar.output;
    CopyClipToValueArray(*rig.context.defaultValues, values.data(), map.curves, map.objects, output.values, output.mask,
                         false);

    const float length = constant.m_StopTime - constant.m_StartTime;
    ClipMuscleInput input;
    input.time = input.previousTime = length > 0 ? (time - constant.m_StartTime) / length : 0;
    const RootMotionReference reference =
        ComputeRootMotionReference(rig.context.rootValues, constant, values.data(), values.data(), map.curves);
    const bool isHuman = rig.avatar.constant.IsHuman();
    RootMotionResult root;
    EvaluateClipRootMotion(constant, input,
                           {.previousValues = values.data(),
                            .currentValues = values.data(),
                            .reference = ClipDrivesTransform(rig.context.rootValues, map.curves) ? &reference : nullptr,
                            .isHuman = isHuman},
                           output.motion, root);
    if (isHuman)
    {
        HumanPoseFromClip(constant, input, values.data(), root, *output.humanPose, false);
        HumanPoseCopy(*output.bodyPose, *output.humanPose);
    }
    else if (movesObject && rig.avatar.constant.HasRootMotionBone())
    {
        ReparentRootMotionBone(rig.avatar.constant, rig.context.skeletonValues, root.currentX, output.values);
    }
    return root;
}

bool Animator::SampleClip(AnimationClip& clip, float time)
{
    const AvatarConstant* constant = GetAvatarConstant();
    if (clip.IsLegacy() || m_IsWritingProperties || (!constant && !m_HasTransformHierarchy))
        return false;
    clip.EnsureMuscleClip();
    AnimatorRig rig(GetTransform(), GetAvatarRoot(), constant, m_HasTransformHierarchy);
    AnimationClip* const clips[] = {&clip};
    rig.Bind(BuildClipBindingSet(clips), false);

    const ClipMuscleConstant* muscleClip = clip.GetValidMuscleClip();
    AvatarInstance& avatar = rig.avatar;
    const bool movesObject = muscleClip && m_ApplyRootMotion && (avatar.constant.IsHuman() || clip.HasRootMotion());
    RootMotionResult root;
    if (muscleClip)
        root = EvaluateSample(*muscleClip, time, movesObject, rig);
    avatar.EvaluateHumanPose(true);
    avatar.ApplyHumanPose();

    if (muscleClip)
    {
        const PropertyWriting writing(*this);
        rig.GetBindings().WriteProperties(avatar.output->values);
    }
    rig.RefreshAccess(); // scripts may have moved it about
    const TransformWriteOptions options = GetWriteOptions();
    bool hasChanged = rig.WriteTransforms(options);
    if (muscleClip)
        hasChanged |= rig.GetBindings().WriteRoot(avatar.output->values, rig.context.transform, movesObject, options);
    if (movesObject)
    {
        const float scale = avatar.constant.IsHuman() ? avatar.constant.m_Human->m_Scale : 1;
        hasChanged |= rig.context.transform.SetLocalPositionAndRotation(
            ToVector(root.motionX.t * scale), ToQuaternion(QuatNormalizeSafe(root.motionX.q)), options);
    }
    if (hasChanged)
        rig.animated.PrepareHierarchyForChanges();
    return muscleClip;
}
