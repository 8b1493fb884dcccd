/*
 * Ties a component to its game object through one link that may be null. Name and messages go
 * through the link; a detached component answers with its class name, and ignores new names and
 * messages.
 */
#include "Runtime/GameCode/Component.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"

template <class TransferFunction>
void Component::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    // With the flag set the link is neither read nor written, and keeps its value.
    if (!transfer.HasFlag(kTransferWithoutHierarchy))
        transfer.Transfer(m_GameObject, "m_GameObject", kMetaHidden | kMetaHierarchy);
}
IMPLEMENT_OBJECT_TRANSFER(Component)
REGISTER_NATIVE_CLASS(Component, "Core", {}, "Quarn")

const char* Component::GetName() const
{
    return m_GameObject ? m_GameObject->GetName() : GetType().className;
}

void Component::SetName(const char* name)
{
    if (m_GameObject)
        m_GameObject->SetName(name);
}

/// Leaves a game object that does not list the component, unless that one is still on its way.
void Component::CheckConsistency()
{
    // The lookup by ID tells the two cases apart: a game object not yet registered is not found,
    // and the link stays.
    if (m_GameObject && m_GameObject->GetComponentIndex(this) < 0 &&
        Object::FindLoaded(m_GameObject->GetInstanceID()) == m_GameObject)
        m_GameObject = nullptr;
}

void Component::SetEnabled(bool)
{
    LogWarning("Component of class '%s' does not support SetEnabled calls. Do not call SetEnabled on this class.",
               GetType().className);
}

void Component::SendMessage(const MessageIdentifier& message, MessageArgument argument)
{
    if (m_GameObject)
        m_GameObject->SendMessage(message, argument);
}
