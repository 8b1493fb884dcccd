#include "Modules/Video/Calls/VideoCalls.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

void RegisterModule_Video()
{
    static Module module{.registerInternalCalls = &BindVideoPlaybackCalls};
    ModuleCallbacks::Get().AddModule(module);
}
