#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Threads/Mutex.h"
#include "Runtime/Threads/Semaphore.h"
#include "Runtime/Threads/Thread.h"
#include "Stavlex/Semaphore.h"

#include <atomic>

class PreloadManagerOperation;

/// Runs loading operations: one after another on a thread of its own, and then on the main thread, a few milliseconds a
/// frame.
///
///     GetPreloadManager().AddToQueue(*operation);
///     ...
///     GetPreloadManager().UpdatePreloading(); // every frame
///
/// Among waiting operations the one with the highest priority comes first. Any thread may add operations; everything
/// else belongs to the main thread.
class PreloadManager
{
public:
    PreloadManager();
    PreloadManager(const PreloadManager&) = delete;
    ~PreloadManager() { Stop(); }

    void AddToQueue(PreloadManagerOperation& operation);
    bool IsLoadingOrQueued() const;

    void UpdatePreloading();
    /// Also waits for operations whose scene has yet to be activated, and for those that loaded objects add as they
    /// awake.
    void WaitForAllAsyncOperationsToComplete() { Wait(UINT32_MAX); }
    /// Does the same between two frames. If scenes load one another without end, the next of them stays in the queue
    /// now and then, so that there are frames.
    void WaitForAllOfThisFrame();

    /// Finishes what the thread has begun, and drops the rest.
    void Stop();

    /// The priority also says how much of a frame loading may take.
    int32_t GetThreadPriority() const { return m_Priority; }
    void SetThreadPriority(int32_t priority);

private:
    enum Mode
    {
        kWithinFrame,
        kWaiting,
        kStopping
    };
    /// An operation whose last part runs on the main thread, which may come back here to wait for others.
    struct Integration
    {
        PreloadManagerOperation& operation;
        Integration* outer;
        bool threadMayGoOn = false;
    };

    static void* ThreadLoop(void* self);
    void StartThread();
    PreloadManagerOperation* TakeNextOperation();
    void PerformOperation(PreloadManagerOperation& operation);

    bool IntegrateStep(Mode mode, float budgetMilliseconds);
    void Finish(PreloadManagerOperation& operation);
    void LetThreadGoOn(Integration& integration);
    void Wait(uint32_t mostFollowUps);
    bool MustCompleteThisFrame() const;

    mutable Mutex m_QueueMutex;                             // guards both queues; never held while an operation runs
    dynamic_array<PreloadManagerOperation*> m_PreloadQueue; // not begun
    dynamic_array<PreloadManagerOperation*> m_IntegrationQueue; // begun, in that order

    Semaphore m_Queued;                       // one signal for each operation
    Semaphore m_Performed;                    // wakes the waiting main thread
    Semaphore m_Integrated;                   // to the thread: the operation that it waits for is done
    Stavlex_CappedSemaphore m_NonePending{1}; // to the thread: the count below may be 0
    std::atomic<int32_t> m_PendingIntegrationCount{0};
    Integration* m_Integrating = nullptr; // the innermost
    uint32_t m_FinishedFollowUps = 0;     // ever
    int32_t m_Priority = Thread::kNormalPriority;
    bool m_IsWaiting = false; // the thread has a high priority then
    Thread m_Thread;
};

/// Made at the first call.
PreloadManager& GetPreloadManager();
void StopPreloadManagerIfExists();
void DestroyPreloadManager();
