#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/GameCode/GameObject.h"

#include <initializer_list>

// Components and game objects by name. A name may be that of a native component class, with or without "QuarnEngine.",
// or of a script.
//
//     GameObject* cube = CreateActiveGameObjectWithComponents("Cube", {"Transform", "MeshFilter", "MeshRenderer"});
//
// Scripts run while components are added, and may destroy anything: what is gone by the end is answered as null. Main
// thread only.

using ComponentNames = std::initializer_list<const char*>;

/// See GameObject::AddComponentInternal.
Component* AddComponentByName(GameObject& gameObject, core::string_ref className, core::string* error = nullptr,
                              bool dontAwake = false, dynamic_array<PPtr<Component>>* added = nullptr);

/// Components that cannot be added are left out, and the log says why.
void AddComponentsByNames(GameObject& gameObject, ComponentNames classNames);

GameObject* CreateGameObjectWithComponents(const char* name, bool activate, uint32_t hideFlags,
                                           ComponentNames classNames);
GameObject* CreateActiveGameObjectWithComponents(const char* name, ComponentNames classNames);
/// `wrapper` is the object that a script has just made, and that will stand for the game object.
GameObject* CreateGameObjectForScript(ScriptingObjectPtr wrapper, const char* name, ComponentNames classNames);
