#pragma once

#include "Runtime/Threads/Mutex.h"

#include <cstddef>
#include <cstdint>

enum GfxPrimitiveType : uint32_t;
struct GfxBufferDesc;
struct ProfilerCounter;

/// Counters of the devices while they draw.
struct GfxDeviceCounters
{
    GfxDeviceCounters& operator+=(const GfxDeviceCounters& other);
    /// Takes the counts and leaves zeros. Jobs may be counting for the next frame at the same time.
    GfxDeviceCounters Take();

    int64_t batches = 0;
    int64_t drawCalls = 0;
    int64_t triangles = 0;
    int64_t vertices = 0;
    int64_t setPassCalls = 0;
    int64_t shadowCasters = 0;
    int64_t renderTextureChanges = 0;
    int64_t vertexBufferUploads = 0;
    int64_t vertexBufferUploadBytes = 0;
    int64_t indexBufferUploads = 0;
    int64_t indexBufferUploadBytes = 0;
};

/// The render statistics of the present frame, and of the last one that drew something. Profiler counters show them.
///
/// The thread that carries out the draws counts; the player loop closes the frame. Jobs that draw at the same time
/// count for themselves, and the thread adds that up once they are done:
///
///     GfxDeviceCounters counters;
///     GfxDeviceCounters* const previous = GfxDeviceStats::SetThreadCounters(&counters);
///     ...                                                                                 // draw
///     GfxDeviceStats::SetThreadCounters(previous);
class GfxDeviceStats
{
public:
    /// From now on, the calling thread's draws are counted in `counters`, or with null in those of the frame. Returns
    /// the previous counters.
    static GfxDeviceCounters* SetThreadCounters(GfxDeviceCounters* counters);

    /// Call it before the device is made.
    void CreateProfilerCounters();

    void ResetFrame();
    void BeginTimedSection();
    void EndTimedSection();
    void EndFrame();

    /// The sizes are those of a pixel's bytes in each of the screen's surfaces. A negative size changes nothing.
    void SetScreenParams(uint32_t width, uint32_t height, const int32_t (&bytesPerPixel)[3]);

    struct LastFrame
    {
        GfxDeviceCounters counters;
        float frameTime = 0.0F; ///< in seconds
        float timedSectionTime = 0.0F;
        uint32_t screenWidth = 0;
        uint32_t screenHeight = 0;
        uint32_t screenBytesPerPixel[3] = {};
        uint64_t screenBytes = 0;
    };
    LastFrame GetLastFrame() const; ///< any thread

    /// `elementCount` is how many vertices or indices are drawn, `vertexCount` how many vertices there are.
    void CountDraw(GfxPrimitiveType topology, uint32_t elementCount, uint32_t vertexCount, uint32_t instanceCount,
                   bool isNewBatch);
    /// Counts what goes into vertex and index buffers, and nothing else.
    void CountBufferUpload(const GfxBufferDesc& buffer, size_t size);

    GfxDeviceCounters m_Counters;

    static constexpr int kProfilerCounterCount = 15;

private:
    ProfilerCounter* m_ProfilerCounters[kProfilerCounterCount] = {};
    double m_LastFrameEndTime = 0.0;
    double m_FrameDeltaTime = 0.0;
    double m_TimedSectionTime = 0.0; // less the time at which an open section began
    mutable Mutex m_LastFrameLock;
    LastFrame m_LastFrame;
};

extern GfxDeviceStats g_GfxDeviceStats;
