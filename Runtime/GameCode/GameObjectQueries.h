#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Mono/ScriptingException.h"

class Camera;
class Component;
class GameObject;
class MonoScript;
class Object;
struct NativeTypeRecord;

// Questions about game objects that many ask. Main thread only.

// --- Tags. -1 when there is no tag of that name. ---

int32_t TagFromStringOrRaise(core::string_ref name, ScriptingExceptionPtr* exception);
int32_t TagFromStringOrLog(core::string_ref name, const Object& context);
/// The one that became active first. Null when there is none.
GameObject* FindGameObjectWithTag(int32_t tag);
/// The first enabled camera on an active game object with the tag "MainCamera". Null when there is none.
Camera* FindMainCamera();

/// The game object and all below it, parents before their children.
dynamic_array<GameObject*> GetSubtree(const GameObject& root);

// --- Components of a class or of one derived from it ---

/// The first one on the game object or its ancestors, the nearest first.
Component* GetComponentInParent(const GameObject& gameObject, const NativeTypeRecord& type);
/// Appends the components of the whole subtree, parents first. With `includeInactive`, also those of game objects that
/// are not active.
void GetComponentsInChildren(const GameObject& gameObject, const NativeTypeRecord& type,
                             dynamic_array<Component*>& components, bool includeInactive = true);
/// The first one of the class. Of script components, the first whose script is of the given one's class or, with
/// `allowDerived`, of one derived from it.
Component* FindComponentOfTypeOrScript(const GameObject& gameObject, const NativeTypeRecord& type,
                                       const MonoScript* script, bool allowDerived);
uint32_t CountComponentsOfType(const GameObject& gameObject, const NativeTypeRecord& type);

// --- Names for people ---

/// "Door (QuarnEngine.BoxCollider)", or "null".
core::string ObjectDebugName(const Object* object);
/// The path from the root down: "House/Hall/Door". Empty for what is neither a game object nor a component.
core::string GetHierarchyPath(const Object& object);
/// The same as the end of a message; empty without a path.
core::string GetSceneHierarchyPathText(const Object& object);

/// Sets the component back to its defaults, as if it had just been added. Its callbacks may not destroy it meanwhile.
void ResetComponentGuarded(Component& component);
