/*
 * Moves loading operations through two queues, from the loading thread to the main thread. The
 * thread takes the most urgent one from m_PreloadQueue, puts it into m_IntegrationQueue and runs
 * its Perform; the main thread works on the front of that second queue, so operations finish in
 * the order in which they began. UpdatePreloading does this within a frame's budget, Wait blocks
 * until the work is done, and Stop winds everything down. All three go through IntegrateStep,
 * which also starts the thread when there is work. Semaphores wake either side, and an operation's
 * status tells the main thread that Perform is over.
 */
#include "Runtime/Player/Loading/PreloadManager.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Allocator/ManagedTempMemory.h"
#include "Runtime/Allocator/MemoryManager.h"
#include "Runtime/Core/BootConfigParameter.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Player/GraphicsUploads.h"
#include "Runtime/Player/Loading/PreloadManagerOperation.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Threads/CurrentThread.h"

#include <algorithm>

// 0 stands for kDefaultStackSize, see StartThread.
static BootConfigParameter<uint32_t> s_StackSize("preload-manager-thread-stack-size", 0);
static BootConfigParameter<uint64_t> s_TempAllocatorSize("memorysetup-temp-allocator-size-preload-manager", 262144);
static constexpr uint32_t kDefaultStackSize = 512 * 1024;
static constexpr int32_t kHighPriority = 4;
static constexpr float kWaitSliceMilliseconds = 16;

static ProfilerMarker s_PreloadAssets("Application.Preload Assets", kProfilerLoading);
static ProfilerMarker s_Perform("Loading.Perform [Preloading assets]", kProfilerLoading);
static ProfilerMarker s_WaitForIntegration("Application.Wait for Integration", kProfilerLoading);
static ProfilerMarker s_UpdatePreloading("UpdatePreloading", kProfilerLoading);
static ProfilerMarker s_IntegrateStep("Preload Single Step", kProfilerLoading);
static ProfilerMarker s_IntegrateTimeSliced("Application.Integrate Assets in Background", kProfilerLoading);
static ProfilerMarker s_WaitForAll("Application.WaitForAsyncOperationToComplete", kProfilerLoading);
static ProfilerMarker s_Stop("PreloadManager.Stop", kProfilerLoading);

static PreloadManager* s_PreloadManager;

PreloadManager& GetPreloadManager()
{
    if (!s_PreloadManager)
        s_PreloadManager = NewWithLabel<PreloadManager>(kMemManager);
    return *s_PreloadManager;
}

void StopPreloadManagerIfExists()
{
    // Does not go through GetPreloadManager, which would make a manager just to stop it.
    if (s_PreloadManager)
        s_PreloadManager->Stop();
}

void DestroyPreloadManager()
{
    // The destructor calls Stop, in which objects may still awake and ask for the manager. The
    // pointer is therefore cleared afterwards.
    DeleteWithLabel(s_PreloadManager, kMemManager);
    s_PreloadManager = nullptr;
}

PreloadManager::PreloadManager()
{
    m_Thread.SetName("Loading.PreloadManager");
}

void PreloadManager::AddToQueue(PreloadManagerOperation& operation)
{
    // This reference belongs to the queues. Finish gives it back, or Stop for an operation that
    // was not begun.
    operation.Retain();
    {
        Mutex::AutoLock lock(m_QueueMutex);
        // Marks what the main thread adds from within Wait, such as a scene that an awaking object
        // loads; Wait counts these to limit itself. Other threads don't get as far as reading
        // m_IsWaiting, which has no lock of its own.
        operation.m_IsFollowUp = CurrentThread::IsMainThread() && m_IsWaiting;
        m_PreloadQueue.push_back(&operation);
    }
    // The thread need not run yet: the signal is kept until the next IntegrateStep starts it.
    m_Queued.Signal();
}

bool PreloadManager::IsLoadingOrQueued() const
{
    Mutex::AutoLock lock(m_QueueMutex);
    // An operation moves between the queues under one lock, so it cannot be missed here. While its
    // last part runs it is in neither, and a nested Wait does not wait for the very operation that
    // called it.
    return !m_PreloadQueue.empty() || !m_IntegrationQueue.empty();
}

// --- The loading thread ---

