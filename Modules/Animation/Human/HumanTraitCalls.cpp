/*
 * Answers scripts' questions about the human body: the names, limits, masses and parents of its
 * bones and muscles. It converts numbers and fills lists from the constant data of HumanTrait, and
 * keeps no state of its own. Scripts count bones in another order, so a bone number has to pass
 * through the pair of conversions below before it means the same on both sides.
 * BindHumanTraitCalls has to run before scripts can reach this.
 */
#include "Modules/Animation/AnimationCalls.h"
#include "Modules/Animation/Human/HumanCurveNames.h"
#include "Modules/Animation/Human/MuscleHandle.h"
#include "Runtime/Export/InternalCalls.h"

#define TRAIT "QuarnEngine.HumanTrait"
#define HANDLE "QuarnEngine.Animations.MuscleHandle"

// For scripts, the upper chest comes last: it is younger than them.

static int32_t BoneFromScript(int32_t bone)
{
    // With kUpperChest at 9, script bones 0 to 8 keep their numbers, 9 becomes 10 (the neck), and
    // the last one becomes 9. The range isn't checked: a negative number passes unchanged.
    return bone < kUpperChest ? bone : bone == kAllHumanBoneCount - 1 ? int32_t(kUpperChest) : bone + 1;
}
static int32_t BoneToScript(int32_t bone)
{
    // The inverse: 10 goes back to 9, and 9 to the last place.
    return bone < kUpperChest ? bone : bone == kUpperChest ? kAllHumanBoneCount - 1 : bone - 1;
}

static dynamic_array<core::string> GetBoneNames()
{
    dynamic_array<core::string> names(kMemTempAlloc);
    // Runs in script order, so the place of a name in the list is the number by which scripts know
    // the bone.
    for (int32_t bone = 0; bone < kAllHumanBoneCount; ++bone)
        names.push_back(GetHumanBoneName(BoneFromScript(bone)));
    return names;
}

static dynamic_array<core::string> GetMuscleNames()
{
    dynamic_array<core::string> names(kMemTempAlloc);
    for (int32_t muscle = 0; muscle < kAllHumanMuscleCount; ++muscle)
        names.push_back(GetHumanMuscleName(muscle));
    return names;
}

// Finds the axis by trying: the one of the bone's three axes that leads back to the muscle picks
// the lane of the limit, in degrees. A number without a bone gives 0.
static float GetMuscleDefault(int32_t muscle, Float4 BoneAxesDefault::*limit)
{
    const int32_t bone = BoneFromMuscle(muscle);
    for (int32_t axis = 0; axis < 3; ++axis)
        if (bone != -1 && MuscleFromBone(bone, axis) == muscle)
        {
            // Both hands share one table, so the first finger bone of the right hand gets 0 like
            // that of the left. For a bone of the body the result isn't used.
            const int32_t fingerBone = (bone - kFirstLeftFingerBone) % kHandBoneCount;
            const BoneAxesDefault& axes =
                bone < kHumanBoneCount ? BodyBoneAxesDefault(bone) : HandBoneAxesDefault(fingerBone);
            return (axes.*limit)[axis];
        }
    return 0;
}

static float GetBoneHierarchyMass(int32_t bone)
{
    float masses[kHumanBoneCount];
    // The array has room for the bones of the body alone, so finger bones give 0, as do numbers
    // out of range.
    return bone >= 0 && bone < kHumanBoneCount ? HumanBoneSubtreeMass(bone, masses) : 0;
}

// --- Muscles by the part of the body that they belong to: trunk, head, legs, arms, then each finger ---

MuscleHandle GetMuscleHandle(int32_t muscle)
{
    int32_t part = 0;
    // Muscle 22 lies past the starts 0, 9 and 21 but before 29, so it is index 1 of part 2. A
    // muscle out of range gets a handle too, for which GetMuscle then returns -1.
    while (part + 1 < kHumanPartCount && muscle >= kFirstMuscleOfPart[part + 1])
        ++part;
    return {part, muscle - kFirstMuscleOfPart[part]};
}

int32_t GetMuscle(const MuscleHandle& handle)
{
    const bool exists = handle.part >= 0 && handle.part < kHumanPartCount && handle.index >= 0;
    // The part is checked before the table is read. Part 1 starts at 9 and has 12 muscles, so
    // index 12 there would give 21, the start of part 2, and the next line turns it down.
    const int32_t muscle = exists ? kFirstMuscleOfPart[handle.part] + handle.index : -1;
    return exists && muscle < kFirstMuscleOfPart[handle.part + 1] ? muscle : -1;
}

static void GetMuscleHandles(Results<MuscleHandle, "muscleHandles"> results)
{
    MuscleHandle handles[kAllHumanMuscleCount];
    for (int32_t muscle = 0; muscle < kAllHumanMuscleCount; ++muscle)
        handles[muscle] = GetMuscleHandle(muscle);
    results.Fill(handles);
}

static core::string GetHandleName(const MuscleHandle& handle)
{
    const int32_t muscle = GetMuscle(handle);
    return muscle == -1 ? core::string() : GetHumanCurveName(kMuscleCurveStart + muscle);
}

void BindHumanTraitCalls()
{
    BindInternalCall(TRAIT "::get_MuscleCount", [] { return kAllHumanMuscleCount; });
    BindInternalCall<&GetMuscleNames>(TRAIT "::get_MuscleName");
    BindInternalCall(TRAIT "::get_BoneCount", [] { return int32_t(kAllHumanBoneCount); });
    BindInternalCall<&GetBoneNames>(TRAIT "::get_BoneName");
    BindInternalCall<&BoneFromScript>(TRAIT "::GetBoneIndexFromMono");
    BindInternalCall<&BoneToScript>(TRAIT "::GetBoneIndexToMono");
    // From here on, bone numbers go straight to the native functions, so they have to be native
    // ones, as GetBoneIndexFromMono gives them.
    BindInternalCall<&MuscleFromBone>(TRAIT "::Internal_MuscleFromBone");
    BindInternalCall<&BoneFromMuscle>(TRAIT "::Internal_BoneFromMuscle");
    BindInternalCall<&IsRequiredBone>(TRAIT "::Internal_RequiredBone");
    BindInternalCall(TRAIT "::get_RequiredBoneCount", [] { return kRequiredHumanBoneCount; });
    BindInternalCall(TRAIT "::GetMuscleDefaultMin",
                     [](int32_t muscle) { return GetMuscleDefault(muscle, &BoneAxesDefault::minimum); });
    BindInternalCall(TRAIT "::GetMuscleDefaultMax",
                     [](int32_t muscle) { return GetMuscleDefault(muscle, &BoneAxesDefault::maximum); });
    BindInternalCall<&GetBoneHierarchyMass>(TRAIT "::Internal_GetBoneHierarchyMass");
    BindInternalCall<&BoneParent>(TRAIT "::Internal_GetParent");

    BindInternalCall<&GetMuscleHandles>(HANDLE "::GetMuscleHandles");
    BindInternalCall<&GetHandleName>(HANDLE "::GetName_Injected");
    BindInternalCall(HANDLE "::GetMuscleHandleCount", [] { return kAllHumanMuscleCount; });
}
