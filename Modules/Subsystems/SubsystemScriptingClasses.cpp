#include "Modules/Subsystems/SubsystemScriptingClasses.h"

#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingInvocation.h"

static constexpr char kAssembly[] = "QuarnEngine.SubsystemsModule.dll";

void SubsystemScriptingClasses::Find()
{
    constexpr char kExamples[] = "QuarnEngine.Subsystems";
    ExampleSubsystem = FindScriptingClass(kAssembly, kExamples, "ExampleSubsystem");
    ExampleSubsystemDescriptor = FindScriptingClass(kAssembly, kExamples, "ExampleSubsystemDescriptor");

    const ScriptingClassPtr manager = FindScriptingClass(kAssembly, "QuarnEngine", "SubsystemManager");
    const ScriptingClassPtr store =
        FindScriptingClass(kAssembly, "QuarnEngine.SubsystemsImplementation", "SubsystemDescriptorStore");
    const auto find = [](ScriptingClassPtr scriptClass, const char* name)
    { return scriptClass ? FindScriptingMethodByName(scriptClass, name) : nullptr; };
    SubsystemManager_ReloadSubsystemsStarted = find(manager, "ReloadSubsystemsStarted");
    SubsystemManager_ReloadSubsystemsCompleted = find(manager, "ReloadSubsystemsCompleted");
    SubsystemManager_ClearSubsystems = find(manager, "ClearSubsystems");
    SubsystemManager_InitializeIntegratedSubsystem = find(manager, "InitializeIntegratedSubsystem");
    SubsystemDescriptorStore_ClearManagedDescriptors = find(store, "ClearManagedDescriptors");
    SubsystemDescriptorStore_InitializeManagedDescriptor = find(store, "InitializeManagedDescriptor");
}

ScriptingClassPtr GetSubsystemScriptingClass(ScriptingClassPtr SubsystemScriptingClasses::*scriptClass)
{
    return GetMonoManager() ? ScriptingClassTable<SubsystemScriptingClasses>::Get().*scriptClass : nullptr;
}

static ScriptingMethodPtr GetMethod(ScriptingMethodPtr SubsystemScriptingClasses::*method)
{
    return GetMonoManager() ? ScriptingClassTable<SubsystemScriptingClasses>::Get().*method : nullptr;
}

void CallSubsystemScript(ScriptingMethodPtr SubsystemScriptingClasses::*method)
{
    if (const ScriptingMethodPtr found = GetMethod(method))
        ScriptingInvocation(found).Invoke();
}

void CallSubsystemScript(ScriptingMethodPtr SubsystemScriptingClasses::*method, void* native,
                         ScriptingClassPtr scriptClass)
{
    const ScriptingMethodPtr found = GetMethod(method);
    if (!found || !scriptClass)
        return;
    ScriptingInvocation call(found);
    call.AddIntPtr(native);
    call.AddObject(scripting_object_new(scriptClass));
    call.Invoke();
}
