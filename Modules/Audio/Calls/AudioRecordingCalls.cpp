/*
 * Binds two script classes that share the audio manager: the microphone, which records into clips,
 * and the audio renderer, which fills buffers given by the script. Neither has an object on the
 * script side, so the calls are static and fetch the microphone or renderer from the manager.
 * Microphones are addressed by a device number, which a script gets from the device's name.
 */
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Calls/AudioCalls.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Mixer/AudioMixerGroup.h"
#include "Runtime/Export/InternalCalls.h"

#define MICROPHONE "QuarnEngine.Microphone"
#define RENDERER "QuarnEngine.AudioRenderer::Internal_AudioRenderer_"

namespace
{
// Fetched from the manager at each call, so binding does not need the microphone to exist yet and
// keeps no reference to it.
Microphone& GetMicrophone()
{
    return GetAudioManager().GetMicrophone();
}
AudioRenderer& GetRenderer()
{
    return GetAudioManager().GetRenderer();
}

void BindMicrophone()
{
    BindInternalCall(MICROPHONE "::GetMicrophoneDeviceIDFromName",
                     [](core::string_ref name) { return GetMicrophone().GetMicrophoneDeviceIDFromName(name); });
    // Limits the length to one hour and drops the fraction: 2.9 gives 2, and 5000 gives 3600. The
    // comparison is written so that NaN also gives 3600, since converting it to an integer would
    // be undefined.
    BindInternalCall(
        MICROPHONE "::StartRecord", [](int32_t device, bool loops, float seconds, int32_t frequency)
        { return GetMicrophone().StartRecord(device, loops, int32_t(seconds < 3600 ? seconds : 3600), frequency); });
    BindInternalCall(MICROPHONE "::EndRecord", [](int32_t device) { GetMicrophone().EndRecord(device); });
    BindInternalCall(MICROPHONE "::IsRecording", [](int32_t device) { return GetMicrophone().IsRecording(device); });
    BindInternalCall(MICROPHONE "::GetRecordPosition",
                     [](int32_t device) { return GetMicrophone().GetRecordPosition(device); });
    BindInternalCall(MICROPHONE "::GetDeviceCaps", [](int32_t device, int32_t& minimum, int32_t& maximum)
                     { GetMicrophone().GetRecordDeviceCaps(device, minimum, maximum); });
    // These lambdas take no object, which makes the properties static.
    BindProperty<[] { return GetMicrophone().GetMicrophoneDevices(); }>(MICROPHONE, "devices");
    BindProperty<[] { return GetMicrophone().IsAnyDeviceRecording(); }>(MICROPHONE, "isAnyDeviceRecording");
}

// A negative length becomes 0 before the conversion; as an unsigned number, -1 would otherwise
// turn into 4294967295 samples.
bool AddMixerGroupSink(Required<AudioMixerGroup, "mixerGroup"> group, float* buffer, int32_t length, bool isExcluded)
{
    return GetRenderer().AddMixerGroupSink(*group, buffer, uint32_t(std::max(length, 0)), isExcluded);
}

void BindRenderer()
{
    BindInternalCall(RENDERER "Start", [] { return GetRenderer().Start(); });
    BindInternalCall(RENDERER "Stop", [] { return GetRenderer().Stop(); });
    BindInternalCall(RENDERER "GetSampleCountForCaptureFrame",
                     [] { return GetRenderer().GetSampleCountForCaptureFrame(); });
    BindInternalCall<&AddMixerGroupSink>(RENDERER "AddMixerGroupSink");
    // The length is held at 0 or above for the same reason as in AddMixerGroupSink.
    BindInternalCall(RENDERER "Render", [](float* buffer, int32_t length)
                     { return GetRenderer().Render(buffer, uint32_t(std::max(length, 0))); });
}
} // namespace

void BindAudioRecordingCalls()
{
    BindMicrophone();
    BindRenderer();
}
