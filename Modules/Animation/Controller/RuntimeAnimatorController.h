#pragma once

#include "Modules/Animation/Clips/AssetChangeListener.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/String.h"
#include "Runtime/GameCode/NotificationLinks.h"

#include <memory>

class AnimationClip;
class MonoBehaviour;
struct ClipBindingSet;
struct ControllerConstant;
struct StateMachineBehaviourVectorDescription;

// The messages of controllers to their users.
inline MessageIdentifier kOnDidModifyAnimatorController("OnDidModifyAnimatorController");
inline MessageIdentifier kOnDidModifyOverrideClip("OnDidModifyOverrideClip"); ///< other clips, and nothing else

/// What an animator can play: an AnimatorController, or an AnimatorOverrideController that plays another one with other
/// clips.
///
///     if (const ControllerConstant* constant = controller.GetAsset()) ...
///
/// Main thread only; jobs read what the getters give.
class RuntimeAnimatorController : public NamedObject
{
    DECLARE_NATIVE_CLASS(RuntimeAnimatorController, NamedObject, 93)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    void MainThreadCleanup() override;

    // The order of the virtual operations is part of the engine's interface.

    /// Layers, states and parameters. Null when there is nothing to play.
    virtual const ControllerConstant* GetAsset() = 0;
    /// The bindings of GetAnimationClips, in their order. Null without an asset.
    virtual std::shared_ptr<const ClipBindingSet> GetAnimationSetBindings() = 0;
    /// The controller's clips, by the numbers that the asset has for them. There may be nulls, and the same clip twice.
    virtual const dynamic_array<PPtr<AnimationClip>>& GetAnimationClips() = 0;
    /// The name that the asset knows by its hash, or an empty one.
    virtual core::string StringFromID(uint32_t id) = 0;
    virtual const dynamic_array<PPtr<MonoBehaviour>>& GetBehaviours() = 0;
    virtual const StateMachineBehaviourVectorDescription& GetBehaviourDescription() = 0;
    /// Whether the state machines may run on any thread.
    virtual bool GetMultiThreadedStateMachine() = 0;

    /// The objects that hear of changes.
    NotificationLinks& GetUsers() { return m_Users; }
    /// Objects that keep something derived from the controller.
    AssetChangeListenerList& GetChangeListeners() { return m_ChangeListeners; }

protected:
    /// Hears from now on when one of these clips changes. Clips that were set before are forgotten.
    void SetDependencies(const dynamic_array<PPtr<AnimationClip>>& clips);

private:
    NotificationLinks m_Users{*this};
    NotificationLinks m_Dependencies{*this};
    AssetChangeListenerList m_ChangeListeners;
};
