#include "Modules/Animation/AnimationCalls.h"
#include "Modules/Animation/AnimationScriptingClasses.h"
#include "Modules/Animation/Animator/Animator.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Director/PlayableArguments.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/MonoBehaviour.h"

#include <cmath>

// Parameters, layers and states: scripts ask an animator for them, which has any number of controllers, or a playable
// that plays one. Calls by name and calls by hash come in pairs.

#define ANIMATOR "QuarnEngine.Animator::"
#define PLAYABLE "QuarnEngine.Animations.AnimatorControllerPlayable::"

using Controller = AnimatorControllerPlayable;

template <>
ScriptingClassPtr GetScriptingClassOf<AnimatorClipInfo>()
{
    return GetAnimationScriptingClasses().animatorClipInfo;
}

// --- Parameters ---

/// SetAll sets a value in all controllers, and Get asks the first one. Nobody hears of what cannot be done.
template <auto kAccess, class... Values>
static void SetAll(Animator& animator, uint32_t id, Values... values)
{
    animator.ForEachController([&](Controller& playable) { std::invoke(kAccess, playable, id, values...); });
}
template <auto kAccess, class T>
static T Get(Animator& animator, uint32_t id)
{
    T value = {};
    if (const Controller* playable = animator.GetFirstController())
        std::invoke(kAccess, playable, id, value);
    return value;
}

static void SetFloatDamped(Animator& animator, uint32_t id, float target, float dampTime, float deltaTime)
{
    float value = 0;
    animator.ForEachController(
        [&](const Controller& playable)
        {
            if (float own = 0; playable.GetFloat(id, own) == kParameterDone)
                value = own;
        });
    if (dampTime > 0 && std::isfinite(value))
        value += (target - value) * std::fabs(deltaTime) / (std::fabs(deltaTime) + dampTime);
    else
        value = target;
    SetAll<&Controller::SetFloat>(animator, id, std::isfinite(value) ? value : target);
}

static void SetTrigger(Animator& animator, uint32_t id)
{
    SetAll<&Controller::SetBool>(animator, id, true);
}
static void ResetTrigger(Animator& animator, uint32_t id)
{
    SetAll<&Controller::SetBool>(animator, id, false);
}
static bool IsControlledByCurve(Animator& animator, uint32_t id)
{
    const Controller* playable = animator.GetFirstController();
    return playable && playable->IsParameterControlledByCurve(id) == kParameterIsControlledByCurve;
}

static void Report(const Controller& playable, uint32_t status, const core::string& name)
{
    constexpr struct
    {
        uint32_t status;
        const char* message;
    } kFaults[] = {{kParameterHasOtherType, "Parameter type '%s' does not match."},
                   {kParameterDoesNotExist, "Parameter '%s' does not exist."},
                   {kParameterNotInitialized, "Animator has not been initialized."},
                   {kParameterIsControlledByCurve, "Parameter '%s' is controlled by a curve."}};
    const int32_t id = Object::PointerToID(playable.GetController());
    for (const auto& fault : kFaults)
        if (status & fault.status)
            LogWarningObject(id, fault.message, name.c_str());
}

/// A parameter of a playable, by name or hash.
struct ParameterKey
{
    ParameterKey(const core::string& name) : id(HashName(name)), name(name) {}
    ParameterKey(int32_t id) : id(uint32_t(id)), name(core::Format("Hash %d", id)) {}

    uint32_t id;
    core::string name;
};

template <auto kAccess, class Key, class T>
static void SetReporting(Controller& playable, Key key, T value)
{
    const ParameterKey parameter(key);
    Report(playable, std::invoke(kAccess, playable, parameter.id, value), parameter.name);
}
template <auto kAccess, class Key, class T>
static T GetReporting(Controller& playable, Key key)
{
    const ParameterKey parameter(key);
    T value = {};
    Report(playable, std::invoke(kAccess, playable, parameter.id, value), parameter.name);
    return value;
}
template <class Key, bool kValue>
static void SetTriggerReporting(Controller& playable, Key key)
{
    SetReporting<&Controller::SetBool, Key>(playable, key, kValue);
}
template <class Key>
static bool IsControlledByCurveReporting(Controller& playable, Key key)
{
    const ParameterKey parameter(key);
    const uint32_t status = playable.IsParameterControlledByCurve(parameter.id);
    if (status != kParameterIsControlledByCurve)
        Report(playable, status, parameter.name);
    return status == kParameterIsControlledByCurve;
}

