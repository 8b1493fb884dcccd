#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Threads/Mutex.h"

#include <curl/curl.h>

class TransportCurl;

/// Moves the data of all web requests, in one background job that runs as long as there are any.
class CurlMultiLoop
{
public:
    static CurlMultiLoop& Get();

    /// The transport's request is told when the hop has ended. False when it has been aborted already. Any thread.
    bool Add(TransportCurl& transport);

    /// Until nobody transfers any more. Not from the loop's own thread.
    void WaitUntilIdle();
    /// When no transport is left.
    void Stop();

private:
    void Run();
    void EndFinishedTransfers();
    void EndAll(CURLMcode error);

    Mutex m_Mutex; // guards the next three; never held while a request is told
    CURLM* m_Multi = nullptr;
    bool m_IsRunning = false;
    dynamic_array<TransportCurl*> m_Pending{kMemWebRequest};
    dynamic_array<TransportCurl*> m_Active{kMemWebRequest}; // the job's own
};
