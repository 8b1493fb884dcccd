#include "Modules/Director/PlayableDirector.h"
#include "Runtime/Director/DirectorManager.h"
#include "Runtime/Director/PlayableArguments.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

#define DIRECTOR "QuarnEngine.Playables.PlayableDirector"

static void BindCalls()
{
    using D = PlayableDirector;
    BindProperty<&D::GetTimeUpdateMode, &D::SetTimeUpdateMode>(DIRECTOR, "timeUpdateMode");
    BindProperty<&D::GetTime, &D::SetTime>(DIRECTOR, "time");
    BindProperty<&D::GetInitialTime, &D::SetInitialTime>(DIRECTOR, "initialTime");
    BindProperty<&D::GetDuration>(DIRECTOR, "duration");
    BindInternalCall<&D::GetWrapMode>(DIRECTOR "::GetWrapMode");
    BindInternalCall<&D::SetWrapMode>(DIRECTOR "::SetWrapMode");
    BindInternalCall<&D::GetPlayOnAwake>(DIRECTOR "::GetPlayOnAwake");
    BindInternalCall<&D::SetPlayOnAwake>(DIRECTOR "::SetPlayOnAwake");
    BindInternalCall<&D::GetPlayableAsset>(DIRECTOR "::Internal_GetPlayableAsset");
    BindInternalCall<&D::SetPlayableAsset>(DIRECTOR "::SetPlayableAsset");

    BindInternalCall<&D::Play>(DIRECTOR "::Play");
    BindInternalCall(DIRECTOR "::PlayOnFrame_Injected",
                     [](D& self, const FrameRate& frameRate, ScriptingExceptionPtr* exception)
                     { self.PlayOnFrame(frameRate, exception); });
    BindInternalCall<&D::Pause>(DIRECTOR "::Pause");
    BindInternalCall<&D::Resume>(DIRECTOR "::Resume");
    BindInternalCall<&D::Stop>(DIRECTOR "::Stop");
    BindInternalCall(DIRECTOR "::GetPlayState", [](D& self) { return int32_t(self.IsPlaying()); });
    BindInternalCall<&D::Evaluate>(DIRECTOR "::Evaluate");
    BindInternalCall<&D::EvaluateNextFrame>(DIRECTOR "::EvaluateNextFrame");
    BindInternalCall<&D::RebuildGraph>(DIRECTOR "::RebuildGraph");
    BindInternalCall<&D::GetGraphHandle>(DIRECTOR "::GetGraphHandle_Injected");
    BindInternalCall(DIRECTOR "::ProcessPendingGraphChanges", [](D&) { GetDirectorManager().ProcessCommands(); });
    BindInternalCall(DIRECTOR "::ResetFrameTiming", [] { GetDirectorManager().ResetFrameTiming(); });

    BindInternalCall<&D::GetGenericBinding>(DIRECTOR "::GetGenericBinding");
    BindInternalCall<&D::SetGenericBinding>(DIRECTOR "::Internal_SetGenericBinding");
    BindInternalCall<&D::HasGenericBinding>(DIRECTOR "::HasGenericBinding");
    BindInternalCall<&D::ClearGenericBinding>(DIRECTOR "::ClearGenericBinding");
    BindInternalCall<&D::RebindPlayableGraphOutputs>(DIRECTOR "::RebindPlayableGraphOutputs");
    BindInternalCall(DIRECTOR "::GetReferenceValue_Injected", [](D& self, const PropertyName& name, bool* isKnown)
                     { return self.GetExposedReferences().Get(name, *isKnown); });
    BindInternalCall(DIRECTOR "::SetReferenceValue_Injected", [](D& self, const PropertyName& name, Object* value)
                     { self.GetExposedReferences().Set(name, value); });
    BindInternalCall(DIRECTOR "::ClearReferenceValue_Injected",
                     [](D& self, const PropertyName& name) { self.GetExposedReferences().Clear(name); });
}

void RegisterModule_Director()
{
    static Module module{.registerInternalCalls = &BindCalls};
    ModuleCallbacks::Get().AddModule(module);
}
