#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Jobs/JobQueue.h"
#include "Runtime/Threads/Mutex.h"

#include <curl/curl.h>

/// A transfer that a loop moves. Curl's own callbacks run on the loop's thread, as do the functions below.
class CurlTransfer
{
public:
    virtual CURL* GetHandle() const = 0;
    virtual bool IsAborted() const = 0;
    virtual void OnRound() {}              ///< called again and again
    virtual void End(CURLcode result) = 0; ///< called when the loop has forgotten the transfer

protected:
    ~CurlTransfer() = default;
};

/// Moves the data of all transfers. It is one background job, which runs as long as there are any.
class CurlMultiLoop
{
public:
    /// Returns the loop of all web requests.
    static CurlMultiLoop& Get();

    /// Adds a transfer, which is told when it has ended. Returns false if it has been aborted already. Any thread may
    /// call it.
    bool Add(CurlTransfer& transfer);
    /// Wakes the loop when a transfer has a reason to go on. Any thread may call it.
    void WakeUp();

    /// Waits until nobody transfers any more. The loop's own thread must not call it.
    void WaitUntilIdle();
    /// Call this when no transfer is left.
    void Stop();
    /// Returns a job that is done when the loop is idle.
    JobFence GetJob();

private:
    void Run();
    void EndFinishedTransfers();
    void EndAll(CURLMcode error);

    Mutex m_Mutex; // guards the next four. Never held while a transfer is told something.
    CURLM* m_Multi = nullptr;
    bool m_IsRunning = false;
    JobFence m_Job;
    dynamic_array<CurlTransfer*> m_Pending{kMemWebRequest};
    dynamic_array<CurlTransfer*> m_Active{kMemWebRequest}; // only the job uses these
};
