#include "Modules/PerformanceReporting/FrameStatistics.h"

#include "Modules/Analytics/Continuous/Collector.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Serialize/JSONWrite.h"

#include <algorithm>
#include <cmath>

void FrameStatistics::AddFrame(float deltaTime, int64_t drawCalls, int64_t batches, int32_t targetFrameRate)
{
    constexpr float kWindowLength = 1;
    constexpr float kWeightOfBefore = 0.9F;
    SinceReset& now = m_SinceReset;
    now.time += deltaTime;
    now.drawCalls = now.drawCalls * kWeightOfBefore + float(drawCalls) * (1 - kWeightOfBefore);
    now.batches = now.batches * kWeightOfBefore + float(batches) * (1 - kWeightOfBefore);
    ++m_TotalFrames;
    ++now.frames;
    if (targetFrameRate > 0 && deltaTime > 1 / float(targetFrameRate))
    {
        ++m_TotalLongFrames;
        ++now.longFrames;
    }
    now.minimum = std::min(now.minimum, deltaTime);
    now.maximum = std::max(now.maximum, deltaTime);
    const float meanBefore = now.mean;
    now.mean += (deltaTime - meanBefore) / float(now.frames);
    now.squares += (deltaTime - now.mean) * (deltaTime - meanBefore);

    // The frame that ends a second is not one of it.
    const int32_t framesBefore = now.windowFrames++;
    now.windowTime += deltaTime;
    if (now.windowTime < kWindowLength)
        return;
    ++now.bucketCounts[std::upper_bound(std::begin(kBucketBounds), std::end(kBucketBounds) - 1, framesBefore) -
                       kBucketBounds];
    now.windowTime = std::fmod(now.windowTime, kWindowLength);
    now.windowFrames = 0;
}

void FrameStatistics::Write(JSONWrite& parameters, int32_t targetFrameRate) const
{
    const auto write = [&](float value, const char* name)
    {
        const uint64_t whole = uint64_t(value);
        parameters.Transfer(whole, name);
    };
    const SinceReset& now = m_SinceReset;
    const bool hasFrames = now.frames > 0;
    write(float(std::max(targetFrameRate, 0)), "target_frame_rate");
    parameters.Transfer(m_TotalFrames, "total_frames");
    parameters.Transfer(m_TotalLongFrames, "total_long_frames");
    parameters.Transfer(now.frames, "frames_since_reset");
    parameters.Transfer(now.longFrames, "long_frames_since_reset");
    write(now.time * 1000, "time_since_reset_dtms");
    write(now.mean * 1000, "mean_dtms");
    write(hasFrames ? now.minimum * 1000 : 0, "min_dtms");
    write(hasFrames ? now.maximum * 1000 : 0, "max_dtms");
    write(now.squares * 1000 / (now.frames > 2 ? float(now.frames - 1) : 1), "variance_dtms");
    write(now.drawCalls, "draw_calls");
    write(now.batches, "batches");
    std::map<core::string, uint32_t> seconds;
    for (size_t i = 0; i < std::size(kBucketBounds); ++i)
        if (now.bucketCounts[i] != 0)
            seconds.emplace(core::IntToString(kBucketBounds[i]), now.bucketCounts[i]);
    ContinuousEvent::WriteHistogramObject(parameters, "frame_count_by_second", seconds);
}

void FrameStatistics::Reset()
{
    m_SinceReset = {};
}
