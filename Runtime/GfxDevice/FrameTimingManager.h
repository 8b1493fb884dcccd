#pragma once

#include "Runtime/GfxDevice/MarkerTime.h"

#include <atomic>

class GfxDevice;
struct ProfilerCounter;

/// How long a frame took, and where. Scripts get the records as they are.
struct FrameTiming
{
    double cpuTotalMs;       ///< from the end of the frame before it to its own end, on the main thread
    double cpuMainMs;        ///< the same without cpuPresentWaitMs
    double cpuPresentWaitMs; ///< waiting for the frame before to be shown, or for the frame rate
    double cpuRenderMs;      ///< on the render thread, without waiting for commands
    double gpuMs;
    uint64_t frameStartTicks; ///< ticks are nanoseconds
    uint64_t firstSubmitTicks;
    uint64_t presentTicks;
    uint64_t gpuCompleteTicks; ///< estimated
    float scaleY;              ///< of dynamic resolution
    float scaleX;
    uint32_t syncValue; ///< vertical syncs per second
};
static_assert(sizeof(FrameTiming) == 88);

/// Measures frames, for scripts and the profiler, as long as one of them wants to know. A device owns one, and tells it
/// what happens on the thread that carries out the commands; the player loop closes the frames on the main thread.
class FrameTimingManager
{
public:
    explicit FrameTimingManager(GfxDevice& device);
    FrameTimingManager(const FrameTimingManager&) = delete;
    virtual ~FrameTimingManager();

    // Scripts call these. They only tell of frames that the GPU is done with: four frames later.
    virtual void CaptureFrameTimings() {}
    uint32_t GetLatestTimings(uint32_t count, FrameTiming* timings) const; ///< at most 32, the newest first
    /// The rate of the display that shows the game.
    double GetVSyncsPerSecond() const;
    virtual uint64_t GetGpuTimerFrequency() const { return 1000000000; }
    virtual uint64_t GetCpuTimerFrequency() const;

    // The main thread calls these

    /// Closes the frame.
    void UpdateFrame();
    virtual void SetEnabled(bool enabled);
    bool IsEnabled() const { return m_Enabled; }
    void SetFrameScaleInfo(uint32_t syncValue, float scaleX, float scaleY);

    // The thread that carries out the commands

    void BeginRenderThreadFrame();
    void EndRenderThreadFrame();
    void MarkFirstSubmit(); ///< later calls within the frame do nothing
    void MarkPresent();
    virtual void BeginGpuFrame();
    virtual void EndGpuFrame();
    /// Called with true when the thread begins to wait for commands, and with false when it goes on.
    void OnRenderThreadWait(bool isWaiting);

protected:
    virtual void OnFrameClosed() {}
    /// Devices that measure the GPU by themselves call it in OnFrameClosed, for the frame before.
    void RecordGpuTime(double milliseconds);

private:
    // Frames change until three later ones are closed, and 32 finished ones are kept.
    static constexpr uint32_t kRingSize = 64;
    static constexpr uint32_t kMaxTimings = 32;
    void PublishTimes(const FrameTiming& frame);
    FrameTiming& GetFrame(uint32_t frame) { return m_Frames[frame % kRingSize]; }
    const FrameTiming& GetFrame(uint32_t frame) const { return m_Frames[frame % kRingSize]; }

    GfxDevice& m_Device;
    std::atomic<bool> m_Enabled{false};
    std::atomic<uint32_t> m_FrameCount{0}; // closed since it was enabled
    FrameTiming m_Frames[kRingSize] = {};
    float m_ScaleX = 1.0F;
    float m_ScaleY = 1.0F;
    float m_SyncValue = 60.0F;
    uint64_t m_LastFrameClose;
    ProfilerCounter* m_Counters[4] = {}; // total, main thread, render thread, GPU

    MarkerTime m_PresentWaitTime;
    MarkerTime m_FrameRateWaitTime; // with vertical sync, m_PresentWaitTime holds both waits
    MarkerTime m_GpuTime;

    // Only the thread that carries out the commands uses these
    std::atomic<bool> m_RestartsRenderFrames{false};
    uint32_t m_RenderFrameIndex = 0;
    bool m_RenderFrameActive = false;
    bool m_FirstSubmitSeen = false;
    bool m_GpuMarkerActive = false;
    int32_t m_RenderWaitDepth = 0;
    uint64_t m_RenderBusy = 0; // the sum of its busy times, as their ends less their beginnings
};
