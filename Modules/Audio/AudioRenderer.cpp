/*
 * Advances the mix by hand, one frame of a film at a time. Between Start and Stop, the caller asks
 * how many frames are due, may add sinks for mixer groups, and calls Render, which mixes whole
 * blocks and carries the remainder in m_CarriedSamples. Calls that don't fit the recording state
 * log an error and return false or 0.
 */
#include "Modules/Audio/AudioRenderer.h"

#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Mixer/AudioMixer.h"
#include "Modules/Audio/Mixer/AudioMixerGroup.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/TimeManager.h"

#include <algorithm>

bool AudioRenderer::Start()
{
    if (m_IsRecording)
    {
        LogError("Error: AudioRender.Start() called while system was already recording.");
        return false;
    }
    SoundKit::System* system = m_Manager.GetFMODSystem();
    if (!system)
        return false;
    // A remainder from an earlier recording must not count towards this one.
    m_CarriedSamples = 0;
    m_IsRecording = true;
    m_Manager.CheckFMODResult(system->StartCapture(), "FMOD failed to switch to output recorder ... ");
    return true;
}

bool AudioRenderer::Stop()
{
    if (!m_IsRecording)
    {
        LogError("Error: AudioRender.Stop() called while system was not recording.");
        return false;
    }
    for (AudioMixer& mixer : m_Manager.GetMixers())
        mixer.ReleaseGroupSinks();
    m_Manager.CheckFMODResult(m_Manager.GetFMODSystem()->StopCapture(),
                              "FMOD failed to switch back to normal output ... ");
    m_IsRecording = false;
    // Comes after the flag is cleared, so that the change no longer meets a recording in progress.
    m_Manager.ApplyDeferredDeviceChange();
    return true;
}

float AudioRenderer::GetFrameDeltaTime() const
{
    const TimeManager& time = GetTimeManager();
    // A capture step of 0 means that none is set; the game's own frame time counts then.
    return time.GetCaptureDeltaTime() != 0 ? time.GetCaptureDeltaTime() : time.GetDeltaTime();
}

/// The number of samples that are due: those of this frame, and the rest of earlier ones.
double AudioRenderer::GetSamplesDue() const
{
    // The carry turns negative when a buffer held more than was due, and later frames make up for
    // it. The lower bound keeps the result fit for the unsigned conversion in
    // GetSampleCountForCaptureFrame.
    return std::max(0.0, m_CarriedSamples + double(m_Manager.GetOutputSampleRate()) * GetFrameDeltaTime());
}

uint32_t AudioRenderer::GetSampleCountForCaptureFrame() const
{
    if (!m_IsRecording)
    {
        LogError("Error: AudioRender.GetSampleCountForCaptureFrame() called while system was not recording.");
        return 0;
    }
    const uint32_t block = m_Manager.GetDSPBufferSize();
    // Rounds down to whole blocks. At 48000 Hz, 1/32 s a frame and blocks of 1024, 1500 are due
    // and 1024 returned. Render then carries 476, so 1976 are due next time.
    return block * uint32_t(GetSamplesDue() / block);
}

bool AudioRenderer::AddMixerGroupSink(const AudioMixerGroup& group, float* buffer, uint32_t length, bool isExcluded)
{
    if (m_IsRecording)
        return group.AddSink(buffer, length, isExcluded);
    LogError("Error: AudioRender.AddMixerGroupSink() called while system was not recording. This function must be "
             "called every frame for the mixer groups that should be recorded.");
    return false;
}

bool AudioRenderer::Render(float* buffer, uint32_t length)
{
    if (!m_IsRecording)
    {
        LogError("Error: AudioRender.Render() called while system was not recording.");
        return false;
    }
    SoundKit::System& system = *m_Manager.GetFMODSystem();
    const auto channels = uint32_t(system.GetSoftwareFormat().outputChannels);
    const uint32_t block = m_Manager.GetDSPBufferSize();
    // The length is in floats: 2048 of them are 1024 stereo frames.
    uint32_t frames = length / channels;
    m_CarriedSamples = GetSamplesDue() - frames;
    for (AudioMixer& mixer : m_Manager.GetMixers())
        mixer.UpdateGroupSinks();
    for (; frames >= block; frames -= block, buffer += block * channels)
        system.Render(buffer);
    // Sinks last for one Render, which is why they have to be added again every frame.
    for (AudioMixer& mixer : m_Manager.GetMixers())
        mixer.ClearGroupSinks();
    return true;
}
