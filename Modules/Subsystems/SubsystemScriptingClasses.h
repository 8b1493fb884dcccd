#pragma once

#include "Runtime/Mono/ScriptingClassTable.h"

/// The classes and methods of scripts that subsystems use. All are null in games without them.
struct SubsystemScriptingClasses
{
    void Find();

    ScriptingClassPtr ExampleSubsystem;
    ScriptingClassPtr ExampleSubsystemDescriptor;

    ScriptingMethodPtr SubsystemManager_ReloadSubsystemsStarted;
    ScriptingMethodPtr SubsystemManager_ReloadSubsystemsCompleted;
    ScriptingMethodPtr SubsystemManager_ClearSubsystems;
    ScriptingMethodPtr SubsystemManager_InitializeIntegratedSubsystem;
    ScriptingMethodPtr SubsystemDescriptorStore_ClearManagedDescriptors;
    ScriptingMethodPtr SubsystemDescriptorStore_InitializeManagedDescriptor;
};

/// Returns null while there are no scripts.
ScriptingClassPtr GetSubsystemScriptingClass(ScriptingClassPtr SubsystemScriptingClasses::*scriptClass);
/// Calls a script. Nothing happens while there are no scripts.
void CallSubsystemScript(ScriptingMethodPtr SubsystemScriptingClasses::*method);
/// Calls a script with something native and a new object that is to stand for it.
void CallSubsystemScript(ScriptingMethodPtr SubsystemScriptingClasses::*method, void* native,
                         ScriptingClassPtr scriptClass);