void PreloadManager::StartThread()
{
    {
        Mutex::AutoLock lock(m_QueueMutex);
        if (m_PreloadQueue.empty() || m_Thread.IsRunning())
            return;
    }
    m_Thread.WaitForExit(); // while stopping, it may have ended with work left to do
    const uint32_t stackSize = s_StackSize.Get();
    m_Thread.SetTempAllocatorSize(s_TempAllocatorSize.Get());
    m_Thread.Run(&ThreadLoop, this, stackSize != 0 ? stackSize : kDefaultStackSize);
}

void* PreloadManager::ThreadLoop(void* userData)
{
    PreloadManager& self = *static_cast<PreloadManager*>(userData);
    if (IsScriptingRuntimeRunning())
        ScopedThreadAttach attach; // until the thread ends
    for (;;)
    {
        self.m_Queued.WaitForSignal();
        ManagedTempMemScope scope;
        GlobalCallbacks::Get().preloadThreadTick.Invoke();
        // Checked right after waking, since Stop signals m_Queued just to get the thread here. No
        // further operation is begun then.
        if (self.m_Thread.ShouldQuit())
            return nullptr;
        // There may be none, as not each signal comes with an operation.
        if (PreloadManagerOperation* operation = self.TakeNextOperation())
            self.PerformOperation(*operation);
        GetMemoryManager().ThreadFrameMaintenance();
    }
}

PreloadManagerOperation* PreloadManager::TakeNextOperation()
{
    Mutex::AutoLock lock(m_QueueMutex);
    // Yields the first of several equals, so operations of the same priority keep their order.
    // With priorities 0, 5, 5 the second goes first, then the third, then the first.
    const auto next = std::ranges::max_element(m_PreloadQueue, {}, &PreloadManagerOperation::GetPriority);
    if (next == m_PreloadQueue.end())
        return nullptr;
    PreloadManagerOperation* operation = *next;
    m_PreloadQueue.erase(next);
    m_IntegrationQueue.push_back(operation);
    if (operation->TracksPendingIntegration())
        ++m_PendingIntegrationCount;
    return operation;
}

void PreloadManager::PerformOperation(PreloadManagerOperation& operation)
{
    s_PreloadAssets.BeginSample();
    // Taken when the thread picks the operation up, so time in the queue does not count, but the
    // wait for pending integrations below does.
    operation.m_StartTime = GetTimeSinceStartup();
    if (!operation.MayPerformDuringPendingIntegration())
        while (m_PendingIntegrationCount != 0)
            m_NonePending.Acquire();
    {
        ProfilerMarker::AutoSample sample(s_Perform);
        operation.Perform();
    }
    operation.m_PerformTime = GetTimeSinceStartup() - operation.m_StartTime;
    s_PreloadAssets.EndSample();

    const bool mayContinue = operation.MayContinueBeforeIntegration(); // the operation may be gone right after this
    // Pairs with the acquiring load in IntegrateStep, which then sees all that Perform wrote, and
    // m_PerformTime too. From here on the main thread may finish and release the operation.
    operation.m_Status.store(PreloadManagerOperation::kPerformed, std::memory_order_release);
    m_Performed.Signal();
    if (!mayContinue)
    {
        ProfilerMarker::AutoSample sample(s_WaitForIntegration);
        // LetThreadGoOn sends this signal after asking MayContinueBeforeIntegration again. Both
        // answers must agree, or the thread waits in vain or a signal is left over for a later
        // operation.
        m_Integrated.WaitForSignal();
    }
}

// --- The main thread ---

void PreloadManager::SetThreadPriority(int32_t priority)
{
    // Kept even while waiting; Wait applies it at its end.
    m_Priority = priority;
    if (!m_IsWaiting)
        m_Thread.SetPriority(priority);
}

/// Wakes the thread when the operation's last part is done, or earlier when that part itself waits for loading: the
/// thread would stand still for ever.
void PreloadManager::LetThreadGoOn(Integration& integration)
{
    // Makes a second call do nothing. Finish calls this after the last part, although a Wait
    // within that part may have done so already; the count would otherwise drop twice.
    if (std::exchange(integration.threadMayGoOn, true))
        return;
    if (integration.operation.TracksPendingIntegration())
    {
        // Lowered before the signal, so that the woken thread sees the new count.
        --m_PendingIntegrationCount;
        m_NonePending.Release();
    }
    if (!integration.operation.MayContinueBeforeIntegration())
        m_Integrated.Signal();
}

