#pragma once

#include "Host/Sound/ChannelGroup.h"
#include "Host/Sound/DSP.h"
#include "Host/Sound/System.h"

#include <memory>
#include <mutex>
#include <vector>

namespace SoundKit
{
/// Adds up the channels and the groups of a group.
class GroupMixer final : public DSP
{
public:
    GroupMixer(System& system) : DSP(system, "Group Mixer") { m_IsActive = true; }

    /// Channels add their sound here. At first there are zeros.
    float* GetSum(const Mixer& mixer);
    /// Lets a channel or a group that was cut off fade away in the next block. The frame is its last one, for each
    /// loudspeaker.
    void FadeOut(const Mixer& mixer, const float* lastFrame);

private:
    const float* GetDirectInput(uint64_t block) override;
    bool PassesThrough() override { return true; }

    uint64_t m_SumBlock = 0;
    Buffer<float> m_Channels{kMixMemory};
};

/// The last unit of a group. It has the group's volume, and keeps samples for those who ask for them.
class GroupHead final : public DSP
{
public:
    GroupHead(System& system) : DSP(system, "Group Head") { m_IsActive = true; }

    float m_Volume = 1;
    bool m_IsMuted = false;
    void SkipToGain() { m_LastGain = GetGain(); }

    static constexpr uint32_t kHistoryFrames = 16384;
    /// Reads the newest samples of one channel. Missing ones are 0.
    void CopyHistory(float* samples, uint32_t count, int32_t channel, int32_t channelCount);

    void SmoothNextBlock() override;

private:
    float GetGain() const override { return m_IsMuted ? 0 : m_Volume; }
    float GetAudibleGain() const override { return GetGain() * DSP::GetGain(); }
    bool PassesThrough() override;
    void Process(float* input, float* output, uint32_t frames, int32_t inputChannels, int32_t outputChannels) override;
    void KeepHistory(const float* samples, uint32_t frames, int32_t channels);

    float m_LastGain = 1;
    uint64_t m_SmoothBlock = 0; // the number of the block that fades in from m_End, so that nothing clicks
    float m_End[kMaxChannels];  // the last frame before that block
    Buffer<float> m_History{kMixMemory};
    uint32_t m_HistoryFrame = 0; // where the next frame goes
};

/// Computes the mix, a block at a time, on whichever thread asks for it.
///
/// Its lock is held while a block is mixed, so that nothing changes meanwhile. Every function of the kit that changes
/// something about the mix takes it, and the functions of units are called with it.
class Mixer
{
public:
    Mixer(System& system, int32_t maxChannels);
    void CreateGraph(); ///< once the system knows the mixer
    ~Mixer();

    std::recursive_mutex& GetLock() { return m_Lock; }

    void MixBlock(float* out);

    int32_t GetChannels() const { return m_Channels; }
    int32_t GetSampleRate() const { return m_SampleRate; }
    uint32_t GetBlockFrames() const { return m_BlockFrames; }
    uint64_t GetBlock() const { return m_Block; }
    uint64_t GetClock() const;
    DSP& GetOutput() { return *m_Output; }
    ChannelGroup& GetMaster() { return *m_Master; }
    const float* GetSilence() const { return m_Silence.Data(); }

    // For channels
    Buffer<float> m_Window{kMixMemory};  ///< what a channel reads
    Buffer<float> m_Samples{kMixMemory}; ///< what it makes of that
    const float* RunUnit(DSP& unit, int32_t channels);
    int32_t GetUnitChannels(const DSP& unit) const;
    void SetUnitPosition(DSP& unit, uint32_t frame);
    /// The input of the reverb. Null while nobody has made one.
    float* GetReverbInput();
    /// How loud a group's channels are in the mix. Reverbs depend on it, too.
    float GetLoudness(const ChannelGroup& group) const { return group.m_Mixer->GetLoudness(m_LoudnessSearch); }

    void CreateReverbUnit();
    DSP* GetReverbUnit() { return m_Reverb; }

    uint64_t NewSearch() { return ++m_Search; }

private:
    friend class System;
    void ChooseRealChannels();

    System& m_System;
    std::recursive_mutex m_Lock;
    const int32_t m_Channels;
    const int32_t m_SampleRate;
    const uint32_t m_BlockFrames;
    uint64_t m_Block = 0;
    uint64_t m_Search = 0;
    uint64_t m_LoudnessSearch = 0;  // of the present block
    GroupMixer* m_Output = nullptr; // the root
    ChannelGroup* m_Master = nullptr;
    GroupMixer* m_ReverbInput = nullptr;
    DSP* m_Reverb = nullptr;
    Buffer<float> m_Silence{kMixMemory};

    const int32_t m_MaxChannels;
    std::vector<Channel*> m_Pool; // owned: all that there ever were
    std::vector<Channel*> m_Free;
    std::vector<Channel*> m_Playing;
    std::vector<Channel*> m_Candidates;
};

/// Holds the lock of the mixer, if there is one.
class MixerLock
{
public:
    explicit MixerLock(Mixer* mixer)
    {
        if (mixer)
            m_Lock = std::unique_lock(mixer->GetLock());
    }

private:
    std::unique_lock<std::recursive_mutex> m_Lock;
};
} // namespace SoundKit
