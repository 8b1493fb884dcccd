#pragma once

#include "Modules/Analytics/Upload/EventDispatcher.h"
#include "Modules/Analytics/Upload/EventQueue.h"

/// Is told of the server and the dispatcher, on threads of their own.
class CloudEventServiceListener
{
public:
    /// Called when the request for the configuration is over. With an answer that is whole and good, its file is a new
    /// one. The status is 0 when there was no answer.
    virtual void OnConfigResponse(uint32_t status) = 0;
    /// Called when the statistics are about to end. It is the last moment for an event about them. Returns true if
    /// there is one.
    virtual bool OnDispatcherStopping() = 0;

protected:
    ~CloudEventServiceListener() = default;
};

/// Stores and sends events, and fetches the configuration:
///
///     service.SetUp(appId, 0, &listener);
///     service.BeginQueue(header, 300, 300);
///     service.Configure(dispatchConfig);
///     service.PostEvent(std::move(event));
///     ...
///     service.Shutdown();                     // what hasn't been sent by then, the next run sends
///
/// The folder of the statistics is "Quarn/<app id>/Analytics" among the user's files for the game. Main thread, but for
/// what says otherwise.
class CloudEventService final : CloudWebRequestListener, EventDispatcherListener
{
public:
    enum ClearFlags : uint32_t
    {
        kClearArchive = 1,
        kClearAll = 2
    };

    CloudEventService();
    ~CloudEventService() { Shutdown(); }

    /// Returns false if it has been called already. `clearFlags` says what to delete of what earlier runs have left.
    bool SetUp(core::string_ref appId, uint32_t clearFlags, CloudEventServiceListener* listener);
    bool IsSetUp() const { return m_IsSetUp; } ///< any thread may call it
    /// Waits for what is being sent, for one second at most. Returns false if there is nothing to end.
    bool Shutdown();
    void Update(); ///< called every frame

    // These are for sending.
    void Configure(const DispatchConfig& config);
    void Suspend();
    void ResetRetryWait();

    // These are for events.
    void BeginQueue(core::string_ref sessionHeader, uint32_t maxEvents, uint32_t timeout);
    void PauseQueue();
    void StopQueue();
    void SetSessionHeader(core::string_ref sessionHeader);
    /// Adds an event. Returns false if the queue is stopped, unless the event skips waiting. Any thread may call it.
    bool PostEvent(QueuedEvent event);
    /// Sends all events that there are. Any thread may call it.
    bool ForceFlush();

    /// Any thread, one at a time. The answer goes into the file of that name. A request that is under way is given up.
    bool SendConfigRequest(core::string_ref fileName, core::string_ref url, core::string_ref body);
    /// Runs a function on the thread that handles files and events. Any thread may call it.
    template <class Function>
    bool Run(Function function)
    {
        return m_Jobs.Run(std::move(function));
    }

    // These are for small files in the folder. They change as a whole, or not at all.
    bool WriteFile(core::string_ref fileName, core::string_ref content) const;
    /// Returns false also if the file is empty.
    bool ReadFile(core::string_ref fileName, core::string& content) const;

    /// Called on the dispatcher's thread.
    void WriteStatistics(JSONWrite& parameters) const;

private:
    enum QueueState : uint32_t
    {
        kQueueNotSetUp,
        kQueueRunning,
        kQueuePaused,
        kQueueStopped
    };

    void OnTransferFinished(uint32_t status, bool hasFailed) override;
    bool OnDispatcherStopping() override { return m_Listener->OnDispatcherStopping(); }
    core::string GetPath(core::string_ref fileName) const;

    CloudEventServiceListener* m_Listener = nullptr;
    std::atomic<bool> m_IsSetUp{false};
    std::atomic<QueueState> m_QueueState{kQueueNotSetUp};
    core::string m_DataFolder;

    CloudJobs m_Jobs;
    EventDispatcher m_Dispatcher{m_Jobs};
    EventQueue m_Queue{m_Dispatcher};

    // These belong to the request for the configuration.
    Mutex m_ConfigMutex; // held while a request is made or ended
    CloudWebRequest m_ConfigRequest;
    core::string m_ConfigFile;
    uint64_t m_ConfigStart = 0;
    std::atomic<uint32_t> m_ConfigResponse{0};
    std::atomic<uint64_t> m_ConfigTime{0};
};
