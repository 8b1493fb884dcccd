#pragma once

#include "Modules/Animation/AnimationModule.h"
#include "Tests/Support/ScriptingSystem.h"

struct AnimationModuleRuns
{
    AnimationModuleRuns() { InitializeAnimationModule(); }
    ~AnimationModuleRuns() { CleanupAnimationModule(); }
};

/// What animations need. The module starts before the classes are initialised: some make their own properties
/// animatable.
///
///     struct PuppetTest : testing::Test, AnimationSystem {};
struct AnimationSystem : AnimationModuleRuns, ScriptingSystem
{
};
