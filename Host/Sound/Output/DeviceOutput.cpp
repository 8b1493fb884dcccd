#include "Host/Sound/Output/Output.h"

#include <SDL2/SDL.h>
#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <string>
#include <vector>

namespace SoundKit
{
namespace
{
/// The device takes samples on a thread of its own, from a ring that the mixer thread fills. When it comes too early,
/// it waits for the mixer a moment: that may be heard no more than silence would.
///
/// A device may vanish at any time: it is pulled out, or the machine's sound server restarts. Then the mix goes on in
/// silence, and the same device is looked for until it is back. All that plays goes on there.
class DeviceOutput final : public Output
{
public:
    DeviceOutput(size_t samplesOfBlock, int32_t blocks)
        : m_Ring(samplesOfBlock * size_t(std::max(blocks - kBlocksInDevice, 2)))
    {
    }
    ~DeviceOutput() override
    {
        Stop();
        if (m_Device)
            SDL_CloseAudioDevice(m_Device);
    }

    /// Opens the device of that name. Without a name, the system chooses one.
    bool Open(const std::string& name, int32_t sampleRate, int32_t channels, uint32_t blockFrames)
    {
        m_Name = name;
        m_Wanted.freq = sampleRate;
        m_Wanted.format = AUDIO_F32SYS;
        m_Wanted.channels = uint8_t(channels);
        m_Wanted.samples = uint16_t(std::min(blockFrames, 32768u));
        m_Wanted.callback = [](void* self, uint8_t* data, int size)
        { static_cast<DeviceOutput*>(self)->Take(reinterpret_cast<float*>(data), size_t(size) / sizeof(float)); };
        m_Wanted.userdata = this;
        m_Channels = size_t(channels);
        return OpenDevice();
    }

    /// Instead of a device, until there is one.
    void KeepTime() { m_Silence = CreateSilent(m_Wanted.freq); }

    void Write(const float* samples, uint32_t frames) override
    {
        if (SDL_GetAudioDeviceStatus(m_Device) == SDL_AUDIO_STOPPED)
            LookForDevice();
        if (m_Silence)
            return m_Silence->Write(samples, frames);
        const size_t count = frames * m_Channels;
        std::unique_lock lock(m_Lock);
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
        m_Changed.wait(lock, [&] { return m_IsStopped || m_Ring.size() - m_Filled >= count; });
    }

    void Stop() override
    {
        std::lock_guard lock(m_Lock);
        m_IsStopped = true;
        m_Changed.notify_all();
    }

private:
    using Clock = std::chrono::steady_clock;
    static constexpr int32_t kBlocksInDevice = 2; // the one that is heard, and the next

    bool OpenDevice()
    {
        const SDL_AudioDeviceID device =
            SDL_OpenAudioDevice(m_Name.empty() ? nullptr : m_Name.c_str(), 0, &m_Wanted, nullptr, 0);
        if (device == 0)
            return false;
        if (m_Device)
            SDL_CloseAudioDevice(m_Device);
        m_Device = device;
        m_Silence.reset();
        SDL_PauseAudioDevice(m_Device, 0);
        return true;
    }

    /// A lost device still takes samples at its pace, though nobody hears them.
    void LookForDevice()
    {
        const Clock::time_point now = Clock::now();
        if (now < m_NextLook)
            return;
        m_NextLook = now + std::chrono::seconds(1);
        OpenDevice();
    }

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

    std::string m_Name;
    SDL_AudioSpec m_Wanted = {};
    SDL_AudioDeviceID m_Device = 0;
    std::unique_ptr<Output> m_Silence;
    Clock::time_point m_NextLook;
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
                                                uint32_t blockFrames, int32_t blocks, bool mayComeLater)
{
    auto output = std::make_unique<DeviceOutput>(size_t(blockFrames) * size_t(channels), blocks);
    // Device 0 is the system's own choice: it follows the user.
    if (output->Open(driver == 0 ? "" : GetDeviceName(driver, false), sampleRate, channels, blockFrames))
        return output;
    if (!mayComeLater)
        return nullptr;
    output->KeepTime();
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
