#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Mono/ScriptingTypes.h"

class GameObject;
class MonoBehaviour;

// These call methods of scripts by their names: messages to the scripts of other game objects, and calls of their own
// methods at a later time. Main thread only.

// The argument may be null. Returns true when at least one script has such a method. Inactive game objects get no
// messages.
bool GameObjectSendMessage(GameObject& gameObject, const core::string& method, ScriptingObjectPtr argument);
bool GameObjectSendMessageUpwards(GameObject& gameObject, const core::string& method, ScriptingObjectPtr argument);
bool GameObjectBroadcastMessage(GameObject& gameObject, const core::string& method, ScriptingObjectPtr argument);

/// Calls a method without parameters after some seconds, and then again and again unless `repeatRate` is 0.
void InvokeDelayed(MonoBehaviour& behaviour, const core::string& method, float delay, float repeatRate);
void CancelInvoke(MonoBehaviour& behaviour, const core::string& method);
void CancelInvokeAll(MonoBehaviour& behaviour);
bool IsInvoking(MonoBehaviour& behaviour, const core::string& method);
bool IsInvokingAll(MonoBehaviour& behaviour);
