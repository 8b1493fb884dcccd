#pragma once

#include "Modules/WebRequest/Handlers/DownloadHandlerScript.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Threads/Mutex.h"

class QuarnWebRequest;

/// Knows all web requests, so that none outlives the engine, and the download handlers whose scripts want to be told of
/// new data.
class WebRequestManager
{
public:
    static WebRequestManager& Get();

    // These are for the main thread.
    void Initialize();
    void Shutdown();
    /// Ends all requests. Nothing is transferred afterwards.
    void AbortAll();
    void UpdateHandlers();

    // Any thread may call these.
    void AddRequest(QuarnWebRequest& request);
    void RemoveRequest(QuarnWebRequest& request); ///< call it before the request is gone
    void AddHandler(DownloadHandlerScript& handler);

private:
    bool m_IsInitialized = false;
    Mutex m_RequestsMutex;
    dynamic_array<QuarnWebRequest*> m_Requests{kMemWebRequest};
    Mutex m_HandlersMutex;
    dynamic_array<SharedObjectRef<DownloadHandlerScript>> m_Handlers{kMemWebRequest};
};
