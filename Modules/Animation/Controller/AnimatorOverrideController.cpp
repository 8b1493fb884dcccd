/*
 * Plays the state machines of another controller while swapping clips by a list of pairs.
 * Questions about the state machines go to m_Controller, and have empty answers without one. The
 * two clip lists and the binding set are caches: ClearCaches empties them, the getters fill them
 * on demand, and Rebuild also renews the link to the controller and the dependencies. Changes
 * arrive from the controller or clips through OnDependencyChanged, and from scripts through
 * SetController and SetClip.
 */
#include "Modules/Animation/Controller/AnimatorOverrideController.h"

#include "Modules/Animation/ClipBuilding/ClipBindingSet.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Controller/ControllerConstant.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>

static void RegisterOverrideControllerMessages()
{
    MessageHandler& messages = GetMessageHandler();
    for (const MessageIdentifier* message : {&kOnDidModifyAnimatorController, &kOnDidModifyMotion, &kOnDidDeleteMotion})
        messages.Register<AnimatorOverrideController, &AnimatorOverrideController::OnDependencyChanged>(*message);
}
REGISTER_NATIVE_CLASS(AnimatorOverrideController, "Animation", {.initialize = &RegisterOverrideControllerMessages})

template <class TransferFunction>
void AnimatorOverrideController::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_Controller, "m_Controller");
    transfer.Transfer(m_Clips, "m_Clips");
}
IMPLEMENT_OBJECT_TRANSFER(AnimatorOverrideController)

PPtr<AnimationClip> AnimationClipOverride::GetEffectiveClip() const
{
    return m_OverrideClip ? m_OverrideClip : m_OriginalClip;
}

RuntimeAnimatorController* GetBaseAnimatorController(RuntimeAnimatorController* controller)
{
    constexpr int kMaxDepth = 100; // stored data may lead round in a circle
    // Once a controller of another kind is reached, the remaining rounds change nothing. A result
    // that is still an override controller means a circle, or a chain of more than 100.
    for (int i = 0; i < kMaxDepth; ++i)
        if (const auto* override = dynamic_object_cast<AnimatorOverrideController>(controller))
            controller = override->GetController();
    return controller;
}

void AnimatorOverrideController::MainThreadCleanup()
{
    // Detached before the base cleans up, so that the controller's messages don't reach an object
    // that is going away.
    m_ControllerLink.Detach();
    Super::MainThreadCleanup();
}

void AnimatorOverrideController::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    // If A leads to B and B back to A, 100 steps still end on an override controller. Dropping the
    // reference breaks the circle before anything below follows it.
    if (dynamic_object_cast<AnimatorOverrideController>(GetBaseAnimatorController(this)))
        m_Controller = {};
    GetUsers().SendMessage(kOnDidModifyAnimatorController);
    // Users who were just told may have asked for the bindings already, which built the set.
    if (!m_ClipBindingSet)
        Rebuild();
}

// --- What the other controller says ---

const ControllerConstant* AnimatorOverrideController::GetAsset()
{
    RuntimeAnimatorController* controller = m_Controller;
    return controller ? controller->GetAsset() : nullptr;
}

core::string AnimatorOverrideController::StringFromID(uint32_t id)
{
    RuntimeAnimatorController* controller = m_Controller;
    return controller ? controller->StringFromID(id) : core::string();
}

const dynamic_array<PPtr<MonoBehaviour>>& AnimatorOverrideController::GetBehaviours()
{
    // The result is a reference, so the empty list has to outlive the call.
    static const dynamic_array<PPtr<MonoBehaviour>> s_None(kMemAnimation);
    RuntimeAnimatorController* controller = m_Controller;
    return controller ? controller->GetBehaviours() : s_None;
}

const StateMachineBehaviourVectorDescription& AnimatorOverrideController::GetBehaviourDescription()
{
    static const StateMachineBehaviourVectorDescription s_None;
    RuntimeAnimatorController* controller = m_Controller;
    return controller ? controller->GetBehaviourDescription() : s_None;
}

bool AnimatorOverrideController::GetMultiThreadedStateMachine()
{
    RuntimeAnimatorController* controller = m_Controller;
    return controller && controller->GetMultiThreadedStateMachine();
}

// --- Clips ---

AnimationClipOverride* AnimatorOverrideController::FindOverride(PPtr<AnimationClip> original)
{
    // The first match counts. The pointer leads into m_Clips, and is good only until that list
    // grows or is cleared.
    const auto found =
        std::find_if(m_Clips.begin(), m_Clips.end(),
                     [&](const AnimationClipOverride& override) { return override.m_OriginalClip == original; });
    return found == m_Clips.end() ? nullptr : &*found;
}

const dynamic_array<PPtr<AnimationClip>>& AnimatorOverrideController::GetAnimationClips()
{
    RuntimeAnimatorController* controller = m_Controller;
    // Keeps the order and the duplicates of the controller's list, because blend tree nodes name
    // clips by their place in it. With patrol set for walk, the list walk, run, walk becomes
    // patrol, run, patrol.
    if (m_EffectiveClips.empty() && controller)
        for (const PPtr<AnimationClip> clip : controller->GetAnimationClips())
        {
            const AnimationClipOverride* override = FindOverride(clip);
            m_EffectiveClips.push_back(override ? override->GetEffectiveClip() : clip);
        }
    return m_EffectiveClips;
}

