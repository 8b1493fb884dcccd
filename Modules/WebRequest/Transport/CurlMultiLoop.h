#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Jobs/JobQueue.h"
#include "Runtime/Threads/Mutex.h"

#include <curl/curl.h>

/// A transfer that a loop moves. Curl's own callbacks run on the loop's thread, as do the functions that follow.
class CurlTransfer
{
public:
    virtual CURL* GetHandle() const = 0;
    virtual bool IsAborted() const = 0;
    virtual void OnRound() {}              ///< again and again
    virtual void End(CURLcode result) = 0; ///< the loop has forgotten it

protected:
    ~CurlTransfer() = default;
};

/// Moves data, in one background job that runs as long as there are any.
class CurlMultiLoop
{
public:
    /// The loop of all web requests.
    static CurlMultiLoop& Get();

    /// The transfer is told when it has ended. False when it has been aborted already. Any thread.
    bool Add(CurlTransfer& transfer);
    /// Wakes the loop when a transfer has a reason to go on. Any thread may call it.
    void WakeUp();

    /// Waits until nobody transfers any more. Not to be called from the loop's own thread.
    void WaitUntilIdle();
    /// When no transfer is left.
    void Stop();
    /// Is done when the loop is idle.
    JobFence GetJob();

private:
    void Run();
    void EndFinishedTransfers();
    void EndAll(CURLMcode error);

    Mutex m_Mutex; // guards the next four; never held while a transfer is told
    CURLM* m_Multi = nullptr;
    bool m_IsRunning = false;
    JobFence m_Job;
    dynamic_array<CurlTransfer*> m_Pending{kMemWebRequest};
    dynamic_array<CurlTransfer*> m_Active{kMemWebRequest}; // the job's own
};
