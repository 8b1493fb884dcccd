#pragma once

#include "Runtime/Core/GUID.h"

/// Lets an XR plug-in choose the devices through which the game is heard, and from which it records: a headset has
/// devices of its own. The choice is applied whenever the sound is configured. Main thread only.
class XRAudioDriverOverride
{
public:
    static XRAudioDriverOverride& Get();

    /// Starts and ends with the module.
    void Start();
    void Stop();

    // Chooses the output device. Null undoes the choice. Returns false when there is no sound, or the driver can't be
    // used.
    bool SetAudioOutputDriver(const GUID* id);
    bool SetAudioRecordingDriver(const GUID* id);
    bool ApplyAudioDriverOverride() const;

private:
    bool m_IsOutputSet = false;
    bool m_IsRecordingSet = false;
    GUID m_OutputDriver;
    GUID m_RecordingDriver;
};
