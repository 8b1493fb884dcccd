#pragma once

#include "Tests/Support/ScriptingSystem.h"

// For fixtures that need more than the Physics2DSystem: the module, with the settings of a new project. All objects are
// gone before it stops.
void StartPhysics2D();
void StopPhysics2D();

/// What the 2D physics needs besides: its module runs, and has its settings.
///
///     struct SeesawTest : testing::Test, Physics2DSystem {};
///     ...
///     auto& body = Add<Rigidbody2D>(MakeGameObject("Seesaw", {0, 1, 0}));
///     Step(50); // a second
struct Physics2DSystem : ScriptingSystem
{
    Physics2DSystem();
    ~Physics2DSystem();

    /// Steps of 0.02 seconds, in the default scene.
    static void Step(int count = 1);
    /// Runs a frame as long as SetCaptureDeltaTime says: the steps that are due, then bodies are shown on their way.
    static void RunPhysicsFrame();
};
