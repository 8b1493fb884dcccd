/*
 * Binds the script calls that control subsystems to native code. Calls on an existing subsystem go
 * straight to its SubsystemInstance, whereas creating, destroying and rebuilding go through the
 * SubsystemRegistry, which owns the instances. The names must match the script declarations
 * exactly, as they are how the two sides find each other.
 */
#include "Modules/Subsystems/SubsystemCalls.h"

#include "Modules/Subsystems/SubsystemRegistry.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Modules/AnalyticsInterface.h"
#include "Runtime/Serialize/JSONWrite.h"

#define SUBSYSTEM "QuarnEngine.IntegratedSubsystem::"

static void ReportSingleSubsystemAnalytics(const core::string& id)
{
    JSONWrite parameters;
    parameters.Transfer(id, "id");
    SendAnalyticsEvent("SubsystemInfo", parameters);
}

void BindSubsystems()
{
    using Subsystem = NativeReceiver<SubsystemInstance>;
    BindInternalCall(SUBSYSTEM "SetHandle",
                     [](Subsystem self, ScriptingObjectPtr object) { self->SetScriptingObject(object); });
    BindInternalCall(SUBSYSTEM "Start", [](Subsystem self) { return self->Start(); });
    BindInternalCall(SUBSYSTEM "Stop", [](Subsystem self) { self->Stop(); });
    BindInternalCall(SUBSYSTEM "IsRunning", [](Subsystem self) { return self->IsRunning(); });

    // Takes a plain pointer rather than a receiver: the registry ignores null and whatever isn't
    // in its list.
    BindInternalCall("QuarnEngine.SubsystemBindings::DestroySubsystem", [](SubsystemInstance* subsystem)
                     { SubsystemRegistry::Get().DestroySubsystemInstance(subsystem); });
    // Null tells scripts that the creation failed or that there was no descriptor.
    BindInternalCall("QuarnEngine.SubsystemDescriptorBindings::Create", [](SubsystemDescriptor* descriptor)
                     { return descriptor ? SubsystemRegistry::Get().CreateSubsystemInstance(*descriptor) : nullptr; });
    BindInternalCall("QuarnEngine.SubsystemDescriptorBindings::GetId",
                     [](SubsystemDescriptor* descriptor) { return descriptor ? descriptor->id : core::string(); });
    BindInternalCall("QuarnEngine.SubsystemManager::StaticConstructScriptingClassMap",
                     [] { SubsystemRegistry::Get().RebuildManagedMirror(); });
    // One function serves two script classes, each under its own full name.
    BindInternalCall<&ReportSingleSubsystemAnalytics>("QuarnEngine.SubsystemManager::ReportSingleSubsystemAnalytics");
    BindInternalCall<&ReportSingleSubsystemAnalytics>(
        "QuarnEngine.SubsystemsImplementation.SubsystemDescriptorStore::ReportSingleSubsystemAnalytics");
}
