/*
 * Runs script methods from native code. Arguments are gathered as an array of pointers,
 * scripting_method_invoke passes them to the runtime, and Invoke turns a thrown exception into a
 * null result. The other Invoke methods go through it and so share its exception rules.
 * InvokeChecked alone tests the method and the argument count first.
 */
#include "Runtime/Mono/ScriptingInvocation.h"

#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"

ScriptingArguments& ScriptingArguments::operator=(const ScriptingArguments& other)
{
    if (this == &other)
        return *this;
    m_Count = other.m_Count;
    for (int32_t i = 0; i < m_Count; ++i)
    {
        // A pointer into the other object's m_Values must lead to this object's copy, or it would
        // depend on the other's lifetime. Pointers to anything else are copied as they are.
        const bool isOwnValue = other.m_Pointers[i] == &other.m_Values[i];
        m_Values[i] = other.m_Values[i];
        m_Pointers[i] = isOwnValue ? &m_Values[i] : other.m_Pointers[i];
    }
    return *this;
}

void ScriptingArguments::AddString(core::string_ref text)
{
    AddString(scripting_string_new(text));
}

bool ScriptingArguments::MatchesMethod(ScriptingMethodPtr method) const
{
    return uint32_t(m_Count) == scripting_method_get_param_count(method);
}

// Drops surplus arguments from the end and never adds any: three arguments for a method that takes
// one become one, but one argument for a method that takes three stays one, and MatchesMethod
// still fails.
void ScriptingArguments::AdjustCountToMethod(ScriptingMethodPtr method)
{
    const int32_t taken = int32_t(scripting_method_get_param_count(method));
    if (taken < m_Count)
        m_Count = taken;
}

ScriptingInvocation::ScriptingInvocation(ScriptingObjectPtr receiver, const char* methodName)
    : ScriptingInvocation(receiver, scripting_class_get_method_from_name(scripting_object_get_class(receiver),
                                                                         methodName, kAnyParameterCount))
{
}

// A null class leaves the method null, which InvokeChecked reports.
ScriptingInvocation::ScriptingInvocation(ScriptingClassPtr scriptClass, const char* methodName)
    : ScriptingInvocation(
          scriptClass ? scripting_class_get_method_from_name(scriptClass, methodName, kAnyParameterCount) : nullptr)
{
}

ScriptingObjectPtr scripting_method_invoke(ScriptingMethodPtr method, void* receiver, ScriptingArguments& arguments,
                                           ScriptingExceptionPtr* exception, bool convertArguments)
{
    // The plain call gets no count, so the arguments must already fit the method.
    return convertArguments ? trenox_runtime_invoke_convert_args(method, receiver, arguments.GetPointers(),
                                                                 arguments.GetCount(), exception)
                            : trenox_runtime_invoke(method, receiver, arguments.GetPointers(), exception);
}

ScriptingObjectPtr ScriptingInvocation::Invoke(ScriptingExceptionPtr* exception, bool convertArguments)
{
    ScriptingExceptionPtr ownSlot;
    ScriptingExceptionPtr& thrown = exception ? *exception : ownSlot;
    // Cleared first, so that a value from an earlier call isn't taken for a new exception.
    thrown = nullptr;
    void* receiver = target ? static_cast<void*>(target) : targetData;
    const ScriptingObjectPtr result = scripting_method_invoke(method, receiver, *this, &thrown, convertArguments);
    if (!thrown)
        return result;
    if (logExceptions)
        LogScriptingException(thrown, contextInstanceID);
    return nullptr;
}

bool ScriptingInvocation::InvokeBoolean(ScriptingExceptionPtr* exception)
{
    const ScriptingObjectPtr result = Invoke(exception);
    // A null result reads as false.
    return result && GetScriptingObjectData<uint8_t>(result) != 0;
}

int32_t ScriptingInvocation::InvokeInt(ScriptingExceptionPtr* exception)
{
    const ScriptingObjectPtr result = Invoke(exception);
    return result ? GetScriptingObjectData<int32_t>(result) : 0;
}

ScriptingObjectPtr ScriptingInvocation::InvokeChecked(ScriptingExceptionPtr* exception)
{
    // This exit and the one for a wrong argument count leave the caller's slot untouched.
    if (!method)
    {
        LogError("Failed to call function because it was null");
        return nullptr;
    }
    return MatchesMethod(method) ? Invoke(exception) : nullptr;
}
