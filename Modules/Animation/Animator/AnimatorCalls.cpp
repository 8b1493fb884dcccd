/*
 * Registers native functions under the names by which scripts reach an animator. BindAnimatorCalls
 * runs four groups in turn: settings, playing and recording, motion, and the human pose. Many
 * names lead straight to Animator methods. The others go through small static adapters that fetch
 * the avatar, its instance or the target match from the animator at the time of the call, answer
 * with a neutral value where that is missing, and convert between script types and SIMD lanes.
 * Nothing is stored here: what scripts set lands in the animator or in its avatar instance.
 */
#include "Modules/Animation/AnimationCalls.h"
#include "Modules/Animation/Animator/Animator.h"
#include "Modules/Animation/Avatar/Avatar.h"
#include "Modules/Animation/Data/XformConversion.h"
#include "Modules/Animation/Human/HumanMuscles.h"
#include "Runtime/Director/PlayableArguments.h"
#include "Runtime/Transform/Transform.h"

#define ANIMATOR "QuarnEngine.Animator"
// Joins adjacent string literals at compile time, so CALL("Update") is the class name, "::" and
// "Update" in one constant. The argument must therefore be a literal, not a variable.
#define CALL(name) ANIMATOR "::" name

static void BindSettings()
{
    // Getter and setter are template arguments, so each pair gets its own binding at compile time.
    // A property given a getter alone, such as hasTransformHierarchy below, has no setter.
    BindProperty<&Animator::GetRuntimeAnimatorController, &Animator::SetRuntimeAnimatorController>(
        ANIMATOR, "runtimeAnimatorController");
    BindProperty<&Animator::GetAvatar, &Animator::SetAvatar>(ANIMATOR, "avatar");
    BindProperty<&Animator::GetUpdateMode, &Animator::SetUpdateMode>(ANIMATOR, "updateMode");
    BindProperty<&Animator::GetCullingMode, &Animator::SetCullingMode>(ANIMATOR, "cullingMode");
    BindProperty<&Animator::GetSpeed, &Animator::SetSpeed>(ANIMATOR, "speed");
    BindProperty<&Animator::GetLogWarnings, &Animator::SetLogWarnings>(ANIMATOR, "logWarnings");
    BindProperty<&Animator::GetFireEvents, &Animator::SetFireEvents>(ANIMATOR, "fireEvents");
    BindProperty<&Animator::GetApplyRootMotion, &Animator::SetApplyRootMotion>(ANIMATOR, "applyRootMotion");
    BindProperty<&Animator::GetLinearVelocityBlending, &Animator::SetLinearVelocityBlending>(ANIMATOR,
                                                                                             "linearVelocityBlending");
    BindProperty<&Animator::GetStabilizeFeet, &Animator::SetStabilizeFeet>(ANIMATOR, "stabilizeFeet");
    BindProperty<&Animator::GetKeepAnimatorStateOnDisable, &Animator::SetKeepAnimatorStateOnDisable>(
        ANIMATOR, "keepAnimatorStateOnDisable");
    BindProperty<&Animator::GetWriteDefaultValuesOnDisable, &Animator::SetWriteDefaultValuesOnDisable>(
        ANIMATOR, "writeDefaultValuesOnDisable");
    BindProperty<&Animator::GetAllowConstantClipSamplingOptimization,
                 &Animator::SetAllowConstantClipSamplingOptimization>(ANIMATOR,
                                                                      "allowConstantClipSamplingOptimization");
    BindProperty<&Animator::HasTransformHierarchy>(ANIMATOR, "hasTransformHierarchy");

    BindProperty<&Animator::IsInitialized>(ANIMATOR, "isInitialized");
    BindProperty<&Animator::HasBoundPlayables>(ANIMATOR, "hasBoundPlayables");
    BindProperty<[](Animator& self) { return self.GetAvatarConstant() != nullptr; }>(ANIMATOR, "isOptimizable");
    // The avatar is looked up at each call, since it can be exchanged through the property above.
    // Without one the answers are neutral: false here, 0 for the feet heights, and 1 for the
    // scale, so that lengths multiplied by it stay as they are.
    BindProperty<[](Animator& self) { return self.GetAvatar() && self.GetAvatar()->IsHuman(); }>(ANIMATOR, "isHuman");
    BindProperty<[](Animator& self) { return self.GetAvatar() && self.GetAvatar()->HasRootMotion(); }>(ANIMATOR,
                                                                                                       "hasRootMotion");
    BindProperty<[](Animator& self) { return self.GetAvatar() ? self.GetAvatar()->GetHumanScale() : 1; }>(ANIMATOR,
                                                                                                          "humanScale");
    BindProperty<[](Animator& self) { return self.GetAvatar() ? self.GetAvatar()->GetFeetBottomHeight(true) : 0; }>(
        ANIMATOR, "leftFeetBottomHeight");
    BindProperty<[](Animator& self) { return self.GetAvatar() ? self.GetAvatar()->GetFeetBottomHeight(false) : 0; }>(
        ANIMATOR, "rightFeetBottomHeight");
    // Takes a pointer where its neighbours take a reference, so that a null animator can be
    // answered with false before any method is called on it.
    BindProperty<[](Animator* self) { return self && self->SupportsOnAnimatorMove(); }>(ANIMATOR,
                                                                                        "supportsOnAnimatorMove");
    BindInternalCall<&Animator::GetStats>(CALL("GetStats"));
}

