#pragma once

#include "Platform/OpenGL/GLFunctions.h"

#include <cstdint>

class GLApi;

/// Times nested pieces of the GPU's work. OpenGL times one piece at once, so a piece inside another one interrupts it:
/// the outer one gets a further query for what follows, and the sum of all at the end.
///
///     queries.BeginFrame(0);
///     queries.Record(timer, TimerQueriesGLES::kBegin);
///     ...
///     queries.Record(anyOther, TimerQueriesGLES::kEnd);
///     queries.EndFrame(0);
///     ...                                    // some frames later
///     if (queries.ResolveFrame(0, frequency))
///         queries.GetResults(times, timer, 1);
///
/// Nothing here waits for the GPU.
class TimerQueriesGLES
{
public:
    enum Mode : uint32_t
    {
        kBegin,
        kEnd
    };

    explicit TimerQueriesGLES(GLApi& api) : m_Api(api) {}

    void Reset();
    void Destroy();

    bool Record(uint32_t timer, uint32_t mode);
    void BeginFrame(uint32_t frame);
    void EndFrame(uint32_t frame);
    /// Returns false as long as the GPU is not done, and for frames that could not be timed.
    bool ResolveFrame(uint32_t frame, uint64_t& frequency);
    /// Gives the negative of each timer's nanoseconds: readers take the end less the beginning, which is 0.
    bool GetResults(uint64_t* out, uint32_t first, uint32_t count) const;

private:
    static constexpr uint32_t kQueryCount = 512;
    static constexpr uint32_t kTimerCount = 256;
    static constexpr uint32_t kFrameCount = 5;

    struct Timer
    {
        int32_t parent = -1;
        uint32_t pendingCount = 0;
        uint64_t elapsed = 0;
    };
    struct Frame
    {
        uint32_t first = 0;
        uint32_t end = 0;
        bool isValid = false;
    };

    GLApi& m_Api;
    bool m_AreCreated = false;
    bool m_HasOverflown = false;
    GLuint m_Queries[kQueryCount] = {};
    uint8_t m_QueryTimers[kQueryCount] = {};
    Timer m_Timers[kTimerCount];
    Frame m_Frames[kFrameCount];
    uint32_t m_IssuedCount = 0; ///< a query's place is its number modulo kQueryCount
    uint32_t m_ResolvedCount = 0;
    int32_t m_CurrentTimer = -1;
};
