/*
 * Binds the script calls on QuarnEngine.Transform to native code by name. Most go straight to a
 * method of Transform; small adapters stand between where a script's arguments need a check, a
 * conversion or a default. A bad child index or a missing parent becomes a script exception, which
 * the adapter stores before it returns a harmless value. Calls that concern editor data are bound
 * too, but do nothing or give a fixed answer.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Transform/Transform.h"
#include "Runtime/Transform/TransformPath.h"

#include <algorithm>
#include <climits>

namespace
{
// Returns null and stores an exception if there is no such child, because the method of Transform
// returns a reference and so has no way to say "none".
Transform* GetChild(const Transform& self, int32_t index, ScriptingExceptionPtr* exception)
{
    // As an unsigned number, a negative index is larger than any child count, so one comparison
    // covers both ends. With two children, 0 and 1 pass, while 2 and -1 fail.
    if (uint32_t(index) < self.GetChildCount())
        return &self.GetChild(uint32_t(index));
    *exception = CreateQuarnException("Transform child out of bounds");
    return nullptr;
}

// The parent comes as a pointer so that null can be reported as an exception; the method of
// Transform takes a reference and must not be reached with null.
bool IsChildOf(const Transform& self, const Transform* parent, ScriptingExceptionPtr* exception)
{
    if (parent)
        return self.IsChildOf(*parent);
    *exception = CreateArgumentNullException("parent");
    return false;
}

// A null path finds nothing and, unlike a null parent in IsChildOf, raises no exception. Null is
// therefore the answer for a missing path as well.
Transform* FindRelative(Transform& self, const core::string* path, bool activeOnly)
{
    return path ? FindRelativeTransformWithPath(self, *path, activeOnly) : nullptr;
}

/// The script passes two spans.
template <auto kConvert>
void BindConversion(const char* name)
{
    // The shorter span decides how many elements are converted, so neither is overrun: with 5
    // inputs and room for 3 outputs, the first 3 are converted and the rest of the input is
    // ignored. The method is a template argument rather than a parameter, which leaves the lambda
    // without captures.
    BindInternalCall(name, [](const Transform& self, const Vector3f* in, int32_t inCount, Vector3f* out,
                              int32_t outCount) { (self.*kConvert)(in, std::min(inCount, outCount), out); });
}

const CoreInternalCalls s_Calls(
    []
    {
        // These names must match the script side letter by letter, as the string is what ties the
        // two together. The signature comes from the bound method, so a change to its parameters
        // changes what the script has to pass.
        BindInternalCall<&Transform::GetPosition>("QuarnEngine.Transform::get_position_Injected");
        BindInternalCall<&Transform::SetPosition>("QuarnEngine.Transform::set_position_Injected");
        BindInternalCall<&Transform::GetLocalPosition>("QuarnEngine.Transform::get_localPosition_Injected");
        BindInternalCall<&Transform::SetLocalPosition>("QuarnEngine.Transform::set_localPosition_Injected");
        BindInternalCall<&Transform::GetLocalEulerAngles>("QuarnEngine.Transform::GetLocalEulerAngles_Injected");
        BindInternalCall<&Transform::SetLocalEulerAngles>("QuarnEngine.Transform::SetLocalEulerAngles_Injected");
        BindInternalCall<&Transform::GetRotation>("QuarnEngine.Transform::get_rotation_Injected");
        BindInternalCall<&Transform::SetRotation>("QuarnEngine.Transform::set_rotation_Injected");
        BindInternalCall<&Transform::GetLocalRotation>("QuarnEngine.Transform::get_localRotation_Injected");
        BindInternalCall<&Transform::SetLocalRotation>("QuarnEngine.Transform::set_localRotation_Injected");
        BindInternalCall<&Transform::GetLocalScale>("QuarnEngine.Transform::get_localScale_Injected");
        BindInternalCall<&Transform::SetLocalScale>("QuarnEngine.Transform::set_localScale_Injected");
        BindInternalCall<&Transform::GetWorldScaleLossy>("QuarnEngine.Transform::get_lossyScale_Injected");
        BindInternalCall<&Transform::GetWorldToLocalMatrix>("QuarnEngine.Transform::get_worldToLocalMatrix_Injected");
        BindInternalCall<&Transform::GetLocalToWorldMatrix>("QuarnEngine.Transform::get_localToWorldMatrix_Injected");
        BindInternalCall<&Transform::SetPositionAndRotation>("QuarnEngine.Transform::SetPositionAndRotation_Injected");
        BindInternalCall<&Transform::SetLocalPositionAndRotation>(
            "QuarnEngine.Transform::SetLocalPositionAndRotation_Injected");
        BindInternalCall<&Transform::GetPositionAndRotation>("QuarnEngine.Transform::GetPositionAndRotation");
        BindInternalCall<&Transform::GetLocalPositionAndRotation>("QuarnEngine.Transform::GetLocalPositionAndRotation");
        // Two script names share one native method, so a change to RotateAround affects both.
        BindInternalCall<&Transform::RotateAround>("QuarnEngine.Transform::RotateAround_Injected");
        BindInternalCall<&Transform::RotateAround>("QuarnEngine.Transform::RotateAroundInternal_Injected");
        BindInternalCall<&Transform::RotateAroundLocal>("QuarnEngine.Transform::RotateAroundLocal_Injected");
        BindInternalCall<&Transform::LookAt>("QuarnEngine.Transform::Internal_LookAt_Injected");
        BindInternalCall<&Transform::GetHasChanged>("QuarnEngine.Transform::get_hasChanged");
        BindInternalCall<&Transform::SetHasChanged>("QuarnEngine.Transform::set_hasChanged");

        BindInternalCall<&Transform::TransformPoint>("QuarnEngine.Transform::TransformPoint_Injected");
        BindInternalCall<&Transform::TransformVector>("QuarnEngine.Transform::TransformVector_Injected");
        BindInternalCall<&Transform::TransformDirection>("QuarnEngine.Transform::TransformDirection_Injected");
        BindInternalCall<&Transform::InverseTransformPoint>("QuarnEngine.Transform::InverseTransformPoint_Injected");
        BindInternalCall<&Transform::InverseTransformVector>("QuarnEngine.Transform::InverseTransformVector_Injected");
        BindInternalCall<&Transform::InverseTransformDirection>(
            "QuarnEngine.Transform::InverseTransformDirection_Injected");
        // The plural forms go through BindConversion, since each span arrives as a pointer and a
        // count, while the methods take one count for both.
        BindConversion<&Transform::TransformPoints>("QuarnEngine.Transform::TransformPoints");
        BindConversion<&Transform::TransformVectors>("QuarnEngine.Transform::TransformVectors");
        BindConversion<&Transform::TransformDirections>("QuarnEngine.Transform::TransformDirections");
        BindConversion<&Transform::InverseTransformPoints>("QuarnEngine.Transform::InverseTransformPoints");
        BindConversion<&Transform::InverseTransformVectors>("QuarnEngine.Transform::InverseTransformVectors");
        BindConversion<&Transform::InverseTransformDirections>("QuarnEngine.Transform::InverseTransformDirections");

        BindInternalCall<&Transform::GetParent>("QuarnEngine.Transform::GetParent");
        // Turns the script's flag into the mode that SetParent expects: true keeps the pose in the
        // world, false the pose relative to the parent. The result of SetParent goes back to the
        // script.
        BindInternalCall(
            "QuarnEngine.Transform::SetParent", [](Transform& self, Transform* parent, bool keepWorldPose)
            { return self.SetParent(parent, keepWorldPose ? Transform::kKeepWorldPose : Transform::kKeepLocalPose); });
        // GetRoot returns a reference, of which the script needs the address; the result is
        // therefore not null.
        BindInternalCall("QuarnEngine.Transform::GetRoot", [](const Transform& self) { return &self.GetRoot(); });
        // The property and the method of the script class both end at the same count.
        BindInternalCall<&Transform::GetChildCount>("QuarnEngine.Transform::get_childCount");
        BindInternalCall<&Transform::GetChildCount>("QuarnEngine.Transform::GetChildCount");
        BindInternalCall<&GetChild>("QuarnEngine.Transform::GetChild");
        BindInternalCall<&Transform::DetachChildren>("QuarnEngine.Transform::DetachChildren");
        BindInternalCall("QuarnEngine.Transform::SetAsFirstSibling", [](Transform& self) { self.SetSiblingIndex(0); });
        // No sibling index can be larger than INT_MAX, so the number of siblings needn't be looked
        // up here.
        BindInternalCall("QuarnEngine.Transform::SetAsLastSibling",
                         [](Transform& self) { self.SetSiblingIndex(INT_MAX); });
        // The index is passed on as it is, negative or too large, without the exception that
        // GetChild raises.
        BindInternalCall("QuarnEngine.Transform::SetSiblingIndex",
                         [](Transform& self, int32_t index) { self.SetSiblingIndex(index); });
        BindInternalCall<&Transform::MoveAfterSibling>("QuarnEngine.Transform::MoveAfterSibling");
        BindInternalCall<&Transform::GetSiblingIndex>("QuarnEngine.Transform::GetSiblingIndex");
        BindInternalCall<&FindRelative>("QuarnEngine.Transform::FindRelativeTransformWithPath");
        BindInternalCall<&IsChildOf>("QuarnEngine.Transform::IsChildOf");
        BindInternalCall<&Transform::GetHierarchyCapacity>("QuarnEngine.Transform::internal_getHierarchyCapacity");
        BindInternalCall<&Transform::SetHierarchyCapacityFromScript>(
            "QuarnEngine.Transform::internal_setHierarchyCapacity");
        BindInternalCall<&Transform::GetHierarchyCount>("QuarnEngine.Transform::internal_getHierarchyCount");

        // Only an editor keeps these.
        BindInternalCall("QuarnEngine.Transform::SetLocalEulerHint_Injected",
                         [](ScriptingObjectPtr self, const Vector3f& angles) {});
        // Gives 0 whatever was set before, because the setter below stores nothing.
        BindInternalCall("QuarnEngine.Transform::GetRotationOrderInternal", [](ScriptingObjectPtr self) { return 0; });
        BindInternalCall("QuarnEngine.Transform::SetRotationOrderInternal",
                         [](ScriptingObjectPtr self, int32_t order) {});
        BindInternalCall("QuarnEngine.Transform::SendTransformChangedScale", [](ScriptingObjectPtr self) {});
        // The answer doesn't depend on the scale: even a transform scaled by (1, 2, 1) gets false.
        BindInternalCall("QuarnEngine.Transform::IsNonUniformScaleTransform",
                         [](ScriptingObjectPtr self) { return false; });
        BindInternalCall("QuarnEngine.Transform::SetConstrainProportionsScale",
                         [](ScriptingObjectPtr self, bool constrain) {});
        BindInternalCall("QuarnEngine.Transform::IsConstrainProportionsScale",
                         [](ScriptingObjectPtr self) { return false; });
    });
} // namespace
