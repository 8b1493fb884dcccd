/*
 * Keeps an output's link to its source playable and carries notifications to script objects. A new
 * source marks both the output and its graph dirty, and RefreshIfDirty later passes that on to the
 * derived class. Notifications wait in a queue, held strongly, until the graph has
 * DispatchNotifications call the receivers, which are held weakly. LetGo ends all this: it gives
 * back the handle node and the script references, while the output itself stays in memory.
 */
#include "Runtime/Director/PlayableOutput.h"

#include "Runtime/Director/DirectorManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"

#include <algorithm>

void PlayableOutput::LetGo()
{
    // The flag makes a second call do nothing. It is set before Cleanup, so ForEachOutput already
    // skips the output then and GetHandle gives null, though the source can still be read.
    if (std::exchange(m_IsDestroyed, true))
        return;
    Cleanup();
    DirectorManager& director = GetDirectorManager();
    director.ReleaseHandleNode(m_HandleNode);
    director.MarkProcessListsDirty();
    m_Source = {};
    m_UserData.ReleaseAndClear();
    ReleaseNotifications(m_Notifications);
    ClearNotificationReceivers();
}

ScriptingClassPtr PlayableOutput::GetScriptingType() const
{
    return GetCoreScriptingClasses().PlayableOutput;
}

bool PlayableOutput::IsOfType(ScriptingClassPtr type) const
{
    // An output of a derived type answers to its own type and to the base type, so asking for the
    // base type finds outputs of every kind.
    return type == GetScriptingType() || type == GetCoreScriptingClasses().PlayableOutput;
}

PlayableOutputHandle PlayableOutput::GetHandle()
{
    // LetGo has given the node back, so a destroyed output must not make handles from it.
    return m_IsDestroyed ? PlayableOutputHandle()
                         : GetDirectorManager().MakeHandle<PlayableOutputHandle>(*this, m_HandleNode);
}

// --- The source ---

Playable* PlayableOutput::GetSourcePlayable() const
{
    Playable* source = m_Source.Get();
    // A destroyed playable may stay in memory until no graph is walked, so its flag is checked
    // besides the handle.
    return source && !source->HasFlag(Playable::kIsDestroyed) ? source : nullptr;
}

bool PlayableOutput::SetSourcePlayable(Playable* playable, int32_t port)
{
    PlayableHandle source;
    if (playable)
    {
        // One port of a playable feeds at most one output of the graph. If another output has port
        // 0 of it, port 1 is still free. The output itself is left out, so that it can set its own
        // source again.
        bool isTaken = false;
        m_Graph.ForEachOutput(
            [&](const PlayableOutput& other)
            {
                isTaken = isTaken ||
                          (&other != this && other.GetSourcePlayable() == playable && other.m_SourceOutputPort == port);
            });
        if (isTaken)
        {
            LogError("Cannot set multiple PlayableOutputs to the same source playable and output port");
            return false;
        }
        // A script playable fits any output; other playables must be of the output's own kind.
        if (playable->GetKind() != kPlayableScript && playable->GetKind() != m_Kind)
            return false;
        source = playable->GetHandle();
    }
    // Only a real change goes on to mark the graph dirty. The same playable with another port is
    // one; for null the port doesn't matter. A handle whose playable has gone differs from the
    // null handle, so clearing it counts as a change too.
    if (source == m_Source && (!playable || port == m_SourceOutputPort))
        return true;
    m_Source = source;
    m_SourceOutputPort = port;
    m_IsDirty = true;
    m_Graph.SetTopologyDirty();
    return true;
}

Playable* PlayableOutput::ValidateSource()
{
    Playable* source = GetSourcePlayable();
    // Goes through the virtual setter, so a derived class that overrides it also learns that the
    // source is gone. When there was no source to begin with, nothing becomes dirty.
    if (!source)
        SetSourcePlayable(nullptr, m_SourceOutputPort);
    return source;
}

void PlayableOutput::RefreshIfDirty()
{
    // The flag is cleared before the call, so a change that OnTopologyChanged itself causes is
    // kept for the next refresh.
    if (std::exchange(m_IsDirty, false))
        OnTopologyChanged();
}

bool PlayableOutput::IsDone() const
{
    const Playable* source = m_Source.Get();
    return !source || source->IsDone();
}

// --- What belongs to it ---

Object* PlayableOutput::GetReferenceObject() const
{
    return Object::IDToPointer(m_ReferenceObject);
}

void PlayableOutput::SetReferenceObject(const Object* object)
{
    m_ReferenceObject = Object::PointerToID(object);
}

void PlayableOutput::SetUserData(ScriptingObjectPtr object)
{
    // The old reference is released first. The new one is strong: it keeps the object alive until
    // it is replaced or the output lets go.
    m_UserData.ReleaseAndClear();
    if (object)
        m_UserData.AcquireStrong(object);
}

void ScriptPlayableOutput::BindTarget(Object* target)
{
    if (const ScriptingObjectPtr wrapper = GetOrCreateScriptingWrapper(target))
        SetUserData(wrapper);
}

// --- Notifications ---

void PlayableOutput::PushNotification(const PlayableHandle& origin, ScriptingObjectPtr notification,
                                      ScriptingObjectPtr context)
{
    // The strong handles keep both objects alive until the dispatch, even if the sender drops them
    // at once. For null the handle stays empty.
    Notification& pushed = m_Notifications.emplace_back();
    pushed.origin = origin;
    if (notification)
        pushed.notification.AcquireStrong(notification);
    if (context)
        pushed.context.AcquireStrong(context);
    m_Graph.RequestNotificationDispatch();
}