static void BindPlaying()
{
    BindInternalCall<&Animator::Update>(CALL("Update"));
    BindInternalCall<&Animator::EvaluateController>(CALL("EvaluateController"));
    BindInternalCall<&Animator::Rebind>(CALL("Rebind"));
    BindInternalCall<&Animator::WriteDefaultValues>(CALL("WriteDefaultValues"));
    BindInternalCall<&Animator::ClearInternalControllerPlayable>(CALL("ClearInternalControllerPlayable"));
    // The handle goes back through the pointer, which is written in both cases. A graph that is no
    // longer valid, or never was, is replaced by an empty handle, so scripts don't get a stale
    // one.
    BindInternalCall(CALL("GetCurrentGraph"), [](Animator& self, PlayableGraphHandle* graph)
                     { *graph = self.GetOwnGraph().IsValid() ? self.GetOwnGraph() : PlayableGraphHandle(); });
    // These names stay callable but do nothing. The function takes the bare script object instead
    // of an Animator, as it needs nothing from it.
    for (const char* name : {CALL("OnUpdateModeChanged"), CALL("OnCullingModeChanged"), CALL("WriteDefaultPose")})
        BindInternalCall(name, [](ScriptingObjectPtr) {});

    BindInternalCall<&Animator::StartRecording>(CALL("StartRecording"));
    BindInternalCall<&Animator::StopRecording>(CALL("StopRecording"));
    BindInternalCall<&Animator::StartPlayback>(CALL("StartPlayback"));
    BindInternalCall<&Animator::StopRecording>(CALL("StopPlayback"));
    BindProperty<&Animator::GetRecorderMode>(ANIMATOR, "recorderMode");
    BindInternalCall(CALL("GetRecorderStartTime"), [](Animator& self) { return self.GetRecorder().GetStartTime(); });
    BindInternalCall(CALL("GetRecorderStopTime"), [](Animator& self) { return self.GetRecorder().GetStopTime(); });
    BindProperty<&Animator::GetPlaybackTime, &Animator::SetPlaybackTime>(ANIMATOR, "playbackTime");
}

// --- Motion ---

static float GetPivotWeight(Animator& animator)
{
    // The weight is part of the avatar instance's memory, so it reads as 0 as long as there is no
    // instance.
    const AvatarInstance* avatar = animator.GetAvatarInstance();
    return avatar ? avatar->memory.pivotWeight : 0;
}

/// Position or rotation of where something stands. `kFind` gives null when there is nothing.
template <auto kFind, auto kPart, class T>
static T GetPart(Animator& animator)
{
    // What to find and which part to take are template arguments, which makes each combination a
    // plain function that BindProperty can accept. If nothing is found, an empty Float4 passes
    // through the same conversion.
    const xform* x = kFind(animator);
    return ToScriptValue<T>(x ? x->*kPart : Float4{});
}
template <auto kFind, auto kPart, class T>
static void SetPart(Animator& animator, const T& value)
{
    // Overwrites one part in place: setting the position leaves the rotation alone, and the other
    // way round. With nothing to write to, the value is dropped without an error.
    if (xform* x = kFind(animator))
        x->*kPart = ToLanes(value);
}
static xform* FindRoot(Animator& animator)
{
    // The result points into the avatar instance, so a write through it changes the animator's
    // state directly. Look it up again for each access and don't keep it, since it lives no longer
    // than the instance.
    AvatarInstance* avatar = animator.GetAvatarInstance();
    return avatar ? &avatar->memory.avatarX : nullptr;
}
static xform* FindBody(Animator& animator)
{
    // Asks for the human instance, unlike FindRoot. An animator without one therefore has a root
    // to read and set, but no body.
    AvatarInstance* human = animator.GetHumanInstance();
    return human ? &human->placedPose.m_RootX : nullptr;
}

