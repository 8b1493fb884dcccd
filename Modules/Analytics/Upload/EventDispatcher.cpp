#include "Modules/Analytics/Upload/EventDispatcher.h"

#include "Modules/Analytics/AnalyticsClock.h"
#include "Modules/Analytics/Events/EventRecord.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/Files/FileOperations.h"

#include <algorithm>
#include <set>

/// The clock of the archive, by which its containers tell their age.
static uint32_t GetArchiveSeconds()
{
    return uint32_t(AnalyticsClock::GetMilliseconds() / 1000);
}

static uint64_t GetRequestTime()
{
    return uint64_t(AnalyticsClock::GetSeconds() * 1000);
}

/// The events of one container that can't wait for others. There is no second attempt.
class EventDispatcher::ImmediateUpload final : public CloudWebRequestListener
{
public:
    explicit ImmediateUpload(EventDispatcher& dispatcher) : dispatcher(dispatcher) {}

    void OnTransferFinished(uint32_t, bool hasFailed) override
    {
        if (!dispatcher.TakeImmediateUpload(*this))
            return; // it belongs to the code that ends the dispatcher
        if (!hasFailed)
            dispatcher.m_Jobs.Run(
                [&dispatcher = dispatcher, events = upload.eventCount, bytes = upload.body.size()]
                {
                    if (dispatcher.m_Mode != kModeSuspended)
                        dispatcher.CountDispatched(events, bytes);
                });
        delete this;
    }

    EventDispatcher& dispatcher;
    EventUpload upload;
    CloudWebRequest request;
};

EventDispatcher::~EventDispatcher()
{
    Abort();
}

void EventDispatcher::Reset(core::string_ref archiveFolder, EventDispatcherListener* listener)
{
    m_ArchiveFolder = archiveFolder;
    m_Listener = listener;
    m_Config.reset();
    m_Mode = kModeSuspended;
    m_Step = kIdle;
    m_IsListenerAsked = false;
    m_Upload = {};
    m_Answer = kNoAnswer;
    m_InRequest.clear();
    m_Current.reset();
    m_ScanState = kScanNotStarted;
    m_OpenContainer.clear();
    m_HighPriority.clear();
    m_Archive.clear();
    m_Recent.clear();
    m_RetryIndex = 0;
    m_WaitEnd = 0;
    m_ContinuousCount = 0;
    m_ExpiredDropped = 0;
    m_Counts = {};
}

void EventDispatcher::Start(const DispatchConfig& config)
{
    if (m_Mode == kModeStopped)
        return;
    m_Config = config;
    if (m_Mode == kModeRunning)
        return;
    m_Mode = kModeRunning;
    Step();
}

void EventDispatcher::Suspend()
{
    if (m_Mode != kModeRunning)
        return;
    m_Mode = kModeSuspended;
    Step();
}

void EventDispatcher::Stop()
{
    m_Mode = kModeStopped;
    Step();
}

void EventDispatcher::Abort()
{
    m_Request.Release();
    dynamic_array<ImmediateUpload*> uploads;
    {
        Mutex::AutoLock lock(m_ImmediateMutex);
        uploads = std::move(m_ImmediateUploads);
    }
    for (ImmediateUpload* upload : uploads)
        delete upload; // waits for its end on another thread
    m_Step = kStopped;
}

// --- From one upload to the next ---

void EventDispatcher::Step()
{
    m_Step = StepOn();
    if (m_Mode != kModeStopped || (m_Step != kIdle && m_Step != kHalted))
        return;
    if (m_ScanState != kScanNotStarted && m_Listener && !m_IsListenerAsked)
    {
        m_IsListenerAsked = true;
        if (m_Listener->OnDispatcherStopping() && m_Step == kIdle)
        {
            m_Jobs.Run([this] { Step(); }); // runs once the new events are in their container
            return;
        }
    }
    m_Request.Release();
    m_Step = kStopped;
}

