#pragma once

#include "Host/Sound/SoundKit.h"
#include "Runtime/Director/Playable.h"

class AudioPlayableOutput;
class AudioSource;

/// The state of a frame on which the sound of a playable depends, as its output finds it.
struct AudioPlayableUpdate
{
    AudioPlayableOutput& output;
    AudioSource* source = nullptr; ///< the source that it plays through; null: straight into the mix
    bool isPlaying = false;
    bool isScrubbing = false; ///< the graph stands, and somebody moves its time
    uint64_t clock = 0;       ///< the mixer's clock at which the frame takes effect
    uint32_t sampleRate = 0;  ///< of the clock
};

/// A playable that makes or mixes sound. Its output gives it a channel group to play into: one of its own where several
/// meet, and else that of the playable above it.
///
/// Main thread only.
class AudioPlayable : public Playable
{
public:
    void OnDestroy() override;
    void DisconnectOutput(int32_t port) override; ///< the playable falls silent, with all behind it

protected:
    AudioPlayable();

    // Called by the output.

    virtual void Attach(SoundKit::System& system) {}          ///< called when m_ChannelGroup has changed
    virtual void Update(const AudioPlayableUpdate& update) {} ///< called once a frame
    virtual void Stop() {}                                    ///< releases everything of the sound kit that it uses
    virtual void ApplyWeight(float weight) = 0;               ///< how loud it is in the sound of the playable above

    SoundKit::ChannelGroup* m_ChannelGroup = nullptr;

private:
    friend struct AudioPlayableWalk;

    void ReleaseChannelGroup();

    bool m_OwnsChannelGroup = false;
    bool m_HasMoved = false; // to another group
    bool m_IsMuted = false;
    bool m_HasGroupsBehind = false; // then the weights on the way count for how well it can be heard
};

/// Adds up the sounds of its inputs, by their weights.
class AudioMixerPlayable final : public AudioPlayable
{
public:
    ScriptingClassPtr GetScriptingType() const override;

protected:
    void Attach(SoundKit::System& system) override;
    void Stop() override;
    void ApplyWeight(float weight) override;

private:
    SoundKit::DSP* m_DSP = nullptr;
};
