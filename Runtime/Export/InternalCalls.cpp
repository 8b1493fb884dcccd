#include "Runtime/Export/InternalCalls.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Math/AnimationCurve.h"
#include "Runtime/Math/Gradient.h"
#include "Runtime/Mono/CoreScriptingClasses.h"

#include <string>

namespace
{
constinit const CoreInternalCalls* s_First = nullptr;

/// An object whose class owns a T. No constructor runs: it would make another one.
template <class T>
ScriptingObjectPtr CopyIntoObject(const T& value, ScriptingClassPtr scriptClass)
{
    const ScriptingObjectPtr object = scripting_object_new(scriptClass);
    GetScriptingObjectData<T*>(object) = NewWithLabel<T>(kMemAnimation, value);
    return object;
}
} // namespace

CoreInternalCalls::CoreInternalCalls(void (*bind)()) : m_Bind(bind), m_Next(std::exchange(s_First, this)) {}

void CoreInternalCalls::BindAll()
{
    for (const CoreInternalCalls* calls = s_First; calls; calls = calls->m_Next)
        calls->m_Bind();
}

void InternalCallDetail::AddPropertyCall(const char* className, const char* accessor, const char* property,
                                         bool isStruct, void (*function)(), uint64_t numbers)
{
    std::string name = className;
    name.append(accessor).append(property);
    if (isStruct)
        name.append("_Injected");
    AddInternalCall(name.c_str(), function, numbers);
}

ScriptingObjectPtr InternalCallDetail::CopyToScript(const AnimationCurve& curve)
{
    return CopyIntoObject(curve, GetCoreScriptingClasses().AnimationCurve);
}
ScriptingObjectPtr InternalCallDetail::CopyToScript(const Gradient& gradient)
{
    return CopyIntoObject(gradient, GetCoreScriptingClasses().Gradient);
}
