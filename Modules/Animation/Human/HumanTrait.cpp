/*
 * Holds the tables that define the human: its bones, their parents, muscles, masses and default
 * axes, and the names of it all. The functions look these up or convert between bone and muscle
 * numbers. Body and hand have their own numbering from 0, and a combined numbering puts the body
 * first, then the left fingers, then the right ones. Functions for the combined numbers subtract
 * the start of the hand, ask the hand's function and add the start of the other kind. Number
 * conversions answer -1 for what doesn't exist, while names, masses and axes are read without a
 * check.
 */
#include "Modules/Animation/Human/HumanTrait.h"

#include <algorithm>

namespace
{
constexpr int32_t kNone = -1;

// One row of the body's table. The parent is a row of the same table, and the muscles are indices
// into kBodyMuscleNames, -1 where the bone has none about that axis.
struct BodyBone
{
    const char* name;
    int32_t parent;
    bool isRequired;
    int32_t muscles[3]; // about x, y, z
    float mass;
    BoneAxesDefault axes;
};

// Shortens the rows below. w is 0 unless given.
constexpr Float4 V(float x, float y, float z, float w = 0)
{
    return Float4{x, y, z, w};
}

// Rows are found by bone number, so their order has to be that of HumanBoneIndex. Each parent
// stands before its children. Muscles are numbered from z to x, hence the spine's {2, 1, 0}. But
// for the hips, an axis without a muscle has 0 in both the third and the fourth vector. A muscle
// number may occur just once, since BodyBoneFromMuscle stops at the first bone that has it.
constexpr BodyBone kBodyBones[kHumanBoneCount] = {
    // clang-format off
    {"Hips", kNone, true, {-1, -1, -1}, 12,
     {V(0, 0, 0, 1), V(-1, 0, 0), V(-40, -40, -40), V(40, 40, 40), V(1, 1, 1, 1), 0}},
    {"LeftUpperLeg", kHips, true, {23, 22, 21}, 10,
     {V(-0.268F, 0, 0, 1), V(1, 0, 0), V(-60, -60, -90), V(60, 60, 50), V(1, 1, 1, 1), 0}},
    {"RightUpperLeg", kHips, true, {31, 30, 29}, 10,
     {V(-0.268F, 0, 0, 1), V(1, 0, 0), V(-60, -60, -90), V(60, 60, 50), V(-1, -1, 1, 1), 0}},
    {"LeftLowerLeg", kLeftUpperLeg, true, {25, -1, 24}, 4,
     {V(0.839F, 0, 0, 1), V(1, 0, 0), V(-90, 0, -80), V(90, 0, 80), V(1, 1, -1, 1), 0}},
    {"RightLowerLeg", kRightUpperLeg, true, {33, -1, 32}, 4,
     {V(0.839F, 0, 0, 1), V(1, 0, 0), V(-90, 0, -80), V(90, 0, 80), V(-1, 1, -1, 1), 0}},
    {"LeftFoot", kLeftLowerLeg, true, {-1, 27, 26}, 0.8F,
     {V(0, 0, 0, 1), V(1, 0, 0), V(0, -30, -50), V(0, 30, 50), V(1, 1, 1, 1), -2}},
    {"RightFoot", kRightLowerLeg, true, {-1, 35, 34}, 0.8F,
     {V(0, 0, 0, 1), V(1, 0, 0), V(0, -30, -50), V(0, 30, 50), V(1, -1, 1, 1), -2}},
    {"Spine", kHips, true, {2, 1, 0}, 2.5F,
     {V(0, 0, 0, 1), V(-1, 0, 0), V(-40, -40, -40), V(40, 40, 40), V(1, 1, 1, 1), 0}},
    {"Chest", kSpine, false, {5, 4, 3}, 12,
     {V(0, 0, 0, 1), V(-1, 0, 0), V(-40, -40, -40), V(40, 40, 40), V(1, 1, 1, 1), 0}},
    {"UpperChest", kChest, false, {8, 7, 6}, 12,
     {V(0, 0, 0, 1), V(-1, 0, 0), V(-20, -20, -20), V(20, 20, 20), V(1, 1, 1, 1), 0}},
    {"Neck", kUpperChest, false, {11, 10, 9}, 1,
     {V(0, 0, 0, 1), V(-1, 0, 0), V(-40, -40, -40), V(40, 40, 40), V(1, 1, 1, 1), 0}},
    {"Head", kNeck, true, {14, 13, 12}, 4,
     {V(0, 0, 0, 1), V(-1, 0, 0), V(-40, -40, -40), V(40, 40, 40), V(1, 1, 1, 1), 2}},
    {"LeftShoulder", kUpperChest, false, {-1, 38, 37}, 0.5F,
     {V(0, 0, 0, 1), V(0, 0, 1), V(0, -15, -15), V(0, 15, 30), V(1, 1, -1, 1), 0}},
    {"RightShoulder", kUpperChest, false, {-1, 47, 46}, 0.5F,
     {V(0, 0, 0, 1), V(0, 0, 1), V(0, -15, -15), V(0, 15, 30), V(1, 1, 1, 1), 0}},
    {"LeftUpperArm", kLeftShoulder, true, {41, 40, 39}, 2,
     {V(0, 0.268F, 0.364F, 1), V(0, 0, 1), V(-90, -100, -60), V(90, 100, 100), V(1, 1, -1, 1), 0}},
    {"RightUpperArm", kRightShoulder, true, {50, 49, 48}, 2,
     {V(0, -0.268F, -0.364F, 1), V(0, 0, 1), V(-90, -100, -60), V(90, 100, 100), V(-1, 1, 1, 1), 0}},
    {"LeftLowerArm", kLeftUpperArm, true, {43, -1, 42}, 1.5F,
     {V(0, 0.839F, 0, 1), V(0, 1, 0), V(-90, 0, -80), V(90, 0, 80), V(1, 1, -1, 1), 0}},
    {"RightLowerArm", kRightUpperArm, true, {52, -1, 51}, 1.5F,
     {V(0, -0.839F, 0, 1), V(0, 1, 0), V(-90, 0, -80), V(90, 0, 80), V(-1, 1, 1, 1), 0}},
    {"LeftHand", kLeftLowerArm, true, {-1, 45, 44}, 0.5F,
     {V(0, 0, 0, 1), V(0, 0, 1), V(0, -40, -80), V(0, 40, 80), V(1, 1, -1, 1), 0}},
    {"RightHand", kRightLowerArm, true, {-1, 54, 53}, 0.5F,
     {V(0, 0, 0, 1), V(0, 0, 1), V(0, -40, -80), V(0, 40, 80), V(1, 1, 1, 1), 0}},
    {"LeftToes", kLeftFoot, false, {-1, -1, 28}, 0.2F,
     {V(0, 0, 0, 1), V(1, 0, 0), V(0, 0, -50), V(0, 0, 50), V(1, 1, 1, 1), 3}},
    {"RightToes", kRightFoot, false, {-1, -1, 36}, 0.2F,
     {V(0, 0, 0, 1), V(1, 0, 0), V(0, 0, -50), V(0, 0, 50), V(1, 1, 1, 1), 3}},
    {"LeftEye", kHead, false, {-1, 16, 15}, 0,
     {V(0, 0, 0, 1), V(1, 0, 0), V(0, -20, -10), V(0, 20, 15), V(1, 1, -1, 1), 3}},
    {"RightEye", kHead, false, {-1, 18, 17}, 0,
     {V(0, 0, 0, 1), V(1, 0, 0), V(0, -20, -10), V(0, 20, 15), V(1, -1, -1, 1), 3}},
    {"Jaw", kHead, false, {-1, 20, 19}, 0,
     {V(0.09F, 0, 0, 1), V(1, 0, 0), V(0, -10, -10), V(0, 10, 10), V(1, 1, -1, 1), 3}},
    // clang-format on
};

// Three rows for each finger, from the thumb to the little finger, each from the palm outwards.
// Both hands use the same rows. An axis that has no muscle in kPhalangeMuscleFromAxis has 0 in the
// third and fourth vectors.
constexpr BoneAxesDefault kHandBones[kHandBoneCount] = {
    {V(0, 0.125F, 0.125F, 1), V(0, 1, 0), V(0, -25, -20), V(0, 25, 20), V(-1, -1, 1, -1), 0},
    {V(0, -0.2F, 0, 1), V(0, 1, 0), V(0, 0, -40), V(0, 0, 35), V(-1, 1, 1, -1), 0},
    {V(0, -0.2F, 0, 1), V(0, 1, 0), V(0, 0, -40), V(0, 0, 35), V(-1, 1, 1, -1), 0},
    {V(0, 0.08F, 0.3F, 1), V(0, 0, 1), V(0, -20, -50), V(0, 20, 50), V(-1, -1, -1, -1), 0},
    {V(0, 0, 0.33F, 1), V(0, 0, 1), V(0, 0, -45), V(0, 0, 45), V(-1, 1, -1, -1), 0},
    {V(0, 0, 0.33F, 1), V(0, 0, 1), V(0, 0, -45), V(0, 0, 45), V(-1, 1, -1, -1), 0},
    {V(0, 0.04F, 0.3F, 1), V(0, 0, 1), V(0, -7.5F, -50), V(0, 7.5F, 50), V(-1, -1, -1, -1), 0},
    {V(0, 0, 0.33F, 1), V(0, 0, 1), V(0, 0, -45), V(0, 0, 45), V(-1, 1, -1, -1), 0},
    {V(0, 0, 0.33F, 1), V(0, 0, 1), V(0, 0, -45), V(0, 0, 45), V(-1, 1, -1, -1), 0},
    {V(0, -0.04F, 0.3F, 1), V(0, 0, 1), V(0, -7.5F, -50), V(0, 7.5F, 50), V(-1, 1, -1, -1), 0},
    {V(0, 0, 0.33F, 1), V(0, 0, 1), V(0, 0, -45), V(0, 0, 45), V(-1, 1, -1, -1), 0},
    {V(0, 0, 0.33F, 1), V(0, 0, 1), V(0, 0, -45), V(0, 0, 45), V(-1, 1, -1, -1), 0},
    {V(0, -0.08F, 0.3F, 1), V(0, 0, 1), V(0, -20, -50), V(0, 20, 50), V(-1, 1, -1, -1), 0},
    {V(0, 0, 0.33F, 1), V(0, 0, 1), V(0, 0, -45), V(0, 0, 45), V(-1, 1, -1, -1), 0},
    {V(0, 0, 0.33F, 1), V(0, 0, 1), V(0, 0, -45), V(0, 0, 45), V(-1, 1, -1, -1), 0},
};

// The place of a name is the muscle's number, to which kBodyBones and HumanPoseMirror refer. The
// names are also hashed as curve names, so with another spelling a clip's stored hash would no
// longer find its curve.
constexpr const char* kBodyMuscleNames[kHumanMuscleCount] = {
    "Spine Front-Back",
    "Spine Left-Right",
    "Spine Twist Left-Right",
    "Chest Front-Back",
    "Chest Left-Right",
    "Chest Twist Left-Right",
    "UpperChest Front-Back",
    "UpperChest Left-Right",
    "UpperChest Twist Left-Right",
    "Neck Nod Down-Up",
    "Neck Tilt Left-Right",
    "Neck Turn Left-Right",
    "Head Nod Down-Up",
    "Head Tilt Left-Right",
    "Head Turn Left-Right",
    "Left Eye Down-Up",
    "Left Eye In-Out",
    "Right Eye Down-Up",
    "Right Eye In-Out",
    "Jaw Close",
    "Jaw Left-Right",
    "Left Upper Leg Front-Back",
    "Left Upper Leg In-Out",
    "Left Upper Leg Twist In-Out",
    "Left Lower Leg Stretch",
    "Left Lower Leg Twist In-Out",
    "Left Foot Up-Down",
    "Left Foot Twist In-Out",
    "Left Toes Up-Down",
    "Right Upper Leg Front-Back",
    "Right Upper Leg In-Out",
    "Right Upper Leg Twist In-Out",
    "Right Lower Leg Stretch",
    "Right Lower Leg Twist In-Out",
    "Right Foot Up-Down",
    "Right Foot Twist In-Out",
    "Right Toes Up-Down",
    "Left Shoulder Down-Up",
    "Left Shoulder Front-Back",
    "Left Arm Down-Up",
    "Left Arm Front-Back",
    "Left Arm Twist In-Out",
    "Left Forearm Stretch",
    "Left Forearm Twist In-Out",
    "Left Hand Down-Up",
    "Left Hand In-Out",
    "Right Shoulder Down-Up",
    "Right Shoulder Front-Back",
    "Right Arm Down-Up",
    "Right Arm Front-Back",
    "Right Arm Twist In-Out",
    "Right Forearm Stretch",
    "Right Forearm Twist In-Out",
    "Right Hand Down-Up",
    "Right Hand In-Out",
};
constexpr const char* kFingerNames[kFingerCount] = {"Thumb", "Index", "Middle", "Ring", "Little"};
constexpr const char* kPhalangeNames[kPhalangeCount] = {"Proximal", "Intermediate", "Distal"};
// The order is that of a finger's muscles in HandPose::m_DoFArray, and the names are part of the
// hands' curve names.
constexpr const char* kFingerMuscleNames[kFingerMuscleCount] = {"1 Stretched", "Spread", "2 Stretched", "3 Stretched"};

// Only the first phalanx can spread, about y; each of the three stretches about z. None turns
// about x.
constexpr int8_t kPhalangeMuscleFromAxis[kPhalangeCount][3] = {{-1, 1, 0}, {-1, -1, 2}, {-1, -1, 3}};
// The reverse of the table above: muscles 0 and 1 both belong to the first phalanx. The two have
// to change together.
constexpr int8_t kPhalangeFromMuscle[kFingerMuscleCount] = {0, 0, 1, 2};

// The order is that of HumanPose::m_TDoFArray. HumanPoseMirror relies on left and right limbs
// being blocks of four, and reading version 1 of a pose relies on places 5, 9, 13 and 17 being the
// first bones of legs and arms. The curve names follow it as well.
constexpr HumanBoneIndex kTDoFBones[kHumanTDoFCount] = {
    kSpine,        kChest,        kUpperChest,    kNeck,          kHead,          kLeftUpperLeg,  kLeftLowerLeg,
    kLeftFoot,     kLeftToes,     kRightUpperLeg, kRightLowerLeg, kRightFoot,     kRightToes,     kLeftShoulder,
    kLeftUpperArm, kLeftLowerArm, kLeftHand,      kRightShoulder, kRightUpperArm, kRightLowerArm, kRightHand};

bool IsBelow(int32_t number, int32_t count)
{
    // As an unsigned number, -1 becomes the largest one, so a single comparison refuses negative
    // numbers too.
    return uint32_t(number) < uint32_t(count);
}
} // namespace