EventDispatcher::StepState EventDispatcher::StepOn()
{
    const bool isStopping = m_Mode == kModeStopped;
    const bool endsEarly = isStopping && m_ScanState != kScanDone; // a long archive is for the next run
    switch (m_Step)
    {
    case kIdle:
        return endsEarly ? kHalted : SendNext();
    case kSending:
        if (m_Answer == kFailed && m_Mode != kModeSuspended)
            return isStopping ? kHalted : WaitToRetry();
        if (m_Answer != kAccepted)
            return kSending;
        OnUploadSucceeded();
        return endsEarly ? kHalted : SendNext();
    case kWaiting:
        if (isStopping)
            return kHalted;
        return m_Mode == kModeSuspended || m_WaitEnd == 0 ? Resend() : kWaiting;
    default:
        return m_Step;
    }
}

void EventDispatcher::Update(uint32_t now)
{
    uint32_t end = m_WaitEnd;
    if (end != 0 && now >= end && m_WaitEnd.compare_exchange_strong(end, 0))
        m_Jobs.Run([this] { Step(); });
}

EventDispatcher::StepState EventDispatcher::WaitToRetry()
{
    constexpr uint32_t kUsualDelay = 60;
    const dynamic_array<uint32_t>& delays = m_Config->retryDelays;
    const uint32_t delay = m_RetryIndex < delays.size() ? delays[m_RetryIndex] : 0;
    if (m_RetryIndex + 1 < delays.size())
        ++m_RetryIndex;
    m_WaitEnd = AnalyticsClock::GetWholeSeconds() + (delay ? delay : kUsualDelay);
    return kWaiting;
}

void EventDispatcher::ResetRetryWait()
{
    m_RetryIndex = 0;
    if (m_Step == kWaiting && m_WaitEnd != 0)
        WaitToRetry();
}

EventDispatcher::StepState EventDispatcher::SendNext(uint32_t expiredCount)
{
    if (!m_Config)
        return kIdle;
    m_ExpiredDropped += expiredCount;
    m_Counts.expiredContainers += expiredCount;
    BuildUpload();
    m_Counts.events += m_Upload.eventCount;
    m_Counts.badEvents += m_Upload.badLineCount;
    if (m_Upload.eventCount == 0)
    {
        m_ContinuousCount = 0;
        return kIdle;
    }

    m_AttemptCount = 0;
    m_Answer = kNoAnswer;
    SetUploadHeaders(m_Request, m_Upload);
    m_ExpiredDropped = 0;
    ++m_ContinuousCount;
    if (m_Mode != kModeStopped && m_Config->maxContinuousRequest != 0 &&
        m_Config->maxContinuousRequestTimeoutInSec != 0 && m_ContinuousCount > m_Config->maxContinuousRequest)
    {
        ++m_Counts.continuousLimitReached;
        m_ContinuousCount = 1;
        m_WaitEnd = AnalyticsClock::GetWholeSeconds() + m_Config->maxContinuousRequestTimeoutInSec;
        return kWaiting;
    }
    return Send();
}

EventDispatcher::StepState EventDispatcher::Resend()
{
    if (!IsExpired(m_Upload.lastContainer))
        return Send();

    const uint32_t expiredCount = uint32_t(m_InRequest.size());
    if (m_Current && m_Current->GetName() == m_Upload.lastContainer)
    {
        RetireContainer(m_Upload.lastContainer);
        m_Current.reset();
    }
    for (const core::string& name : m_InRequest)
        RetireContainer(name);
    m_InRequest.clear();
    return SendNext(expiredCount);
}

EventDispatcher::StepState EventDispatcher::Send()
{
    const uint32_t uploadState = m_Answer != kNoAnswer ? uint32_t(m_Answer) : uint32_t(m_Upload.end);
    m_Answer = kNoAnswer;
    m_WaitEnd = 0;
    m_RequestStart = GetRequestTime();
    if (!SendAttempt(m_Request, *this, ++m_AttemptCount, uploadState))
        OnTransferFinished(0, true);
    return kSending;
}

void EventDispatcher::SetUploadHeaders(CloudWebRequest& request, const EventUpload& upload)
{
    Hash128 hash;
    hash.Append(upload.body.data(), upload.body.size());
    request.SetUrl(upload.url);
    request.SetRequestHeader("Accept", "*/*");
    request.SetRequestHeader("Content-Type", "application/json");
    request.SetRequestHeader("X-Event-Count", upload.eventCount);
    request.SetRequestHeader("X-Data-Size-Info", upload.sizeInfo);
    request.SetRequestHeader("X-Highest-Priority-Events", upload.highPriorityEventCount);
    request.SetUploadData(upload.body);
    request.SetRequestHeader("X-Data-Block-Id", Hash128ToString(hash));
    request.SetRequestHeader("X-Expired-Session-Dropped", m_ExpiredDropped);
}

