#pragma once

#include "Host/Sound/SoundKit.h"

#include <atomic>
#include <memory>

namespace SoundKit
{
class SoundContent;
struct SoundDescription;

/// A sound that can be played, or a bank of them.
///
///     if (sound->GetOpenState() == SoundKit::Sound::kOpened && sound->GetNumSubSounds() > 0)
///         sound->GetSubSound(0, &first);
///
/// Release every sound that you create; a sub-sound goes with its bank.
class Sound
{
public:
    enum OpenState : int32_t
    {
        kOpened = 0,
        kOpening = 1,
        kOpenFailed = 2
    };

    /// Frees the sound. Channels that play it end.
    void Release();

    void* GetUserData() const { return m_UserData; }
    void SetUserData(void* userData) { m_UserData = userData; }

    OpenState GetOpenState() const;
    int32_t GetNumSubSounds() const { return m_SubSound ? 1 : 0; }
    Result GetSubSound(int32_t index, Sound** sound) const;

    // These are for a sound that is open.
    SampleFormat GetFormat(int32_t* channels = nullptr, int32_t* bitsPerSample = nullptr) const;
    float GetDefaultFrequency() const;
    uint32_t GetLength() const; ///< in frames
    /// Sets the part that is repeated: from the first frame to the one before the last.
    void SetLoopPoints(uint32_t first, uint32_t last);

    /// Gives access to samples in memory, counted in bytes. A stretch that goes beyond the end has a second part, at
    /// the beginning.
    Result Lock(uint32_t offset, uint32_t length, void** first, void** second, uint32_t* firstLength,
                uint32_t* secondLength);

    /// Reads the samples of a stream that does not play, one after the other, each with GetBytesPerSample of its
    /// format. The last ones come with kEndOfFile.
    Result ReadData(void* samples, uint32_t size, uint32_t* bytesRead);
    Result SeekData(uint32_t frame);

private:
    friend class Channel;
    friend class LoadingThread;
    friend class Recorder;
    friend class System;

    explicit Sound(System& system) : m_System(system) {}
    ~Sound();
    const Sound& GetPlayable() const { return m_SubSound ? *m_SubSound : *this; }

    System& m_System;
    std::atomic<void*> m_UserData{nullptr};
    std::shared_ptr<SoundContent> m_Content; // a bank has its sub-sound's
    Sound* m_SubSound = nullptr;             // owned
};
} // namespace SoundKit
