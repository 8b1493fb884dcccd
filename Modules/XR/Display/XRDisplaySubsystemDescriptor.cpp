/*
 * Describes the displays in a plug-in's manifest, creates their subsystems and registers the
 * interfaces that the plug-in needs. It also answers older script calls about devices:
 * GetSupportedDevices lists the ids in the registry, while the other two only log a warning that
 * names the replacement.
 */
#include "Modules/XR/Display/XRDisplaySubsystemDescriptor.h"

#include "Modules/Subsystems/SubsystemRegistry.h"
#include "Modules/XR/Display/XRDisplaySubsystem.h"
#include "Modules/XR/XRScriptingClasses.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

std::unique_ptr<SubsystemInstance> XRDisplaySubsystemDescriptor::CreateInstance() const
{
    return std::make_unique<XRDisplaySubsystem>();
}

std::unique_ptr<SubsystemDescriptorList> XRDisplaySubsystemDescriptor::ParseDescriptors(JSONRead& manifest) const
{
    return ReadSubsystemDescriptors<XRDisplaySubsystemDescriptor>(manifest, GetManifestKey());
}

ScriptingClassPtr XRDisplaySubsystemDescriptor::GetScriptingClass() const
{
    return GetXRModuleScriptingClasses().XRDisplaySubsystemDescriptor;
}

void XRDisplaySubsystemDescriptor::RegisterPluginInterfaces() const
{
    RegisterXRDisplayInterfaces();
}

// Transfer calls this once both lists of modes have been read, since it picks from one and appends
// to the other. The order is that of kReserved, not of the manifest: one custom mode with
// "sideBySide" and "leftEye" gives the custom mode, Left Eye, Side By Side, None. Names that
// aren't in kReserved are skipped.
void XRDisplaySubsystemDescriptor::AddReservedMirrorBlitModes()
{
    static constexpr struct
    {
        const char* name;
        int32_t mode;
        const char* description;
    } kReserved[] = {{"leftEye", kXRMirrorLeftEye, "Left Eye"},
                     {"rightEye", kXRMirrorRightEye, "Right Eye"},
                     {"sideBySide", kXRMirrorSideBySide, "Side By Side"},
                     {"occlusionMeshSideBySide", kXRMirrorOcclusionMesh, "Occlusion Mesh"},
                     {"distort", kXRMirrorDistort, "Distortion"}};
    for (const auto& reserved : kReserved)
        if (contains(supportedMirrorBlitReservedModes, core::string_ref(reserved.name)))
            mirrorBlitModes.push_back({reserved.mode, reserved.description});
    mirrorBlitModes.push_back({kXRMirrorNone, "None"});
}

bool XRDisplaySubsystemDescriptor::IsBackBufferMSAADisabled()
{
    // One display that asks for MSAA is enough to keep it. Without any displays the result is
    // true.
    return std::ranges::none_of(SubsystemRegistry::Get().GetNativeDescriptors(),
                                [](const SubsystemDescriptor* descriptor)
                                {
                                    // The registry also holds descriptors of other kinds, for
                                    // which the cast gives null.
                                    const auto* display = dynamic_cast<const XRDisplaySubsystemDescriptor*>(descriptor);
                                    return display && display->enableBackBufferMSAA;
                                });
}

// --- Scripts ---

void XRDisplaySubsystemDescriptor::LoadDeviceByName(const dynamic_array<core::string>& names)
{
    LogWarning("Use SubsystemManager to load XR devices.");
}

dynamic_array<core::string> XRDisplaySubsystemDescriptor::GetSupportedDevices()
{
    dynamic_array<core::string> ids(kMemString);
    // Several descriptors may share an id, which is listed once, where it first appears.
    for (const SubsystemDescriptor* descriptor : SubsystemRegistry::Get().GetNativeDescriptors())
        if (!contains(ids, descriptor->id))
            ids.push_back(descriptor->id);
    return ids;
}

void XRDisplaySubsystemDescriptor::SetEnabled(bool isEnabled)
{
    // isEnabled has no effect: running displays go on, and stopped ones stay stopped.
    LogWarning("XRSettings.enabled is deprecated: Use XRDisplaySubsystem.Start() and XRDisplaySubsystem.Stop().");
}