const char* BodyBoneName(int32_t bone)
{
    // The bone isn't checked and must be one of the body's; fingers have no row here.
    return kBodyBones[bone].name;
}
const char* BodyMuscleName(int32_t muscle)
{
    return kBodyMuscleNames[muscle];
}
const char* FingerName(int32_t finger)
{
    return kFingerNames[finger];
}
const char* PhalangeName(int32_t phalange)
{
    return kPhalangeNames[phalange];
}
const char* FingerMuscleName(int32_t muscle)
{
    return kFingerMuscleNames[muscle];
}

int32_t BodyMuscleFromBone(int32_t bone, int32_t axis)
{
    // Gives -1 both for numbers out of range and for an axis about which the bone has no muscle,
    // such as y of a lower leg.
    return IsBelow(bone, kHumanBoneCount) && IsBelow(axis, 3) ? kBodyBones[bone].muscles[axis] : kNone;
}

int32_t BodyBoneFromMuscle(int32_t muscle)
{
    // There is no reverse table, so this searches the rows, up to 25 bones for a muscle.
    if (IsBelow(muscle, kHumanMuscleCount))
        for (int32_t bone = 0; bone < kHumanBoneCount; ++bone)
            if (std::count(kBodyBones[bone].muscles, kBodyBones[bone].muscles + 3, muscle))
                return bone;
    return kNone;
}

