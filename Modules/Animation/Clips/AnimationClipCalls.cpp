#include "Modules/Animation/AnimationCalls.h"
#include "Modules/Animation/AnimationScriptingClasses.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Modules/Animation/Legacy/ClipSampling.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Mono/MonoScriptManager.h"

#define CLIP "QuarnEngine.AnimationClip"
#define MOTION "QuarnEngine.Motion"

static void SetClipCurve(AnimationClip& clip, Required<core::string, "relativePath"> path,
                         Required<ScriptingObjectPtr, "type"> type, Required<core::string, "propertyName"> property,
                         Held<AnimationCurve> curve)
{
    const ScriptingClassPtr scriptClass = scripting_class_from_system_type(type);
    const NativeTypeRecord* nativeType = NativeTypeForScriptingClass(scriptClass);
    PPtr<MonoScript> script;
    if (nativeType == &MonoBehaviour::GetClassType())
    {
        script = GetMonoScriptManager().FindMonoScriptForClass(scriptClass);
        if (!script.GetInstanceID())
            return LogError("The script class couldn't be found");
    }
    clip.SetCurve(path, nativeType, script, property, curve);
}

static void SetClipEvents(AnimationClip& clip, ScriptingArrayPtr scriptEvents, ScriptingExceptionPtr* exception)
{
    dynamic_array<AnimationEvent> events(kMemTempAlloc);
    for (uint32_t i = 0; i < GetScriptingArrayLength(scriptEvents); ++i)
    {
        const ScriptingObjectPtr event = GetScriptingArrayElement(scriptEvents, i);
        if (!event)
        {
            *exception = CreateNullReferenceExceptionFormat("Element %u is null", i);
            return;
        }
        events.push_back(AnimationEventFromScript(event));
    }
    clip.SetEvents(events);
}

static ScriptingArrayPtr GetClipEvents(AnimationClip& clip)
{
    const dynamic_array<AnimationEvent>& events = clip.GetEvents();
    const ScriptingArrayPtr scriptEvents =
        scripting_array_new(GetAnimationScriptingClasses().animationEvent, events.size());
    for (size_t i = 0; i < events.size(); ++i)
        SetScriptingArrayElement(scriptEvents, uint32_t(i), AnimationEventToScript(events[i]));
    return scriptEvents;
}

void BindAnimationClipCalls()
{
    BindInternalCall<&CreateObjectForScript<AnimationClip>>(CLIP "::Internal_CreateAnimationClip");
    BindInternalCall(CLIP "::SampleAnimation",
                     [](Required<GameObject, "go"> gameObject, Required<AnimationClip, "clip"> clip, float time,
                        int32_t wrapMode) { SampleAnimation(gameObject, clip, wrapMode, time); });
    BindProperty<&AnimationClip::GetLength>(CLIP, "length");
    BindProperty<&AnimationClip::GetStartTime>(CLIP, "startTime");
    BindProperty<&AnimationClip::GetLength>(CLIP, "stopTime");
    BindProperty<&AnimationClip::GetSampleRate, &AnimationClip::SetSampleRate>(CLIP, "frameRate");
    BindInternalCall<&SetClipCurve>(CLIP "::SetCurve");
    BindInternalCall<&AnimationClip::EnsureQuaternionContinuity>(CLIP "::EnsureQuaternionContinuity");
    BindInternalCall<&AnimationClip::ClearCurves>(CLIP "::ClearCurves");
    BindProperty<&AnimationClip::GetWrapMode, &AnimationClip::SetWrapMode>(CLIP, "wrapMode");
    BindProperty<&AnimationClip::GetLocalBounds, &AnimationClip::SetLocalBounds>(CLIP, "localBounds");
    BindProperty<&AnimationClip::IsLegacy, &AnimationClip::SetLegacy>(CLIP, "legacy");
    BindProperty<&AnimationClip::IsHumanMotion>(CLIP, "humanMotion");
    BindProperty<&AnimationClip::IsEmpty>(CLIP, "empty");
    BindProperty<&AnimationClip::HasGenericRootTransform>(CLIP, "hasGenericRootTransform");
    BindProperty<&AnimationClip::HasMotionFloatCurves>(CLIP, "hasMotionFloatCurves");
    BindProperty<&AnimationClip::HasMotionCurves>(CLIP, "hasMotionCurves");
    BindProperty<&AnimationClip::HasRootCurves>(CLIP, "hasRootCurves");
    BindProperty<&AnimationClip::HasRootMotion>(CLIP, "hasRootMotion");
    BindInternalCall(CLIP "::AddEventInternal", [](AnimationClip& clip, Required<ScriptingObjectPtr, "evt"> event)
                     { clip.AddEvent(AnimationEventFromScript(event)); });
    BindInternalCall<&SetClipEvents>(CLIP "::SetEventsInternal");
    BindInternalCall<&GetClipEvents>(CLIP "::GetEventsInternal");

    BindProperty<&Motion::GetDuration>(MOTION, "averageDuration");
    BindProperty<&Motion::GetAverageAngularSpeed>(MOTION, "averageAngularSpeed");
    BindProperty<&Motion::GetAverageSpeed>(MOTION, "averageSpeed");
    BindProperty<&Motion::GetApparentSpeed>(MOTION, "apparentSpeed");
    BindProperty<&Motion::IsLooping>(MOTION, "isLooping");
    BindProperty<&Motion::IsLegacy>(MOTION, "legacy");
    BindProperty<&Motion::IsHumanMotion>(MOTION, "isHumanMotion");
}