static bool IsRootDrivenByCurves(Animator& animator)
{
    // An index of -1 means that no value drives that part. Either one is enough: position 3 with
    // quaternion -1 gives true. Driven scale alone doesn't count, and without bindings the answer
    // is false.
    const AnimatorBindings* bindings = animator.GetBindings();
    return bindings && (bindings->GetRootValues().position != -1 || bindings->GetRootValues().quaternion != -1);
}

static float GetGravityWeight(Animator& animator)
{
    const AvatarInstance* human = animator.GetHumanInstance();
    return human ? human->output->motion.gravityWeight : 0;
}

/// The rotation of a hand or foot, as its joint has it.
static Quaternionf GetTargetRotation(Animator& animator)
{
    const Quaternionf& rotation = animator.GetMotion().targetRotation;
    const AvatarInstance* avatar = animator.GetAvatarInstance();
    // Turns the body part into a goal index: kFirstTargetGoal + 2 becomes 2. Parts before the
    // first goal come out negative, and a missing avatar gives -1, so both take the early return
    // below, where the rotation needs no conversion.
    const int32_t goal = avatar ? avatar->input.targetBodyPart - kFirstTargetGoal : -1;
    if (goal < 0 || goal >= kHumanGoalCount)
        return rotation;
    // Multiplies the goal's axis rotation on the right, as GetGoalRotation does, so both report
    // hands and feet in the same axes. Normalizing removes the error that the product adds to the
    // length.
    return ToQuaternion(QuatNormalizeSafe(QuatMul(ToLanes(rotation), HumanGetGoalAxisRotation(goal))));
}

static void MatchTarget(Animator& self, const Vector3f& position, const Quaternionf& rotation, int32_t bodyPart,
                        const TargetMatchWeights& weights, float startTime, float targetTime, bool completes)
{
    // Scripts pass the values one by one, while the animator takes them as one aggregate. They are
    // matched by position, so their order here must follow the order of its members.
    self.MatchTarget({position, rotation, bodyPart, weights, startTime, targetTime}, completes);
}

