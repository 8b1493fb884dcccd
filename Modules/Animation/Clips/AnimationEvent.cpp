#include "Modules/Animation/Clips/AnimationEvent.h"

#include "Modules/Animation/AnimationScriptingClasses.h"
#include "Modules/Animation/Clips/AnimatorInfo.h"
#include "Modules/Animation/Legacy/AnimationState.h"
#include "Runtime/BaseClasses/DestructionBan.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Coroutine.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/ScriptMethodCall.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"

namespace
{
enum Source : int32_t
{
    kNoSource,
    kLegacySource,
    kAnimatorSource
};

/// The fields of a script's event.
struct ScriptEvent
{
    float time;
    ScriptingStringPtr functionName;
    ScriptingStringPtr stringParameter;
    ScriptingObjectPtr objectReferenceParameter;
    float floatParameter;
    int32_t intParameter;
    int32_t messageOptions;
    int32_t source;
    ScriptingObjectPtr stateSender;
    AnimatorStateInfo animatorStateInfo;
    AnimatorClipInfo animatorClipInfo;
};

/// Adds the object that the event carries, null when there is none. Returns false when the method doesn't take it.
bool AddObjectArgument(const AnimationEvent& event, ScriptingClassPtr parameterClass, const core::string& className,
                       ScriptingInvocation& invocation)
{
    Object* const object = event.objectReferenceParameter;
    if (const auto* script = dynamic_object_cast<MonoBehaviour>(object); script && !script->GetScriptClass())
    {
        LogErrorObject(object->GetInstanceID(),
                       "Failed to pass parameter of type %s to method %s.%s: %s is not a valid script.",
                       object->GetName(), className.c_str(), event.functionName.c_str(), object->GetName());
        return false;
    }
    if (object && !scripting_class_is_subclass_of(GetScriptingClassOfObject(*object), parameterClass))
        return false;
    invocation.AddObject(GetOrCreateScriptingWrapper(object));
    return true;
}

/// Adds the argument of a method that has one parameter.
bool AddArgument(const AnimationEvent& event, const AnimationEventSender& sender, const core::string& className,
                 ScriptingInvocation& invocation)
{
    const CommonScriptingClasses& common = GetCommonScriptingClasses();
    const ScriptingClassPtr parameterClass =
        scripting_class_from_type(scripting_method_get_param(invocation.method, 0));
    if (parameterClass == common.single)
        invocation.AddFloat(event.floatParameter);
    else if (parameterClass == common.int32)
        invocation.AddInt(event.intParameter);
    else if (parameterClass == common.string)
        invocation.AddString(event.data);
    else if (parameterClass == GetAnimationScriptingClasses().animationEvent)
        invocation.AddObject(AnimationEventToScript(event, sender));
    else if (scripting_class_is_subclass_of(parameterClass, GetCoreScriptingClasses().Object))
        return AddObjectArgument(event, parameterClass, className, invocation);
    else if (scripting_class_is_enum(parameterClass))
        invocation.AddEnum(event.intParameter);
    else
        return false;
    return true;
}

void FireAnimationEventAt(const AnimationEvent& event, const AnimationEventSender& sender, MonoBehaviour& behaviour)
{
    const ScriptingClassPtr scriptClass = behaviour.GetScriptClass();
    const ScriptingObjectPtr instance = behaviour.GetScriptHost().GetInstance();
    const ScriptingMethodPtr method =
        scriptClass && instance ? FindScriptMethodCached(scriptClass, event.functionName) : nullptr;
    if (!method)
        return;

    ScriptingInvocation invocation(instance, method);
    invocation.contextInstanceID = behaviour.GetInstanceID();
    const core::string className = behaviour.GetScriptClassName();
    const uint32_t parameterCount = scripting_method_get_param_count(method);
    if (parameterCount > 1 || (parameterCount == 1 && !AddArgument(event, sender, className, invocation)))
    {
        LogErrorObject(behaviour.GetInstanceID(),
                       "Failed to call AnimationEvent %s of class %s.\nThe function must have either 0 or 1 parameters "
                       "and the parameter can only be: string, float, int, enum, Object and AnimationEvent.",
                       event.functionName.c_str(), className.c_str());
        return;
    }
    const DestructionBan ban;
    StartCoroutineFromMethodResult(behaviour, method, invocation.Invoke());
}
} // namespace

void FireAnimationEvent(const AnimationEvent& event, Component& player, const AnimationEventSender& sender)
{
    GameObject& gameObject = player.GetGameObject();
    if (!gameObject.IsActive())
        return;
    for (MonoBehaviour& behaviour : gameObject.GetComponents<MonoBehaviour>())
        FireAnimationEventAt(event, sender, behaviour);
}

ScriptingObjectPtr AnimationEventToScript(const AnimationEvent& event, const AnimationEventSender& sender)
{
    const ScriptingObjectPtr scriptEvent = scripting_object_new(GetAnimationScriptingClasses().animationEvent);
    auto& fields = GetScriptingObjectData<ScriptEvent>(scriptEvent);
    fields.time = event.time;
    StoreScriptingReference(&fields.functionName, scripting_string_new(event.functionName));
    StoreScriptingReference(&fields.stringParameter, scripting_string_new(event.data));
    StoreScriptingReference(&fields.objectReferenceParameter,
                            GetOrCreateScriptingWrapper(event.objectReferenceParameter));
    fields.floatParameter = event.floatParameter;
    fields.intParameter = event.intParameter;
    fields.messageOptions = event.messageOptions;
    fields.source = sender.state ? kLegacySource : sender.animatorClip ? kAnimatorSource : kNoSource;
    if (sender.state)
        StoreScriptingReference(&fields.stateSender, sender.state->GetScriptingWrapper());
    if (sender.animatorState)
        fields.animatorStateInfo = *sender.animatorState;
    if (sender.animatorClip)
    {
        fields.animatorClipInfo = *sender.animatorClip;
        if (!Object::IDToPointer(fields.animatorClipInfo.clipInstanceID))
            fields.animatorClipInfo.clipInstanceID = 0;
    }
    return scriptEvent;
}

AnimationEvent AnimationEventFromScript(ScriptingObjectPtr scriptEvent)
{
    const auto& fields = GetScriptingObjectData<ScriptEvent>(scriptEvent);
    AnimationEvent event;
    event.time = fields.time;
    event.functionName = ScriptingStringToCppString(fields.functionName);
    event.data = ScriptingStringToCppString(fields.stringParameter);
    event.objectReferenceParameter.SetInstanceID(GetInstanceIDFromScriptingWrapper(fields.objectReferenceParameter));
    event.floatParameter = fields.floatParameter;
    event.intParameter = fields.intParameter;
    event.messageOptions = fields.messageOptions;
    return event;
}
