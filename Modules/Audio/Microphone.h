#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

#include <map>
#include <set>

class AudioClip;
class AudioManager;

/// Records from the machine's input devices into clips:
///
///     Microphone& microphone = GetAudioManager().GetMicrophone();
///     AudioClip* clip = microphone.StartRecord(microphone.GetMicrophoneDeviceIDFromName(""), false, 10, 44100);
///
/// Devices have numbers, and names that scripts know them by.
class Microphone
{
public:
    explicit Microphone(AudioManager& manager) : m_Manager(manager) {}

    /// The names of all devices. Equal names get numbers behind them.
    dynamic_array<core::string> GetMicrophoneDevices();
    /// The number of a device, or -1 when there is no such one. An empty name stands for the default device.
    int32_t GetMicrophoneDeviceIDFromName(core::string_ref name);
    void GetRecordDeviceCaps(int32_t device, int32_t& minimumFrequency, int32_t& maximumFrequency);

    /// Makes a clip, which fills as time goes by. Returns null, with the reason in the log, when that isn't possible.
    AudioClip* StartRecord(int32_t device, bool loops, int32_t seconds, int32_t frequency);
    bool EndRecord(int32_t device); ///< false while there is no sound system
    bool IsRecording(int32_t device) const;
    uint32_t GetRecordPosition(int32_t device) const; ///< in sample frames
    bool IsAnyDeviceRecording() const { return !m_RecordingDevices.empty(); }

    /// Called when devices were plugged in or out, since they may have other numbers now.
    void ForgetDevices() { m_DevicesByName.clear(); }
    /// Called when the sound system has restarted.
    void ForgetRecordingDevices() { m_RecordingDevices.clear(); }

private:
    AudioManager& m_Manager;
    std::map<core::string, int32_t> m_DevicesByName; // as they were last listed
    std::set<int32_t> m_RecordingDevices;
};