static void BindMotion()
{
    // These lambdas return by value, so a script gets a copy and can't change the animator's
    // motion through it.
    BindProperty<[](Animator& self) { return self.GetMotion().deltaPosition; }>(ANIMATOR, "deltaPosition");
    BindProperty<[](Animator& self) { return self.GetMotion().deltaRotation; }>(ANIMATOR, "deltaRotation");
    BindProperty<[](Animator& self) { return self.GetMotion().velocity; }>(ANIMATOR, "velocity");
    BindProperty<[](Animator& self) { return self.GetMotion().angularVelocity; }>(ANIMATOR, "angularVelocity");
    BindProperty<[](Animator& self) { return self.GetMotion().pivotPosition; }>(ANIMATOR, "pivotPosition");
    BindProperty<[](Animator& self) { return self.GetMotion().targetPosition; }>(ANIMATOR, "targetPosition");
    BindProperty<&GetTargetRotation>(ANIMATOR, "targetRotation");
    // Getter and setter must name the same finder and the same part, or a script would read back
    // something other than what it set.
    BindProperty<&GetPart<&FindRoot, &xform::t, Vector3f>, &SetPart<&FindRoot, &xform::t, Vector3f>>(ANIMATOR,
                                                                                                     "rootPosition");
    BindProperty<&GetPart<&FindRoot, &xform::q, Quaternionf>, &SetPart<&FindRoot, &xform::q, Quaternionf>>(
        ANIMATOR, "rootRotation");
    BindProperty<&GetPart<&FindBody, &xform::t, Vector3f>, &SetPart<&FindBody, &xform::t, Vector3f>>(
        ANIMATOR, "bodyPositionInternal");
    BindProperty<&GetPart<&FindBody, &xform::q, Quaternionf>, &SetPart<&FindBody, &xform::q, Quaternionf>>(
        ANIMATOR, "bodyRotationInternal");
    BindProperty<&IsRootDrivenByCurves>(ANIMATOR, "isRootPositionOrRotationControlledByCurves");
    BindProperty<&GetGravityWeight>(ANIMATOR, "gravityWeight");
    BindProperty<&GetPivotWeight>(ANIMATOR, "pivotWeight");
    BindProperty<&Animator::GetFeetPivotActive, &Animator::SetFeetPivotActive>(ANIMATOR, "feetPivotActive");
    BindProperty<&Animator::GetLayersAffectMassCenter, &Animator::SetLayersAffectMassCenter>(ANIMATOR,
                                                                                             "layersAffectMassCenter");
    BindInternalCall<&Animator::ApplyBuiltinRootMotion>(CALL("ApplyBuiltinRootMotion"));

    BindInternalCall<&Animator::SetTarget>(CALL("SetTarget"));
    BindInternalCall<&MatchTarget>(CALL("MatchTarget_Injected"));
    // With `completes` the match is brought to its end at once; otherwise it is just stopped.
    BindInternalCall(CALL("InterruptMatchTarget"), [](Animator& self, bool completes)
                     { completes ? self.GetTargetMatch().FinishNow() : self.GetTargetMatch().Stop(); });
    BindProperty<[](Animator& self) { return self.GetTargetMatch().IsRunning(); }>(ANIMATOR, "isMatchingTarget");
}

// --- What scripts change of a human's pose. Without one, or with a number that doesn't exist, nothing happens. ---

static HumanGoal* FindGoal(Animator& animator, int32_t index)
{
    AvatarInstance* human = animator.GetHumanInstance();
    // The one range check for goal numbers, which come from scripts unchecked. Goal and hint
    // functions all go through here before they touch the array, so a new one should too. Valid
    // are 0 to kHumanGoalCount - 1.
    return human && index >= 0 && index < kHumanGoalCount ? &human->placedPose.m_GoalArray[index] : nullptr;
}

template <auto kField>
static auto GetGoalValue(Animator& animator, int32_t index)
{
    // One template serves the position, rotation and hint weights, as the field is a template
    // argument. The 0 for a missing goal takes on the field's type if that is float, and so does
    // the deduced return type.
    const HumanGoal* goal = FindGoal(animator, index);
    return goal ? goal->*kField : 0;
}
template <auto kField>
static void SetGoalValue(Animator& animator, int32_t index, float value)
{
    if (HumanGoal* goal = FindGoal(animator, index))
        goal->*kField = value;
}

/// Looks from where the body is towards that point; the weights are shares of the first.
static void SetLookAtWeight(Animator& animator, float weight, float body, float head, float eyes, float clamp)
{
    if (AvatarInstance* human = animator.GetHumanInstance())
        human->placedPose.m_LookAtWeight = Float4{clamp, body * weight, head * weight, eyes * weight};
}

static void SetBoneLocalRotation(Animator& animator, int32_t bone, const Quaternionf& rotation)
{
    // Has to come before the instance is fetched: a script may set a bone before the animator has
    // been initialized, and the rotation would otherwise find no human to go to.
    if (!animator.IsInitialized())
        animator.Initialize();
    AvatarInstance* human = animator.GetHumanInstance();
    // -1 stands for both a missing human and a bone that this human lacks, so the single test
    // below covers the two cases.
    const int32_t node = human ? human->constant.m_Human->FindNode(bone) : -1;
    if (node != -1)
        human->SetBoneRotation(node, ToLanes(rotation));
}

static Vector3f GetGoalPosition(Animator& self, int32_t index)
{
    const HumanGoal* goal = FindGoal(self, index);
    return goal ? ToVector(goal->m_X.t) : Vector3f::kZero;
}

static void SetGoalPosition(Animator& self, int32_t index, const Vector3f& position)
{
    if (HumanGoal* goal = FindGoal(self, index))
        goal->m_X.t = ToLanes(position);
}

