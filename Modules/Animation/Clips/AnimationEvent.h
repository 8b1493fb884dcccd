#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/String.h"
#include "Runtime/Mono/ScriptingTypes.h"

class AnimationState;
class Component;
struct AnimatorClipInfo;
struct AnimatorStateInfo;

/// A moment of a clip at which scripts are called by the name of their method. They lie on the game object of the
/// component that plays the clip. The method takes nothing, the whole event, or one of the values that the event
/// carries.
struct AnimationEvent
{
    static const char* GetTypeString() { return "AnimationEvent"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(time, "time");
        transfer.Transfer(functionName, "functionName");
        transfer.Transfer(data, "data");
        transfer.Transfer(objectReferenceParameter, "objectReferenceParameter");
        transfer.Transfer(floatParameter, "floatParameter");
        transfer.Transfer(intParameter, "intParameter");
        transfer.Transfer(messageOptions, "messageOptions");
    }

    float time = 0; ///< in the clip
    core::string functionName;
    core::string data;
    PPtr<Object> objectReferenceParameter;
    float floatParameter = 0;
    int32_t intParameter = 0; ///< also for methods that take an enumeration
    int32_t messageOptions = 0;
};

/// What has played the clip that an event comes from. All fields are null outside of an event.
struct AnimationEventSender
{
    AnimationState* state = nullptr;
    const AnimatorStateInfo* animatorState = nullptr;
    const AnimatorClipInfo* animatorClip = nullptr;
};

/// Tells every script of the component's game object that has the method, in their order. Scripts may do anything
/// meanwhile, except destroy at once. The event must not lie in the clip, which they may change.
void FireAnimationEvent(const AnimationEvent& event, Component& player, const AnimationEventSender& sender);

/// Makes an object of the scripts' own class from the event.
ScriptingObjectPtr AnimationEventToScript(const AnimationEvent& event, const AnimationEventSender& sender = {});
AnimationEvent AnimationEventFromScript(ScriptingObjectPtr event);
