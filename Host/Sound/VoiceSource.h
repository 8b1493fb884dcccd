#pragma once

#include "Host/Sound/Decoding/SoundContent.h"

#include <cstdint>
#include <memory>

namespace SoundKit
{
class DSP;
class Mixer;

/// Gives a channel its samples, one after the other. Only the mixer thread uses it, or a thread that has locked the
/// mixer.
class VoiceSource
{
public:
    static std::unique_ptr<VoiceSource> Create(SoundContent& content);
    static std::unique_ptr<VoiceSource> Create(DSP& unit, Mixer& mixer);
    virtual ~VoiceSource() = default;

    /// Reads frames. If there are fewer than wanted, the source has ended, or is late.
    virtual uint32_t Read(float* frames, uint32_t count) = 0;
    /// Waits until the source isn't late.
    virtual void Prepare() {}
    virtual bool HasEnded() const = 0;
    virtual void SetLoop(bool loops) {}
    virtual void SetBackwards(bool isBackwards) {}
    virtual Result SetPosition(uint32_t frame) = 0;
    /// The position at which it was `behind` frames ago.
    virtual uint32_t GetPosition(uint32_t behind) const = 0;
    /// Moves on without being heard.
    virtual void Skip(double frames) {}
    virtual bool CanSkip() const { return false; } ///< else it has to be read all the same

    int32_t m_Channels = 0;
};
} // namespace SoundKit