const dynamic_array<PPtr<AnimationClip>>& AnimatorOverrideController::GetOriginalClips()
{
    RuntimeAnimatorController* controller = m_Controller;
    if (m_OriginalClips.empty() && controller)
    {
        m_OriginalClips = controller->GetAnimationClips();
        // Sorted because std::unique removes only neighbours that are equal: IDs 7, 3, 7 become 3,
        // 7, 7 and then 3, 7. Places in this list are thus not those in the controller's.
        std::sort(m_OriginalClips.begin(), m_OriginalClips.end(),
                  [](PPtr<AnimationClip> a, PPtr<AnimationClip> b) { return a.GetInstanceID() < b.GetInstanceID(); });
        m_OriginalClips.erase(std::unique(m_OriginalClips.begin(), m_OriginalClips.end()), m_OriginalClips.end());
    }
    return m_OriginalClips;
}

std::shared_ptr<const ClipBindingSet> AnimatorOverrideController::GetAnimationSetBindings()
{
    if (!m_ClipBindingSet)
        Rebuild();
    return m_ClipBindingSet;
}

// Empties the lists in place, so references that the getters returned earlier see them empty. A
// binding set that was handed out lives on with its holders.
void AnimatorOverrideController::ClearCaches(AssetChange change)
{
    GetChangeListeners().Notify(change);
    m_OriginalClips.clear();
    m_EffectiveClips.clear();
    m_ClipBindingSet = nullptr;
}

void AnimatorOverrideController::Rebuild()
{
    ClearCaches(kAssetClipsChanged);
    // Without state machines the overrides are dropped as well, and the set stays null, so the
    // next request comes here again. Past this line m_Controller is known to lead to an object.
    if (!GetAsset())
        return m_Clips.clear();
    // Each time: what was unloaded is another object now.
    m_ControllerLink.Attach(m_Controller->GetUsers());
    // These are the clips that really play, with the replacements in place of their originals.
    SetDependencies(GetAnimationClips());
    m_ClipBindingSet = BuildClipBindingSet(GetAnimationClips());
}

void AnimatorOverrideController::OnDependencyChanged()
{
    // The caches go first, so that users who ask again on the message get new lists and a new set.
    ClearCaches(kAssetChanged);
    GetUsers().SendMessage(kOnDidModifyAnimatorController);
}

// --- What scripts do ---

void AnimatorOverrideController::SetController(RuntimeAnimatorController* controller)
{
    if (dynamic_object_cast<AnimatorOverrideController>(controller))
        return LogError("Cannot nest AnimatorOverrideController '%s' with '%s'.", controller->GetName(), GetName());
    const PPtr<RuntimeAnimatorController> reference = controller;
    // Setting the same controller again tells nobody and keeps the caches.
    if (reference == m_Controller)
        return;
    // Leaves the old controller's users before joining the new one's. With null it stays detached.
    // The overrides in m_Clips are kept here, also those for clips that the new controller doesn't
    // play.
    m_ControllerLink.Detach();
    m_Controller = reference;
    if (controller)
        m_ControllerLink.Attach(controller->GetUsers());
    ClearCaches(kAssetChanged);
    ReportObjectChanged(this);
    GetUsers().SendMessage(kOnDidModifyAnimatorController);
}

AnimationClip* AnimatorOverrideController::FindOriginalClipByName(const core::string& name) const
{
    RuntimeAnimatorController* controller = m_Controller;
    // An empty name finds nothing, even if a clip has no name. Among clips of the same name, the
    // first in the controller's list is returned.
    if (controller && !name.empty())
        for (AnimationClip* clip : controller->GetAnimationClips())
            if (clip && name == clip->GetName())
                return clip;
    return nullptr;
}

AnimationClip* AnimatorOverrideController::GetClip(PPtr<AnimationClip> original, bool returnEffectiveClip)
{
    if (original.IsNull() || !contains(GetOriginalClips(), original))
        return nullptr;
    const AnimationClipOverride* override = FindOverride(original);
    if (!override)
        return original;
    // These differ when the entry holds no replacement: the effective clip is then the original,
    // and the other result is null.
    return returnEffectiveClip ? override->GetEffectiveClip() : override->m_OverrideClip;
}

AnimationClip* AnimatorOverrideController::GetOverrideClip(PPtr<AnimationClip> original)
{
    const AnimationClipOverride* override = FindOverride(original);
    return override ? override->m_OverrideClip : nullptr;
}

void AnimatorOverrideController::SetClip(PPtr<AnimationClip> original, PPtr<AnimationClip> override, bool notify)
{
    if (original.IsNull() || !contains(GetOriginalClips(), original))
        return;
    // Setting null keeps the entry, and GetEffectiveClip falls back to the original.
    if (AnimationClipOverride* entry = FindOverride(original))
        entry->m_OverrideClip = override;
    else
        m_Clips.push_back({original, override});
    // Without this the caches stay as they were, so GetAnimationClips may still return the earlier
    // clips until SendNotification is called.
    if (notify)
        SendNotification();
}

void AnimatorOverrideController::SendNotification()
{
    // The state machines are the same as before, so listeners and users get the narrower news that
    // clips have changed, unlike in SetController.
    ClearCaches(kAssetClipsChanged);
    ReportObjectChanged(this);
    GetUsers().SendMessage(kOnDidModifyOverrideClip);
}
