#include "Modules/Animation/Playables/StateMachineBehaviours.h"

#include "Modules/Animation/AnimationScriptingClasses.h"
#include "Modules/Animation/Animator/Animator.h"
#include "Modules/Animation/Playables/AnimatorControllerPlayable.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Director/PlayableGraph.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingWrappers.h"

#include <algorithm>
#include <bit>

/// The place of the method in the cache of a script class.
static uint32_t GetScriptMethodIndex(StateMachineMessage message)
{
    return kFirstModuleScriptMessage + uint32_t(std::countr_zero(uint32_t(message)));
}

// --- Which classes and methods ---

/// The base class has all methods, empty ones. The playable at the end may be left out.
template <bool kIsAboutState>
static ScriptingMethodPtr Validate(ScriptingMethodPtr method, ScriptingClassPtr scriptClass, const Object* context)
{
    const AnimationScriptingClasses& classes = GetAnimationScriptingClasses();
    if (!scripting_class_is_subclass_of(scriptClass, classes.stateMachineBehaviour) ||
        scripting_method_get_class(method) == classes.stateMachineBehaviour)
        return nullptr;
    const ScriptingClassPtr integer = GetCommonScriptingClasses().int32;
    const ScriptingClassPtr playable = classes.animatorControllerPlayable;
    const uint32_t count = scripting_method_get_param_count(method);
    bool isValid;
    if constexpr (kIsAboutState)
        isValid =
            count == 4
                ? ValidateMethodParameters(method, scriptClass,
                                           {classes.animator, classes.animatorStateInfo, integer, playable}, context)
                : ValidateMethodParameters(method, scriptClass, {classes.animator, classes.animatorStateInfo, integer},
                                           context);
    else
        isValid = count == 3
                      ? ValidateMethodParameters(method, scriptClass, {classes.animator, integer, playable}, context)
                      : ValidateMethodParameters(method, scriptClass, {classes.animator, integer}, context);
    return isValid ? method : nullptr;
}

static void DescribeScriptClass(MonoScriptCache& cache)
{
    const AnimationScriptingClasses& classes = GetAnimationScriptingClasses();
    if (!cache.scriptClass || !classes.stateMachineBehaviour)
        return;
    cache.isStateMachineBehaviour = scripting_class_is_subclass_of(cache.scriptClass, classes.stateMachineBehaviour);
    cache.sharedBetweenAnimators =
        classes.sharedBetweenAnimatorsAttribute &&
        scripting_class_has_attribute(cache.scriptClass, classes.sharedBetweenAnimatorsAttribute);
}

void StartStateMachineBehaviours()
{
    constexpr struct
    {
        StateMachineMessage message;
        const char* name;
    } kMessages[] = {{kOnStateEnter, "OnStateEnter"},
                     {kOnStateExit, "OnStateExit"},
                     {kOnStateUpdate, "OnStateUpdate"},
                     {kOnStateMove, "OnStateMove"},
                     {kOnStateIK, "OnStateIK"},
                     {kOnStateMachineEnter, "OnStateMachineEnter"},
                     {kOnStateMachineExit, "OnStateMachineExit"}};
    for (const auto& [message, name] : kMessages)
        RegisterScriptMessage(GetScriptMethodIndex(message), name,
                              message < kOnStateMachineEnter ? &Validate<true> : &Validate<false>);
    GlobalCallbacks::Get().scriptCacheCreated.Register(&DescribeScriptClass);
}

void StopStateMachineBehaviours()
{
    GlobalCallbacks::Get().scriptCacheCreated.Unregister(&DescribeScriptClass);
}

bool HasBehaviourFor(const AnimatorControllerPlayable& playable, StateMachineMessage message)
{
    const dynamic_array<PPtr<MonoBehaviour>>& behaviours = playable.GetBehaviours();
    return std::any_of(behaviours.begin(), behaviours.end(),
                       [&](const MonoBehaviour* behaviour)
                       { return behaviour && behaviour->GetScriptHost().GetMethod(GetScriptMethodIndex(message)); });
}

// --- Sending ---

