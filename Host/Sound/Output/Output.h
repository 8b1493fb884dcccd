#pragma once

#include <cstdint>
#include <memory>
#include <string>

namespace SoundKit
{
/// Takes the mix to a device or a file. The mixer thread writes; everything else is for the main thread.
class Output
{
public:
    /// Makes an output without a device, which takes as long as one would.
    static std::unique_ptr<Output> CreateSilent(int32_t sampleRate);
    /// Makes an output for a device, which may have so many blocks at once. If the device cannot be opened now, this
    /// either returns null, or the device comes later: until then, the output takes its time in silence, as it does
    /// when the device is lost.
    static std::unique_ptr<Output> CreateForDevice(int32_t driver, int32_t sampleRate, int32_t channels,
                                                   uint32_t blockFrames, int32_t blocks, bool mayComeLater);
    virtual ~Output() = default;

    /// Takes a block, and waits until there is room for the next: what begins to play meanwhile is heard in that one.
    virtual void Write(const float* samples, uint32_t frames) = 0;
    /// Ends the output. A thread that waits in Write goes on at once.
    virtual void Stop() = 0;
};

// The machine's devices, by their numbers. The first is the system's own choice.
int32_t CountDevices(bool isForRecording);
std::string GetDeviceName(int32_t device, bool isForRecording);
/// Returns false when the machine does not tell.
bool GetDeviceFormat(int32_t device, bool isForRecording, int32_t& sampleRate, int32_t& channels);
} // namespace SoundKit