/// Returns true when an operation is done.
bool PreloadManager::IntegrateStep(Mode mode, float budgetMilliseconds)
{
    ProfilerMarker::AutoSample sample(s_IntegrateStep);
    // When stopping, a fresh thread would begin operations that are to be dropped.
    if (mode != kStopping)
        StartThread();

    PreloadManagerOperation* operation;
    {
        Mutex::AutoLock lock(m_QueueMutex);
        if (m_IntegrationQueue.empty())
            return false;
        operation = m_IntegrationQueue.front();
    }
    // Before the slice, which must see everything that Perform left.
    const bool isPerformed = operation->m_Status.load(std::memory_order_acquire) == PreloadManagerOperation::kPerformed;

    const double sliceStart = GetTimeSinceStartup();
    s_IntegrateTimeSliced.BeginSample();
    // An object that awakes in the slice may call Wait, which can finish this same operation and
    // release it. The extra reference keeps it alive until its status has been read.
    operation->Retain();
    const bool isFinished = operation->IntegrateTimeSliced(budgetMilliseconds);
    s_IntegrateTimeSliced.EndSample();
    operation->m_TimeSlicedTime += GetTimeSinceStartup() - sliceStart;
    // An object that awoke may have waited for the operation's end.
    const bool isThrough = operation->m_Status == PreloadManagerOperation::kDone;
    operation->Release();
    // It has left the queue by then, and Finish would remove another one in its place.
    if (isThrough)
        return true;
    // Just the modes outside a normal frame pass over a scene that may not be activated yet.
    // Within a frame such a scene stays at the front and holds up all behind it.
    if (!isFinished || !isPerformed || (mode == kWithinFrame && !operation->GetAllowSceneActivation()))
        return false;

    Finish(*operation);
    return true;
}

/// The last part of the operation that is the first in the integration queue.
void PreloadManager::Finish(PreloadManagerOperation& operation)
{
    {
        Mutex::AutoLock lock(m_QueueMutex);
        // Removed before the last part runs, so that a nested Wait goes on with the next
        // operation.
        m_IntegrationQueue.erase(m_IntegrationQueue.begin());
    }
    const double start = GetTimeSinceStartup();
    // Lives on the stack and links to the integration around it, which lets a nested Wait reach
    // each operation whose last part is still under way.
    Integration integration = {operation, m_Integrating};
    m_Integrating = &integration;
    operation.IntegrateMainThread();
    m_Integrating = integration.outer;
    LetThreadGoOn(integration);

    const double end = GetTimeSinceStartup();
    // Turns seconds into milliseconds: 0.25 becomes 250. The total also covers the frames in
    // between, so it can exceed the sum of the parts.
    operation.ReportTimings({.perform = float(operation.m_PerformTime * 1000),
                             .integrateMainThread = float((end - start) * 1000),
                             .integrateTimeSliced = float(operation.m_TimeSlicedTime * 1000),
                             .total = float((end - operation.m_StartTime) * 1000)});
    // Set before the completion event, so that its listeners find the operation done.
    operation.m_Status.store(PreloadManagerOperation::kDone, std::memory_order_release);
    operation.InvokeCompletionEvent();
    // Adds 1 for a follow-up and 0 otherwise.
    m_FinishedFollowUps += operation.m_IsFollowUp;
    // This may be the last reference; the operation must not be used after it.
    operation.Release();
}

bool PreloadManager::MustCompleteThisFrame() const
{
    Mutex::AutoLock lock(m_QueueMutex);
    const auto mustComplete = [](const PreloadManagerOperation* operation)
    { return operation->MustCompleteNextFrame(); };
    // One such operation in either queue is enough, and everything queued is then waited for,
    // since operations finish in order.
    return std::ranges::any_of(m_IntegrationQueue, mustComplete) || std::ranges::any_of(m_PreloadQueue, mustComplete);
}

/// How many milliseconds of a frame loading may take, by the thread's priority.
static float GetFrameBudget(int32_t priority)
{
    constexpr float kBudgets[] = {2, 4, 10, 4, 50};
    // The cast turns a negative priority into a huge number, so that it falls outside the table.
    // Priority 2 gives 10 ms, priority -1 gives 4.
    return size_t(priority) < std::size(kBudgets) ? kBudgets[priority] : 4;
}