int32_t HandMuscleFromBone(int32_t fingerBone, int32_t axis)
{
    if (!IsBelow(fingerBone, kHandBoneCount) || !IsBelow(axis, 3))
        return kNone;
    // Bone 4 is the second phalanx of finger 1. About z that is muscle 2 of the finger, so the
    // hand's muscle is 1 * 4 + 2 = 6.
    const int32_t muscle = kPhalangeMuscleFromAxis[fingerBone % kPhalangeCount][axis];
    // Without the test, -1 would be added to the finger's first muscle and name one of the finger
    // before.
    return muscle == kNone ? kNone : fingerBone / kPhalangeCount * kFingerMuscleCount + muscle;
}

int32_t HandBoneFromMuscle(int32_t muscle)
{
    if (!IsBelow(muscle, kHandMuscleCount))
        return kNone;
    // Undoes HandMuscleFromBone: muscle 6 is number 2 of finger 1, on phalanx 1, so the bone is 1
    // * 3 + 1 = 4.
    return muscle / kFingerMuscleCount * kPhalangeCount + kPhalangeFromMuscle[muscle % kFingerMuscleCount];
}

// Gives the parent in the full human, even when it is an optional bone that a skeleton may lack.
// The hips have none.
int32_t BoneParent(int32_t bone)
{
    if (!IsBelow(bone, kAllHumanBoneCount))
        return kNone;
    if (bone < kHumanBoneCount)
        return kBodyBones[bone].parent;
    const bool isLeft = bone < kFirstRightFingerBone;
    // Counting from the left hand serves the right one too, as a hand has 15 bones, a multiple of
    // three.
    const bool isProximal = (bone - kFirstLeftFingerBone) % kPhalangeCount == 0;
    // Within a finger, the parent is the bone before it. The first phalanx hangs on the hand of
    // its side.
    return !isProximal ? bone - 1 : isLeft ? kLeftHand : kRightHand;
}