bool EventDispatcher::SendAttempt(CloudWebRequest& request, CloudWebRequestListener& listener, uint32_t attempt,
                                  uint32_t uploadState)
{
    request.SetRequestHeader("X-Data-Retry-Count", attempt);
    request.SetRequestHeader("X-Request-Ts", core::UInt64ToString(AnalyticsClock::GetMilliseconds()));
    request.SetRequestHeader("X-Dispacher-States", // so the servers know it
                             core::Format("%u,%u,%u,%u", m_Mode, m_ScanState, m_Step.load(), uploadState));
    request.SetRequestHeader("X-Continuous-Request", m_ContinuousCount);
    m_Counts.maxContinuousRequest = std::max(m_Counts.maxContinuousRequest, m_ContinuousCount);
    return request.Send(&listener);
}

void EventDispatcher::OnTransferFinished(uint32_t status, bool hasFailed)
{
    m_Jobs.Run([this, status, hasFailed, now = GetRequestTime()] { OnAnswer(status, hasFailed, now); });
}

/// The smallest value in the statistics. There, 0 stands for none.
template <class T>
static void KeepSmallest(T& smallest, T value)
{
    if (smallest == 0 || (value != 0 && value < smallest))
        smallest = value;
}

void EventDispatcher::OnAnswer(uint32_t status, bool hasFailed, uint64_t now)
{
    const uint32_t elapsed = uint32_t(now - m_RequestStart);
    AnswerTimes& times = m_Answers[status];
    ++times.count;
    times.longest = std::max(times.longest, elapsed);
    KeepSmallest(times.shortest, elapsed);
    m_Counts.lastResponse = status;

    // What a server doesn't want once, it will never want.
    const bool isRefused = status >= 400 && status <= 499;
    m_Answer = isRefused || (!hasFailed && status >= 1 && status <= 499) ? kAccepted : kFailed;
    Step();
}

void EventDispatcher::OnUploadSucceeded()
{
    const uint64_t bytes = m_Upload.body.size();
    CountDispatched(m_Upload.eventCount, bytes);
    KeepSmallest(m_Counts.minDispatchedEvents, m_Upload.eventCount);
    m_Counts.maxDispatchedEvents = std::max(m_Counts.maxDispatchedEvents, m_Upload.eventCount);
    KeepSmallest(m_Counts.minDispatchedBytes, bytes);
    m_Counts.maxDispatchedBytes = std::max(m_Counts.maxDispatchedBytes, bytes);
    m_Counts.droppedBadEvents += m_Upload.badLineCount;
    m_Counts.dispatchedContainers += uint32_t(m_InRequest.size());
    m_Counts.maxRetries = std::max(m_Counts.maxRetries, m_AttemptCount);
    if (m_Upload.sessionHash != m_LastDispatchedSession)
    {
        m_LastDispatchedSession = m_Upload.sessionHash;
        ++m_Counts.dispatchedSessions;
    }

    if (m_Current && m_Current->GetSentCount() != 0 && !m_Current->HasUnsavedEvents())
        m_Current->SaveSentCount();
    for (const core::string& name : m_InRequest)
        RetireContainer(name);
    m_InRequest.clear();
    m_RetryIndex = 0;
}

void EventDispatcher::CountDispatched(uint32_t events, uint64_t bytes)
{
    m_Counts.dispatchedEvents += events;
    m_Counts.dispatchedBytes += bytes;
}

// --- Containers ---

void EventDispatcher::PostContainer(EventContainer&& container)
{
    ++m_Counts.receivedRecentContainers;
    if (container.GetPriorities() & kEventUploadedAtOnce)
        return SendImmediately(container);

    m_OpenContainer.clear();
    const bool isHighPriority = container.GetPriorities() & kEventHighPriority;
    if (m_ScanState == kScanDone && m_Step == kIdle && !m_Current && m_HighPriority.empty() && m_Recent.empty())
    {
        m_CurrentSource = isHighPriority ? kFromHighPriority : kFromRecent;
        m_Current = std::move(container);
        m_Step = SendNext();
    }
    else if (!container.HasUnsavedEvents()) // others have no second chance
    {
        (isHighPriority ? m_HighPriority : m_Recent).push_back(container.GetName());
    }
}

