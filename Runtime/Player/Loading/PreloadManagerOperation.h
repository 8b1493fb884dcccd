#pragma once

#include "Runtime/Player/AsyncOperation.h"

#include <atomic>

/// Work for the preload manager, in two halves: Perform on the loading thread, then the integration on the main thread.
class PreloadManagerOperation : public AsyncOperation
{
public:
    /// Times in milliseconds.
    struct Timings
    {
        float perform;
        float integrateMainThread;
        float integrateTimeSliced;
        float total;
    };

    using AsyncOperation::AsyncOperation;

    bool IsDone() const override { return m_Status.load(std::memory_order_acquire) == kDone; }
    float GetProgress() const override { return m_Progress.load(std::memory_order_relaxed); }
    int32_t GetPriority() const override { return m_Priority; }
    void SetPriority(int32_t priority) override { m_Priority = priority; }

    // The order of the virtual operations is part of the engine's interface.
    virtual void ReportTimings(const Timings&) {}
    virtual void Perform() = 0; ///< on the loading thread

    /// Does what can be done in small steps, from when Perform has begun. Returns true when there is nothing left to
    /// do.
    virtual bool IntegrateTimeSliced(float budgetMilliseconds) { return true; }
    virtual void IntegrateMainThread() {}

    virtual bool MustCompleteNextFrame() const { return false; } ///< then all loading is finished at once
    virtual bool TracksPendingIntegration() const { return false; }
    /// If this is false, the operation waits until all earlier ones that track their integration have been integrated.
    virtual bool MayPerformDuringPendingIntegration() const { return true; }
    /// If this is false, the loading thread does nothing else until this operation is integrated.
    virtual bool MayContinueBeforeIntegration() const { return true; }

protected:
    bool IsPerformed() const { return m_Status.load(std::memory_order_acquire) != kQueued; }
    void SetProgress(float progress) { m_Progress.store(progress, std::memory_order_relaxed); }
    float* GetProgressAddress() { return reinterpret_cast<float*>(&m_Progress); }

private:
    friend class PreloadManager;

    enum Status : uint32_t
    {
        kQueued,
        kPerformed,
        kDone,
    };

    std::atomic<Status> m_Status{kQueued};
    std::atomic<float> m_Progress{0};
    static_assert(sizeof(std::atomic<float>) == sizeof(float));
    std::atomic<int32_t> m_Priority{0};

    bool m_IsFollowUp = false; // queued by what awoke while everything waited for loading

    // In seconds.
    double m_StartTime = 0; // when the loading thread took it
    double m_PerformTime = 0;
    double m_TimeSlicedTime = 0;
};
