/*
 * Runs animation and scripting for a test, and lets C++ attach a script by class name and reach
 * its fields. AddScript returns the managed object that GetField takes. The bases are destroyed in
 * reverse order, so the animation module outlives the scripting base.
 */
#pragma once

#include "Modules/Animation/AnimationModule.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoScriptManager.h"
#include "Runtime/Mono/Scripting.h"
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
    static ScriptingObjectPtr AddScript(GameObject& gameObject, const char* name)
    {
        const ScriptingClassPtr scriptClass = FindGameClass(name);
        // A class gets a MonoScript only when the lookup finds none.
        if (!GetMonoScriptManager().FindMonoScriptForClass(scriptClass))
            GetMonoScriptManager().CreateMonoScriptForClass(scriptClass);
        auto* script =
            static_cast<MonoBehaviour*>(gameObject.AddComponentInternal(&MonoBehaviour::GetClassType(), scriptClass));
        return script->GetScriptHost().GetInstance();
    }
    template <class T>
    static T& GetField(ScriptingObjectPtr script, const char* name)
    {
        const ScriptingFieldPtr field = scripting_class_get_field_from_name(scripting_object_get_class(script), name);
        // The offset counts from the start of the managed object. T must match the field's type,
        // as the cast checks nothing.
        return *reinterpret_cast<T*>(reinterpret_cast<char*>(script) + scripting_field_get_offset(field));
    }
};
