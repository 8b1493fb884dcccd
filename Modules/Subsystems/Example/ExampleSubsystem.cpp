/*
 * Connects the example subsystem and its descriptor to scripts. Each GetScriptingClass looks up
 * the script class that mirrors the native type, and BindExampleSubsystem registers the native
 * functions behind the script methods, most of which read a plain field of the object they are
 * called on. Nothing here changes an instance or a descriptor.
 */
#include "Modules/Subsystems/Example/ExampleSubsystem.h"

#include "Modules/Subsystems/SubsystemCalls.h"
#include "Modules/Subsystems/SubsystemScriptingClasses.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Logging/Console.h"

#define EXAMPLE "QuarnEngine.Subsystems.ExampleSubsystem::"
#define DESCRIPTOR "QuarnEngine.Subsystems.ExampleSubsystemDescriptor::"

ScriptingClassPtr ExampleSubsystem::GetScriptingClass() const
{
    return GetSubsystemScriptingClass(&SubsystemScriptingClasses::ExampleSubsystem);
}

ScriptingClassPtr ExampleSubsystemDescriptor::GetScriptingClass() const
{
    return GetSubsystemScriptingClass(&SubsystemScriptingClasses::ExampleSubsystemDescriptor);
}

void BindExampleSubsystem()
{
    // Scripts hold the addresses of the base classes.
    using Subsystem = NativeReceiver<SubsystemInstance>;
    BindInternalCall(
        EXAMPLE "PrintExample", [](Subsystem)
        { PrintfConsole("%s %s %d\n", "./Modules/Subsystems/Example/ExampleSubsystem", "PrintExample", 16); });
    BindInternalCall(EXAMPLE "GetBool",
                     [](Subsystem self) { return static_cast<const ExampleSubsystem&>(*self).flag; });

    using Descriptor = NativeReceiver<SubsystemDescriptor>;
// FLAG(usePBufferEGL) binds "get_usePBufferEGL" to a function that reads that field, so renaming a
// field also renames the script call. The cast is unchecked: the receiver must be an
// ExampleSubsystemDescriptor.
#define FLAG(name)                                                                                                     \
    BindInternalCall(DESCRIPTOR "get_" #name,                                                                          \
                     [](Descriptor self) { return static_cast<const ExampleSubsystemDescriptor&>(*self).name; })
    FLAG(supportsEditorMode);
    FLAG(disableBackbufferMSAA);
    FLAG(stereoscopicBackbuffer);
    FLAG(usePBufferEGL);
#undef FLAG
}
