/*
 * Connects the script class for human streams with the native one. Each call is registered under
 * its script name and ends in a method of AnimationHumanStream, or in a field of the pose or goal
 * that the stream finds. Small templates cover the calls that differ only in value type, space or
 * field, so the table at the end picks a variant through template arguments. Values are converted
 * on the way: vectors and quaternions become lanes going in, and script types coming out.
 */
#include "Modules/Animation/AnimationCalls.h"
#include "Modules/Animation/Data/XformConversion.h"
#include "Modules/Animation/Streams/AnimationHumanStream.h"
#include "Runtime/Export/InternalCalls.h"

// Joined to the method name by the compiler, as neighbouring string literals are, so it has to end
// with the colons.
#define HUMAN "QuarnEngine.Animations.AnimationHumanStream::"

using HumanStream = AnimationHumanStream;

// Translations are vectors for scripts, rotations quaternions.

template <class T>
static constexpr HumanStream::Part kPart = std::is_same_v<T, Quaternionf> ? &xform::q : &xform::t;

// Positions are passed on as they are; only rotations need the normalizing of the overload below.
static Float4 FromScript(const Vector3f& value)
{
    return ToLanes(value);
}
// Scripts can pass a quaternion of any length, but a rotation has to be of unit length, so it is
// normalized before it reaches the pose.
static Float4 FromScript(const Quaternionf& value)
{
    return QuatNormalizeSafe(ToLanes(value));
}

// The value type also chooses the part: with Quaternionf, kPart is &xform::q and the rotation is
// read, with Vector3f it is &xform::t and the position is read. The space is fixed at compile
// time, which gives each script method a function of its own.
template <class T, StreamSpace kSpace>
static T GetBody(HumanStream& self)
{
    return ToScriptValue<T>(self.GetBody(kPart<T>, kSpace));
}
template <class T, StreamSpace kSpace>
static void SetBody(HumanStream& self, const T& value)
{
    self.SetBody(kPart<T>, FromScript(value), kSpace);
}
template <class T, StreamSpace kSpace>
static T GetGoal(HumanStream& self, int32_t goal)
{
    return ToScriptValue<T>(self.GetGoal(goal, kPart<T>, kSpace));
}
// The type of the value picks both the part and the FromScript overload, so a rotation can't be
// written to the position by mistake.
template <class T, StreamSpace kSpace>
static void SetGoal(HumanStream& self, int32_t goal, const T& value)
{
    self.SetGoal(goal, kPart<T>, FromScript(value), kSpace);
}
// Takes no space, unlike GetGoal, since the method it calls has no such choice.
template <class T>
static T GetGoalFromPose(HumanStream& self, int32_t goal)
{
    return ToScriptValue<T>(self.GetGoalFromPose(goal, kPart<T>));
}

// The template argument is a pointer to a member of HumanGoal, so one function serves the
// position, rotation and hint weights. If no goal is found the weight is 0.
template <auto kWeight>
static float GetGoalWeight(HumanStream& self, int32_t index)
{
    const HumanGoal* goal = self.FindGoal(index);
    return goal ? goal->*kWeight : 0;
}
template <auto kWeight>
static void SetGoalWeight(HumanStream& self, int32_t index, float weight)
{
    // Without a goal nothing is written. The weight is stored as the script gave it, with no
    // clamping here.
    if (HumanGoal* goal = self.FindGoal(index))
        goal->*kWeight = weight;
}
// The four look-at weights share one vector, and the lane says which of them is set. Without a
// pose the call does nothing.
template <int kLane>
static void SetLookAtWeight(HumanStream& self, float weight)
{
    if (HumanPose* pose = self.FindPose())
        pose->m_LookAtWeight[kLane] = weight;
}

