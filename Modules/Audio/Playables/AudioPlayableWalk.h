#pragma once

#include "Modules/Audio/Playables/AudioPlayable.h"
#include "Modules/Audio/SoundErrors.h"
#include "Runtime/Core/DynamicArray.h"

/// The file that the log names as the caller of the sound kit.
inline constexpr char kAudioPlayableSource[] = "./Modules/Audio/Public/Director/AudioPlayable.cpp";

/// The operations of an output on the playables behind it. Those that aren't audio playables may lie between, and hand
/// on what they get.
struct AudioPlayableWalk
{
    /// Gives the playables their groups, below the given one.
    static void Connect(Playable& source, int32_t port, SoundKit::System& system, SoundKit::ChannelGroup* target);
    static void Update(Playable& source, int32_t port, const AudioPlayableUpdate& update);
    /// Has the playables let go of the sound kit. Port -1 stands for all ports.
    static void TearDown(Playable& source, int32_t port);

private:
    /// A playable that the walk has come to.
    struct Step
    {
        Playable& playable;
        int32_t port;
        const Step* above = nullptr;
        AudioPlayable* parent = nullptr; // the nearest audio playable above
        float weight = 1;                // in what the parent mixes
        float chainWeight = 1;           // along the way, as far as it doesn't branch
        bool needsGroup = true;          // of its own
        bool isPlaying = true;           // with all those above it
    };

    template <class Before, class After>
    static void Visit(const Step& step, Before before, After after);
    static void AssignGroup(const Step& step, SoundKit::System& system, SoundKit::ChannelGroup* target,
                            dynamic_array<SoundKit::ChannelGroup*>& discarded);
    static void ApplyWeights(const Step& step);
};
