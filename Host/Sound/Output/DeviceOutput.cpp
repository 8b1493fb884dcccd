#include "Host/Sound/Output/Output.h"

#include <SDL2/SDL.h>
#include <algorithm>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <vector>

namespace SoundKit
{
namespace
{
/// The device takes samples on a thread of its own, from a ring that the mixer thread fills. When it comes too early,
/// it waits for the mixer a moment: that may be heard no more than silence would.
class DeviceOutput final : public Output
{
public:
    DeviceOutput(size_t samplesOfBlock, int32_t blocks) : m_Ring(samplesOfBlock * size_t(std::max(blocks, 2))) {}
    ~DeviceOutput() override
    {
        Stop();
        if (m_Device)
            SDL_CloseAudioDevice(m_Device);
    }

    bool Open(const char* name, int32_t sampleRate, int32_t channels, uint32_t blockFrames)
    {
        SDL_AudioSpec wanted = {};
        wanted.freq = sampleRate;
        wanted.format = AUDIO_F32SYS;
        wanted.channels = uint8_t(channels);
        wanted.samples = uint16_t(std::min(blockFrames, 32768u));
        wanted.callback = [](void* self, uint8_t* data, int size)
        { static_cast<DeviceOutput*>(self)->Take(reinterpret_cast<float*>(data), size_t(size) / sizeof(float)); };
        wanted.userdata = this;
        m_Channels = size_t(channels);
        m_Device = SDL_OpenAudioDevice(name, 0, &wanted, nullptr, 0);
        SDL_PauseAudioDevice(m_Device, 0);
        return m_Device != 0;
    }

    void Write(const float* samples, uint32_t frames) override
    {
        const size_t count = frames * m_Channels;
        std::unique_lock lock(m_Lock);
        m_Changed.wait(lock, [&] { return m_IsStopped || m_Ring.size() - m_Filled >= count; });
        if (m_IsStopped)
            return;
        for (size_t done = 0; done < count;)
        {
            const size_t place = (m_First + m_Filled) % m_Ring.size();
            const size_t piece = std::min(count - done, m_Ring.size() - place);
            std::memcpy(m_Ring.data() + place, samples + done, piece * sizeof(float));
            m_Filled += piece;
            done += piece;
        }
        m_Changed.notify_all();
    }

    void Stop() override
    {
        std::lock_guard lock(m_Lock);
        m_IsStopped = true;
        m_Changed.notify_all();
    }

private:
    void Take(float* out, size_t count)
    {
        std::unique_lock lock(m_Lock);
        while (count > 0)
        {
            m_Changed.wait_for(lock, std::chrono::milliseconds(100), [&] { return m_IsStopped || m_Filled > 0; });
            const size_t piece = std::min({count, m_Filled, m_Ring.size() - m_First});
            if (piece == 0)
                break;
            std::memcpy(out, m_Ring.data() + m_First, piece * sizeof(float));
            m_First = (m_First + piece) % m_Ring.size();
            m_Filled -= piece;
            out += piece;
            count -= piece;
            m_Changed.notify_all();
        }
        std::memset(out, 0, count * sizeof(float));
    }

    SDL_AudioDeviceID m_Device = 0;
    size_t m_Channels = 0;
    std::mutex m_Lock;
    std::condition_variable m_Changed;
    std::vector<float> m_Ring;
    size_t m_First = 0;
    size_t m_Filled = 0;
    bool m_IsStopped = false;
};
} // namespace

std::unique_ptr<Output> Output::CreateForDevice(int32_t driver, int32_t sampleRate, int32_t channels,
                                                uint32_t blockFrames, int32_t blocks)
{
    auto output = std::make_unique<DeviceOutput>(size_t(blockFrames) * size_t(channels), blocks);
    const std::string name = GetDeviceName(driver, false);
    // Device 0 is the system's own choice: it follows the user.
    if (!output->Open(driver == 0 ? nullptr : name.c_str(), sampleRate, channels, blockFrames))
        return nullptr;
    return output;
}

int32_t CountDevices(bool isForRecording)
{
    return std::max(SDL_GetNumAudioDevices(isForRecording), 0);
}

/// The system's own choice comes first.
static int32_t GetIndex(int32_t device, bool isForRecording)
{
    char* name = nullptr;
    SDL_AudioSpec spec;
    int32_t chosen = 0;
    if (SDL_GetDefaultAudioInfo(&name, &spec, isForRecording) == 0 && name)
        for (int32_t i = 0; i < SDL_GetNumAudioDevices(isForRecording); ++i)
            if (std::strcmp(name, SDL_GetAudioDeviceName(i, isForRecording)) == 0)
                chosen = i;
    SDL_free(name);
    return device == 0 ? chosen : device <= chosen ? device - 1 : device;
}

std::string GetDeviceName(int32_t device, bool isForRecording)
{
    const char* name = SDL_GetAudioDeviceName(GetIndex(device, isForRecording), isForRecording);
    return name ? name : "";
}

bool GetDeviceFormat(int32_t device, bool isForRecording, int32_t& sampleRate, int32_t& channels)
{
    SDL_AudioSpec spec = {};
    if (SDL_GetAudioDeviceSpec(GetIndex(device, isForRecording), isForRecording, &spec) != 0 || spec.freq == 0)
        return false;
    sampleRate = spec.freq;
    channels = spec.channels;
    return true;
}
} // namespace SoundKit