void EventDispatcher::BuildUpload()
{
    m_Upload = EventUpload(*m_Config);
    while (m_Upload.HasRoom())
    {
        if (!m_Current)
            FindNextContainer();
        if (!m_Current)
        {
            m_Upload.end = kUploadLacksContainers;
            break;
        }
        const uint32_t session = GetContainerNameHash(m_Current->GetName());
        if (session != m_LastSeenSession)
        {
            m_LastSeenSession = session;
            ++m_Counts.sessions;
        }
        if (!m_Upload.Fits(*m_Current))
            break;
        if (m_Upload.TakeFrom(*m_Current))
        {
            if (m_Upload.eventCount == 0) // it held nothing that could be sent
                RetireContainer(m_Current->GetName());
            else
                m_InRequest.push_back(m_Current->GetName());
            CountContainer();
            m_Current.reset();
        }
    }
    if (m_Upload.eventCount != 0)
        m_Upload.Finish();
}

/// Finds the next container to send. Those that can't be sent are thrown away on the way.
void EventDispatcher::FindNextContainer()
{
    for (core::string name; TakeNextName(name);)
    {
        if (IsExpired(name))
        {
            ++m_ExpiredDropped;
            ++m_Counts.expiredContainers;
        }
        else if (IsContainerDelivered(m_ArchiveFolder, name))
        {
            ++m_Counts.droppedContainers;
        }
        else if (m_Current.emplace().Load(m_ArchiveFolder, name))
        {
            return;
        }
        else
        {
            ++m_Counts.badContainers;
        }
        m_Current.reset();
        RetireContainer(name);
        CountContainer();
    }
}

bool EventDispatcher::TakeNextName(core::string& name)
{
    if (m_ScanState == kScanNotStarted)
        ScanArchive();
    if (m_HighPriority.empty() && m_Archive.empty())
        m_ScanState = kScanDone;

    m_CurrentSource = !m_HighPriority.empty() ? kFromHighPriority : !m_Archive.empty() ? kFromArchive : kFromRecent;
    std::deque<core::string>& names = m_CurrentSource == kFromHighPriority ? m_HighPriority
                                      : m_CurrentSource == kFromArchive    ? m_Archive
                                                                           : m_Recent;
    if (names.empty())
        return false;
    name = std::move(names.front());
    names.pop_front();
    return true;
}

/// Finds what earlier runs have left. What this one has put there comes in its own lists.
void EventDispatcher::ScanArchive()
{
    std::set<core::string> paths;
    GetFolderContentsAtPath(m_ArchiveFolder, paths, kFullNames, {});
    const auto isOurs = [&](core::string_ref name)
    { return m_OpenContainer == name || contains(m_HighPriority, name) || contains(m_Recent, name); };
    for (const core::string& path : paths)
        if (const core::string_ref name = GetLastPathNameComponent(path); !isOurs(name))
            m_Archive.emplace_back(name);

    const auto isOlder = [](const core::string& a, const core::string& b)
    { return GetContainerID(a) < GetContainerID(b); };
    const auto isSame = [](const core::string& a, const core::string& b)
    { return GetContainerID(a) == GetContainerID(b); };
    std::stable_sort(m_Archive.begin(), m_Archive.end(), isOlder);
    m_Archive.erase(std::unique(m_Archive.begin(), m_Archive.end(), isSame),
                    m_Archive.end()); // another one's turn is later
    m_Counts.foundPastContainers = uint32_t(m_Archive.size());
    m_ScanState = kScanning;
}

void EventDispatcher::CountContainer()
{
    ++m_Counts.containers;
    ++(m_CurrentSource == kFromHighPriority ? m_Counts.highestPriorityContainers
       : m_CurrentSource == kFromArchive    ? m_Counts.pastContainers
                                            : m_Counts.recentContainers);
}

/// An empty name would stand for the whole archive, which has to stay.
void EventDispatcher::RetireContainer(const core::string& name)
{
    if (name.empty())
        return;
    MarkContainerDelivered(m_ArchiveFolder, name);
    DeleteFileOrDirectory(AppendPathName(m_ArchiveFolder, name));
}

