#pragma once

#include "Modules/Analytics/Upload/CloudJobs.h"
#include "Modules/Analytics/Upload/CloudWebRequest.h"
#include "Modules/Analytics/Upload/EventContainer.h"
#include "Modules/Analytics/Upload/EventUpload.h"

#include <deque>
#include <map>
#include <optional>

class JSONWrite;

/// Answers the dispatcher's questions, on its thread.
class EventDispatcherListener
{
public:
    /// Called once, before the dispatcher stops. Returns true if there are more events to come.
    virtual bool OnDispatcherStopping() = 0;

protected:
    ~EventDispatcherListener() = default;
};

/// Sends what lies in containers, one upload after the other: first those of high priority, then what earlier runs have
/// left in the archive, the oldest first, then those of this run. What a server has answered is deleted. After a
/// failure it waits, and tries again.
///
/// All of it runs as work of CloudJobs, but for what says otherwise.
class EventDispatcher final : CloudWebRequestListener
{
public:
    explicit EventDispatcher(CloudJobs& jobs) : m_Jobs(jobs) {}
    ~EventDispatcher(); ///< call it when there is no more work

    /// Starts over: suspended, and without events in memory. Events that haven't been sent lie in the archive.
    void Reset(core::string_ref archiveFolder, EventDispatcherListener* listener);
    void Start(const DispatchConfig& config);
    /// Stops trying again: what waits for that is tried at once, and nothing after that.
    void Suspend();
    /// Ends when the present upload has ended.
    void Stop();
    /// Ends at once. Don't call it while there is work.
    void Abort();
    /// Any thread may call it.
    bool HasStopped() const { return m_Step == kStopped; }

    /// Makes everything that waits after a failure wait again for the shortest time.
    void ResetRetryWait();

    /// Called with the name of a container that is still being filled, though it lies in the archive already.
    void ContainerOpened(const core::string& name) { m_OpenContainer = name; }
    /// Called with a full container. Its events lie in the archive, unless they are of a kind that never does.
    void PostContainer(EventContainer&& container);

    /// Called every frame, on the main thread.
    void Update(uint32_t now);

    void WriteStatistics(JSONWrite& parameters) const;

private:
    enum Mode : uint32_t
    {
        kModeStopped = 0,
        kModeRunning = 1,
        kModeSuspended = 3
    };
    enum ScanState : uint32_t
    {
        kScanNotStarted = 0,
        kScanning = 1,
        kScanDone = 2
    };
    enum StepState : uint32_t
    {
        kIdle = 0,
        kSending = 1,
        kWaiting = 2,
        kHalted = 3,
        kStopped = 4
    };
    enum Answer : uint32_t
    {
        kNoAnswer = 0,
        kAccepted = 1,
        kFailed = 2
    };
    enum Source : uint32_t
    {
        kFromHighPriority,
        kFromArchive,
        kFromRecent
    };
    class ImmediateUpload;
    friend class ImmediateUpload;

    struct AnswerTimes
    {
        uint32_t count = 0;
        uint32_t shortest = 0; ///< milliseconds. 0: there was no answer yet.
        uint32_t longest = 0;
    };

    void Step();
    StepState StepOn();
    StepState SendNext(uint32_t expiredCount = 0);
    StepState Resend();
    StepState WaitToRetry();
    StepState Send();
    bool SendAttempt(CloudWebRequest& request, CloudWebRequestListener& listener, uint32_t attempt,
                     uint32_t uploadState);
    void OnTransferFinished(uint32_t status, bool hasFailed) override; ///< called on a thread of the web requests
    void OnAnswer(uint32_t status, bool hasFailed, uint64_t time);
    void OnUploadSucceeded();
    void SetUploadHeaders(CloudWebRequest& request, const EventUpload& upload);
    void CountDispatched(uint32_t events, uint64_t bytes);

    void BuildUpload();
    void FindNextContainer();
    bool TakeNextName(core::string& name);
    void ScanArchive();
    void CountContainer();
    void RetireContainer(const core::string& name);
    bool IsExpired(const core::string& name) const;

    void SendImmediately(EventContainer& container);
    bool TakeImmediateUpload(ImmediateUpload& upload);

    CloudJobs& m_Jobs;
    EventDispatcherListener* m_Listener = nullptr;
    std::optional<DispatchConfig> m_Config; // empty until the dispatcher is started
    core::string m_ArchiveFolder;

    Mode m_Mode = kModeStopped;
    std::atomic<StepState> m_Step{kIdle};
    bool m_IsListenerAsked = false;

    // These belong to the upload that is being sent.
    EventUpload m_Upload;
    Answer m_Answer = kNoAnswer;
    uint32_t m_AttemptCount = 0;
    uint64_t m_RequestStart = 0;
    dynamic_array<core::string> m_InRequest; // containers that are empty after it
    CloudWebRequest m_Request;

    // The next events come from these.
    std::optional<EventContainer> m_Current; // the rest of it goes into the next upload
    Source m_CurrentSource = kFromRecent;
    ScanState m_ScanState = kScanNotStarted;
    core::string m_OpenContainer;
    std::deque<core::string> m_HighPriority;
    std::deque<core::string> m_Archive;
    std::deque<core::string> m_Recent;

    // These are for waiting.
    size_t m_RetryIndex = 0;
    std::atomic<uint32_t> m_WaitEnd{0}; // in whole seconds since the engine started; 0: doesn't wait
    uint32_t m_ContinuousCount = 0;

    Mutex m_ImmediateMutex; // guards the list, whose requests belong to the thread that takes them out
    dynamic_array<ImmediateUpload*> m_ImmediateUploads;

    // These are for the statistics.
    uint32_t m_LastSeenSession = 0;
    uint32_t m_LastDispatchedSession = 0;
    uint32_t m_ExpiredDropped = 0; // since the last upload, which told of earlier ones
    struct Counts
    {
        uint32_t foundPastContainers = 0;
        uint32_t receivedRecentContainers = 0;
        uint32_t dispatchedEvents = 0;
        uint32_t minDispatchedEvents = 0;
        uint32_t maxDispatchedEvents = 0;
        uint64_t dispatchedBytes = 0;
        uint64_t minDispatchedBytes = 0;
        uint64_t maxDispatchedBytes = 0;
        uint32_t dispatchedContainers = 0;
        uint32_t dispatchedSessions = 0;
        uint32_t maxRetries = 0;
        uint32_t sessions = 0;
        uint32_t containers = 0;
        uint32_t pastContainers = 0;
        uint32_t recentContainers = 0;
        uint32_t highestPriorityContainers = 0;
        uint32_t events = 0;
        uint32_t badContainers = 0;
        uint32_t expiredContainers = 0;
        uint32_t badEvents = 0;
        uint32_t droppedBadEvents = 0;
        uint32_t droppedContainers = 0;
        uint32_t maxContinuousRequest = 0;
        uint32_t continuousLimitReached = 0;
        uint32_t lastResponse = 0;
    } m_Counts;
    std::map<uint32_t, AnswerTimes> m_Answers; // by status; for the whole run
};