int32_t MuscleFromBone(int32_t bone, int32_t axis)
{
    // Negative numbers come here as well and get -1 from the range check.
    if (bone < kFirstLeftFingerBone)
        return BodyMuscleFromBone(bone, axis);
    const bool isLeft = bone < kFirstRightFingerBone;
    const int32_t muscle = HandMuscleFromBone(bone - (isLeft ? kFirstLeftFingerBone : kFirstRightFingerBone), axis);
    // The start of the hand may only be added to a real muscle; added to -1, it would give a valid
    // number of something else.
    return muscle == kNone ? kNone : muscle + (isLeft ? kFirstLeftFingerMuscle : kFirstRightFingerMuscle);
}

int32_t BoneFromMuscle(int32_t muscle)
{
    // Mirrors MuscleFromBone. Because two muscles share the first phalanx, and others share body
    // bones, several muscles lead to the same bone.
    if (muscle < kFirstLeftFingerMuscle)
        return BodyBoneFromMuscle(muscle);
    const bool isLeft = muscle < kFirstRightFingerMuscle;
    const int32_t bone = HandBoneFromMuscle(muscle - (isLeft ? kFirstLeftFingerMuscle : kFirstRightFingerMuscle));
    return bone == kNone ? kNone : bone + (isLeft ? kFirstLeftFingerBone : kFirstRightFingerBone);
}