void PreloadManager::UpdatePreloading()
{
    ProfilerMarker::AutoSample sample(s_UpdatePreloading);
    if (MustCompleteThisFrame())
    {
        WaitForAllOfThisFrame();
        return;
    }
    const float budget = GetFrameBudget(GetThreadPriority());
    const double start = GetTimeSinceStartup();
    // Each step gets what is left: after 3 of 10 ms the next one gets 7. A step that takes too
    // long makes the rest negative and ends the loop. So does a step that finishes nothing, as the
    // front operation then has to wait for a later frame.
    for (float left = budget; left > 0; left = budget - float((GetTimeSinceStartup() - start) * 1000))
        if (!IntegrateStep(kWithinFrame, left))
            break;
    GlobalCallbacks::Get().loadingInProgress.Invoke(false);
}

void PreloadManager::WaitForAllOfThisFrame()
{
    constexpr uint32_t kMostFollowUps = 32;          // games begin with two or three scenes that lead to the next
    // A wait within another has no limit.
    Wait(m_IsWaiting ? UINT32_MAX : kMostFollowUps); // objects that awake need what it waits for
}

void PreloadManager::Wait(uint32_t mostFollowUps)
{
    ProfilerMarker::AutoSample sample(s_WaitForAll);
    // None of these last parts can end before this function returns, so the thread is released
    // from all of them, not just from the innermost.
    for (Integration* integration = m_Integrating; integration; integration = integration->outer)
        LetThreadGoOn(*integration);

    // Remembers an outer wait, which must still count as waiting when this one ends.
    const bool wasWaiting = std::exchange(m_IsWaiting, true);
    m_Thread.SetPriority(kHighPriority);
    m_Performed.SignalAllWaiters(); // there are none: forgets what was performed while nobody waited
    double sliceStart = GetTimeSinceStartup();
    const uint32_t firstFollowUp = m_FinishedFollowUps;
    // The unsigned difference stays right when the counter wraps: from 4294967290 to 26 is 32.
    while (IsLoadingOrQueued() && m_FinishedFollowUps - firstFollowUp < mostFollowUps)
    {
        const bool isThrough = IntegrateStep(kWaiting, kWaitSliceMilliseconds);
        UploadToGraphicsDevice(1000);
        if (BackgroundJobQueue* jobs = GetBackgroundJobQueue())
            jobs->ExecuteMainThreadTasks(); // an operation may wait for one
        // Reports progress about every 16 ms, however many operations end in between.
        if ((GetTimeSinceStartup() - sliceStart) * 1000 >= kWaitSliceMilliseconds)
        {
            GlobalCallbacks::Get().loadingInProgress.Invoke(IsLoadingOrQueued());
            sliceStart = GetTimeSinceStartup();
        }
        else if (!isThrough)
        {
            m_Performed.WaitForSignal(1);
        }
    }
    // Restored before SetThreadPriority, which leaves the thread at its high priority as long as
    // an outer wait goes on.
    m_IsWaiting = wasWaiting;
    SetThreadPriority(m_Priority); // scripts that awoke may have chosen another
}

void PreloadManager::Stop()
{
    ProfilerMarker::AutoSample sample(s_Stop);
    const auto hasWork = [&]
    {
        Mutex::AutoLock lock(m_QueueMutex);
        return !m_IntegrationQueue.empty();
    };
    // Both conditions count: a running thread may still add to the integration queue, and it may
    // itself wait for an integration before it can end.
    while (m_Thread.IsRunning() || hasWork())
    {
        m_Thread.SignalQuit(); // each time: objects that awake may wait for loading, which starts the thread again
        m_Queued.Signal();
        // The budget is practically endless, since no frame has to be kept.
        if (!IntegrateStep(kStopping, float(INT32_MAX)))
            Thread::Sleep(0.001);
        UploadToGraphicsDevice(1000);
    }
    m_Thread.WaitForExit(Thread::kSignalQuit);
    // Signals left over belong to operations that are dropped below; a thread started later would
    // wake for nothing.
    while (m_Queued.TryWaitForSignal())
    {
    }

    Mutex::AutoLock lock(m_QueueMutex);
    for (PreloadManagerOperation* operation : std::exchange(m_PreloadQueue, {}))
    {
        // An operation that was not performed must not report its completion.
        operation->ClearCompletionCallback();
        operation->ReleaseScriptingObject(); // that object holds the operation in turn
        operation->Release();
    }
}
