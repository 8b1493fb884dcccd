#pragma once

#include <cstdint>

class AudioModuleInterface;
class PlayableGraph;

/// The clocks that graphs follow, as a frame finds them.
///
/// The sound's clock jumps by whole buffers whenever the mixer has filled one. What graphs see of it runs smoothly
/// beside it, and never back.
struct DirectorTimeBlock
{
    float deltaTime = 0; ///< game time, in seconds; scaled
    float unscaledDeltaTime = 0;
    float dspDeltaTime = 0;
    float timeScale = 1;

    // In sample frames of the mixer
    uint64_t smoothedPosition = 0;
    double smoothedFraction = 0;
    double drift = 0;           ///< how far the sound's clock is ahead, on average
    uint64_t expectedClock = 0; ///< moves on with unscaled game time
    double expectedFraction = 0;
    uint64_t lastClock = 0; ///< as the mixer told it
    uint32_t sampleRate = 0;
    uint32_t bufferLength = 0;

    /// Call it once a frame, after the unscaled delta is set. Without sound, the sound's clock is unscaled game time.
    void SampleDspTime(AudioModuleInterface* audio);
    void RestartDspTime(); ///< resets all but the deltas of game time

    struct Delta
    {
        double seconds;
        int64_t tickRemainder; ///< for the graph to keep
    };
    /// How far the frame moves a graph on.
    Delta ComputeGraphDeltaTime(const PlayableGraph& graph) const;
    /// The time of the sound's clock: smoothed for graphs that follow it.
    uint64_t GetAudioClock(const PlayableGraph& graph) const;
};