/// "Left Thumb Proximal"
static core::string ComposeName(bool isLeft, int32_t finger, const char* part)
{
    return core::string(isLeft ? "Left " : "Right ") + FingerName(finger) + " " + part;
}

// The number has to be valid, as the tables are read without a check. Finger bone 14 of the left
// hand gives 14 / 3 = 4 and 14 % 3 = 2: "Left Little Distal".
core::string GetHumanBoneName(int32_t bone)
{
    if (bone < kFirstLeftFingerBone)
        return BodyBoneName(bone);
    const bool isLeft = bone < kFirstRightFingerBone;
    const int32_t fingerBone = bone - (isLeft ? kFirstLeftFingerBone : kFirstRightFingerBone);
    return ComposeName(isLeft, fingerBone / kPhalangeCount, PhalangeName(fingerBone % kPhalangeCount));
}

// Finger muscle 6 of the left hand is "Left Index 2 Stretched", while its curve is named
// "LeftHand.Index.2 Stretched". The hash of one doesn't find the other; body muscles have the same
// name in both.
core::string GetHumanMuscleName(int32_t muscle)
{
    if (muscle < kFirstLeftFingerMuscle)
        return BodyMuscleName(muscle);
    const bool isLeft = muscle < kFirstRightFingerMuscle;
    const int32_t fingerMuscle = muscle - (isLeft ? kFirstLeftFingerMuscle : kFirstRightFingerMuscle);
    return ComposeName(isLeft, fingerMuscle / kFingerMuscleCount, FingerMuscleName(fingerMuscle % kFingerMuscleCount));
}

int32_t TDoFBone(int32_t index)
{
    return IsBelow(index, kHumanTDoFCount) ? int32_t(kTDoFBones[index]) : kNone;
}

bool IsRequiredBone(int32_t bone)
{
    // Fingers lie outside the body's range and so are never required.
    return IsBelow(bone, kHumanBoneCount) && kBodyBones[bone].isRequired;
}

float DefaultBoneMass(int32_t bone)
{
    return kBodyBones[bone].mass;
}

// Fills in the mass of each bone together with everything below it, and returns that of the given
// bone. Entries outside its subtree aren't written, so start at the hips to fill the whole array.
// For an upper arm it is 2 + 1.5 + 0.5 = 4.
float HumanBoneSubtreeMass(int32_t bone, float (&masses)[kHumanBoneCount])
{
    masses[bone] = DefaultBoneMass(bone);
    // Any row may hold a child, so all are searched. The recursion ends because the parents form a
    // tree.
    for (int32_t child = 0; child < kHumanBoneCount; ++child)
        if (kBodyBones[child].parent == bone)
            masses[bone] += HumanBoneSubtreeMass(child, masses);
    return masses[bone];
}

const BoneAxesDefault& BodyBoneAxesDefault(int32_t bone)
{
    return kBodyBones[bone].axes;
}
const BoneAxesDefault& HandBoneAxesDefault(int32_t fingerBone)
{
    // Takes a number within one hand, 0 to 14, not a combined bone number.
    return kHandBones[fingerBone];
}