bool EventDispatcher::IsExpired(const core::string& name) const
{
    const uint32_t expiry = m_Config->archivedSessionExpiryTimeInSec;
    const uint32_t begin = GetContainerSeconds(name);
    const uint32_t now = GetArchiveSeconds();
    return expiry != 0 && begin != 0 && begin <= now && now - begin >= expiry;
}

// --- Uploads of their own ---

void EventDispatcher::SendImmediately(EventContainer& container)
{
    if (m_Mode == kModeSuspended || !m_Config)
        return;
    ImmediateUpload* const immediate = new ImmediateUpload(*this);
    EventUpload& upload = immediate->upload;
    upload = EventUpload::ForAllEvents(*m_Config);
    upload.Fits(container);
    upload.TakeFrom(container);
    upload.Finish();
    m_Counts.events += upload.eventCount;
    m_Counts.badEvents += upload.badLineCount;
    ++m_Counts.containers;

    SetUploadHeaders(immediate->request, upload);
    m_ExpiredDropped = 0;
    Mutex::AutoLock lock(m_ImmediateMutex); // the upload may end before this function does
    if (upload.eventCount != 0 && SendAttempt(immediate->request, *immediate, 1, kUploadIsOpen))
        m_ImmediateUploads.push_back(immediate);
    else
        delete immediate;
}

/// Takes an upload out of the list. If it was there, it is the caller's from then on.
bool EventDispatcher::TakeImmediateUpload(ImmediateUpload& upload)
{
    Mutex::AutoLock lock(m_ImmediateMutex);
    return erase(m_ImmediateUploads, &upload) != 0;
}

// --- Statistics ---

void EventDispatcher::WriteStatistics(JSONWrite& parameters) const
{
    const auto writeAnswers = [&](const char* name, uint32_t AnswerTimes::*value)
    {
        parameters.BeginField(name);
        for (const auto& [status, times] : m_Answers)
            parameters.Transfer(times.*value, core::UnsignedIntToString(status).c_str());
        parameters.EndField();
    };
    parameters.Transfer(m_Counts.foundPastContainers, "found_past_containers");
    parameters.Transfer(m_Counts.receivedRecentContainers, "received_recent_containers");
    parameters.Transfer(m_Counts.dispatchedBytes, "dispatched_bytes");
    parameters.Transfer(m_Counts.minDispatchedBytes, "min_dispatched_bytes");
    parameters.Transfer(m_Counts.maxDispatchedBytes, "max_dispatched_bytes");
    parameters.Transfer(m_Counts.dispatchedEvents, "dispatched_events");
    parameters.Transfer(m_Counts.minDispatchedEvents, "min_dispatched_events");
    parameters.Transfer(m_Counts.maxDispatchedEvents, "max_dispatched_events");
    parameters.Transfer(m_Counts.dispatchedContainers, "dispatched_containers");
    parameters.Transfer(m_Counts.dispatchedSessions, "dispatched_sessions");
    parameters.Transfer(m_Counts.maxRetries, "max_retries");
    parameters.Transfer(m_Counts.sessions, "sessions");
    parameters.Transfer(m_Counts.containers, "containers");
    parameters.Transfer(m_Counts.pastContainers, "past_containers");
    parameters.Transfer(m_Counts.recentContainers, "recent_containers");
    parameters.Transfer(m_Counts.highestPriorityContainers, "highest_priority_containers");
    parameters.Transfer(m_Counts.events, "events");
    parameters.Transfer(m_Counts.badContainers, "bad_containers");
    parameters.Transfer(m_Counts.expiredContainers, "expired_containers");
    parameters.Transfer(m_Counts.badEvents, "bad_events");
    parameters.Transfer(m_Counts.droppedBadEvents, "dropped_bad_events");
    parameters.Transfer(m_Counts.droppedContainers, "dropped_containers");
    parameters.Transfer(m_Counts.maxContinuousRequest, "max_continuous_request");
    parameters.Transfer(m_Counts.continuousLimitReached, "continuous_limit_reached");
    writeAnswers("response", &AnswerTimes::count);
    writeAnswers("min_response_in_ms", &AnswerTimes::shortest);
    writeAnswers("max_response_in_ms", &AnswerTimes::longest);
    parameters.Transfer(m_Counts.lastResponse, "last_response");
}
