#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Mono/ScriptingTypes.h"
#include "Runtime/Mono/Serialization/ClassCommandSet.h"

#include <atomic>
#include <memory>

class Object;

/// The kinds of script classes. Negative kinds have no instances.
enum ScriptClassKind : int32_t
{
    kScriptClassMissing = -7,
    kScriptClassGeneric = -6,
    kScriptClassInterface = -5,
    kScriptClassAbstract = -4,
    kScriptClassDoesNotExist = -3,
    kScriptClassNotDerived = -2, ///< from none of the classes that make scripts
    kScriptClassNotInitialized = -1,
    kScriptComponent = 0,
    kScriptableObject = 1,
    kEngineScriptableObject = 2,
    kNativeClassExtension = 3, ///< a script class for a native component class
};

/// The engine's messages to scripts, by the name of the method. Those of MessageIdentifier.h follow behind.
enum ScriptMessage : uint32_t
{
    kScriptUpdate,
    kScriptLateUpdate,
    kScriptFixedUpdate,
    kScriptAwake,
    kScriptInternalAwake,
    kScriptPlainStart, ///< Start, unless it is a coroutine
    kScriptOnRenderObject,
    kScriptOnEnable,
    kScriptOnEnableInternal,
    kScriptOnDisable,
    kScriptOnDisableInternal,
    kScriptStart,
    kScriptOnRenderImage,
    kScriptOnDrawGizmos,
    kScriptOnDrawGizmosSelected,
    kScriptOnGUI,
    kScriptOnValidate,
    kScriptOnDestroy,
    kScriptOnAudioFilterRead,
    kScriptOnDidApplyAnimationProperties,
    kFirstModuleScriptMessage, ///< up to seven that modules add
    kScriptMessageCount = 27,
};

/// The engine's description of one script class. It is made once and shared by all objects with that script, so that
/// calling a method is a look into an array.
struct MonoScriptCache
{
    /// Returns null when the class has no such method.
    ScriptingMethodPtr GetMethod(uint32_t message) const
    {
        return message < methods.size() ? methods[message] : nullptr;
    }

    ScriptingClassPtr scriptClass = nullptr;   // null for a missing script
    dynamic_array<ScriptingMethodPtr> methods; // by message; empty for classes without instances
    uint32_t implementedMessages = 0;          // as Component::GetImplementedMessageMask tells them
    ScriptClassKind kind = kScriptClassNotInitialized;
    std::atomic<int32_t> executionOrder = 0; // a script that is loaded later may bring another
    bool isStateMachineBehaviour = false;    // animators drive it. The animation module sets both.
    bool sharedBetweenAnimators = false;
    CachedClassCommandSet commands; // how its fields are stored
};
using MonoScriptCachePtr = std::shared_ptr<MonoScriptCache>;

/// The class's cache, as long as anybody uses it. Any attached thread may call it. An execution order other than 0
/// replaces the class's own. `context` is named in the log when a method doesn't fit its message.
MonoScriptCachePtr GetOrCreateMonoScriptCache(ScriptingClassPtr scriptClass, const Object* context,
                                              int32_t executionOrder);

/// Returns why a class of this kind cannot be used, or an empty text when it can.
core::string GetScriptClassKindError(ScriptClassKind kind, const char* scriptName);

/// Returns the method, or null when it cannot take the message.
using ScriptMessageValidator = ScriptingMethodPtr (*)(ScriptingMethodPtr method, ScriptingClassPtr scriptClass,
                                                      const Object* context);
/// Modules call it when they start. The name must last.
void RegisterScriptMessage(uint32_t message, const char* name, ScriptMessageValidator validator);

/// Validators call it: it logs what is wrong. A parameter may be of a base class of the expected one.
bool ValidateMethodParameters(ScriptingMethodPtr method, ScriptingClassPtr scriptClass,
                              std::initializer_list<ScriptingClassPtr> expected, const Object* context);

/// Whether the method's result is a coroutine's enumerator.
bool ReturnsEnumerator(ScriptingMethodPtr method);