/// Scripts see the rotations of the joints.
static Quaternionf GetGoalRotation(Animator& self, int32_t index)
{
    // The index is used for the axis rotation only once a goal has been found, so it has passed
    // the range check in FindGoal by then.
    const HumanGoal* goal = FindGoal(self, index);
    return goal ? ToScriptValue<Quaternionf>(QuatMul(goal->m_X.q, HumanGetGoalAxisRotation(index)))
                : Quaternionf::kIdentity;
}

static void SetGoalRotation(Animator& self, int32_t index, const Quaternionf& rotation)
{
    if (HumanGoal* goal = FindGoal(self, index))
        goal->m_X.q = QuatNormalizeSafe(QuatMul(ToLanes(rotation), QuatConjugate(HumanGetGoalAxisRotation(index))));
}

static Vector3f GetHintPosition(Animator& self, int32_t index)
{
    // A hint is stored in the entry of its goal, so it shares the goal's numbering and range
    // check.
    const HumanGoal* goal = FindGoal(self, index);
    return goal ? ToVector(goal->m_HintT) : Vector3f::kZero;
}

static void SetHintPosition(Animator& self, int32_t index, const Vector3f& position)
{
    // Moves the hint but leaves its weight alone, which has a call of its own; the same holds for
    // goal positions and rotations.
    if (HumanGoal* goal = FindGoal(self, index))
        goal->m_HintT = ToLanes(position);
}

static void SetLookAtPosition(Animator& self, const Vector3f& position)
{
    // Sets the point alone. How strongly body, head and eyes turn to it stays as SetLookAtWeight
    // left it.
    if (AvatarInstance* human = self.GetHumanInstance())
        human->placedPose.m_LookAtPosition = ToLanes(position);
}

static void BindHuman()
{
    BindInternalCall<&GetGoalPosition>(CALL("GetGoalPosition_Injected"));
    BindInternalCall<&SetGoalPosition>(CALL("SetGoalPosition_Injected"));
    BindInternalCall<&GetGoalRotation>(CALL("GetGoalRotation_Injected"));
    BindInternalCall<&SetGoalRotation>(CALL("SetGoalRotation_Injected"));
    BindInternalCall<&GetGoalValue<&HumanGoal::m_WeightT>>(CALL("GetGoalWeightPosition"));
    BindInternalCall<&SetGoalValue<&HumanGoal::m_WeightT>>(CALL("SetGoalWeightPosition"));
    BindInternalCall<&GetGoalValue<&HumanGoal::m_WeightR>>(CALL("GetGoalWeightRotation"));
    BindInternalCall<&SetGoalValue<&HumanGoal::m_WeightR>>(CALL("SetGoalWeightRotation"));
    BindInternalCall<&GetHintPosition>(CALL("GetHintPosition_Injected"));
    BindInternalCall<&SetHintPosition>(CALL("SetHintPosition_Injected"));
    BindInternalCall<&GetGoalValue<&HumanGoal::m_HintWeightT>>(CALL("GetHintWeightPosition"));
    BindInternalCall<&SetGoalValue<&HumanGoal::m_HintWeightT>>(CALL("SetHintWeightPosition"));
    BindInternalCall<&SetLookAtPosition>(CALL("SetLookAtPositionInternal_Injected"));
    BindInternalCall<&SetLookAtWeight>(CALL("SetLookAtWeightInternal"));
    BindInternalCall<&SetBoneLocalRotation>(CALL("SetBoneLocalRotationInternal_Injected"));
    BindInternalCall<&Animator::IsInIKPass>(CALL("IsInIKPass"));

    BindProperty<[](Animator& self) { return &self.GetAvatarRoot(); }>(ANIMATOR, "avatarRoot");
    BindInternalCall<&Animator::GetBoneTransform>(CALL("GetBoneTransformInternal"));
    // IsBoneTransform takes a reference, so a null transform must be answered with false before it
    // is dereferenced.
    BindInternalCall(CALL("IsBoneTransform"), [](Animator& self, Transform* transform)
                     { return transform && self.IsBoneTransform(*transform); });
}

// The one function here that other files can call; the rest are static. No group relies on what
// another has registered, so their order is free.
void BindAnimatorCalls()
{
    BindSettings();
    BindPlaying();
    BindMotion();
    BindHuman();
}