/// Describes a parameter as a script's object. It is empty without a playable, or without the parameter.
static ScriptingObjectPtr DescribeParameter(const Controller* playable, int32_t index)
{
    struct Fields
    {
        ScriptingStringPtr name;
        uint32_t type;
        float defaultFloat;
        int32_t defaultInt;
        bool defaultBool;
    };
    AnimatorControllerParameter parameter;
    if (playable && index >= 0 && index < playable->GetParameterCount())
        parameter = playable->GetParameter(index);
    const ScriptingObjectPtr object = scripting_object_new(GetAnimationScriptingClasses().animatorControllerParameter);
    auto& fields = GetScriptingObjectData<Fields>(object);
    StoreScriptingReference(&fields.name, scripting_string_new(parameter.name));
    fields.type = parameter.type;
    fields.defaultFloat = parameter.defaultFloat;
    fields.defaultInt = parameter.defaultInt;
    fields.defaultBool = parameter.defaultBool;
    return object;
}

static ScriptingArrayPtr DescribeParameters(Animator& animator)
{
    const Controller* playable = animator.GetFirstController();
    const int32_t count = playable ? playable->GetParameterCount() : 0;
    const ScriptingArrayPtr array =
        scripting_array_new(GetAnimationScriptingClasses().animatorControllerParameter, size_t(count));
    for (int32_t i = 0; i < count; ++i)
        SetScriptingArrayElement(array, uint32_t(i), DescribeParameter(playable, i));
    return array;
}

/// Calls the function with a name in place of its hash.
template <auto kFunction, class... Values>
static auto ByName(Animator& animator, const core::string& name, Values... values)
{
    return kFunction(animator, HashName(name), values...);
}

static int32_t GetParameterCount(Animator& self)
{
    const Controller* playable = self.GetFirstController();
    return playable ? playable->GetParameterCount() : 0;
}

