#pragma once

#include "Host/Media/MediaReader.h"
#include "Runtime/Core/DynamicArray.h"

/// Hands out a sound of a film, in step with its pictures. Where the film has none there is silence.
class AVFAudioTrackReader
{
public:
    AVFAudioTrackReader(Host::MediaReader& reader, size_t track);

    bool IsPlayable() const { return m_ChannelCount > 0; }
    bool IsWaitingForRoom() const { return m_IsWaitingForRoom; } ///< there may be more up to the last end time

    /// The next sample is that of this time, in seconds.
    void Restart(double time);
    /// Up to the time, but no more than so many samples. Fewer at the sound's end.
    void Read(double endTime, size_t maxSampleCount, dynamic_array<float>& samples);

private:
    bool FillSound();

    Host::MediaReader& m_Reader;
    const size_t m_Track;
    const size_t m_ChannelCount;
    const double m_SampleRate;

    int64_t m_Position = 0; // of the next sample to hand out; positions count samples of one channel
    Host::MediaSound m_Sound;
    size_t m_TakenCount = 0; // of m_Sound
    bool m_IsWaitingForRoom = false;
};
