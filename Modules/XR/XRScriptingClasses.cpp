#include "Modules/XR/XRScriptingClasses.h"

#include "Runtime/Mono/MonoManager.h"

void XRScriptingClasses::Find()
{
    constexpr char kAssembly[] = "QuarnEngine.XRModule.dll";
    constexpr char kNameSpace[] = "QuarnEngine.XR";
#define FIND(name) name = FindScriptingClass(kAssembly, kNameSpace, #name)
#define FIND_METHOD(scriptClass, name)                                                                                 \
    scriptClass##_##name = FindScriptingMethodOrError(kAssembly, kNameSpace, #scriptClass, #name)
    FIND_METHOD(InputDevices, InvokeConnectionEvent);
    FIND_METHOD(InputTracking, InvokeTrackingEvent);
    FIND(MeshInfo);
    FIND(XRDisplaySubsystem);
    FIND_METHOD(XRDisplaySubsystem, InvokeDisplayFocusChanged);
    FIND(XRDisplaySubsystemDescriptor);
    FIND(XRInputSubsystem);
    FIND_METHOD(XRInputSubsystem, InvokeBoundaryChangedEvent);
    FIND_METHOD(XRInputSubsystem, InvokeTrackingOriginUpdatedEvent);
    FIND(XRInputSubsystemDescriptor);
    FIND(XRMeshSubsystem);
    FIND_METHOD(XRMeshSubsystem, InvokeMeshReadyDelegate);
    FIND(XRMeshSubsystemDescriptor);
#undef FIND
#undef FIND_METHOD
}

const XRScriptingClasses& GetXRModuleScriptingClasses()
{
    static constexpr XRScriptingClasses kNone = {};
    return GetMonoManager() ? ScriptingClassTable<XRScriptingClasses>::Get() : kNone;
}
