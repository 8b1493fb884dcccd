#pragma once

#include "Runtime/Mono/ScriptingArguments.h"
#include "Runtime/Mono/ScriptingException.h"

/// One call of a script method:
///
///     ScriptingInvocation invocation(component, method);
///     invocation.AddFloat(deltaTime);
///     invocation.Invoke();
///
/// An exception never comes out of it. It is logged with the context object, unless the caller passes a slot and turns
/// `logExceptions` off. The thread must be attached to the runtime.
class ScriptingInvocation : public ScriptingArguments
{
public:
    ScriptingInvocation() = default;
    explicit ScriptingInvocation(ScriptingMethodPtr staticMethod) : method(staticMethod) {}
    ScriptingInvocation(ScriptingObjectPtr receiver, ScriptingMethodPtr instanceMethod)
        : method(instanceMethod), target(receiver)
    {
    }
    /// Finds the method in the receiver's class and its base classes, with any parameters.
    ScriptingInvocation(ScriptingObjectPtr receiver, const char* methodName);
    ScriptingInvocation(ScriptingClassPtr scriptClass, const char* methodName);

    /// The result, boxed when it is a value. Null for void methods, and when an exception was thrown.
    ScriptingObjectPtr Invoke(ScriptingExceptionPtr* exception = nullptr, bool convertArguments = false);
    bool InvokeBoolean(ScriptingExceptionPtr* exception = nullptr);
    int32_t InvokeInt(ScriptingExceptionPtr* exception = nullptr);

    /// Does the same if the method exists and takes these arguments. Only a missing method is logged.
    ScriptingObjectPtr InvokeChecked(ScriptingExceptionPtr* exception = nullptr);

    ScriptingMethodPtr method = nullptr;
    ScriptingObjectPtr target = nullptr; ///< null for static methods
    void* targetData = nullptr;          ///< with a null target: the value that a value type's method runs on
    int32_t contextInstanceID = 0;       ///< the object named in the log
    bool logExceptions = true;
};

/// The bare call: nothing is logged, and the slot is left as the runtime leaves it.
ScriptingObjectPtr scripting_method_invoke(ScriptingMethodPtr method, void* receiver, ScriptingArguments& arguments,
                                           ScriptingExceptionPtr* exception, bool convertArguments);