void PlayableOutput::ReleaseNotifications(dynamic_array<Notification>& notifications)
{
    for (Notification& notification : notifications)
    {
        notification.notification.ReleaseAndClear();
        notification.context.ReleaseAndClear();
    }
    notifications.clear();
}

void PlayableOutput::AddNotificationReceiver(ScriptingObjectPtr receiver)
{
    // The method is looked up once here and kept with the receiver, so a dispatch needn't search
    // for it. Null, an object without the method and a receiver already in the list are ignored.
    const ScriptingMethodPtr declared = GetCoreScriptingClasses().INotificationReceiver_OnNotify;
    const ScriptingMethodPtr onNotify =
        receiver && declared ? scripting_object_get_virtual_method(receiver, declared) : nullptr;
    const bool isKnown = std::any_of(m_Receivers.begin(), m_Receivers.end(),
                                     [=](const Receiver& known) { return known.object.Resolve() == receiver; });
    if (!onNotify || isKnown)
        return;
    m_Receivers.push_back({{}, onNotify});
    m_Receivers.back().object.AcquireWeak(receiver);
}

void PlayableOutput::RemoveNotificationReceiver(ScriptingObjectPtr receiver)
{
    Receiver* found = std::find_if(m_Receivers.begin(), m_Receivers.end(),
                                   [=](const Receiver& known) { return known.object.Resolve() == receiver; });
    if (found == m_Receivers.end())
        return;
    found->object.ReleaseAndClear();
    m_Receivers.erase(found);
}

void PlayableOutput::ClearNotificationReceivers()
{
    for (Receiver& receiver : m_Receivers)
        receiver.object.ReleaseAndClear();
    m_Receivers.clear();
}

ScriptingArrayPtr PlayableOutput::GetNotificationReceivers() const
{
    const ScriptingArrayPtr array =
        scripting_array_new(GetCoreScriptingClasses().INotificationReceiver, m_Receivers.size());
    // Each entry keeps its place; a receiver that has been collected leaves null there.
    for (size_t i = 0; i < m_Receivers.size(); ++i)
        SetScriptingArrayElement(array, uint32_t(i), m_Receivers[i].object.Resolve());
    return array;
}

namespace
{
// A receiver that is asleep misses the present notifications but stays in the list; one that is
// gone is removed after the dispatch.
enum class ReceiverState
{
    kListens,
    kIsAsleep,
    kIsGone
};

ReceiverState GetReceiverState(ScriptingObjectPtr receiver)
{
    if (!receiver)
        return ReceiverState::kIsGone;
    // Objects that aren't components can't be disabled, so they listen as long as they exist.
    if (!scripting_class_is_subclass_of(scripting_object_get_class(receiver), GetCoreScriptingClasses().Component))
        return ReceiverState::kListens;
    const auto* component = static_cast<Component*>(GetCachedPtrFromScriptingWrapper(receiver));
    // The script object can outlive its component; without the component it counts as gone.
    if (!component)
        return ReceiverState::kIsGone;
    const GameObject* gameObject = component->GetGameObjectPtr();
    return component->GetEnabled() && gameObject && gameObject->IsActive() ? ReceiverState::kListens
                                                                           : ReceiverState::kIsAsleep;
}
} // namespace

/// Notifications that receivers push meanwhile are dropped.
void PlayableOutput::DispatchNotifications()
{
    dynamic_array<ScriptingGCHandle> receivers(kMemTempAlloc); // the script may change the list
    dynamic_array<ScriptingMethodPtr> methods(kMemTempAlloc);
    for (const Receiver& receiver : m_Receivers)
    {
        receivers.emplace_back();
        // Strong for the length of the dispatch, so that no receiver is collected between two
        // calls.
        if (const ScriptingObjectPtr object = receiver.object.Resolve())
            receivers.back().AcquireStrong(object);
        // Added for collected receivers as well, so that both arrays share their indices.
        methods.push_back(receiver.onNotify);
    }
    // Taking the queue away keeps the loop apart from what scripts push during the calls.
    dynamic_array<Notification> notifications(std::move(m_Notifications));

    // One receiver hears all notifications in the order they were pushed, then the next receiver's
    // turn comes.
    for (size_t i = 0; i < receivers.size(); ++i)
    {
        for (Notification& notification : notifications)
        {
            const ScriptingObjectPtr receiver = receivers[i].Resolve();
            // Asked again before each call, since the call before may have disabled or destroyed
            // the receiver. It then misses the rest.
            if (GetReceiverState(receiver) != ReceiverState::kListens)
                break;
            ScriptingInvocation invocation(receiver, methods[i]);
            invocation.AddStruct(&notification.origin);
            invocation.AddObject(notification.notification.Resolve());
            invocation.AddObject(notification.context.Resolve());
            invocation.Invoke();
        }
        receivers[i].ReleaseAndClear();
    }
    ReleaseNotifications(notifications);
    ReleaseNotifications(m_Notifications);
    // Works on the member list, not on the copies, so receivers that scripts added or removed
    // meanwhile are respected.
    erase_if(m_Receivers,
             [](Receiver& receiver)
             {
                 if (GetReceiverState(receiver.object.Resolve()) != ReceiverState::kIsGone)
                     return false;
                 receiver.object.ReleaseAndClear();
                 return true;
             });
}