/// The arguments are those that every method takes.
static bool Send(AnimatorControllerPlayable& playable, const StateKey& key, const ScriptingArguments& arguments,
                 StateMachineMessage message)
{
    const PlayableGraphWalk walk; // the script may destroy the playable
    PlayableHandle handle = playable.GetHandle();
    const StateRange range = playable.FindBehaviours(key);
    bool hasBeenHeard = false;
    for (uint32_t i = 0; i < range.m_Count && handle.IsValid() && playable.IsInitialized(); ++i)
    {
        const int32_t index = playable.GetBehaviourIndex(range.m_StartIndex + i);
        MonoBehaviour* behaviour = index == -1 ? nullptr : playable.GetBehaviours()[index];
        if (!behaviour || !behaviour->GetEnabled() || !behaviour->GetScriptHost().HasInstance())
            continue;
        const ScriptingMethodPtr method = behaviour->GetScriptHost().GetMethod(GetScriptMethodIndex(message));
        if (!method)
            continue;
        ScriptingInvocation invocation(behaviour->GetScriptHost().GetInstance(), method);
        static_cast<ScriptingArguments&>(invocation) = arguments;
        invocation.AddStruct(&handle);
        invocation.AdjustCountToMethod(method);
        invocation.contextInstanceID = behaviour->GetInstanceID();
        ScriptingExceptionPtr exception = nullptr;
        invocation.Invoke(&exception);
        hasBeenHeard |= !exception;
    }
    return hasBeenHeard;
}

static ScriptingObjectPtr GetAnimatorWrapper(const AnimatorControllerPlayable& playable)
{
    return playable.GetAnimator() ? GetOrCreateScriptingWrapper(playable.GetAnimator()) : nullptr;
}

static bool SendToState(AnimatorControllerPlayable& playable, AnimatorStateInfo state, int32_t layer, uint32_t messages)
{
    ScriptingArguments arguments;
    arguments.AddObject(GetAnimatorWrapper(playable));
    arguments.AddStruct(&state);
    arguments.AddInt(layer);
    bool hasBeenHeard = false;
    for (; messages != 0; messages &= messages - 1)
        hasBeenHeard |=
            Send(playable, {uint32_t(state.fullPath), layer}, arguments, StateMachineMessage(messages & -messages));
    return hasBeenHeard;
}

bool SendStateMessages(AnimatorControllerPlayable& playable, uint32_t messages, int32_t wantedLayer)
{
    const PlayableGraphWalk walk;
    const ControllerMemory* memory = playable.GetControllerMemory();
    if (playable.GetBehaviours().empty() || !memory || memory->phase == ControllerMemory::kNotStarted ||
        playable.GetPlayState() != kPlayStatePlaying)
        return false;
    bool hasBeenHeard = false;
    // Without an output the playable has been torn down by a script.
    for (uint32_t machine = 0; StateMachineOutput* output = playable.GetMachineOutput(machine); ++machine)
    {
        const StateMachineOutput noted = *output;
        if (messages != kOnStateIK) // each layer sends that by itself, so it stays noted
        {
            output->currentMessages &= ~messages;
            output->interruptedMessages &= ~messages;
            output->nextMessages &= ~messages;
        }
        for (int32_t layer = 0; layer < playable.GetLayerCount(); ++layer)
        {
            if (playable.GetMachineOfLayer(layer) != machine || (wantedLayer != kAllLayers && layer != wantedLayer))
                continue;
            const auto send = [&](uint32_t pending, StateSlot slot)
            {
                AnimatorStateInfo state;
                if ((pending & messages) && layer < playable.GetLayerCount() &&
                    playable.GetStateInfo(layer, slot, state))
                    hasBeenHeard |= SendToState(playable, state, layer, pending & messages);
            };
            send(noted.currentMessages, noted.isFinished ? kPreviousState : kCurrentState);
            send(noted.interruptedMessages, kInterruptedState);
            send(noted.nextMessages, noted.isFinished ? kCurrentState : kNextState);
        }
    }
    return hasBeenHeard;
}

bool SendStateMachineMessage(AnimatorControllerPlayable& playable, uint32_t fullPathID, int32_t layer,
                             StateMachineMessage message)
{
    ScriptingArguments arguments;
    arguments.AddObject(GetAnimatorWrapper(playable));
    arguments.AddInt(int32_t(fullPathID));
    return Send(playable, {fullPathID, layer}, arguments, message);
}
