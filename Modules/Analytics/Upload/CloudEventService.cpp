/*
 * Hands work on the queue and the dispatcher to the one thread of m_Jobs, in the order of the
 * calls. SetUp comes first, BeginQueue then opens the queue, and Shutdown flushes it, stops the
 * dispatcher and ends the thread. m_QueueState changes at once on the calling thread, so PostEvent
 * can decide without waiting for a job. The configuration takes another path: its request writes a
 * file beside the old one, and OnTransferFinished replaces the old one only after a good answer.
 */
#include "Modules/Analytics/Upload/CloudEventService.h"

#include "Modules/Analytics/AnalyticsClock.h"
#include "Modules/Analytics/Events/EventRecord.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/ApplicationPaths.h"
#include "Runtime/Files/FileOperations.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Threads/Thread.h"

/// A file that is not whole yet has another name.
static constexpr char kUnfinished[] = ".new";

CloudEventService::CloudEventService() = default;

bool CloudEventService::SetUp(core::string_ref appId, uint32_t clearFlags, CloudEventServiceListener* listener)
{
    if (m_IsSetUp)
        return false;
    core::string folder = GetPersistentDataPath();
    if (folder.empty())
        folder = GetTemporaryCachePath();
    for (const core::string_ref name : {core::string_ref("Quarn"), appId, core::string_ref("Analytics")})
        folder = AppendPathName(folder, name);
    m_DataFolder = folder;
    const core::string archive = AppendPathName(folder, "ArchivedEvents");
    if (clearFlags & kClearAll)
        DeleteIfExists(folder, kRecursive);
    if (clearFlags & kClearArchive)
        DeleteIfExists(archive, kRecursive);
    CreateDirectoryRecursive(archive);

    m_Listener = listener;
    m_Jobs.Start();
    // The first job of all, so the queue and the dispatcher know their folder before any event
    // reaches them.
    m_Jobs.Run(
        [this, archive]
        {
            m_Queue.Reset(archive);
            m_Dispatcher.Reset(archive, this);
        });
    m_QueueState = kQueueStopped;
    m_IsSetUp = true;
    return true;
}

bool CloudEventService::Shutdown()
{
    if (!m_IsSetUp.exchange(false))
        return false;
    // Ordinary events are refused from here on. Those with kEventSkipsPending still get in until
    // m_Jobs is closed, which leaves room for a last one from OnDispatcherStopping.
    m_QueueState = kQueueNotSetUp;
    // The job below refers to this local variable. Even if the wait runs out after one second,
    // m_Jobs.Shutdown finishes the job before this function returns.
    std::atomic<bool> isStopping = false;
    m_Jobs.Run(
        [&]
        {
            m_Queue.Flush();
            m_Dispatcher.Stop();
            isStopping = true;
        });
    constexpr double kLongestWait = 1;
    for (const double start = GetTimeSinceStartup();
         !(isStopping && m_Dispatcher.HasStopped()) && GetTimeSinceStartup() - start < kLongestWait;)
        Thread::Sleep(0.001);
    m_Jobs.Shutdown();
    m_Dispatcher.Abort();

    // Release waits for a running OnTransferFinished while this mutex is held. OnTransferFinished
    // must therefore never lock it, or both threads would wait for each other.
    Mutex::AutoLock lock(m_ConfigMutex);
    m_ConfigRequest.Release();
    return true;
}

void CloudEventService::Update()
{
    if (!m_IsSetUp)
        return;
    const uint32_t now = AnalyticsClock::GetWholeSeconds();
    // A paused queue isn't flushed when its time is up, but the dispatcher goes on in every state.
    if (m_QueueState == kQueueRunning && m_Queue.HasTimedOut(now))
        m_Jobs.Run([this] { m_Queue.FlushTimedOut(); });
    m_Dispatcher.Update(now);
}

// --- Sending ---

void CloudEventService::Configure(const DispatchConfig& config)
{
    m_Jobs.Run([this, config] { m_Dispatcher.Start(config); });
}

void CloudEventService::Suspend()
{
    m_Jobs.Run([this] { m_Dispatcher.Suspend(); });
}

void CloudEventService::ResetRetryWait()
{
    m_Jobs.Run([this] { m_Dispatcher.ResetRetryWait(); });
}

// --- Events ---

