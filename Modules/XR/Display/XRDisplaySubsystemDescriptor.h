#pragma once

#include "Modules/Subsystems/SubsystemDescriptor.h"
#include "Modules/XR/Device/XRDeviceLoaderInterface.h"

/// A picture that a display can show in the game's window.
struct MirrorViewBlitModeDesc
{
    int32_t blitMode = 0;
    core::string blitModeDesc;

    static const char* GetTypeString() { return "MirrorViewBlitModeDesc"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(blitMode, "blitMode");
        transfer.Transfer(blitModeDesc, "blitModeDesc");
    }
};

/// The modes that all displays know by these numbers. Those of a plug-in's own are positive; 0 is none chosen.
enum XRMirrorBlitMode : int32_t
{
    kXRMirrorLeftEye = -1,
    kXRMirrorRightEye = -2,
    kXRMirrorSideBySide = -3,
    kXRMirrorOcclusionMesh = -4,
    kXRMirrorDistort = -5,
    kXRMirrorNone = -6
};

/// Describes displays that a plug-in offers: "displays" in its manifest. From the first one on, such descriptors answer
/// scripts that look for devices.
class XRDisplaySubsystemDescriptor : public SubsystemDescriptor, public XRDeviceLoaderInterface
{
public:
    uint32_t GetLegacyVRKind() const override { return 2; }
    std::unique_ptr<SubsystemInstance> CreateInstance() const override;
    std::unique_ptr<SubsystemDescriptorList> ParseDescriptors(JSONRead& manifest) const override;
    ScriptingClassPtr GetScriptingClass() const override;
    void RegisterPluginInterfaces() const override;
    const char* GetManifestKey() const override { return "displays"; }
    void OnDescriptorLoaded() override { SetXRDisplayLoader(this); }
    void OnDescriptorsCleared() override { SetXRDisplayLoader(nullptr); }

    // --- Scripts find displays elsewhere today ---

    void LoadDeviceByName(const dynamic_array<core::string>& names) override;
    dynamic_array<core::string> GetSupportedDevices() override;
    void SetEnabled(bool isEnabled) override;

    /// Whether no display wants the window's samples.
    static bool IsBackBufferMSAADisabled();

    static const char* GetTypeString() { return "XRDisplaySubsystemDescriptor"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        SubsystemDescriptor::Transfer(transfer);
        transfer.Transfer(splashScreenIsWorldLocked, "splashScreenIsWorldLocked");
        transfer.Transfer(disablesLegacyVr, "disablesLegacyVr");
        transfer.Transfer(supportedMirrorBlitReservedModes, "supportedMirrorBlitReservedModes");
        transfer.Transfer(mirrorBlitModes, "supportedMirrorBlitCustomModes");
        AddReservedMirrorBlitModes();
        transfer.Transfer(enableBackBufferMSAA, "enableBackBufferMSAA");
    }

    bool splashScreenIsWorldLocked = false;
    bool disablesLegacyVr = false;
    bool enableBackBufferMSAA = false;
    dynamic_array<core::string> supportedMirrorBlitReservedModes{kMemString};
    dynamic_array<MirrorViewBlitModeDesc> mirrorBlitModes{kMemString}; ///< the plug-in's own first, "None" last

private:
    void AddReservedMirrorBlitModes();
};
