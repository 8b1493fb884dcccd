#pragma once

#include "Host/Sound/Decoding/Decoder.h"
#include "Host/Sound/Memory.h"
#include "Host/Sound/Sound.h"
#include "Host/Sound/System.h"

#include <atomic>
#include <mutex>
#include <string>
#include <vector>

namespace SoundKit
{
class Stream;

/// The data of a sound. A bank, its sub-sound and the channels that play it share them.
class SoundContent
{
public:
    SoundContent(uint32_t mode, const SoundDescription& description);
    ~SoundContent();

    /// Called on the thread that creates the sound, or on the loading thread. The functions of the description get the
    /// sound.
    Result Open(System& system, Sound& sound, const char* nameOrData);

    uint32_t GetFrameSize() const { return GetBytesPerSample(m_Format) * uint32_t(m_Channels); }

    /// For sounds that are decoded while they play, gives a decoder that stands at the beginning. Give it back
    /// afterwards.
    std::unique_ptr<Decoder> TakeDecoder();
    void ReturnDecoder(std::unique_ptr<Decoder> decoder);

    const uint32_t m_Mode;
    SoundDescription m_Description;
    std::atomic<Sound::OpenState> m_State{Sound::kOpening};
    SoundType m_Type = kUnknownType;
    SampleFormat m_Format = kNoFormat;
    int32_t m_Channels = 0;
    int32_t m_Frequency = 0;
    uint32_t m_Frames = 0;
    std::atomic<uint32_t> m_LoopStart{0};
    std::atomic<uint32_t> m_LoopEnd{0}; // behind the last frame

    Buffer<uint8_t> m_Samples{kSampleMemory}; // of samples in memory
    std::unique_ptr<Stream> m_Stream;         // of streams

private:
    Result OpenDecoder(System& system, Sound& sound, const char* nameOrData, std::unique_ptr<Decoder>& decoder);
    Result OpenFile(System& system, const char* nameOrData, std::unique_ptr<SoundFile>& file) const;
    Result ReadSamples(Decoder& decoder);
    void KeepFile(SoundFile& file);

    const uint8_t* m_File = nullptr; // as it is, for sounds that are decoded while they play
    size_t m_FileSize = 0;
    Buffer<uint8_t> m_FileCopy{kFileMemory};
    std::mutex m_DecodersLock;
    std::vector<std::unique_ptr<Decoder>> m_IdleDecoders;
};
} // namespace SoundKit
