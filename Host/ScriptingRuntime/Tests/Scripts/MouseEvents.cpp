/*
 * Registers a script class whose one static method does nothing but log the flag it was called
 * with.
 */
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

static void DoSendMouseEvents(int32_t skipRenderTextureCameras)
{
    Debug::Log("mouse events, " + std::to_string(skipRenderTextureCameras));
}

static const auto s_SendMouseEvents = Class<void>("QuarnEngine.SendMouseEvents", "QuarnEngine.InputLegacyModule.dll")
                                          .StaticMethod("DoSendMouseEvents", &DoSendMouseEvents);