static void BindParameters()
{
    BindInternalCall<&SetAll<&Controller::SetFloat, float>>(ANIMATOR "SetFloatID");
    BindInternalCall<&ByName<&SetAll<&Controller::SetFloat, float>, float>>(ANIMATOR "SetFloatString");
    BindInternalCall<&SetFloatDamped>(ANIMATOR "SetFloatIDDamp");
    BindInternalCall<&ByName<&SetFloatDamped, float, float, float>>(ANIMATOR "SetFloatStringDamp");
    BindInternalCall<&Get<&Controller::GetFloat, float>>(ANIMATOR "GetFloatID");
    BindInternalCall<&ByName<&Get<&Controller::GetFloat, float>>>(ANIMATOR "GetFloatString");
    BindInternalCall<&SetAll<&Controller::SetInteger, int32_t>>(ANIMATOR "SetIntegerID");
    BindInternalCall<&ByName<&SetAll<&Controller::SetInteger, int32_t>, int32_t>>(ANIMATOR "SetIntegerString");
    BindInternalCall<&Get<&Controller::GetInteger, int32_t>>(ANIMATOR "GetIntegerID");
    BindInternalCall<&ByName<&Get<&Controller::GetInteger, int32_t>>>(ANIMATOR "GetIntegerString");
    BindInternalCall<&SetAll<&Controller::SetBool, bool>>(ANIMATOR "SetBoolID");
    BindInternalCall<&ByName<&SetAll<&Controller::SetBool, bool>, bool>>(ANIMATOR "SetBoolString");
    BindInternalCall<&Get<&Controller::GetBool, bool>>(ANIMATOR "GetBoolID");
    BindInternalCall<&ByName<&Get<&Controller::GetBool, bool>>>(ANIMATOR "GetBoolString");
    BindInternalCall<&SetTrigger>(ANIMATOR "SetTriggerID");
    BindInternalCall<&ByName<&SetTrigger>>(ANIMATOR "SetTriggerString");
    BindInternalCall<&ResetTrigger>(ANIMATOR "ResetTriggerID");
    BindInternalCall<&ByName<&ResetTrigger>>(ANIMATOR "ResetTriggerString");
    BindInternalCall<&IsControlledByCurve>(ANIMATOR "IsParameterControlledByCurveID");
    BindInternalCall<&ByName<&IsControlledByCurve>>(ANIMATOR "IsParameterControlledByCurveString");
    BindInternalCall(ANIMATOR "StringToHash", [](const core::string& name) { return HashName(name); });
    BindInternalCall<&GetParameterCount>(ANIMATOR "get_parameterCount");
    BindInternalCall<&DescribeParameters>(ANIMATOR "get_parameters");
    BindInternalCall(ANIMATOR "GetParameterInternal",
                     [](Animator& self, int32_t index) { return DescribeParameter(self.GetFirstController(), index); });

    using Name = const core::string&;
    BindInternalCall<&SetReporting<&Controller::SetFloat, int32_t, float>>(PLAYABLE "SetFloatID");
    BindInternalCall<&SetReporting<&Controller::SetFloat, Name, float>>(PLAYABLE "SetFloatString");
    BindInternalCall<&GetReporting<&Controller::GetFloat, int32_t, float>>(PLAYABLE "GetFloatID");
    BindInternalCall<&GetReporting<&Controller::GetFloat, Name, float>>(PLAYABLE "GetFloatString");
    BindInternalCall<&SetReporting<&Controller::SetInteger, int32_t, int32_t>>(PLAYABLE "SetIntegerID");
    BindInternalCall<&SetReporting<&Controller::SetInteger, Name, int32_t>>(PLAYABLE "SetIntegerString");
    BindInternalCall<&GetReporting<&Controller::GetInteger, int32_t, int32_t>>(PLAYABLE "GetIntegerID");
    BindInternalCall<&GetReporting<&Controller::GetInteger, Name, int32_t>>(PLAYABLE "GetIntegerString");
    BindInternalCall<&SetReporting<&Controller::SetBool, int32_t, bool>>(PLAYABLE "SetBoolID");
    BindInternalCall<&SetReporting<&Controller::SetBool, Name, bool>>(PLAYABLE "SetBoolString");
    BindInternalCall<&GetReporting<&Controller::GetBool, int32_t, bool>>(PLAYABLE "GetBoolID");
    BindInternalCall<&GetReporting<&Controller::GetBool, Name, bool>>(PLAYABLE "GetBoolString");
    BindInternalCall<&SetTriggerReporting<int32_t, true>>(PLAYABLE "SetTriggerID");
    BindInternalCall<&SetTriggerReporting<Name, true>>(PLAYABLE "SetTriggerString");
    BindInternalCall<&SetTriggerReporting<int32_t, false>>(PLAYABLE "ResetTriggerID");
    BindInternalCall<&SetTriggerReporting<Name, false>>(PLAYABLE "ResetTriggerString");
    BindInternalCall<&IsControlledByCurveReporting<int32_t>>(PLAYABLE "IsParameterControlledByCurveID");
    BindInternalCall<&IsControlledByCurveReporting<Name>>(PLAYABLE "IsParameterControlledByCurveString");
    BindInternalCall(PLAYABLE "StringToHash", [](const core::string& name) { return HashName(name); });
    BindInternalCall<&Controller::GetParameterCount>(PLAYABLE "GetParameterCountInternal");
    BindInternalCall(PLAYABLE "GetParameterInternal",
                     [](Controller& self, int32_t index) { return DescribeParameter(&self, index); });
}

// --- Layers and states ---

using ClipInfos = dynamic_array<AnimatorClipInfo>;

/// Asks the first controller. Without one, the answer is `kDefault`.
template <auto kQuery, auto kDefault, class... Arguments>
static auto Ask(Animator& animator, Arguments... arguments)
{
    using Result = decltype(std::invoke(kQuery, std::declval<const Controller&>(), arguments...));
    const Controller* playable = animator.GetFirstController();
    return playable ? std::invoke(kQuery, *playable, arguments...) : Result(kDefault);
}

