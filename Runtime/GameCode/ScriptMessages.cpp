/*
 * Finds script methods by name and calls them, either at once or through the delayed call manager.
 * The upward and downward messages collect instance IDs, look each one up again just before its
 * turn and hand it to GameObjectSendMessage, which calls the scripts of a single game object.
 * Delayed calls are filed under the behaviour's instance ID and InvokeDelayedCallback, with the
 * method name as their data; cancelling and asking must use the same ID and callback to find them.
 */
#include "Runtime/GameCode/ScriptMessages.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/ScriptMethodCall.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Transform/Transform.h"

#include <cstdlib>
#include <cstring>

bool GameObjectSendMessage(GameObject& gameObject, const core::string& method, ScriptingObjectPtr argument)
{
    if (!gameObject.IsActive())
        return false;
    // This is no more than a warning: the message still goes out below.
    if (GetExecutionRestrictions() & kNoMessages)
        LogWarningObject(gameObject.GetInstanceID(),
                         "SendMessage cannot be called during Awake, CheckConsistency, or OnValidate. (%s: %s)",
                         gameObject.GetName(), method.c_str());

    // Taken before the first call, since a receiver may destroy the game object and the reference
    // then leads nowhere.
    const int32_t gameObjectID = gameObject.GetInstanceID();
    bool isReceived = false;
    for (MonoBehaviour& behaviour : gameObject.GetComponents<MonoBehaviour>())
    {
        if (!behaviour.GetScriptHost().HasInstance())
            continue;
        const ScriptingMethodPtr found = FindScriptMethodCached(behaviour.GetScriptClass(), method);
        if (!found)
            continue;
        isReceived = true;
        CallMethodOrStartCoroutine(behaviour, found, argument);
        // The ID no longer leads to an object once it is destroyed, so the loop ends before it
        // touches the component list again.
        if (!Object::IDToPointer(gameObjectID)) // the receiver may have destroyed it
            break;
    }
    return isReceived;
}

// The whole path to the root is noted before the first call, so a receiver that changes its parent
// does not change who is told. An inactive ancestor gets nothing, but those above it still have
// their turn.
bool GameObjectSendMessageUpwards(GameObject& gameObject, const core::string& method, ScriptingObjectPtr argument)
{
    // Receivers may move or destroy what is on the way.
    dynamic_array<int32_t> instanceIDs(kMemTempAlloc);
    instanceIDs.push_back(gameObject.GetInstanceID());
    const Transform* transform = gameObject.GetTransform();
    while (transform && (transform = transform->GetParent()))
        if (const GameObject* ancestor = transform->GetGameObjectPtr())
            instanceIDs.push_back(ancestor->GetInstanceID());

    bool isReceived = false;
    // With |= the call is made even after an earlier one was received; || would stop at the first.
    for (const int32_t instanceID : instanceIDs)
        if (auto* each = dynamic_object_cast<GameObject>(Object::IDToPointer(instanceID)))
            isReceived |= GameObjectSendMessage(*each, method, argument);
    return isReceived;
}

bool GameObjectBroadcastMessage(GameObject& gameObject, const core::string& method, ScriptingObjectPtr argument)
{
    // The next one to call is the last. A list, since hierarchies may be deeper than the stack. Receivers may move or
    // destroy what is still to come.
    dynamic_array<int32_t> waiting(kMemTempAlloc);
    waiting.push_back(gameObject.GetInstanceID());
    bool isReceived = false;
    while (!waiting.empty())
    {
        const int32_t instanceID = waiting.back();
        waiting.pop_back();
        if (auto* next = dynamic_object_cast<GameObject>(Object::IDToPointer(instanceID)))
            isReceived |= GameObjectSendMessage(*next, method, argument);
        // Looked up again, because the call above may have destroyed it. Children are read after
        // the call, so those that a receiver has just added are told too.
        const auto* told = dynamic_object_cast<GameObject>(Object::IDToPointer(instanceID));
        const Transform* transform = told ? told->GetTransform() : nullptr;
        // Pushed from last to first, so that the first child is popped first. With children A and
        // B, the order is the parent, A, all below A, then B.
        for (uint32_t i = transform ? transform->GetChildCount() : 0; i-- > 0;)
            if (const GameObject* child = transform->GetChild(i).GetGameObjectPtr())
                waiting.push_back(child->GetInstanceID());
    }
    return isReceived;
}

// The method is looked up when the call is due, not when it is asked for. A name without a
// matching method, or a script without an instance, passes silently.
static int32_t InvokeDelayedCallback(Object* object, void* method)
{
    auto& behaviour = static_cast<MonoBehaviour&>(*object);
    const ScriptingMethodPtr found =
        behaviour.GetScriptHost().HasInstance()
            ? FindScriptingMethodByName(behaviour.GetScriptClass(), static_cast<const char*>(method),
                                        kSearchWithoutParameters)
            : nullptr;
    if (found)
        behaviour.GetScriptHost().Invoke(found);
    return 1;
}

// Compares the text, since every delayed call holds its own copy of the name and the pointers
// differ.
static bool IsSameMethod(void* method, void* wanted)
{
    return strcmp(static_cast<const char*>(method), static_cast<const char*>(wanted)) == 0;
}

void InvokeDelayed(MonoBehaviour& behaviour, const core::string& method, float delay, float repeatRate)
{
    // The caller's string may be gone when the call is due, so the manager gets a copy, and free
    // as the cleanup that goes with strdup.
    GetDelayedCallManager().CallDelayed(&InvokeDelayedCallback, behaviour.GetInstanceID(), strdup(method.c_str()),
                                        &free, kRunFixedFrameRate | kRunDynamicFrameRate, delay, repeatRate);
}

void CancelInvoke(MonoBehaviour& behaviour, const core::string& method)
{
    GetDelayedCallManager().CancelCallDelayed(behaviour.GetInstanceID(), &InvokeDelayedCallback, &IsSameMethod,
                                              const_cast<char*>(method.c_str()));
}

void CancelInvokeAll(MonoBehaviour& behaviour)
{
    // Without a comparison function the name does not matter: all calls of this behaviour that
    // were made through InvokeDelayedCallback go.
    GetDelayedCallManager().CancelCallDelayed(behaviour.GetInstanceID(), &InvokeDelayedCallback);
}

bool IsInvoking(MonoBehaviour& behaviour, const core::string& method)
{
    return GetDelayedCallManager().HasDelayedCall(behaviour.GetInstanceID(), &InvokeDelayedCallback, &IsSameMethod,
                                                  const_cast<char*>(method.c_str()));
}

bool IsInvokingAll(MonoBehaviour& behaviour)
{
    return GetDelayedCallManager().HasDelayedCall(behaviour.GetInstanceID(), &InvokeDelayedCallback);
}
