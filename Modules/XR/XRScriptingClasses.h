#pragma once

#include "Runtime/Mono/ScriptingClassTable.h"

/// The classes and methods of scripts that XR uses.
struct XRScriptingClasses
{
    void Find();

    ScriptingMethodPtr InputDevices_InvokeConnectionEvent;
    ScriptingMethodPtr InputTracking_InvokeTrackingEvent;
    ScriptingClassPtr MeshInfo;
    ScriptingClassPtr XRDisplaySubsystem;
    ScriptingMethodPtr XRDisplaySubsystem_InvokeDisplayFocusChanged;
    ScriptingClassPtr XRDisplaySubsystemDescriptor;
    ScriptingClassPtr XRInputSubsystem;
    ScriptingMethodPtr XRInputSubsystem_InvokeBoundaryChangedEvent;
    ScriptingMethodPtr XRInputSubsystem_InvokeTrackingOriginUpdatedEvent;
    ScriptingClassPtr XRInputSubsystemDescriptor;
    ScriptingClassPtr XRMeshSubsystem;
    ScriptingMethodPtr XRMeshSubsystem_InvokeMeshReadyDelegate;
    ScriptingClassPtr XRMeshSubsystemDescriptor;
};

/// The classes. All members are null while there are no scripts.
const XRScriptingClasses& GetXRModuleScriptingClasses();
