/*
 * Ties the descriptor of input devices to the engine: it creates the matching subsystem, names its
 * script class and registers the plug-in interfaces.
 */
#include "Modules/XR/Input/XRInputSubsystemDescriptor.h"

#include "Modules/XR/Input/XRInputSubsystem.h"
#include "Modules/XR/XRScriptingClasses.h"

std::unique_ptr<SubsystemInstance> XRInputSubsystemDescriptor::CreateInstance() const
{
    return std::make_unique<XRInputSubsystem>();
}

// Works as a factory: the list holds new descriptors, and this object contributes nothing but its
// manifest key.
std::unique_ptr<SubsystemDescriptorList> XRInputSubsystemDescriptor::ParseDescriptors(JSONRead& manifest) const
{
    return ReadSubsystemDescriptors<XRInputSubsystemDescriptor>(manifest, GetManifestKey());
}

ScriptingClassPtr XRInputSubsystemDescriptor::GetScriptingClass() const
{
    return GetXRModuleScriptingClasses().XRInputSubsystemDescriptor;
}

void XRInputSubsystemDescriptor::RegisterPluginInterfaces() const
{
    RegisterXRInputInterfaces();
}
