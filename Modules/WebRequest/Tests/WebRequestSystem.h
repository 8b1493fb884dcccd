#pragma once

#include "Modules/WebRequest/QuarnWebRequest.h"
#include "Modules/WebRequest/WebRequestManager.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/WebServer/WebServer.h"

#include <thread>

/// Web requests, and what the player does for them in each frame.
struct WebRequestSystem : JobThreads, ScriptingSystem
{
    WebRequestSystem()
    {
        SetManagerPtrInContext(kPlayerSettings, MakeObject<PlayerSettings>());
        WebRequestManager::Get().Initialize();
    }
    ~WebRequestSystem()
    {
        WebRequestManager::Get().Shutdown();
        GetBackgroundJobQueue()->CompleteAllJobs();
        GetBackgroundJobQueue()->ExecuteMainThreadTasks(); // what has ended lets go of its files
    }

    static void RunFrame()
    {
        GetBackgroundJobQueue()->ExecuteMainThreadTasks();
        WebRequestManager::Get().UpdateHandlers();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    /// Makes a request that keeps its data in memory.
    static SharedObjectRef<QuarnWebRequest> MakeRequest(const std::string& url,
                                                        QuarnWebRequest::Method method = QuarnWebRequest::kGet)
    {
        QuarnWebRequest* const created = QuarnWebRequest::Create();
        const SharedObjectRef<QuarnWebRequest> request(created);
        created->Release();
        auto* const buffer = NewWithLabel<DownloadHandlerBuffer>(kMemWebRequest, kMemWebRequest);
        request->SetURL(url);
        request->SetMethod(method);
        request->SetDownloadHandler(buffer);
        buffer->Release();
        return request;
    }
    static void Finish(const QuarnWebRequest& request)
    {
        while (!request.IsDone())
            RunFrame();
    }
    /// Sends it and waits.
    static WebError Send(QuarnWebRequest& request)
    {
        request.Begin();
        Finish(request);
        return request.GetError();
    }
    static std::string GetText(const QuarnWebRequest& request)
    {
        DownloadHandler& handler = *request.GetDownloadHandler();
        return {reinterpret_cast<const char*>(handler.GetData()), handler.GetDataLength()};
    }

    CapturedLog log;
};
