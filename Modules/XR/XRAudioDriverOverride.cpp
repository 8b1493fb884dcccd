/*
 * Remembers which audio output and recording devices an XR plug-in has chosen, and applies them to
 * the audio module. Plug-ins reach it through a table of function pointers that Start registers.
 * Start also subscribes to changes of the audio configuration, so that stored choices are applied
 * again after each one, until Stop unsubscribes and forgets them.
 */
#include "Modules/XR/XRAudioDriverOverride.h"

#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Runtime/Mono/Plugins/PluginInterfaceRegistry.h"

/// The interface for plug-ins.
struct AudioDriverInterfaceTable
{
    bool (*SetAudioOutputDriver)(const GUID* id);
    bool (*SetAudioRecordingDriver)(const GUID* id);
};

// Null both when there is no audio module and when audio is disabled, so callers have one case to
// handle.
static AudioModuleInterface* GetWorkingAudio()
{
    AudioModuleInterface* const audio = GetAudioModuleInterface();
    return audio && !audio->IsAudioDisabled() ? audio : nullptr;
}

XRAudioDriverOverride& XRAudioDriverOverride::Get()
{
    static XRAudioDriverOverride s_Override;
    return s_Override;
}

static void ApplyAgain(void* self, bool)
{
    static_cast<XRAudioDriverOverride*>(self)->ApplyAudioDriverOverride();
}

void XRAudioDriverOverride::Start()
{
    GlobalCallbacks::Get().audioConfigurationChanged.Register(&ApplyAgain, this);
    // Static because plug-ins keep using the pointer after Start returns. The lambdas capture
    // nothing, as they must become plain function pointers, and so they go through Get.
    static AudioDriverInterfaceTable s_Table = {[](const GUID* id) { return Get().SetAudioOutputDriver(id); },
                                                [](const GUID* id) { return Get().SetAudioRecordingDriver(id); }};
    GetPluginInterfaceTable().registerInterfaceByHalves(0x62a4ec89e8d54f6b, 0x92ae9e5c46bc6e55, &s_Table);
}

void XRAudioDriverOverride::Stop()
{
    // Needs the same function and pointer as in Start to find the registration. The choices are
    // cleared without telling the audio module.
    GlobalCallbacks::Get().audioConfigurationChanged.Unregister(&ApplyAgain, this);
    *this = {};
}

bool XRAudioDriverOverride::SetAudioOutputDriver(const GUID* id)
{
    if (id)
    {
        // Stored before it is applied: without working audio the call returns false, but the
        // choice remains and is tried at the next configuration change.
        m_OutputDriver = *id;
        m_IsOutputSet = true;
        return ApplyAudioDriverOverride();
    }
    AudioModuleInterface* const audio = GetWorkingAudio();
    // Nothing is cleared in this case, so an undo that returns false leaves the earlier choice in
    // force.
    if (!audio)
        return false;
    m_IsOutputSet = false; // first: the change configures the sound again
    m_OutputDriver = {};
    audio->SelectOutputDriver(nullptr);
    return true;
}

bool XRAudioDriverOverride::SetAudioRecordingDriver(const GUID* id)
{
    if (id)
    {
        m_RecordingDriver = *id;
        m_IsRecordingSet = true;
        // The result covers the output choice too, which is applied first.
        return ApplyAudioDriverOverride();
    }
    AudioModuleInterface* const audio = GetWorkingAudio();
    if (!audio)
        return false;
    m_IsRecordingSet = false;
    m_RecordingDriver = {};
    audio->SetDefaultRecordingDevice(nullptr);
    return true;
}

bool XRAudioDriverOverride::ApplyAudioDriverOverride() const
{
    AudioModuleInterface* const audio = GetWorkingAudio();
    if (!audio)
        return false;
    // Choices that were never made are skipped, so with none set this returns true and changes
    // nothing.
    if (m_IsOutputSet && !audio->SelectOutputDriver(&m_OutputDriver))
    {
        LogWarning("XR: Error setting active audio output driver.  Falling back to default.");
        return false;
    }
    if (m_IsRecordingSet)
        audio->SetDefaultRecordingDevice(&m_RecordingDriver);
    return true;
}
