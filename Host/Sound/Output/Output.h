#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace SoundKit
{
/// Takes the mix to a device or a file. The mixer thread writes; the main thread does all else.
class Output
{
public:
    /// Keeps time like a device.
    static std::unique_ptr<Output> CreateSilent(int32_t sampleRate);
    /// `blocks` is how many the device may have at once. One that cannot be opened now either gives null, or comes
    /// later: until then it keeps time in silence, as it does when the device is lost.
    static std::unique_ptr<Output> CreateForDevice(int32_t driver, int32_t sampleRate, int32_t channels,
                                                   uint32_t blockFrames, int32_t blocks, bool mayComeLater);
    virtual ~Output() = default;

    /// Waits until there is room for a block.
    virtual void Write(const float* samples, uint32_t frames) = 0;
    /// Whoever writes goes on at once.
    virtual void Stop() = 0;
};

// The machine's devices, by their numbers. The first is the system's own choice.
int32_t CountDevices(bool isForRecording);
std::string GetDeviceName(int32_t device, bool isForRecording);
/// False when the machine does not tell.
bool GetDeviceFormat(int32_t device, bool isForRecording, int32_t& sampleRate, int32_t& channels);
} // namespace SoundKit
