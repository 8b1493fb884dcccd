#pragma once

#include "Modules/Animation/Controller/RuntimeAnimatorController.h"

/// One clip of the other controller, and what plays in its place.
struct AnimationClipOverride
{
    static const char* GetTypeString() { return "AnimationClipOverride"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_OriginalClip, "m_OriginalClip");
        transfer.Transfer(m_OverrideClip, "m_OverrideClip");
    }

    /// The clip that plays. It is the original one when the other one is gone.
    PPtr<AnimationClip> GetEffectiveClip() const;

    PPtr<AnimationClip> m_OriginalClip;
    PPtr<AnimationClip> m_OverrideClip;
};

/// Plays the state machines of another controller, with other clips for some of its own:
///
///     guard.SetController(person);
///     guard.SetClip(walk, patrol, true);
class AnimatorOverrideController final : public RuntimeAnimatorController
{
    DECLARE_NATIVE_CLASS(AnimatorOverrideController, RuntimeAnimatorController, 221)
    DECLARE_OBJECT_TRANSFER()

public:
    using RuntimeAnimatorController::RuntimeAnimatorController;

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;

    // These ask the other controller for everything but the clips.

    const ControllerConstant* GetAsset() override;
    std::shared_ptr<const ClipBindingSet> GetAnimationSetBindings() override;
    const dynamic_array<PPtr<AnimationClip>>& GetAnimationClips() override;
    core::string StringFromID(uint32_t id) override;
    const dynamic_array<PPtr<MonoBehaviour>>& GetBehaviours() override;
    const StateMachineBehaviourVectorDescription& GetBehaviourDescription() override;
    bool GetMultiThreadedStateMachine() override;

    RuntimeAnimatorController* GetController() const { return m_Controller; }
    /// Sets the controller whose state machines are played. It may be null. Another override controller is refused,
    /// with an error.
    void SetController(RuntimeAnimatorController* controller);

    // --- Overrides. Clips that the other controller doesn't play have none. ---

    /// Returns either what is played in place of the clip, which may be the clip itself, or what was set, which may be
    /// null.
    AnimationClip* GetClip(PPtr<AnimationClip> original, bool returnEffectiveClip);
    /// Sets the clip that plays in place of another one. Many may be set without telling anybody, followed by
    /// SendNotification.
    void SetClip(PPtr<AnimationClip> original, PPtr<AnimationClip> override, bool notify);
    void SendNotification();
    /// Finds a clip of the other controller, or returns null when there is no such clip.
    AnimationClip* FindOriginalClipByName(const core::string& name) const;

    /// The clips of the other controller, each once.
    const dynamic_array<PPtr<AnimationClip>>& GetOriginalClips();
    /// The clip that was set in place of the original.
    AnimationClip* GetOverrideClip(PPtr<AnimationClip> original);

    /// Called when the other controller or one of the clips has changed.
    void OnDependencyChanged();

private:
    AnimationClipOverride* FindOverride(PPtr<AnimationClip> original);
    void ClearCaches(AssetChange change);
    void Rebuild();

    PPtr<RuntimeAnimatorController> m_Controller;
    dynamic_array<AnimationClipOverride> m_Clips{kMemAnimation};
    NotificationLinkNode m_ControllerLink{*this};
    std::shared_ptr<const ClipBindingSet> m_ClipBindingSet;
    // The list is empty until somebody asks for it.
    dynamic_array<PPtr<AnimationClip>> m_OriginalClips{kMemAnimation};
    dynamic_array<PPtr<AnimationClip>> m_EffectiveClips{kMemAnimation};
};

/// The controller whose state machines are played.
RuntimeAnimatorController* GetBaseAnimatorController(RuntimeAnimatorController* controller);
