#pragma once

#include "Modules/Animation/Human/HumanPose.h"
#include "Runtime/Core/String.h"

// What every human has: bones, muscles that bend them, and how far. Constant data.
//
// Fingers are counted from the thumb, phalanges from the hand. A finger bone of one hand is finger * 3 + phalange, and
// a finger muscle is finger * 4 + muscle. Numbers that don't exist give -1.

enum HumanBoneIndex : int32_t
{
    kHips,
    kLeftUpperLeg,
    kRightUpperLeg,
    kLeftLowerLeg,
    kRightLowerLeg,
    kLeftFoot,
    kRightFoot,
    kSpine,
    kChest,
    kUpperChest,
    kNeck,
    kHead,
    kLeftShoulder,
    kRightShoulder,
    kLeftUpperArm,
    kRightUpperArm,
    kLeftLowerArm,
    kRightLowerArm,
    kLeftHand,
    kRightHand,
    kLeftToes,
    kRightToes,
    kLeftEye,
    kRightEye,
    kJaw,
    // In the count of all bones, the fingers follow.
    kFirstLeftFingerBone = kHumanBoneCount,
    kFirstRightFingerBone = kFirstLeftFingerBone + kHandBoneCount,
    kAllHumanBoneCount = kFirstRightFingerBone + kHandBoneCount
};

inline constexpr int32_t kFingerCount = 5;
inline constexpr int32_t kPhalangeCount = 3;
inline constexpr int32_t kFingerMuscleCount = 4;
inline constexpr int32_t kRequiredHumanBoneCount = 15;

// Of all muscles, those of the fingers of both hands come last.
inline constexpr int32_t kFirstLeftFingerMuscle = kHumanMuscleCount;
inline constexpr int32_t kFirstRightFingerMuscle = kFirstLeftFingerMuscle + kHandMuscleCount;
inline constexpr int32_t kAllHumanMuscleCount = kFirstRightFingerMuscle + kHandMuscleCount;

/// How a bone bends unless an avatar says otherwise, and how its joint is found: see SetupAxes.
struct BoneAxesDefault
{
    Float4 preRotation; ///< not of length 1
    Float4 mainAxis;
    Float4 minimum; ///< in degrees
    Float4 maximum;
    Float4 signs;
    int32_t secondaryAxis; ///< 1, 2 and 3 for x, y and z, or their opposites; 0 for none
};

const char* BodyBoneName(int32_t bone);
const char* BodyMuscleName(int32_t muscle);
const char* FingerName(int32_t finger);
const char* PhalangeName(int32_t phalange);
const char* FingerMuscleName(int32_t muscle);

// Which muscle turns a bone about an axis: 0 for the twist about x, 1 for y, 2 for z.

int32_t BodyMuscleFromBone(int32_t bone, int32_t axis);
int32_t BodyBoneFromMuscle(int32_t muscle);
int32_t HandMuscleFromBone(int32_t fingerBone, int32_t axis);
int32_t HandBoneFromMuscle(int32_t muscle);

// These are about all bones and all muscles, with those of the fingers.

int32_t BoneParent(int32_t bone);
int32_t MuscleFromBone(int32_t bone, int32_t axis);
int32_t BoneFromMuscle(int32_t muscle);
core::string GetHumanBoneName(int32_t bone);
core::string GetHumanMuscleName(int32_t muscle);

/// The bone of the body that has this number among those that can move out of place.
int32_t TDoFBone(int32_t index);
/// Whether every human must have the bone.
bool IsRequiredBone(int32_t bone);
/// The mass of a bone. The whole body has 82.5.
float DefaultBoneMass(int32_t bone);
/// Returns the mass of a bone with everything that hangs on it, and stores that for each of these bones.
float HumanBoneSubtreeMass(int32_t bone, float (&masses)[kHumanBoneCount]);

const BoneAxesDefault& BodyBoneAxesDefault(int32_t bone);
const BoneAxesDefault& HandBoneAxesDefault(int32_t fingerBone);

/// The bones of the limb that reaches for a goal.
struct GoalBones
{
    HumanBoneIndex upper, middle, end;
};
inline constexpr GoalBones kGoalBones[kHumanGoalCount] = {{kLeftUpperLeg, kLeftLowerLeg, kLeftFoot},
                                                          {kRightUpperLeg, kRightLowerLeg, kRightFoot},
                                                          {kLeftUpperArm, kLeftLowerArm, kLeftHand},
                                                          {kRightUpperArm, kRightLowerArm, kRightHand}};
