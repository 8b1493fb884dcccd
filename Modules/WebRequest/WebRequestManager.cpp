/*
 * Tracks the live requests and the script download handlers, each list behind its own mutex, and
 * ties both to the lifetime of the HTTP library. Requests are listed as raw pointers, while
 * handlers are held by reference until their update returns true. Initialize has to come before
 * the first request, and Shutdown aborts what still runs before it releases the library.
 */
#include "Modules/WebRequest/WebRequestManager.h"

#include "Modules/WebRequest/QuarnWebRequest.h"
#include "Modules/WebRequest/Transport/CurlMultiLoop.h"
#include "Modules/WebRequest/Transport/HttpLibrary.h"
#include "Runtime/Logging/LogEntry.h"

#include <utility>

WebRequestManager& WebRequestManager::Get()
{
    static WebRequestManager& s_Manager = *new WebRequestManager; // never destroyed: requests may outlive statics
    return s_Manager;
}

void WebRequestManager::Initialize()
{
    if (!std::exchange(m_IsInitialized, true))
        AcquireHttpLibrary();
}

void WebRequestManager::Shutdown()
{
    if (!std::exchange(m_IsInitialized, false))
        return;
    AbortAll();
    {
        Mutex::AutoLock lock(m_HandlersMutex);
        m_Handlers.clear();
    }
    ReleaseHttpLibrary();
}

void WebRequestManager::AbortAll()
{
    {
        Mutex::AutoLock lock(m_RequestsMutex);
        // RemoveRequest needs the same mutex, so no request can leave the list on another thread
        // during this loop.
        for (QuarnWebRequest* const request : m_Requests)
            if (request->GetState() == QuarnWebRequest::kExecuting)
                request->Abort();
    }
    // Waits outside the lock, so a request that ends on another thread can still get through
    // RemoveRequest.
    CurlMultiLoop::Get().WaitUntilIdle();
}

void WebRequestManager::AddRequest(QuarnWebRequest& request)
{
    if (!m_IsInitialized)
        LogError("Cannot create web request without initializing the system");
    Mutex::AutoLock lock(m_RequestsMutex);
    m_Requests.push_back(&request);
}

void WebRequestManager::RemoveRequest(QuarnWebRequest& request)
{
    Mutex::AutoLock lock(m_RequestsMutex);
    erase_swap_back(m_Requests, &request);
}

void WebRequestManager::AddHandler(DownloadHandlerScript& handler)
{
    Mutex::AutoLock lock(m_HandlersMutex);
    m_Handlers.emplace_back(&handler);
}

void WebRequestManager::UpdateHandlers()
{
    dynamic_array<SharedObjectRef<DownloadHandlerScript>> handlers(kMemWebRequest); // scripts may add others meanwhile
    {
        Mutex::AutoLock lock(m_HandlersMutex);
        handlers.swap(m_Handlers);
    }
    // A handler that returns false is listed again for the next call. AddHandler takes a new
    // reference before the local one is dropped.
    for (SharedObjectRef<DownloadHandlerScript>& handler : handlers)
        if (!handler->UpdateOnMainThread())
            AddHandler(*handler);
}
