#pragma once

#include "Tests/Support/ScriptingSystem.h"

#include <functional>

// For fixtures that need more than the PhysicsSystem: the modules, with the settings of a new project. All objects are
// gone before they stop.
void StartPhysics();
void StopPhysics();

/// What the 3D physics needs besides: its modules run, and it has its settings.
///
///     struct DoorTest : testing::Test, PhysicsSystem {};
///     ...
///     auto& body = Add<Rigidbody>(MakeGameObject("Door", {0, 1, 0}));
///     Step(50); // a second
struct PhysicsSystem : ScriptingSystem
{
    PhysicsSystem();
    ~PhysicsSystem();

    /// Steps of 0.02 seconds, in the default scene.
    static void Step(int count = 1);
    /// Runs a frame as long as SetCaptureDeltaTime says: the steps that are due, each after its scripts, then bodies
    /// are shown on their way.
    static void RunPhysicsFrame(const std::function<void()>& fixedUpdate = {});
};