static ClipInfos GetClipInfos(const Controller* playable, int32_t layer, bool current)
{
    ClipInfos clips;
    if (playable)
        playable->GetClipInfo(layer, current, clips);
    return clips;
}

static core::string GetLayerName(Animator& self, int32_t layer)
{
    const Controller* playable = self.GetFirstController();
    return playable ? playable->GetLayerName(layer) : core::string();
}

static int32_t GetLayerIndex(Animator& self, const core::string& name)
{
    const Controller* playable = self.GetFirstController();
    return playable ? playable->GetLayerIndex(name) : -1;
}

static void SetLayerWeight(Animator& self, int32_t layer, float weight)
{
    self.ForEachController([&](Controller& playable) { playable.SetLayerWeight(layer, weight); });
}

static bool GetAnimatorStateInfo(Animator& self, int32_t layer, int32_t slot, AnimatorStateInfo* info)
{
    const Controller* playable = self.GetFirstController();
    return playable && playable->GetStateInfo(layer, StateSlot(slot), *info);
}

static bool GetAnimatorTransitionInfo(Animator& self, int32_t layer, AnimatorTransitionInfo* info)
{
    const Controller* playable = self.GetFirstController();
    return playable && playable->GetTransitionInfo(layer, *info);
}

static core::string ResolveHash(Animator& self, uint32_t id)
{
    const Controller* playable = self.GetOwnControllerPlayable();
    return playable && self.GetGameObject().IsActive() ? playable->ResolveHash(id) : core::string();
}

template <StateSlot kSlot>
static AnimatorStateInfo GetStateInfo(Controller& self, int32_t layer)
{
    AnimatorStateInfo info = {};
    self.GetStateInfo(layer, kSlot, info);
    return info;
}

static AnimatorTransitionInfo GetTransitionInfo(Controller& self, int32_t layer)
{
    AnimatorTransitionInfo info = {};
    self.GetTransitionInfo(layer, info);
    return info;
}

/// The list is emptied even if the playable is gone.
static void GetAnimatorClipInfo(const PlayableHandle* handle, int32_t layer, bool current,
                                ListResults<AnimatorClipInfo, "clips"> clips, ScriptingExceptionPtr* exception)
{
    *exception = handle->CheckForScript();
    clips.Fill(GetClipInfos(static_cast<Controller*>(handle->Get()), layer, current));
}

static bool CreateHandle(PlayableGraph& graph, RuntimeAnimatorController* controller, PlayableHandle* handle)
{
    auto& playable = graph.CreatePlayable<Controller>();
    playable.SetController(controller);
    *handle = playable.GetHandle();
    return true;
}

