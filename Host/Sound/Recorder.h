#pragma once

#include <atomic>
#include <cstdint>
#include <memory>

namespace SoundKit
{
class SoundContent;

/// Writes what an input device hears into the samples of a sound.
class Recorder
{
public:
    /// Opens one of the machine's devices. Returns null when it cannot be opened. `driver` is what the system calls it.
    static std::unique_ptr<Recorder> Open(int32_t driver, int32_t device, std::shared_ptr<SoundContent> content,
                                          bool loops);
    ~Recorder();

    int32_t GetDriver() const { return m_Driver; }
    bool IsInto(const SoundContent& content) const { return m_Content.get() == &content; }
    bool IsRecording() const; ///< not when the sound is full, or the device was pulled out
    uint32_t GetPosition() const { return m_Frame; }

private:
    Recorder() = default;
    void Write(const uint8_t* data, uint32_t size);

    int32_t m_Driver = 0;
    uint32_t m_Device = 0;
    std::shared_ptr<SoundContent> m_Content;
    bool m_Loops = false;
    std::atomic<uint32_t> m_Frame{0};
    std::atomic<bool> m_IsFull{false};
};
} // namespace SoundKit
