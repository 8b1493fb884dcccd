#pragma once

#include "Modules/Subsystems/SubsystemDescriptor.h"

/// Describes input devices that a plug-in offers: "inputs" in its manifest.
class XRInputSubsystemDescriptor : public SubsystemDescriptor
{
public:
    std::unique_ptr<SubsystemInstance> CreateInstance() const override;
    std::unique_ptr<SubsystemDescriptorList> ParseDescriptors(JSONRead& manifest) const override;
    ScriptingClassPtr GetScriptingClass() const override;
    void RegisterPluginInterfaces() const override;
    const char* GetManifestKey() const override { return "inputs"; }

    static const char* GetTypeString() { return "XRInputSubsystemDescriptor"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        SubsystemDescriptor::Transfer(transfer);
        transfer.Transfer(disablesLegacyInput, "disablesLegacyInput");
    }

    bool disablesLegacyInput = false; ///< while it runs, the old VR device's input devices are not seen
};
