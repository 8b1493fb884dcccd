#include "Modules/Video/Calls/VideoCalls.h"
#include "Modules/Video/Player/VideoManager.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Player/PlayerLoop/PlayerLoop.h"

static void BindCalls()
{
    BindVideoPlayerCalls();
    BindVideoClipCalls();
    BindVideoPlaybackCalls();
}

static void SetPaused(bool isPaused)
{
    GetVideoManager().SetPaused(isPaused);
}

static void Initialize()
{
    GlobalCallbacks::Get().pauseChanged.Register(&SetPaused);
    SetPlayerLoopStep(PlayerLoopSystem::PreUpdate_UpdateVideo, [] { GetVideoManager().Update(); });
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_UpdateVideo,
                      []
                      {
                          if (WillCurrentFrameRender() && GetGfxDevice()->IsReadyToRender())
                              GetVideoManager().RenderAll();
                      });
}

static void Cleanup()
{
    GlobalCallbacks::Get().pauseChanged.Unregister(&SetPaused);
    SetPlayerLoopStep(PlayerLoopSystem::PreUpdate_UpdateVideo, nullptr);
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_UpdateVideo, nullptr);
}

void RegisterModule_Video()
{
    static Module module{.registerInternalCalls = &BindCalls, .initialize = &Initialize, .cleanup = &Cleanup};
    ModuleCallbacks::Get().AddModule(module);
}