// The names must match the script side exactly, as they are what a call is found by. Where a
// template serves several entries, its arguments have to agree with the name: an entry for a
// rotation needs Quaternionf, and one with "Local" in it kHumanSpace.
void BindHumanStreamCalls()
{
    BindInternalCall(HUMAN "GetHumanScale_Injected", [](HumanStream& self) { return self.GetScale(); });
    BindInternalCall(HUMAN "GetFootHeight_Injected",
                     [](HumanStream& self, bool left) { return self.GetFootHeight(left); });
    // Both feet share one method; true asks for the left foot and false for the right one.
    BindInternalCall(HUMAN "GetLeftFootVelocity_Injected",
                     [](HumanStream& self) { return ToVector(self.GetFootVelocity(true)); });
    BindInternalCall(HUMAN "GetRightFootVelocity_Injected",
                     [](HumanStream& self) { return ToVector(self.GetFootVelocity(false)); });
    BindInternalCall(HUMAN "InternalResetToStancePose_Injected", [](HumanStream& self) { self.ResetToStancePose(); });
    BindInternalCall(HUMAN "InternalSolveIK_Injected", [](HumanStream& self) { self.SolveIK(); });

    BindInternalCall<&GetBody<Vector3f, kHumanSpace>>(HUMAN "InternalGetBodyLocalPosition_Injected");
    BindInternalCall<&SetBody<Vector3f, kHumanSpace>>(HUMAN "InternalSetBodyLocalPosition_Injected");
    BindInternalCall<&GetBody<Quaternionf, kHumanSpace>>(HUMAN "InternalGetBodyLocalRotation_Injected");
    BindInternalCall<&SetBody<Quaternionf, kHumanSpace>>(HUMAN "InternalSetBodyLocalRotation_Injected");
    BindInternalCall<&GetBody<Vector3f, kWorldSpace>>(HUMAN "InternalGetBodyPosition_Injected");
    BindInternalCall<&SetBody<Vector3f, kWorldSpace>>(HUMAN "InternalSetBodyPosition_Injected");
    BindInternalCall<&GetBody<Quaternionf, kWorldSpace>>(HUMAN "InternalGetBodyRotation_Injected");
    BindInternalCall<&SetBody<Quaternionf, kWorldSpace>>(HUMAN "InternalSetBodyRotation_Injected");
    // Muscles are single floats named by a handle, so they need neither a conversion nor a space.
    BindInternalCall(HUMAN "InternalGetMuscle_Injected",
                     [](HumanStream& self, const MuscleHandle& muscle) { return self.GetMuscle(muscle); });
    BindInternalCall(HUMAN "InternalSetMuscle_Injected",
                     [](HumanStream& self, const MuscleHandle& muscle, float value) { self.SetMuscle(muscle, value); });

    BindInternalCall<&GetGoalFromPose<Vector3f>>(HUMAN "InternalGetGoalPositionFromPose_Injected");
    BindInternalCall<&GetGoalFromPose<Quaternionf>>(HUMAN "InternalGetGoalRotationFromPose_Injected");
    BindInternalCall<&GetGoal<Vector3f, kHumanSpace>>(HUMAN "InternalGetGoalLocalPosition_Injected");
    BindInternalCall<&SetGoal<Vector3f, kHumanSpace>>(HUMAN "InternalSetGoalLocalPosition_Injected");
    BindInternalCall<&GetGoal<Quaternionf, kHumanSpace>>(HUMAN "InternalGetGoalLocalRotation_Injected");
    BindInternalCall<&SetGoal<Quaternionf, kHumanSpace>>(HUMAN "InternalSetGoalLocalRotation_Injected");
    BindInternalCall<&GetGoal<Vector3f, kWorldSpace>>(HUMAN "InternalGetGoalPosition_Injected");
    BindInternalCall<&SetGoal<Vector3f, kWorldSpace>>(HUMAN "InternalSetGoalPosition_Injected");
    BindInternalCall<&GetGoal<Quaternionf, kWorldSpace>>(HUMAN "InternalGetGoalRotation_Injected");
    BindInternalCall<&SetGoal<Quaternionf, kWorldSpace>>(HUMAN "InternalSetGoalRotation_Injected");
    BindInternalCall<&GetGoalWeight<&HumanGoal::m_WeightT>>(HUMAN "InternalGetGoalWeightPosition_Injected");
    BindInternalCall<&SetGoalWeight<&HumanGoal::m_WeightT>>(HUMAN "InternalSetGoalWeightPosition_Injected");
    BindInternalCall<&GetGoalWeight<&HumanGoal::m_WeightR>>(HUMAN "InternalGetGoalWeightRotation_Injected");
    BindInternalCall<&SetGoalWeight<&HumanGoal::m_WeightR>>(HUMAN "InternalSetGoalWeightRotation_Injected");

    // Hints have only a position, with no rotation and no choice of space, so plain lambdas are
    // enough.
    BindInternalCall(HUMAN "InternalGetHintPosition_Injected",
                     [](HumanStream& self, int32_t hint) { return ToVector(self.GetHint(hint)); });
    BindInternalCall(HUMAN "InternalSetHintPosition_Injected",
                     [](HumanStream& self, int32_t hint, const Vector3f& position)
                     { self.SetHint(hint, ToLanes(position)); });
    // A hint's weight is kept in the goal with the same index, so the goal functions are reused
    // with another member: the weight of hint 2 is m_HintWeightT of goal 2.
    BindInternalCall<&GetGoalWeight<&HumanGoal::m_HintWeightT>>(HUMAN "InternalGetHintWeightPosition_Injected");
    BindInternalCall<&SetGoalWeight<&HumanGoal::m_HintWeightT>>(HUMAN "InternalSetHintWeightPosition_Injected");

    // Written straight into the pose, with no conversion between spaces on the way. The pose is
    // looked up on each call, and nothing happens when there is none.
    BindInternalCall(HUMAN "InternalSetLookAtPosition_Injected",
                     [](HumanStream& self, const Vector3f& position)
                     {
                         if (HumanPose* pose = self.FindPose())
                             pose->m_LookAtPosition = ToLanes(position);
                     });
    // The lanes are fixed as 0 for clamp, 1 for body, 2 for head and 3 for eyes. Whatever reads
    // m_LookAtWeight has to use the same order.
    BindInternalCall<&SetLookAtWeight<0>>(HUMAN "InternalSetLookAtClampWeight_Injected");
    BindInternalCall<&SetLookAtWeight<1>>(HUMAN "InternalSetLookAtBodyWeight_Injected");
    BindInternalCall<&SetLookAtWeight<2>>(HUMAN "InternalSetLookAtHeadWeight_Injected");
    BindInternalCall<&SetLookAtWeight<3>>(HUMAN "InternalSetLookAtEyesWeight_Injected");
}
