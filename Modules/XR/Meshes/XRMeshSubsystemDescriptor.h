#pragma once

#include "Modules/Subsystems/SubsystemDescriptor.h"

/// Describes meshes of the surroundings that a plug-in offers: "meshings" in its manifest.
class XRMeshSubsystemDescriptor : public SubsystemDescriptor
{
public:
    std::unique_ptr<SubsystemInstance> CreateInstance() const override;
    std::unique_ptr<SubsystemDescriptorList> ParseDescriptors(JSONRead& manifest) const override;
    ScriptingClassPtr GetScriptingClass() const override;
    void RegisterPluginInterfaces() const override;
    const char* GetManifestKey() const override { return "meshings"; }

    static const char* GetTypeString() { return "XRMeshSubsystemDescriptor"; }
};