static void BindLayers()
{
    BindInternalCall<&Ask<&Controller::GetLayerCount, 0>>(ANIMATOR "get_layerCount");
    BindInternalCall<&GetLayerName>(ANIMATOR "GetLayerName");
    BindInternalCall<&GetLayerIndex>(ANIMATOR "GetLayerIndex");
    BindInternalCall<&Ask<&Controller::GetLayerWeight, -1, int32_t>>(ANIMATOR "GetLayerWeight");
    BindInternalCall<&SetLayerWeight>(ANIMATOR "SetLayerWeight");
    BindInternalCall<&GetAnimatorStateInfo>(ANIMATOR "GetAnimatorStateInfo");
    BindInternalCall<&GetAnimatorTransitionInfo>(ANIMATOR "GetAnimatorTransitionInfo");
    BindInternalCall<&Ask<&Controller::IsInTransition, false, int32_t>>(ANIMATOR "IsInTransition");
    BindInternalCall<&Ask<&Controller::HasState, false, int32_t, uint32_t>>(ANIMATOR "HasState");
    BindInternalCall<&ResolveHash>(ANIMATOR "ResolveHash");
    BindInternalCall(ANIMATOR "GetAnimatorStateName",
                     [](ScriptingObjectPtr, int32_t layer, bool current) { return core::string(); });

    BindInternalCall<&Ask<&Controller::GetClipInfoCount, 0, int32_t, bool>>(ANIMATOR "GetAnimatorClipInfoCount");
    BindInternalCall(ANIMATOR "GetCurrentAnimatorClipInfo", [](Animator& self, int32_t layer)
                     { return GetClipInfos(self.GetFirstController(), layer, true); });
    BindInternalCall(ANIMATOR "GetNextAnimatorClipInfo", [](Animator& self, int32_t layer)
                     { return GetClipInfos(self.GetFirstController(), layer, false); });
    BindInternalCall(ANIMATOR "GetAnimatorClipInfoInternal",
                     [](Animator& self, int32_t layer, bool current, ListResults<AnimatorClipInfo, "clips"> clips)
                     { clips.Fill(GetClipInfos(self.GetFirstController(), layer, current)); });
    BindInternalCall("QuarnEngine.AnimatorClipInfo::InstanceIDToAnimationClipPPtr",
                     [](int32_t instanceID) { return PPtr<AnimationClip>(instanceID); });

    BindInternalCall(PLAYABLE "GetAnimatorControllerInternal", [](Controller& self) { return self.GetController(); });
    BindInternalCall<&Controller::GetLayerCount>(PLAYABLE "GetLayerCountInternal");
    BindInternalCall<&Controller::GetLayerName>(PLAYABLE "GetLayerNameInternal");
    BindInternalCall<&Controller::GetLayerIndex>(PLAYABLE "GetLayerIndexInternal");
    BindInternalCall<&Controller::GetLayerWeight>(PLAYABLE "GetLayerWeightInternal");
    BindInternalCall<&Controller::SetLayerWeight>(PLAYABLE "SetLayerWeightInternal");
    BindInternalCall<&GetStateInfo<kCurrentState>>(PLAYABLE "GetCurrentAnimatorStateInfoInternal_Injected");
    BindInternalCall<&GetStateInfo<kNextState>>(PLAYABLE "GetNextAnimatorStateInfoInternal_Injected");
    BindInternalCall<&GetTransitionInfo>(PLAYABLE "GetAnimatorTransitionInfoInternal_Injected");
    BindInternalCall<&Controller::IsInTransition>(PLAYABLE "IsInTransitionInternal");
    BindInternalCall<&Controller::HasState>(PLAYABLE "HasStateInternal");
    BindInternalCall<&Controller::ResolveHash>(PLAYABLE "ResolveHashInternal");
    BindInternalCall<&Controller::GetClipInfoCount>(PLAYABLE "GetAnimatorClipInfoCountInternal");
    BindInternalCall(PLAYABLE "GetCurrentAnimatorClipInfoInternal",
                     [](Controller& self, int32_t layer) { return GetClipInfos(&self, layer, true); });
    BindInternalCall(PLAYABLE "GetNextAnimatorClipInfoInternal",
                     [](Controller& self, int32_t layer) { return GetClipInfos(&self, layer, false); });
    BindInternalCall<&GetAnimatorClipInfo>(PLAYABLE "GetAnimatorClipInfoInternal");
    BindInternalCall<&CreateHandle>(PLAYABLE "CreateHandleInternal_Injected");
}

// --- Jumps ---

static void Goto(Animator& animator, const StateRequest& request)
{
    if (animator.GetGameObject().IsActive() && animator.GetOwnControllerPlayable())
        animator.ForEachController([&](Controller& playable) { playable.GotoState(request); });
}
static void Goto(Controller& playable, const StateRequest& request)
{
    playable.GotoState(request);
}

template <class T, bool kIsInSeconds>
static void Play(T& player, uint32_t state, int32_t layer, float time)
{
    Goto(player, {state, layer, time, 0, 0, kIsInSeconds});
}
template <bool kIsInSeconds>
static void CrossFade(Animator& animator, uint32_t state, float duration, int32_t layer, float offset,
                      float transitionTime)
{
    Goto(animator, {state, layer, offset, duration, transitionTime, kIsInSeconds});
}
template <bool kIsInSeconds>
static void CrossFade(Controller& playable, uint32_t state, float duration, int32_t layer, float offset)
{
    Goto(playable, {state, layer, offset, duration, 0, kIsInSeconds});
}

