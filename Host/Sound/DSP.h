#pragma once

#include "Host/Sound/Memory.h"
#include "Host/Sound/SoundKit.h"

#include <atomic>
#include <string>
#include <vector>

namespace SoundKit
{
class Mixer;

/// The argument of a unit's functions.
struct DSPState
{
    DSP* instance;
    void* data = nullptr; ///< the functions' own, from the first one on
};

struct DSPParameter
{
    float minimum = 0;
    float maximum = 1;
    float initial = 0;
    const char* name = "";
    const char* unit = "";
    const char* description = "";
};

/// Describes a unit of the caller's own. Every function may be missing; all but `read` run on the thread whose call
/// leads to them. The parameters and texts must outlive the unit.
struct DSPDescription
{
    const char* name = "";
    int32_t channels = 0; ///< 0: as many as go in
    /// When this fails, there is no unit, and `release` isn't called.
    Result (*create)(DSPState& state) = nullptr;
    Result (*release)(DSPState& state) = nullptr;
    Result (*reset)(DSPState& state) = nullptr;
    /// Called on the mixer thread for each block. The output is full of zeros, and stays as it is when this fails.
    Result (*read)(DSPState& state, float* input, float* output, uint32_t frames, int32_t inputChannels,
                   int32_t outputChannels) = nullptr;
    Result (*setPosition)(DSPState& state, uint32_t frame) = nullptr; ///< of a unit that plays on a channel
    int32_t parameterCount = 0;
    const DSPParameter* parameters = nullptr;
    Result (*setParameter)(DSPState& state, int32_t index, float value) = nullptr;
    Result (*getParameter)(DSPState& state, int32_t index, float* value, char* text) = nullptr;
    void* userData = nullptr;
};

/// Leads the output of one unit into another.
class DSPConnection
{
public:
    /// Sets how loud the input arrives.
    void SetMix(float mix) { m_Mix.store(mix, std::memory_order_relaxed); }
    float GetMix() const { return m_Mix.load(std::memory_order_relaxed); }
    /// Sets how much of the input can be heard at the end, as far as this connection knows. Channels that play are
    /// chosen by it.
    void SetRelativeAudibility(float audibility) { m_RelativeAudibility.store(audibility, std::memory_order_relaxed); }
    float GetRelativeAudibility() const { return m_RelativeAudibility.load(std::memory_order_relaxed); }

private:
    friend class DSP;
    DSPConnection(DSP& from, DSP& to) : m_From(from), m_To(to) {}

    DSP& m_From;
    DSP& m_To;
    std::atomic<float> m_Mix{1};
    std::atomic<float> m_RelativeAudibility{1};
    float m_LastMix = -1;     // m_Mix in the block before, or -1: changes spread over a block
    uint64_t m_LastBlock = 0; // the block in which the connection fades out; 0: it stays
};

/// A unit of the mix: takes the sum of its inputs, changes it, and hands it on to its outputs.
///
///     system.CreateDSPByType(SoundKit::kEchoUnit, &echo);
///     echo->SetParameter(0, 250);
///     group->AddDSP(*echo);
///     ...
///     echo->Release();
///
/// Release every unit that you create. That, and every change of connections, waits for the block that is being mixed:
/// afterwards the mixer thread doesn't use the unit any more. Groups connect their units themselves; others may be
/// connected by hand, but never in a ring.
class DSP
{
public:
    virtual void Release();

    const char* GetName() const { return m_Name.c_str(); }
    void* GetUserData() const { return m_UserData; }
    void SetUserData(void* userData) { m_UserData = userData; }

    /// A unit that is not active gives silence, and nothing that leads into it runs. A unit becomes active when it is
    /// added to a group or a channel.
    void SetActive(bool isActive);
    bool GetActive() const { return m_IsActive; }
    /// A bypassed unit lets its input pass unchanged.
    void SetBypass(bool isBypassed);
    bool GetBypass() const { return m_IsBypassed; }
    void SetRelativeAudibility(float audibility) { m_RelativeAudibility.store(audibility, std::memory_order_relaxed); }

    virtual int32_t GetNumParameters() const { return 0; }
    /// Sets a parameter. Built-in units take the nearest value that they can.
    virtual Result SetParameter(int32_t index, float value) { return kInvalidParameter; }
    virtual Result GetParameter(int32_t index, float* value) const { return kInvalidParameter; }

    int32_t GetNumInputs() const { return int32_t(m_Inputs.size()); }
    /// These return null when there is no such unit. They also give the connection, if it is asked for.
    DSP* GetInput(int32_t index, DSPConnection** connection = nullptr) const;
    DSP* GetOutput(int32_t index, DSPConnection** connection = nullptr) const;

