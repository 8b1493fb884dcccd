#pragma once

#include "Runtime/BaseClasses/EditorExtension.h"
#include "Runtime/BaseClasses/ObjectLink.h"

class GameObject;
class MessageIdentifier;
class Transform;
struct MessageArgument;

/// Why components of a game object are deactivated.
enum DeactivateOperation : uint32_t
{
    kNormalDeactivate = 0,
    kWillDestroyComponentDeactivate = 1,
    kWillDestroyGameObjectDeactivate = 2,
};

/// The base class of everything that can be attached to a game object: transforms, renderers, colliders, scripts. A
/// component is named, activated and destroyed with its game object.
class Component : public EditorExtension
{
    DECLARE_NATIVE_CLASS(Component, EditorExtension, 2)
    DECLARE_OBJECT_TRANSFER()

public:
    using EditorExtension::EditorExtension;

    const char* GetName() const override; ///< the game object's, else that of the class
    void SetName(const char* name) override;
    void CheckConsistency() override;

    // The order of the virtual operations is part of the engine's interface.

    /// The messages with a bit in the mask that this component answers.
    virtual uint32_t GetImplementedMessageMask() { return 0; }
    /// Called when the set of messages that the game object's components answer has changed.
    virtual void SupportedMessagesDidChange(uint32_t messageMask) {}
    /// Called when the component is about to be destroyed, alone or with its game object.
    virtual void WillDestroyComponent() {}
    /// Called when the game object is no longer active. The counterpart is AwakeFromLoad with kAwakeActivated.
    virtual void Deactivate(DeactivateOperation operation) {}
    virtual bool HasEnabledFlag() const { return false; }
    virtual bool GetEnabled() const { return true; }
    virtual void SetEnabled(bool enabled);

    GameObject* GetGameObjectPtr() const { return m_GameObject; } ///< null while the component is detached
    GameObject& GetGameObject() const { return *m_GameObject; }
    /// The game object's transform. Callers must include GameObject.h.
    inline Transform& GetTransform() const;
    /// Only sets the link. Game objects call it.
    void SetGameObjectInternal(GameObject* gameObject) { m_GameObject = gameObject; }

    /// All components of the game object get the message.
    void SendMessage(const MessageIdentifier& message, MessageArgument argument);

private:
    ObjectLink<GameObject> m_GameObject;
};
