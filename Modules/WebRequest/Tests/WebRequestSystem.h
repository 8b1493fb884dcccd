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
    }

    static void RunFrame()
    {
        GetBackgroundJobQueue()->ExecuteMainThreadTasks();
        WebRequestManager::Get().UpdateHandlers();
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    static void Finish(const QuarnWebRequest& request)
    {
        while (!request.IsDone())
            RunFrame();
    }

    CapturedLog log;
};
