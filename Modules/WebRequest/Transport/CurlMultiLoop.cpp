#include "Modules/WebRequest/Transport/CurlMultiLoop.h"

#include "Modules/WebRequest/Transport/FollowUpJobs.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Threads/Thread.h"

CurlMultiLoop& CurlMultiLoop::Get()
{
    static CurlMultiLoop s_Loop;
    return s_Loop;
}

bool CurlMultiLoop::Add(CurlTransfer& transfer)
{
    Mutex::AutoLock lock(m_Mutex);
    if (transfer.IsAborted())
        return false;
    if (!m_Multi)
        m_Multi = curl_multi_init();
    m_Pending.push_back(&transfer);
    if (m_IsRunning)
    {
        curl_multi_wakeup(m_Multi);
        return true;
    }
    m_IsRunning = true;
    m_Job = ScheduleFollowUp([](void* self) { static_cast<CurlMultiLoop*>(self)->Run(); }, this);
    return true;
}

void CurlMultiLoop::WakeUp()
{
    Mutex::AutoLock lock(m_Mutex);
    if (m_IsRunning)
        curl_multi_wakeup(m_Multi);
}

JobFence CurlMultiLoop::GetJob()
{
    Mutex::AutoLock lock(m_Mutex);
    return m_Job;
}

void CurlMultiLoop::WaitUntilIdle()
{
    const auto isRunning = [this]
    {
        Mutex::AutoLock lock(m_Mutex);
        return m_IsRunning;
    };
    while (isRunning())
        Thread::Sleep(0.005);
}

void CurlMultiLoop::Stop()
{
    WaitUntilIdle();
    Mutex::AutoLock lock(m_Mutex);
    curl_multi_cleanup(m_Multi);
    m_Multi = nullptr;
}

void CurlMultiLoop::Run()
{
    constexpr int kLongestWaitMsec = 10; // aborts are noticed between two waits
    for (;;)
    {
        dynamic_array<CurlTransfer*> added(kMemWebRequest);
        {
            Mutex::AutoLock lock(m_Mutex);
            if (m_Pending.empty() && m_Active.empty())
            {
                m_IsRunning = false;
                return;
            }
            added.swap(m_Pending);
        }
        ReleaseFollowUps(); // of transfers that have ended
        for (CurlTransfer* const transfer : added)
            if (curl_multi_add_handle(m_Multi, transfer->GetHandle()) == CURLM_OK)
                m_Active.push_back(transfer);
            else
                transfer->End(CURLE_FAILED_INIT);
        for (CurlTransfer* const transfer : m_Active)
            transfer->OnRound();

        int runningCount = 0;
        const CURLMcode error = curl_multi_perform(m_Multi, &runningCount);
        if (error > CURLM_OK)
            EndAll(error);
        EndFinishedTransfers();
        if (runningCount > 0)
            curl_multi_poll(m_Multi, nullptr, 0, kLongestWaitMsec, nullptr);
    }
}

void CurlMultiLoop::EndFinishedTransfers()
{
    int leftCount = 0;
    while (const CURLMsg* const message = curl_multi_info_read(m_Multi, &leftCount))
    {
        if (message->msg != CURLMSG_DONE)
            continue;
        const CURLcode result = message->data.result;
        CURL* const handle = message->easy_handle;
        CurlTransfer* transfer = nullptr;
        curl_easy_getinfo(handle, CURLINFO_PRIVATE, &transfer);
        curl_multi_remove_handle(m_Multi, handle); // frees the message, too
        erase_swap_back(m_Active, transfer);
        transfer->End(result);
    }
}

/// Curl itself has failed. Starts over, without the present transfers.
void CurlMultiLoop::EndAll(CURLMcode error)
{
    switch (error)
    {
    case CURLM_BAD_EASY_HANDLE:
        LogError("Download failed (bad easy handle). Please report a bug to Quarn.");
        return; // the other transfers go on
    case CURLM_OUT_OF_MEMORY:
        break;
    case CURLM_INTERNAL_ERROR:
        LogError("Downloads failed. Internal libcurl error.");
        break;
    case CURLM_BAD_HANDLE:
    case CURLM_BAD_SOCKET:
    case CURLM_UNKNOWN_OPTION:
    case CURLM_ADDED_ALREADY:
        LogError("Downloads failed. Please report a bug to Quarn.");
        break;
    default:
        LogError("Downloads failed. Unknown CURLMcode: %d.\n", error);
    }

    dynamic_array<CurlTransfer*> ended(kMemWebRequest);
    ended.swap(m_Active);
    {
        Mutex::AutoLock lock(m_Mutex);
        if (error != CURLM_BAD_HANDLE)
        {
            for (CurlTransfer* const transfer : ended)
                curl_multi_remove_handle(m_Multi, transfer->GetHandle());
            curl_multi_cleanup(m_Multi);
        }
        m_Multi = curl_multi_init();
    }
    for (CurlTransfer* const transfer : ended)
        transfer->End(error == CURLM_OUT_OF_MEMORY ? CURLE_OUT_OF_MEMORY : CURLE_UNRECOVERABLE_POLL);
}
