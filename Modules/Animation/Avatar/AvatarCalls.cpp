/*
 * Connects the script classes for avatars and avatar masks with the engine's own. Human
 * descriptions cross the border as structs laid out like their script counterparts: FromScript
 * copies one in before MakeAvatar builds from it, and GetHumanDescription copies an avatar's back
 * out. The joint functions look up a bone's axes and answer with a neutral value when there are
 * none. BindAvatarCalls ties all of this to the names that scripts call, and has to run before
 * they do.
 */
#include "Modules/Animation/AnimationCalls.h"
#include "Modules/Animation/Avatar/AvatarBuilder.h"
#include "Modules/Animation/Avatar/AvatarMask.h"
#include "Modules/Animation/Data/XformConversion.h"
#include "Modules/Animation/Human/MuscleSpace.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/ScriptingClassTable.h"
#include "Runtime/Transform/Transform.h"

// These are macros because the compiler joins neighbouring literals: AVATAR "::SetParameter"
// becomes one string.
#define AVATAR "QuarnEngine.Avatar"
#define MASK "QuarnEngine.AvatarMask"

// --- HumanDescription, as scripts have it ---

namespace
{
// Shares its memory layout with the script struct, so fields may only change their order or type
// together with it.
struct ScriptHumanBone
{
    ScriptingStringPtr boneName;
    ScriptingStringPtr humanName;
    Vector3f min;
    Vector3f max;
    Vector3f center;
    float axisLength;
    // The reverse of m_Modified: 1 means that the bone has no limits of its own.
    int32_t useDefaultValues;
};
// Two references of 8 bytes, three vectors of 12, a float and an int make 60, which alignment to 8
// rounds up to 64. The check sees the size only, not swapped fields.
static_assert(sizeof(ScriptHumanBone) == 64);

struct ScriptSkeletonBone
{
    ScriptingStringPtr name;
    ScriptingStringPtr parentName;
    Vector3f position;
    Quaternionf rotation;
    Vector3f scale;
};
// 16 bytes of references, then 12, 16 and 12, make 56 without padding.
static_assert(sizeof(ScriptSkeletonBone) == 56);

struct ScriptHumanDescription
{
    ScriptingArrayPtr human;
    ScriptingArrayPtr skeleton;
    float armTwist;
    float foreArmTwist;
    float upperLegTwist;
    float legTwist;
    float armStretch;
    float legStretch;
    float feetSpacing;
    float globalScale;
    ScriptingStringPtr rootMotionBoneName;
    // The flags are single bytes here. FromScript takes any value but 0 as true.
    uint8_t hasTranslationDoF;
    uint8_t hasExtraRoot;
    uint8_t skeletonHasParents;
};
} // namespace

// Strings and numbers are copied, so the result doesn't depend on the script's arrays afterwards.
static HumanDescription FromScript(const ScriptHumanDescription& script)
{
    HumanDescription description;
    // An array that is null counts as empty. The second argument is never read; it only tells the
    // compiler the element type.
    const auto getElements = []<class T>(ScriptingArrayPtr array, const T*) -> std::span<const T>
    {
        return array ? std::span<const T>(GetScriptingArrayElements<T>(array), GetScriptingArrayLength(array))
                     : std::span<const T>();
    };
    for (const ScriptHumanBone& bone : getElements(script.human, static_cast<ScriptHumanBone*>(nullptr)))
        description.m_Human.push_back({.m_BoneName = ScriptingStringToCppString(bone.boneName),
                                       .m_HumanName = ScriptingStringToCppString(bone.humanName),
                                       .m_Limit = {.m_Min = bone.min,
                                                   .m_Max = bone.max,
                                                   .m_Value = bone.center,
                                                   .m_Length = bone.axisLength,
                                                   .m_Modified = bone.useDefaultValues != 1}});
    for (const ScriptSkeletonBone& bone : getElements(script.skeleton, static_cast<ScriptSkeletonBone*>(nullptr)))
        description.m_Skeleton.push_back({.m_Name = ScriptingStringToCppString(bone.name),
                                          .m_ParentName = ScriptingStringToCppString(bone.parentName),
                                          .m_Position = bone.position,
                                          .m_Rotation = bone.rotation,
                                          .m_Scale = bone.scale});
    description.m_ArmTwist = script.armTwist;
    description.m_ForeArmTwist = script.foreArmTwist;
    description.m_UpperLegTwist = script.upperLegTwist;
    description.m_LegTwist = script.legTwist;
    description.m_ArmStretch = script.armStretch;
    description.m_LegStretch = script.legStretch;
    description.m_FeetSpacing = script.feetSpacing;
    description.m_GlobalScale = script.globalScale;
    description.m_RootMotionBoneName = ScriptingStringToCppString(script.rootMotionBoneName);
    description.m_HasTranslationDoF = script.hasTranslationDoF != 0;
    description.m_HasExtraRoot = script.hasExtraRoot != 0;
    description.m_SkeletonHasParents = script.skeletonHasParents != 0;
    return description;
}