void CloudEventService::BeginQueue(core::string_ref sessionHeader, uint32_t maxEvents, uint32_t timeout)
{
    if (m_QueueState == kQueueNotSetUp || m_QueueState == kQueueRunning)
        return;
    // Events may be posted from this moment. Their jobs stand behind the one that begins the
    // queue, so they can't overtake it. The header is copied because the job may run after the
    // caller's text is gone.
    m_QueueState = kQueueRunning;
    m_Jobs.Run([this, header = core::string(sessionHeader), maxEvents, timeout]
               { m_Queue.Begin(header, maxEvents, timeout); });
}

void CloudEventService::PauseQueue()
{
    // Only a running queue becomes paused. A plain assignment would open a stopped one, since
    // PostEvent takes events while paused.
    QueueState running = kQueueRunning;
    m_QueueState.compare_exchange_strong(running, kQueuePaused);
}

void CloudEventService::StopQueue()
{
    if (m_QueueState != kQueueRunning && m_QueueState != kQueuePaused)
        return;
    m_QueueState = kQueueStopped;
    ForceFlush();
}

void CloudEventService::SetSessionHeader(core::string_ref sessionHeader)
{
    m_Jobs.Run([this, header = core::string(sessionHeader)] { m_Queue.SetSessionHeader(header); });
}

bool CloudEventService::PostEvent(QueuedEvent event)
{
    const QueueState state = m_QueueState;
    const bool isOpen = state == kQueueRunning || state == kQueuePaused || (event.flags & kEventSkipsPending);
    return isOpen && m_Jobs.Run([this, event = std::move(event)] { m_Queue.AddEvent(event); });
}

bool CloudEventService::ForceFlush()
{
    return m_IsSetUp && m_Jobs.Run([this] { m_Queue.Flush(); });
}

// --- The configuration ---

bool CloudEventService::SendConfigRequest(core::string_ref fileName, core::string_ref url, core::string_ref body)
{
    if (!m_IsSetUp)
        return false;
    Mutex::AutoLock lock(m_ConfigMutex);
    // Comes before the file name and the start time change, since the callback of the former
    // request reads both on another thread.
    m_ConfigRequest.Release();
    m_ConfigFile = GetPath(fileName);
    m_ConfigRequest.SetOutputFile(m_ConfigFile + kUnfinished);
    m_ConfigRequest.SetUrl(url);
    m_ConfigRequest.SetRequestHeader("Accept", "*/*");
    m_ConfigRequest.SetRequestHeader("Content-Type", "application/json");
    m_ConfigRequest.SetRequestHeader("Quarn-Request-Type", "config");
    m_ConfigRequest.SetUploadData(body);
    m_ConfigStart = uint64_t(AnalyticsClock::GetSeconds() * 1000);
    return m_ConfigRequest.Send(this);
}

void CloudEventService::OnTransferFinished(uint32_t status, bool hasFailed)
{
    m_ConfigTime = uint64_t(AnalyticsClock::GetSeconds() * 1000) - m_ConfigStart;
    m_ConfigResponse = status;
    const core::string unfinished = m_ConfigFile + kUnfinished;
    // A 200 with content replaces the old file. A 304, a 503, an empty answer or a broken transfer
    // leaves it as it was.
    if (!hasFailed && status >= 200 && status <= 299 && GetFileLength(unfinished) > 0)
        MoveFileReplacing(unfinished, m_ConfigFile);
    else
        DeleteIfExists(unfinished); // an error page, or a part of the answer
    // Comes after the move, so a listener that reads the file now gets the new content.
    m_Listener->OnConfigResponse(status);
}

// --- Files ---

core::string CloudEventService::GetPath(core::string_ref fileName) const
{
    return AppendPathName(m_DataFolder, fileName);
}

bool CloudEventService::WriteFile(core::string_ref fileName, core::string_ref content) const
{
    const core::string path = GetPath(fileName);
    const core::string unfinished = path + kUnfinished;
    return m_IsSetUp && WriteBytesToFile(content.data(), content.size(), unfinished) &&
           MoveFileReplacing(unfinished, path);
}

bool CloudEventService::ReadFile(core::string_ref fileName, core::string& content) const
{
    return m_IsSetUp && ReadTextFile(content, GetPath(fileName)) && !content.empty();
}

void CloudEventService::WriteStatistics(JSONWrite& parameters) const
{
    const uint32_t response = m_ConfigResponse;
    const uint64_t time = m_ConfigTime;
    parameters.Transfer(response, "config_response");
    parameters.Transfer(time, "config_time_in_ms");
    m_Queue.WriteStatistics(parameters);
    m_Dispatcher.WriteStatistics(parameters);
}
