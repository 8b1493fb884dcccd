#pragma once

#include <cstdint>
#include <iterator>
#include <limits>

class JSONWrite;

/// How long frames took, and what they drew. Times are in seconds, and in events in milliseconds.
class FrameStatistics
{
public:
    /// Counts a frame. The draws and batches are those of the last frame that drew anything. Without a target, the rate
    /// is 0 or less.
    void AddFrame(float deltaTime, int64_t drawCalls, int64_t batches, int32_t targetFrameRate);

    void Write(JSONWrite& parameters, int32_t targetFrameRate) const;
    /// Starts over, but keeps the totals.
    void Reset();

private:
    /// A second counts for the first of these numbers that is above its number of frames.
    static constexpr int32_t kBucketBounds[] = {0,  5,  10, 15,  20,  25,  30,  35,  40,  45,  50,  55,       60,
                                                70, 80, 90, 100, 110, 120, 130, 140, 150, 160, 170, INT32_MAX};

    uint32_t m_TotalFrames = 0;
    uint32_t m_TotalLongFrames = 0; ///< they took longer than the target allows

    struct SinceReset
    {
        float drawCalls = 0; ///< of the last frames, on average
        float batches = 0;
        uint32_t frames = 0;
        uint32_t longFrames = 0;
        float time = 0;
        float mean = 0;
        float minimum = std::numeric_limits<float>::max();
        float maximum = std::numeric_limits<float>::min();
        float squares = 0; ///< the sum of the squared deviations from the mean
        float windowTime = 0;
        int32_t windowFrames = 0; ///< in the present second
        uint32_t bucketCounts[std::size(kBucketBounds)] = {};
    } m_SinceReset;
};