// Fills a struct that belongs to the caller, with new arrays and strings on each call, so changes
// that a script makes to them don't reach the avatar.
static void GetHumanDescription(const Avatar& avatar, ScriptHumanDescription& script)
{
    const auto makeArray = [](const char* className, size_t size) {
        return scripting_array_new(FindScriptingClass("QuarnEngine.AnimationModule.dll", "QuarnEngine", className),
                                   size);
    };
    // References go through StoreScriptingReference and not through plain assignment, since a
    // garbage collector may have to hear of them. Numbers can be assigned directly.
    const auto store = [](ScriptingStringPtr* place, const core::string& text)
    { StoreScriptingReference(place, scripting_string_new(text)); };

    const HumanDescription& description = avatar.GetHumanDescription();
    const ScriptingArrayPtr human = makeArray("HumanBone", description.m_Human.size());
    // Stored before it is filled, so that the struct already refers to the array while the strings
    // for its elements are created.
    StoreScriptingReference(&script.human, human);
    for (size_t i = 0; i < description.m_Human.size(); ++i)
    {
        const HumanBone& bone = description.m_Human[i];
        ScriptHumanBone& element = GetScriptingArrayElements<ScriptHumanBone>(human)[i];
        store(&element.boneName, bone.m_BoneName);
        store(&element.humanName, bone.m_HumanName);
        element.min = bone.m_Limit.m_Min;
        element.max = bone.m_Limit.m_Max;
        element.center = bone.m_Limit.m_Value;
        element.axisLength = bone.m_Limit.m_Length;
        // Gives 1 or 0. Any other value that came in through FromScript was taken as modified and
        // goes out as 0.
        element.useDefaultValues = !bone.m_Limit.m_Modified;
    }
    const ScriptingArrayPtr skeleton = makeArray("SkeletonBone", description.m_Skeleton.size());
    StoreScriptingReference(&script.skeleton, skeleton);
    for (size_t i = 0; i < description.m_Skeleton.size(); ++i)
    {
        const SkeletonBone& bone = description.m_Skeleton[i];
        ScriptSkeletonBone& element = GetScriptingArrayElements<ScriptSkeletonBone>(skeleton)[i];
        store(&element.name, bone.m_Name);
        store(&element.parentName, bone.m_ParentName);
        element.position = bone.m_Position;
        element.rotation = bone.m_Rotation;
        element.scale = bone.m_Scale;
    }
    script.armTwist = description.m_ArmTwist;
    script.foreArmTwist = description.m_ForeArmTwist;
    script.upperLegTwist = description.m_UpperLegTwist;
    script.legTwist = description.m_LegTwist;
    script.armStretch = description.m_ArmStretch;
    script.legStretch = description.m_LegStretch;
    script.feetSpacing = description.m_FeetSpacing;
    script.globalScale = description.m_GlobalScale;
    store(&script.rootMotionBoneName, description.m_RootMotionBoneName);
    script.hasTranslationDoF = description.m_HasTranslationDoF;
    script.hasExtraRoot = description.m_HasExtraRoot;
    script.skeletonHasParents = description.m_SkeletonHasParents;
}

// Returns an avatar even when building fails. The error is logged, and the new avatar has no data,
// so scripts see isValid as false.
static Avatar* MakeAvatar(GameObject& root, const HumanDescription& description, bool isHuman)
{
    auto* avatar = CreateEngineObject<Avatar>();
    const core::string error = BuildAvatar(*avatar, root, description, isHuman);
    if (!error.empty())
        LogError("%s", error.c_str());
    return avatar;
}

// --- The joints of a human's bones ---

static Quaternionf GetJointRotation(const Avatar& avatar, int32_t bone, const Quaternionf& parentRotation,
                                    const Quaternionf& rotation)
{
    const Axes* axes = avatar.FindAxes(bone);
    // Takes the parent's rotation out first: with the parent at 30 degrees and the bone at 50
    // about the same axis, 20 remain. The axes then turn this local rotation into joint space.
    const Float4 local = QuatMul(QuatConjugate(ToLanes(parentRotation)), ToLanes(rotation));
    return axes ? ToQuaternion(ToJointSpace(*axes, QuatNormalizeSafe(local))) : Quaternionf::kIdentity;
}

static Quaternionf GetMuscleRotation(const Avatar& avatar, int32_t bone, const Vector3f& muscles)
{
    const Axes* axes = avatar.FindAxes(bone);
    // Goes from three muscle values to a rotation through the bone's axes. A bone without axes
    // gives no rotation.
    return axes ? ToQuaternion(QuatNormalizeFast(JointFromDoF(*axes, ToLanes(muscles)))) : Quaternionf::kIdentity;
}

