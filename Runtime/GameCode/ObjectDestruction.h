#pragma once

#include "Runtime/Core/String.h"

class Component;
class Object;
struct NativeTypeRecord;

/// Destroys a game object with all its descendants, a component, or any other object. What may not be destroyed now is
/// left alone, and the log says why. Null does nothing. Main thread only.
void DestroyObjectImmediate(Object* object, bool skipRemovalCheck = false);

/// Destroys the object at the next frame or fixed step once the delay has passed.
void DestroyObjectDelayed(Object* object, float seconds);

/// Scripts ask first: an object that is being reset may not be destroyed by its own callbacks.
bool CheckDestroyAllowedNow(const Object& object);

/// Destroys without the checks of DestroyObjectImmediate.
void DestroyObjectHighLevel(Object* object);

/// Whether the game object's other components can do without it. `replacement`: the class that comes in its place.
bool CanRemoveComponent(const Component& component, const NativeTypeRecord* replacement, core::string& error);

/// "Enemy (Script)", or the name of the native class.
core::string ComponentDisplayName(const Component& component);

/// Destroys the game objects of all loaded scenes, save those that survive scenes.
void DestroySceneRootObjects();
