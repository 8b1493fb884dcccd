#pragma once

#include "Host/Media/MediaReader.h"
#include "Runtime/Core/DynamicArray.h"

/// Hands out a sound of a film, in step with its pictures. Where the film has none there is silence.
class AVFAudioTrackReader
{
public:
    AVFAudioTrackReader(Host::MediaReader& reader, size_t track);

    bool IsPlayable() const { return m_ChannelCount > 0; }
    /// Whether the last read got all the samples that were wanted, or nearly all.
    bool IsInTime() const { return m_IsInTime; }

    /// Goes to a time in seconds, from which the next sample comes.
    void Restart(double time);
    /// Goes back to the film's first sample. Where the sound was shorter than the film, silence comes first.
    void BeginLoop();
    /// Reads up to the time, but no more than so many samples. There are fewer at the sound's end.
    void Read(double endTime, size_t maxSampleCount, dynamic_array<float>& samples);

private:
    bool FillSound();

    Host::MediaReader& m_Reader;
    const size_t m_Track;
    const size_t m_ChannelCount;
    const double m_SampleRate;

    int64_t m_Position = 0; // of the next sample to hand out; positions count samples of one channel
    Host::MediaSound m_Sound;
    size_t m_TakenCount = 0;   // how much of m_Sound was handed out
    size_t m_MissingCount = 0; // how much was missing when samples were last asked for
    bool m_IsInTime = true;
};
