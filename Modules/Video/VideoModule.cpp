#include "Modules/Video/Calls/VideoCalls.h"
#include "Modules/Video/VideoMedia.h"
#include "Modules/Video/WebM/VP8VideoMedia.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

static void Initialize()
{
    SetVideoMediaFactory(kVideoMediaWebM,
                         []() -> std::unique_ptr<VideoMedia> { return std::make_unique<VP8VideoMedia>(); });
}

void RegisterModule_Video()
{
    static Module module{.registerInternalCalls = &BindVideoPlaybackCalls, .initialize = &Initialize};
    ModuleCallbacks::Get().AddModule(module);
}
