#pragma once

#include "Runtime/Math/Vector3f.h"
#include "Tests/Support/LoadingSystem.h"

#include <string>

class Component;
class GameObject;
struct NativeTypeRecord;

/// Starts what game objects need besides: the classes are initialised, messages arrive, and time is managed.
struct GameObjectSystem : LoadingSystem
{
    GameObjectSystem();
    ~GameObjectSystem();

    /// Loads a scene. Its objects awake, and belong to no file. Returns false when it cannot be loaded.
    static bool LoadScene(const char* file);

    /// Throws when there is none.
    static GameObject& FindGameObject(const std::string& name);

    /// Makes an active game object at the top of the hierarchy.
    static GameObject& MakeGameObject(const char* name, const Vector3f& position);
    template <class T>
    static T& Add(GameObject& gameObject)
    {
        return static_cast<T&>(AddComponentOfType(gameObject, T::GetClassType()));
    }

private:
    static Component& AddComponentOfType(GameObject& gameObject, const NativeTypeRecord& type);
};
