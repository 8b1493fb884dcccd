#include "Runtime/Mono/Serialization/ManagedTypeRedirection.h"

#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Threads/Mutex.h"

#include <algorithm>

namespace
{
Mutex s_Lock; // guards what follows
bool s_IsFilled = false;
core::hash_map<core::string, ScriptingClassPtr> s_MovedClasses; // by the names they had
core::hash_map<ScriptingClassPtr, ScriptingClassPtr> s_Successors;
ScriptingClassPtr s_ObsoleteAttribute = nullptr;

void Clear()
{
    Mutex::AutoLock lock(s_Lock);
    s_IsFilled = false;
    s_MovedClasses.clear_dealloc();
    s_Successors.clear_dealloc();
    s_ObsoleteAttribute = nullptr;
}

InitializeCleanupRecord s_Record([](void*) { RegisterScriptingClassCacheCallbacks([] {}, &Clear); },
                                 [](void*) { Clear(); }, -1001);

/// Asks a helper of the script side where a class was or has gone. Names that it does not give stay as they are.
bool AskForNames(ScriptingMethodPtr helper, ScriptingClassPtr scriptClass, ManagedTypeName& name)
{
    if (!helper)
        return false;
    ScriptingStringPtr assembly = nullptr, nameSpace = nullptr, className = nullptr;
    ScriptingInvocation invocation(helper);
    invocation.AddObject(scripting_class_get_object(scriptClass));
    invocation.AddOutArgument(&assembly);
    invocation.AddOutArgument(&nameSpace);
    invocation.AddOutArgument(&className);
    if (!invocation.InvokeBoolean())
        return false;
    if (assembly)
        name.assemblyName = ScriptingStringToCppString(assembly);
    if (nameSpace)
        name.nameSpace = ScriptingStringToCppString(nameSpace);
    if (className)
        name.className = ScriptingStringToCppString(className);
    return true;
}

void AddMovedClasses(ScriptingImagePtr image, ScriptingClassPtr movedFromAttribute)
{
    const size_t count = scripting_image_get_class_count(image);
    for (size_t i = 0; i < count; ++i)
    {
        const ScriptingClassPtr scriptClass = scripting_image_get_class(image, i);
        if (!scripting_class_has_attribute(scriptClass, movedFromAttribute))
            continue;
        ManagedTypeName name = GetManagedTypeName(scriptClass);
        if (AskForNames(GetCoreScriptingClasses().APIUpdaterRuntimeHelpers_GetMovedFromAttributeDataForType,
                        scriptClass, name))
            s_MovedClasses.insert_or_assign(FormatManagedTypeName(name), scriptClass);
    }
}

void Fill()
{
    if (s_IsFilled)
        return;
    s_IsFilled = true;
    s_ObsoleteAttribute = scripting_image_class_from_name(scripting_get_corlib(), "System", "ObsoleteAttribute");
    const ScriptingClassPtr movedFromAttribute =
        FindScriptingClass("QuarnEngine.dll", "QuarnEngine.Scripting.APIUpdating", "MovedFromAttribute");
    for (int32_t i = 0; movedFromAttribute && i < GetAssemblyCount(); ++i)
        if (const ScriptingImagePtr image = GetMonoManager()->GetAssemblyImage(i))
            AddMovedClasses(image, movedFromAttribute);
}

ScriptingClassPtr FindClass(const ManagedTypeName& name)
{
    return FindScriptingClass(name.assemblyName.c_str(), name.nameSpace.c_str(), name.className.c_str());
}

ScriptingClassPtr FollowObsoleteRedirection(ScriptingClassPtr scriptClass, dynamic_array<ScriptingClassPtr>& visited)
{
    if (!scriptClass || !s_ObsoleteAttribute || !scripting_class_has_attribute(scriptClass, s_ObsoleteAttribute))
        return scriptClass;
    if (const auto known = s_Successors.find(scriptClass); known != s_Successors.end())
        return known->second;

    ManagedTypeName name;
    ScriptingClassPtr successor = scriptClass;
    if (AskForNames(GetCoreScriptingClasses().APIUpdaterRuntimeHelpers_GetObsoleteTypeRedirection, scriptClass, name))
        successor = FindClass(name);
    if (successor != scriptClass)
    {
        if (std::find(visited.begin(), visited.end(), successor) != visited.end())
        {
            LogError("[Obsolete] attribute redirection chain contains a loop with already visited type: %s",
                     scripting_class_get_name(successor));
            return scriptClass;
        }
        visited.push_back(successor);
        successor = FollowObsoleteRedirection(successor, visited);
    }
    s_Successors.insert(scriptClass, successor);
    return successor;
}
} // namespace

ManagedTypeName GetManagedTypeName(ScriptingClassPtr scriptClass)
{
    ManagedTypeName name;
    name.assemblyName = scripting_class_get_assemblyname(scriptClass);
    name.nameSpace = GetOutermostNamespace(scriptClass);
    name.className = GetNestedScriptClassName(scriptClass);
    return name;
}

ScriptingClassPtr FindClassWithRedirection(const ManagedTypeName& name)
{
    Mutex::AutoLock lock(s_Lock);
    Fill();
    if (!s_MovedClasses.empty())
        if (const auto moved = s_MovedClasses.find(FormatManagedTypeName(name)); moved != s_MovedClasses.end())
            return moved->second;
    return FollowObsoleteRedirection(FindClass(name));
}

ScriptingClassPtr FollowObsoleteRedirection(ScriptingClassPtr scriptClass)
{
    Mutex::AutoLock lock(s_Lock);
    Fill();
    dynamic_array<ScriptingClassPtr> visited({scriptClass}, kMemTempAlloc);
    return FollowObsoleteRedirection(scriptClass, visited);
}
