/*
 * Lists the recording devices and records from them into new clips. Listing gives each readable
 * device a unique name and remembers its number, which the lookup by name then uses. StartRecord
 * makes a sound in the device's format, starts the recording into it and only then hands it to the
 * clip. Numbers of devices with a successful start stay in a set until EndRecord or
 * ForgetRecordingDevices, whereas IsRecording and GetRecordPosition ask the sound system itself.
 */
#include "Modules/Audio/Microphone.h"

#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Sound/SoundManager.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cstring>

dynamic_array<core::string> Microphone::GetMicrophoneDevices()
{
    m_DevicesByName.clear();
    dynamic_array<core::string> names;
    const SoundKit::System* system = m_Manager.GetFMODSystem();
    const int32_t count = system ? system->GetRecordNumDrivers() : 0;
    for (int32_t device = 0; device < count; ++device)
    {
        SoundKit::DriverInfo info;
        // A device that cannot be read is left out but still uses up its number. The map therefore
        // keeps the device number, which may differ from the place in the returned list.
        if (system->GetRecordDriverInfo(device, &info) != SoundKit::kOk)
            continue;
        core::string name(info.name);
        // Three devices called "Mic" become "Mic", "Mic 1" and "Mic 2". The loop tries numbers
        // until one is free, as another device may already bear such a name.
        for (int32_t number = 1; m_DevicesByName.contains(name); ++number)
            name = core::string(info.name) + core::Format(" %i", number);
        m_DevicesByName[name] = device;
        names.push_back(name);
    }
    return names;
}

int32_t Microphone::GetMicrophoneDeviceIDFromName(core::string_ref name)
{
    // The list is made on first need and again after ForgetDevices, so names are looked up among
    // the present devices.
    if (m_DevicesByName.empty())
        GetMicrophoneDevices();
    if (!name.empty())
    {
        const auto found = m_DevicesByName.find(core::string(name));
        return found == m_DevicesByName.end() ? -1 : found->second;
    }
    const SoundKit::System* system = m_Manager.GetFMODSystem();
    if (!m_Manager.CheckFMODResult(system ? SoundKit::kOk : SoundKit::kInvalidHandle,
                                   "Failed to get number of recording devices"))
        return -1;
    int32_t first = -1; // that has not been pulled out
    for (int32_t device = 0, count = system->GetRecordNumDrivers(); device < count; ++device)
    {
        SoundKit::DriverInfo info;
        if (system->GetRecordDriverInfo(device, &info) != SoundKit::kOk)
            continue;
        // The default device is known by its GUID, as numbers can change when devices come and go.
        if (std::memcmp(info.guid, m_Manager.GetDefaultRecordingDevice().data, sizeof info.guid) == 0)
            return device;
        first = first < 0 ? device : first;
    }
    // Without a match, the first readable device serves as the default. If there was none, first
    // is still -1 and the result is 0, so an empty name gives -1 only when there is no sound
    // system.
    return std::max(first, 0);
}

void Microphone::GetRecordDeviceCaps(int32_t device, int32_t& minimumFrequency, int32_t& maximumFrequency)
{
    const SoundKit::System* system = m_Manager.GetFMODSystem();
    SoundKit::RecordDriverCaps caps;
    // On failure the caller's two variables keep what they had, so they need values beforehand.
    if (!m_Manager.CheckFMODResult(system ? system->GetRecordDriverCaps(device, &caps) : SoundKit::kInvalidHandle,
                                   "Failed to get recording driver capabilities"))
        return;
    minimumFrequency = caps.minimumFrequency;
    maximumFrequency = caps.maximumFrequency;
}

/// The smallest that is good enough, of those that the device has.
static SoundKit::SampleFormat ChooseFormat(uint32_t formats)
{
    // The order of the list is the order of preference, and a format's value is the number of its
    // bit. A device with only the bits of PCM8 and PCM24 gets PCM8; one with none of these bits
    // gets PCM16.
    for (const SoundKit::SampleFormat format :
         {SoundKit::kPCM16, SoundKit::kPCM8, SoundKit::kPCM24, SoundKit::kPCM32, SoundKit::kPCMFloat})
        if (formats & 1u << format)
            return format;
    return SoundKit::kPCM16;
}

AudioClip* Microphone::StartRecord(int32_t device, bool loops, int32_t seconds, int32_t frequency)
{
    SoundKit::System* system = m_Manager.GetFMODSystem();
    if (!system)
        return nullptr;
    // The first condition that holds gives the message. The longest recording is 3599 seconds.
    const char* error = seconds <= 0      ? "Length of the recording must be greater than zero (0)"
                        : seconds >= 3600 ? "Length of the recording must be less than one hour"
                        : frequency < 1   ? "Frequency must be greater than zero (0)"
                                          : nullptr;
    if (error)
    {
        LogError("%s", error);
        return nullptr;
    }

    SoundKit::RecordDriverCaps caps;
    if (!m_Manager.CheckFMODResult(system->GetRecordDriverCaps(device, &caps),
                                   "Failed to get recording driver capabilities"))
        return nullptr;
    const SoundKit::SampleFormat format = ChooseFormat(caps.formats);
    // The size is worked out in 64 bits because the description takes only 32. Ten seconds at
    // 44100 with two bytes per sample are 882000 bytes, but 3599 seconds at 400000 with four bytes
    // are 5758400000, which is more than 32 bits hold and is refused.
    const uint64_t size = uint64_t(seconds) * uint64_t(frequency) * SoundKit::GetBytesPerSample(format);
    if (!m_Manager.CheckFMODResult(size <= UINT32_MAX ? SoundKit::kOk : SoundKit::kInvalidParameter,
                                   "Failed to create sound clip for recording"))
        return nullptr;
    AudioClip* clip = AudioClip::Create();
    const SoundKit::SoundDescription description = {
        .length = uint32_t(size), .format = format, .channels = 1, .frequency = frequency};
    constexpr uint32_t kMode = SoundKit::kOpenUser | SoundKit::k3D;
    SoundHandle sound;
    // The second check runs only if the first succeeds, so recording never starts without a sound.
    // After either failure, the handle is let go before the clip that the sound was made for is
    // deleted.
    if (!m_Manager.CheckFMODResult(
            m_Manager.GetSoundManager()->CreateSoundInternal("Microphone", kMode, description, sound, 0, clip),
            "Failed to create sound clip for recording") ||
        !m_Manager.CheckFMODResult(RecordStart(*system, device, sound, loops), "Starting microphone failed"))
    {
        sound.Reset();
        DeleteObjectInternal(clip);
        return nullptr;
    }
    clip->AdoptRecordingSound(sound);
    clip->SetName("Microphone");
    // Only a successful start gets here, so a failed one leaves no trace in the set.
    m_RecordingDevices.insert(device);
    return clip;
}

bool Microphone::EndRecord(int32_t device)
{
    SoundKit::System* system = m_Manager.GetFMODSystem();
    if (!system)
        return false;
    // The result of stopping is not looked at: this also returns true for a device that was not
    // recording.
    system->RecordStop(device);
    m_RecordingDevices.erase(device);
    return true;
}

bool Microphone::IsRecording(int32_t device) const
{
    const SoundKit::System* system = m_Manager.GetFMODSystem();
    return system && system->IsRecording(device);
}

uint32_t Microphone::GetRecordPosition(int32_t device) const
{
    const SoundKit::System* system = m_Manager.GetFMODSystem();
    // 0 can mean the very start as well as that there is no sound system; IsRecording tells them
    // apart while a recording runs.
    return system ? system->GetRecordPosition(device) : 0;
}
