/*
 * Records from a device straight into the samples of a SoundContent. Open starts the device, whose
 * thread then calls Write with each piece, until the content is full or, when looping, until the
 * recorder is destroyed or the device stops.
 */
#include "Host/Sound/Recorder.h"

#include "Host/Sound/Decoding/SoundContent.h"
#include "Host/Sound/Output/Output.h"

#include <SDL2/SDL.h>
#include <algorithm>
#include <cstring>

namespace SoundKit
{
std::unique_ptr<Recorder> Recorder::Open(int32_t driver, int32_t device, std::shared_ptr<SoundContent> content,
                                         bool loops)
{
    std::unique_ptr<Recorder> recorder(new Recorder);
    recorder->m_Driver = driver;
    recorder->m_Loops = loops;

    SDL_AudioSpec wanted = {};
    wanted.freq = content->m_Frequency;
    wanted.format = content->m_Format == kPCMFloat ? AUDIO_F32LSB
                    : content->m_Format == kPCM32  ? AUDIO_S32LSB
                    : content->m_Format == kPCM8   ? AUDIO_S8
                                                   : AUDIO_S16LSB;
    wanted.channels = uint8_t(content->m_Channels);
    wanted.samples = 1024;
    wanted.callback = [](void* self, uint8_t* data, int size)
    { static_cast<Recorder*>(self)->Write(data, uint32_t(size)); };
    // The callback keeps this plain pointer; it stays valid when the unique_ptr is handed on, as
    // the recorder itself does not move.
    wanted.userdata = recorder.get();
    recorder->m_Content = std::move(content);
    const std::string name = GetDeviceName(device, true);
    // No changes of format are allowed, so SDL converts, and the data fits the content's frames.
    recorder->m_Device = SDL_OpenAudioDevice(device == 0 ? nullptr : name.c_str(), 1, &wanted, nullptr, 0);
    if (!recorder->m_Device)
        return nullptr;
    SDL_PauseAudioDevice(recorder->m_Device, 0);
    return recorder;
}

Recorder::~Recorder()
{
    // Closing comes first, so that no callback runs while the members go.
    if (m_Device)
        SDL_CloseAudioDevice(m_Device);
}

bool Recorder::IsRecording() const
{
    return !m_IsFull && SDL_GetAudioDeviceStatus(m_Device) != SDL_AUDIO_STOPPED;
}

void Recorder::Write(const uint8_t* data, uint32_t size)
{
    const uint32_t frameSize = m_Content->GetFrameSize();
    for (uint32_t frames = size / frameSize; frames > 0 && IsRecording();)
    {
        const uint32_t frame = m_Frame;
        // With 48000 frames in the content and 47500 filled, 1024 new ones split: 500 fit, and 524
        // go to the start if it loops, else they are dropped.
        const uint32_t piece = std::min(frames, m_Content->m_Frames - frame);
        std::memcpy(m_Content->m_Samples.Data() + size_t(frame) * frameSize, data, size_t(piece) * frameSize);
        data += size_t(piece) * frameSize;
        frames -= piece;
        const bool isAtEnd = frame + piece == m_Content->m_Frames;
        m_IsFull = isAtEnd && !m_Loops;
        m_Frame = isAtEnd && m_Loops ? 0 : frame + piece;
    }
}
} // namespace SoundKit
