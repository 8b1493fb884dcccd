#pragma once

#include "Modules/Animation/Clips/AssetChangeListener.h"
#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/GameCode/NotificationLinks.h"
#include "Runtime/Math/Vector3f.h"

class AnimationClip;

// The messages of motions to their users.
inline MessageIdentifier kOnDidModifyMotion("OnDidModifyMotion");
inline MessageIdentifier kOnDidDeleteMotion("OnDidDeleteMotion", 0, "AnimationClip");

/// The base of everything that a state of an animator can play. Every motion is an AnimationClip.
class Motion : public NamedObject
{
    DECLARE_NATIVE_CLASS(Motion, NamedObject, 207)
    DECLARE_OBJECT_TRANSFER()

public:
    using NamedObject::NamedObject;

    void MainThreadCleanup() override;

    // The order of the virtual operations is part of the engine's interface.
    virtual float GetDuration() const = 0;
    virtual float GetAverageAngularSpeed() const = 0;
    virtual Vector3f GetAverageSpeed() const = 0;
    virtual float GetApparentSpeed() const = 0;
    virtual bool IsHumanMotion() const = 0;
    virtual bool IsLooping() const = 0;
    virtual dynamic_array<AnimationClip*> GetAnimationClips() = 0;
    virtual bool IsLegacy() const = 0;

    /// The objects that hear when the motion changes or goes away.
    NotificationLinks& GetUsers() { return m_Users; }
    /// Objects that keep something derived from the motion.
    AssetChangeListenerList& GetChangeListeners() { return m_ChangeListeners; }

private:
    AssetChangeListenerList m_ChangeListeners;
    NotificationLinks m_Users{*this};
};
