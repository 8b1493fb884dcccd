/*
 * Connects the script side of override controllers to the native object. BindControllerCalls
 * registers the calls under their script names; a script then reaches the native methods directly,
 * or through the small adapters here that find a clip by name or by index.
 * CreateOverrideController makes the native object for a script wrapper and gives it its
 * controller.
 */
#include "Modules/Animation/AnimationCalls.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Controller/AnimatorOverrideController.h"
#include "Runtime/Export/InternalCalls.h"

#define OVERRIDES "QuarnEngine.AnimatorOverrideController"

static void CreateOverrideController(ScriptingObjectPtr wrapper, RuntimeAnimatorController* controller)
{
    auto* overrides = CreateObjectForScript<AnimatorOverrideController>(wrapper);
    // The argument goes through GetBaseAnimatorController first, while the
    // runtimeAnimatorController property bound below hands its value straight to SetController.
    overrides->SetController(GetBaseAnimatorController(controller));
}

// An index outside the list gives an empty pointer. With 3 clips, 0 to 2 are good, while -1 and 3
// are not.
static PPtr<AnimationClip> GetOriginalClip(AnimatorOverrideController& self, int32_t index)
{
    const dynamic_array<PPtr<AnimationClip>>& clips = self.GetOriginalClips();
    return index >= 0 && index < int32_t(clips.size()) ? clips[index] : PPtr<AnimationClip>();
}

void BindControllerCalls()
{
    BindInternalCall<&CreateOverrideController>(OVERRIDES "::Internal_Create");
    BindProperty<&AnimatorOverrideController::GetController, &AnimatorOverrideController::SetController>(
        OVERRIDES, "runtimeAnimatorController");
    BindInternalCall(OVERRIDES "::Internal_GetClipByName",
                     [](AnimatorOverrideController& self, const core::string& name, bool returnEffectiveClip)
                     { return self.GetClip(self.FindOriginalClipByName(name), returnEffectiveClip); });
    // The last argument is fixed to true here; the plain SetClip call below leaves it to the
    // caller.
    BindInternalCall(OVERRIDES "::Internal_SetClipByName",
                     [](AnimatorOverrideController& self, const core::string& name, PPtr<AnimationClip> clip)
                     { self.SetClip(self.FindOriginalClipByName(name), clip, true); });
    BindInternalCall<&AnimatorOverrideController::GetClip>(OVERRIDES "::GetClip");
    BindInternalCall<&AnimatorOverrideController::SetClip>(OVERRIDES "::SetClip");
    BindInternalCall<&AnimatorOverrideController::SendNotification>(OVERRIDES "::SendNotification");
    BindInternalCall<&GetOriginalClip>(OVERRIDES "::GetOriginalClip");
    BindInternalCall<&AnimatorOverrideController::GetOverrideClip>(OVERRIDES "::GetOverrideClip");
    // Counts the original clips, so GetOriginalClip takes indices below this number.
    BindInternalCall(OVERRIDES "::get_overridesCount",
                     [](AnimatorOverrideController& self) { return int32_t(self.GetOriginalClips().size()); });
    BindInternalCall(OVERRIDES "::PerformOverrideClipListCleanup", [](ScriptingObjectPtr) {});
    BindProperty<&RuntimeAnimatorController::GetAnimationClips>("QuarnEngine.RuntimeAnimatorController",
                                                                "animationClips");
}