static Vector3f GetLimitSign(const Avatar& avatar, int32_t bone)
{
    const Axes* axes = avatar.FindAxes(bone);
    // One in each component leaves a value unchanged when multiplied, so a bone without axes flips
    // nothing.
    return axes ? ToVector(axes->m_Sgn) : Vector3f::kOne;
}

// The template argument picks the field of the axes, so one function serves both the pre-rotation
// and the post-rotation.
template <Float4 Axes::*kRotation>
static Quaternionf GetAxesRotation(const Avatar& avatar, int32_t bone)
{
    const Axes* axes = avatar.FindAxes(bone);
    return axes ? ToQuaternion(QuatNormalizeSafe(axes->*kRotation)) : Quaternionf::kIdentity;
}

// The strings have to match the script declarations exactly. A property bound with one function
// can only be read; one with two can also be written.
void BindAvatarCalls()
{
    BindProperty<&Avatar::IsValid>(AVATAR, "isValid");
    BindProperty<&Avatar::IsHuman>(AVATAR, "isHuman");
    BindInternalCall<&GetHumanDescription>(AVATAR "::get_humanDescription_Injected");
    BindInternalCall<&Avatar::SetMuscleMinMax>(AVATAR "::SetMuscleMinMax");
    BindInternalCall<&Avatar::SetParameter>(AVATAR "::SetParameter");
    BindInternalCall(AVATAR "::Internal_GetAxisLength",
                     [](const Avatar& avatar, int32_t bone)
                     {
                         const Axes* axes = avatar.FindAxes(bone);
                         return axes ? axes->m_Length : 0;
                     });
    BindInternalCall<&GetAxesRotation<&Axes::m_PreQ>>(AVATAR "::Internal_GetPreRotation_Injected");
    BindInternalCall<&GetAxesRotation<&Axes::m_PostQ>>(AVATAR "::Internal_GetPostRotation_Injected");
    // The script names of this call and the next don't describe what they return, so go by the
    // function that is bound.
    BindInternalCall<&GetJointRotation>(AVATAR "::Internal_GetZYPostQ_Injected");
    BindInternalCall<&GetMuscleRotation>(AVATAR "::Internal_GetZYRoll_Injected");
    BindInternalCall<&GetLimitSign>(AVATAR "::Internal_GetLimitSign_Injected");

    // The converted description is a temporary that lives until MakeAvatar returns, which is as
    // long as the builder refers to it.
    BindInternalCall("QuarnEngine.AvatarBuilder::BuildHumanAvatarInternal_Injected",
                     [](Required<GameObject, "go"> root, const ScriptHumanDescription& description)
                     { return MakeAvatar(*root, FromScript(description), true); });
    // Only the root motion bone is described. With an empty name the avatar gets none; a name that
    // no transform has makes the build fail, which is logged.
    BindInternalCall("QuarnEngine.AvatarBuilder::BuildGenericAvatar",
                     [](Required<GameObject, "go"> root, Required<core::string, "rootMotionTransformName"> name)
                     {
                         HumanDescription description;
                         description.m_RootMotionBoneName = name;
                         return MakeAvatar(*root, description, false);
                     });

    BindInternalCall<&CreateObjectForScript<AvatarMask>>(MASK "::Internal_Create");
    BindInternalCall<&AvatarMask::GetHumanoidBodyPartActive>(MASK "::GetHumanoidBodyPartActive");
    BindInternalCall<&AvatarMask::SetHumanoidBodyPartActive>(MASK "::SetHumanoidBodyPartActive");
    BindProperty<&AvatarMask::GetTransformCount, &AvatarMask::SetTransformCount>(MASK, "transformCount");
    // The mask's function takes a plain reference, so the lambda unwraps the required argument
    // first.
    BindInternalCall(MASK "::AddTransformPath", [](AvatarMask& mask, Required<Transform, "transform"> transform,
                                                   bool recursive) { mask.AddTransformPath(*transform, recursive); });
    BindInternalCall(MASK "::RemoveTransformPath",
                     [](AvatarMask& mask, Required<Transform, "transform"> transform, bool recursive)
                     { mask.RemoveTransformPath(*transform, recursive); });
    BindInternalCall<&AvatarMask::GetTransformPath>(MASK "::GetTransformPath");
    BindInternalCall<&AvatarMask::SetTransformPath>(MASK "::SetTransformPath");
    BindInternalCall<&AvatarMask::GetTransformWeight>(MASK "::GetTransformWeight");
    BindInternalCall<&AvatarMask::SetTransformWeight>(MASK "::SetTransformWeight");
    BindProperty<&AvatarMask::HasFeetIK>(MASK, "hasFeetIK");
}