    /// Adds an input. Fails when that would make a ring.
    Result AddInput(DSP& input, DSPConnection** connection = nullptr);
    void DisconnectFrom(DSP& other); ///< whichever way they are connected
    void DisconnectAll();
    void DisconnectOutputs();
    /// Moves the output from one unit to another without a click: for a block, the sound is heard through both.
    void MoveOutput(DSP& from, DSP& to);
    /// Takes the unit out of its chain, and connects its neighbours. If the unit plays on a channel, the channel ends.
    void Remove();

protected:
    friend class Channel;
    friend class ChannelGroup;
    friend class Mixer;
    friend class System;

    DSP(System& system, const char* name);
    virtual ~DSP();

    /// Computes one block. The output is full of zeros at first.
    virtual void Process(float* input, float* output, uint32_t frames, int32_t inputChannels, int32_t outputChannels) {}
    /// Whether the output is nothing but the sum of the inputs. Asked once for each block.
    virtual bool PassesThrough() { return m_IsBypassed; }
    virtual void SetPosition(uint32_t frame) {}
    /// How many channels the unit has by itself, without inputs. 0 stands for any number.
    virtual int32_t GetChannels() const { return 0; }
    /// How loud the unit makes its input. For effects, only SetRelativeAudibility tells.
    virtual float GetGain() const { return m_RelativeAudibility.load(std::memory_order_relaxed); }
    virtual float GetAudibleGain() const { return GetGain(); }

    /// Returns the unit's output for this block, which the first call computes. Null is silence.
    const float* Mix(uint64_t block, uint32_t frames, int32_t channels);
    /// The share of what goes in that can be heard at the end.
    float GetAudibility(uint64_t search)
    {
        return GetShare(search, &DSPConnection::GetRelativeAudibility, &DSP::GetAudibleGain);
    }
    /// How loud the input arrives at the end. What effects do to it doesn't count.
    float GetLoudness(uint64_t search) { return GetShare(search, &DSPConnection::GetMix, &DSP::GetGain); }

    /// The last block that came out of the unit. Null when nothing did, or when units that made it are gone. The caller
    /// holds the lock.
    const float* GetLastBlock() const { return m_Mixed; }
    /// The last frame of that block, even if those units are gone. Null is silence.
    const float* GetLastFrame() const;
    bool IsHeard() const; ///< it did not end in silence

    /// Called when the units before this one are about to change. Their group then fades from the old sound into the
    /// new one.
    virtual void SmoothNextBlock();
    /// Called when the effect is added while a sound plays, and not at its beginning.
    virtual void JoinSound() {}

    /// The sum of the sounds that don't come from units, or null.
    virtual const float* GetDirectInput(uint64_t block) { return nullptr; }

    Mixer* GetMixer() const; ///< null while the system is closed

    System& m_System;
    bool m_IsActive = false;

    // The end of a sound that broke off before this block, and fades out in it: the unit's own, or that of channels
    // that lead into it
    uint64_t m_FadeBlock = 0;
    float m_Fading[kMaxChannels] = {};

private:
    const float* SumInputs(uint64_t block, uint32_t frames, int32_t channels);
    bool LeadsTo(const DSP& target, uint64_t search) const;
    float GetShare(uint64_t search, float (DSPConnection::*getMix)() const, float (DSP::*getGain)() const);
    void Disconnect(DSPConnection* connection);
    void ForgetLastBlock();

    const std::string m_Name;
    void* m_UserData = nullptr;
    std::vector<DSPConnection*> m_Inputs; // owned
    std::vector<DSPConnection*> m_Outputs;
    Channel* m_Channel = nullptr; // the channel that plays the unit, or to which the unit was added
    bool m_IsBypassed = false;
    std::atomic<float> m_RelativeAudibility{1};

    // Of the present block
    uint64_t m_MixedBlock = 0;
    const float* m_Mixed = nullptr;
    float m_LastFrame[kMaxChannels]; // kept when the block's samples are forgotten
    bool m_IsForgotten = false;
    mutable uint64_t m_Search = 0; // the number of the last search that has visited the unit
    float m_Share = 0;             // how much of the unit reaches the loudspeakers, as that search has found
    Buffer<float> m_Sum{kMixMemory};
    Buffer<float> m_Output{kMixMemory};
};

/// Adds a frame that becomes silence within the block: a wave that is cut off clicks.
void AddFading(float* sum, const float* lastFrame, uint32_t frames, int32_t channels);

/// Cleans samples that come from elsewhere, in aligned memory. NaN, and numbers that are too large for a sound, become
/// silence: echoes would keep them for ever, and drown all other sounds.
void RemoveNonsense(float* samples, size_t count);

/// The units that System::CreateDSPByType makes.
enum DSPType : int32_t
{
    kMixerUnit = 1, ///< the sum of its inputs
    kLowPassUnit = 3,
    kHighPassUnit = 5,
    kEchoUnit = 6,
    kDistortionUnit = 8,
    kChorusUnit = 12,
    kReverbUnit = 17
};
} // namespace SoundKit
