#include "Runtime/Mono/ScriptMethodCall.h"

#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Core/String.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"

#include <bit>

namespace
{
/// Element types of ECMA-335.
enum ElementType
{
    kElementBoolean = 2,
    kElementInt = 8,
    kElementFloat = 12,
    kElementDouble = 13,
    kElementString = 14,
    kElementValueType = 17,
    kElementClass = 18,
    kElementObject = 28,
};

/// Names of one class hash together; the name itself decides.
struct MethodKey
{
    ScriptingClassPtr scriptClass;
    core::string name;

    bool operator==(const MethodKey&) const = default;
};
struct MethodKeyHash
{
    uint32_t operator()(const MethodKey& key) const
    {
        return core::hash<core::string>()(key.name) ^ core::hash<ScriptingClassPtr>()(key.scriptClass);
    }
};
using MethodCache = core::hash_map<MethodKey, ScriptingMethodPtr, MethodKeyHash>;
LazyStaticObject<MethodCache> s_Methods(kMemLazyScriptCache, "Scripting", "MethodNameCache");

/// One argument on its way to a parameter: a reference, or the address of a value.
class ConvertedArgument
{
public:
    /// Returns false when the runtime must find out how to convert it.
    bool Convert(ScriptingObjectPtr argument, ScriptingTypePtr parameterType)
    {
        const ScriptingClassPtr argumentClass = scripting_object_get_class(argument);
        const ScriptingClassPtr parameterClass = scripting_class_from_type(parameterType);
        const int expected = scripting_type_get_type(parameterType);
        const int actual = scripting_type_get_type(scripting_class_get_type(argumentClass));
        if (expected >= kElementBoolean && expected <= kElementDouble)
        {
            m_Pointer =
                expected == actual ? scripting_object_unbox(argument) : ConvertNumber(argument, actual, expected);
            return m_Pointer != nullptr;
        }
        if (expected == kElementValueType)
        {
            if (argumentClass != parameterClass) // the runtime cannot unbox what is not a value
                return false;
            m_Pointer = scripting_object_unbox(argument);
            return true;
        }
        m_Pointer = argument;
        return expected == kElementObject || (expected == kElementString && actual == kElementString) ||
               (expected == kElementClass && scripting_class_is_subclass_of(argumentClass, parameterClass));
    }
    void** GetArguments() { return &m_Pointer; }

private:
    void* ConvertNumber(ScriptingObjectPtr argument, int from, int to)
    {
        double number;
        if (from == kElementInt)
            number = GetScriptingObjectData<int32_t>(argument);
        else if (from == kElementFloat)
            number = GetScriptingObjectData<float>(argument);
        else if (from == kElementDouble)
            number = GetScriptingObjectData<double>(argument);
        else
            return nullptr;

        if (to == kElementDouble)
            m_Value = std::bit_cast<uint64_t>(number);
        else if (to == kElementFloat)
            m_Value = std::bit_cast<uint32_t>(float(number));
        else if (to == kElementInt)
            m_Value = uint32_t(TruncateToInt(number));
        else
            return nullptr;
        return &m_Value;
    }
    static int32_t TruncateToInt(double number)
    {
        return number > -2147483649.0 && number < 2147483648.0 ? int32_t(number) : INT32_MIN;
    }

    void* m_Pointer = nullptr;
    uint64_t m_Value = 0;
};

/// Returns null when the method can take one argument, or none.
const char* FindParameterFault(ScriptingMethodPtr method)
{
    const ScriptingTypePtr parameter = scripting_method_get_param(method, 0);
    if (!scripting_type_is_byref(parameter))
        return nullptr;
    const uint32_t attributes = trenox_type_get_attrs(parameter);
    return attributes & 1 ? "in" : attributes & 2 ? "out" : "ref";
}
} // namespace

ScriptingMethodPtr FindScriptMethodCached(ScriptingClassPtr scriptClass, core::string_ref name)
{
    const auto [entry, isNew] = s_Methods->try_emplace(MethodKey{scriptClass, core::string(name)}, nullptr);
    if (isNew)
        entry->second = FindScriptingMethodByName(scriptClass, entry->first.name.c_str());
    return entry->second;
}

void ClearScriptMethodCache()
{
    s_Methods->clear();
}

ScriptingObjectPtr InvokeMethodWithArgument(MonoBehaviour& behaviour, ScriptingMethodPtr method,
                                            ScriptingObjectPtr argument, ScriptingExceptionPtr& exception)
{
    exception = nullptr;
    const ScriptingObjectPtr instance = behaviour.GetScriptHost().GetInstance();
    const uint32_t parameterCount = scripting_method_get_param_count(method);
    if (parameterCount == 0)
        return trenox_runtime_invoke(method, instance, nullptr, &exception);

    const char* name = scripting_method_get_name(method);
    const core::string className = behaviour.GetScriptClassName();
    const char* byReference = argument && parameterCount == 1 ? FindParameterFault(method) : nullptr;
    if (!argument)
        LogErrorObject(behaviour.GetInstanceID(),
                       "Failed to call function %s of class %s\nCalling function %s with no parameters but the "
                       "function requires %d.",
                       name, className.c_str(), name, int(parameterCount));
    else if (parameterCount > 1)
        LogErrorObject(behaviour.GetInstanceID(),
                       "Failed to call function %s of class %s\nCalling function %s with 1 parameter but the function "
                       "requires %d.",
                       name, className.c_str(), name, int(parameterCount));
    else if (byReference)
        LogErrorObject(behaviour.GetInstanceID(),
                       "Failed to call function %s of class %s\nCalling function %s with '%s' parameter is not "
                       "supported.",
                       name, className.c_str(), name, byReference);
    if (!argument || parameterCount > 1 || byReference)
        return nullptr;

    ConvertedArgument converted;
    if (converted.Convert(argument, scripting_method_get_param(method, 0)))
        return trenox_runtime_invoke(method, instance, converted.GetArguments(), &exception);

    ScriptingInvocation byReflection(GetCoreScriptingClasses().SetupCoroutine_InvokeMember);
    byReflection.logExceptions = false;
    byReflection.AddObject(instance);
    byReflection.AddString(name);
    byReflection.AddObject(argument);
    return byReflection.Invoke(&exception);
}

Coroutine* CallMethodOrStartCoroutine(MonoBehaviour& behaviour, ScriptingMethodPtr method, ScriptingObjectPtr argument)
{
    const int32_t instanceID = behaviour.GetInstanceID();
    ScriptingExceptionPtr exception;
    const ScriptingObjectPtr result = InvokeMethodWithArgument(behaviour, method, argument, exception);
    if (exception)
        LogScriptingException(exception, instanceID);
    if (exception || !result || !ReturnsEnumerator(method) || Object::FindLoaded(instanceID) != &behaviour)
        return nullptr;
    return TryCreateAndRunCoroutine(behaviour, result, method).coroutine;
}