static void BindJumps()
{
    using AnimatorFade = void (*)(Animator&, uint32_t, float, int32_t, float, float);
    using PlayableFade = void (*)(Controller&, uint32_t, float, int32_t, float);
    BindInternalCall<&Play<Animator, false>>(ANIMATOR "Play");
    BindInternalCall<&Play<Animator, true>>(ANIMATOR "PlayInFixedTime");
    BindInternalCall<AnimatorFade(&CrossFade<false>)>(ANIMATOR "CrossFade");
    BindInternalCall<AnimatorFade(&CrossFade<true>)>(ANIMATOR "CrossFadeInFixedTime");
    BindInternalCall<&Play<Controller, false>>(PLAYABLE "PlayInternal");
    BindInternalCall<&Play<Controller, true>>(PLAYABLE "PlayInFixedTimeInternal");
    BindInternalCall<PlayableFade(&CrossFade<false>)>(PLAYABLE "CrossFadeInternal");
    BindInternalCall<PlayableFade(&CrossFade<true>)>(PLAYABLE "CrossFadeInFixedTimeInternal");
}

// --- Scripts on states ---

static bool IsInstanceOf(const MonoBehaviour* behaviour, ScriptingClassPtr scriptClass)
{
    return behaviour && behaviour->GetScriptHost().HasInstance() &&
           scripting_class_is_subclass_of(behaviour->GetScriptHost().GetClass(), scriptClass);
}

/// Finds the scripts of a class among those that `collect` gives for each controller.
template <class Collect>
static ScriptingArrayPtr FindBehaviours(Animator& animator, ScriptingObjectPtr type, Collect collect)
{
    const ScriptingClassPtr scriptClass = scripting_class_from_system_type(type);
    if (!animator.IsInitialized())
        animator.Initialize();
    dynamic_array<int32_t> found(kMemTempAlloc);
    animator.ForEachController(
        [&](const Controller& playable)
        {
            collect(playable,
                    [&](const MonoBehaviour* behaviour)
                    {
                        if (IsInstanceOf(behaviour, scriptClass))
                            found.push_back(behaviour->GetInstanceID());
                    });
        });
    return ScriptingWrappersForInstanceIDs(found, scriptClass);
}

static ScriptingArrayPtr GetBehaviours(Animator& animator, Required<ScriptingObjectPtr, "type"> type)
{
    return FindBehaviours(animator, type,
                          [](const Controller& playable, auto add)
                          {
                              for (const MonoBehaviour* behaviour : playable.GetBehaviours())
                                  add(behaviour);
                          });
}

static ScriptingArrayPtr GetBehavioursOfState(Animator& self, uint32_t state, int32_t layer,
                                              Required<ScriptingObjectPtr, "type"> type)
{
    const auto findAll = [&](const Controller& playable, auto add)
    {
        const StateRange range = playable.FindBehaviours({state, layer});
        for (uint32_t i = 0; i < range.m_Count; ++i)
            if (const int32_t index = playable.GetBehaviourIndex(range.m_StartIndex + i); index != -1)
                add(playable.GetBehaviours()[index]);
    };
    return FindBehaviours(self, type, findAll);
}

static ScriptingObjectPtr GetBehaviour(Animator& self, Required<ScriptingObjectPtr, "type"> type)
{
    const ScriptingArrayPtr behaviours = GetBehaviours(self, type);
    const bool isEmpty = GetScriptingArrayLength(behaviours) == 0;
    return isEmpty ? nullptr : GetScriptingArrayElements<ScriptingObjectPtr>(behaviours)[0];
}

static void BindBehaviours()
{
    BindInternalCall<&GetBehaviours>(ANIMATOR "InternalGetBehaviours");
    BindInternalCall<&GetBehaviour>(ANIMATOR "GetBehaviour");
    BindInternalCall<&GetBehavioursOfState>(ANIMATOR "InternalGetBehavioursByKey");
}

void BindControllerPlayableCalls()
{
    BindParameters();
    BindLayers();
    BindJumps();
    BindBehaviours();
}
