#pragma once

#include "Tests/Support/ScriptingSystem.h"

#include <initializer_list>

class Component;
class Vector3f;

/// What the 3D physics needs besides: its module runs, and has its settings.
///
///     struct DoorTest : testing::Test, PhysicsSystem {};
///     ...
///     auto& body = Add<Rigidbody>(MakeGameObject("Door", {0, 1, 0}));
///     Step(50); // a second
struct PhysicsSystem : ScriptingSystem
{
    PhysicsSystem();
    ~PhysicsSystem();

    /// Active, at the top of the hierarchy.
    static GameObject& MakeGameObject(const char* name, const Vector3f& position);
    template <class T>
    static T& Add(GameObject& gameObject)
    {
        return static_cast<T&>(AddComponent(gameObject, T::GetClassType()));
    }
    /// Steps of 0.02 seconds, in the default scene.
    static void Step(int count = 1);

private:
    static Component& AddComponent(GameObject& gameObject, const NativeTypeRecord& type);
};
