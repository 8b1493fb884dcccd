/*
 * Fits the mesh subsystem into the shared descriptor scheme: it reads descriptors from a manifest
 * under this class's own key, registers the mesh interfaces, names the scripting class, and makes
 * instances that the caller owns.
 */
#include "Modules/XR/Meshes/XRMeshSubsystemDescriptor.h"

#include "Modules/XR/Meshes/XRMeshSubsystem.h"
#include "Modules/XR/XRScriptingClasses.h"

std::unique_ptr<SubsystemInstance> XRMeshSubsystemDescriptor::CreateInstance() const
{
    return std::make_unique<XRMeshSubsystem>();
}

std::unique_ptr<SubsystemDescriptorList> XRMeshSubsystemDescriptor::ParseDescriptors(JSONRead& manifest) const
{
    return ReadSubsystemDescriptors<XRMeshSubsystemDescriptor>(manifest, GetManifestKey());
}

ScriptingClassPtr XRMeshSubsystemDescriptor::GetScriptingClass() const
{
    return GetXRModuleScriptingClasses().XRMeshSubsystemDescriptor;
}

void XRMeshSubsystemDescriptor::RegisterPluginInterfaces() const
{
    RegisterXRMeshInterfaces();
}
