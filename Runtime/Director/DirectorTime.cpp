#include "Runtime/Director/DirectorTime.h"

#include "Runtime/Director/PlayableGraph.h"
#include "Runtime/Modules/AudioModuleInterface.h"

#include <algorithm>
#include <cmath>

/// Adds sample frames to a position that has a fraction.
static void Advance(uint64_t& position, double& fraction, double samples)
{
    double whole;
    fraction += std::modf(samples, &whole);
    position += uint64_t(int64_t(whole));
    if (fraction > 1)
    {
        fraction -= 1;
        ++position;
    }
}

void DirectorTimeBlock::RestartDspTime()
{
    *this = {deltaTime, unscaledDeltaTime, 0, timeScale};
}

void DirectorTimeBlock::SampleDspTime(AudioModuleInterface* audio)
{
    if (!audio || audio->IsAudioDisabled())
    {
        RestartDspTime();
        dspDeltaTime = unscaledDeltaTime;
        return;
    }
    if (sampleRate == 0)
        sampleRate = uint32_t(audio->GetOutputSampleRate());
    if (bufferLength == 0)
        bufferLength = audio->GetDSPBufferSize();
    const uint64_t clock = audio->GetDSPClock();
    if (sampleRate == 0 || clock == 0) // it doesn't run
    {
        RestartDspTime();
        dspDeltaTime = unscaledDeltaTime;
        return;
    }
    if (lastClock == 0)
        lastClock = clock;

    const float seconds = audio->GetDSPDeltaTime(unscaledDeltaTime);
    double samples = double(seconds) * sampleRate;
    Advance(expectedClock, expectedFraction, samples);
    if (std::abs(double(int64_t(expectedClock - clock))) > 2.0 * bufferLength)
    {
        expectedClock = clock;
        expectedFraction = 0;
    }

    double correction = 0;
    if (smoothedPosition == 0)
    {
        smoothedPosition = clock;
        smoothedFraction = drift = samples = 0;
    }
    else if (samples > 2.0 * bufferLength) // a long frame: the sound's clock is precise enough
    {
        const uint64_t target =
            std::clamp(smoothedPosition + uint64_t(samples), clock, clock + std::max(bufferLength, 1U) - 1);
        const uint64_t advance = target > smoothedPosition ? target - smoothedPosition : 0;
        dspDeltaTime = float(double(advance) / sampleRate);
        smoothedPosition += advance;
        smoothedFraction = drift = 0;
        lastClock = clock;
        return;
    }
    else if (clock != lastClock)
    {
        const double error = double(int64_t(clock - smoothedPosition)) - samples;
        drift = 0.5 * error + 0.5 * drift;
        if (std::abs(drift) > bufferLength / 4)
            correction = drift * seconds * 0.5;
    }
    const double advance = std::max(0.0, samples + correction);
    Advance(smoothedPosition, smoothedFraction, advance);
    dspDeltaTime = float(advance / sampleRate);
    lastClock = clock;
}

uint64_t DirectorTimeBlock::GetAudioClock(const PlayableGraph& graph) const
{
    return graph.GetTimeUpdateMode() == kDSPClock ? smoothedPosition : expectedClock;
}

/// Counts the whole frames that fit into the time; what is left over counts for the next ones.
static DirectorTimeBlock::Delta CountWholeFrames(FrameRate frameRate, double seconds, int64_t tickRemainder)
{
    constexpr int64_t kTicksPerSecond = 141120000; // a multiple of all common frame rates
    const int64_t rate = std::abs(int64_t(frameRate.rate));
    if (!(seconds > 0) || rate == 0)
        return {0, tickRemainder};
    const bool isFractional = frameRate.rate < 0;
    const int64_t ticksPerFrame = isFractional ? kTicksPerSecond * 1001 / (rate * 1000) : kTicksPerSecond / rate;
    if (ticksPerFrame == 0)
        return {seconds, tickRemainder};
    const int64_t ticks = tickRemainder + int64_t(seconds * kTicksPerSecond);
    const double framesPerSecond = isFractional ? double(rate) * 1000 / 1001 : double(rate);
    return {double(ticks / ticksPerFrame) / framesPerSecond, ticks % ticksPerFrame};
}

DirectorTimeBlock::Delta DirectorTimeBlock::ComputeGraphDeltaTime(const PlayableGraph& graph) const
{
    const DirectorUpdateMode mode = graph.GetTimeUpdateMode();
    const int64_t remainder = graph.GetTickRemainder();
    double seconds = 0;
    double scale = 1; // the playables get it as a speed, apart from the time
    if (mode == kDSPClock)
    {
        seconds = dspDeltaTime;
    }
    else if (mode == kUnscaledGameTime)
    {
        seconds = unscaledDeltaTime;
    }
    else if (mode == kGameTime && std::abs(timeScale) > std::numeric_limits<float>::epsilon())
    {
        seconds = deltaTime;
        scale = timeScale;
    }
    if (!graph.IsMatchFrameRateEnabled())
        return {seconds / scale, remainder};
    const Delta whole = CountWholeFrames(graph.GetFrameRate(), seconds, remainder);
    return {whole.seconds / scale, whole.tickRemainder};
}
