/*
 * Answers questions about a controller that is being played, and takes the jumps and parameter
 * values that scripts ask for. It all rests on m_Instance: its constant says which layers,
 * machines, states and parameters there are, and its memory says how they stand now. Questions
 * about states check the layer first, then go from the layer to its machine, whose constant and
 * memory share one index. Layers that play the same machine therefore see the same progress.
 * Nothing here moves a machine on: a jump is only noted in its memory, and a state that hasn't
 * played yet is worked out ahead without changing it.
 */
#include "Modules/Animation/Playables/AnimatorControllerPlayable.h"
#include "Modules/Animation/Playables/ControllerInstance.h"
#include "Runtime/Core/CRC32.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cmath>

// --- Layers ---

bool AnimatorControllerPlayable::ValidateLayer(int32_t layer) const
{
    // Without an instance no index is valid, but that gives no warning. The warning below also
    // needs m_Controller, which an instance implies.
    if (!m_Instance)
        return false;
    const bool isValid = layer >= 0 && layer < GetLayerCount();
    if (!isValid)
        LogWarningObject(m_Controller->GetInstanceID(), "Invalid Layer Index '%d'", layer);
    return isValid;
}

int32_t AnimatorControllerPlayable::GetLayerCount() const
{
    // The 0 lets loops up to this count run without a check of their own for an instance.
    return m_Instance ? int32_t(m_Instance->constant.m_LayerArray.size()) : 0;
}

core::string AnimatorControllerPlayable::GetLayerName(int32_t layer) const
{
    // The layer keeps only a hash of its name, so the text has to come from the controller.
    return ValidateLayer(layer) ? ResolveHash(m_Instance->constant.m_LayerArray[layer]->m_Binding) : core::string();
}

int32_t AnimatorControllerPlayable::GetLayerIndex(core::string_ref name) const
{
    // Compares hashes, so the first of several layers with the same name wins. An unknown name
    // gives no warning, unlike a wrong index.
    for (int32_t i = 0; i < GetLayerCount(); ++i)
        if (m_Instance->constant.m_LayerArray[i]->m_Binding == HashName(name))
            return i;
    return -1;
}

float AnimatorControllerPlayable::GetLayerWeight(int32_t layer) const
{
    // The weight of the first layer is fixed for readers, even without an instance. After
    // SetLayerWeight(0, 0.5f) the memory holds 0.5, but this still gives 1.
    if (layer == 0)
        return 1;
    return ValidateLayer(layer) ? m_Instance->memory.layers[layer].weight : 0;
}

void AnimatorControllerPlayable::SetLayerWeight(int32_t layer, float weight)
{
    // The weight belongs to the layer, not to its machine, so layers that share a machine can have
    // different ones. It is stored as given, without a clamp.
    if (ValidateLayer(layer))
        m_Instance->memory.layers[layer].weight = weight;
}

bool AnimatorControllerPlayable::HasIKPass(int32_t layer) const
{
    return layer < GetLayerCount() && m_Instance->constant.m_LayerArray[layer]->m_IKPass;
}

bool AnimatorControllerPlayable::UsesIK() const
{
    return m_Instance && m_Instance->usesIK;
}

// --- States. The layers are valid from here on, but may have no machine. ---

uint32_t AnimatorControllerPlayable::GetMachineOfLayer(int32_t layer) const
{
    // Nothing is checked here: the caller needs an instance and a valid layer, and must be ready
    // for kNoStateMachine.
    return m_Instance->constant.m_LayerArray[layer]->m_StateMachineIndex;
}

const StateMachineConstant* AnimatorControllerPlayable::GetMachine(int32_t layer) const
{
    const uint32_t machine = GetMachineOfLayer(layer);
    return machine == kNoStateMachine ? nullptr : &*m_Instance->constant.m_StateMachineArray[machine];
}

StateMachineMemory* AnimatorControllerPlayable::GetMachineMemory(int32_t layer) const
{
    const uint32_t machine = GetMachineOfLayer(layer);
    // The same index as in GetMachine, so the two results belong together. The memory can be
    // changed through the pointer although the method is const; GotoState relies on that.
    return machine == kNoStateMachine ? nullptr : &m_Instance->memory.stateMachines[machine];
}

StateMachineOutput* AnimatorControllerPlayable::GetMachineOutput(uint32_t machine) const
{
    // Checks the instance and the range itself, so callers may pass a number that fits no machine
    // and get null. The pointer leads into the instance and must not outlive it.
    return m_Instance && machine < m_Instance->machines.size() ? &m_Instance->machines[machine].output : nullptr;
}

bool AnimatorControllerPlayable::IsInTransition(int32_t layer) const
{
    const StateMachineMemory* memory = ValidateLayer(layer) ? GetMachineMemory(layer) : nullptr;
    return memory && memory->isInTransition;
}

/// Works out how a state that hasn't played yet will begin. Scripts ask in Start, to remove an explosion once it is
/// over.
AnimatorControllerPlayable::StateOutlook AnimatorControllerPlayable::LookAhead(int32_t layer,
                                                                               const StateConstant& state) const
{
    const std::span<const float> parameters = m_Instance->memory.parameters.floats;
    // A state has a blend tree for each layer that plays its machine. The slot picks the one of
    // this layer.
    const uint32_t slot = m_Instance->constant.m_LayerArray[layer]->m_StateMachineSynchronizedLayerIndex;
    const BlendTreeConstant* tree = state.GetBlendTree(slot);
    StateOutlook outlook;
    if (state.m_SpeedParameter != kNoParameter)
        outlook.speedMultiplier = GetUsableSpeed(parameters[state.m_SpeedParameter]);
    // An evaluator of its own, so that a mere question leaves the one in m_Instance as it is.
    BlendTreeEvaluator blendTrees;
    // A state without a tree counts as one second long.
    const float motionDuration = tree ? blendTrees.Evaluate(*tree, parameters, m_Instance->clips.get()) : 1;
    // In seconds as the animator plays it. A motion of 3 s with a state speed of -1.5, a
    // multiplier of 2 and an animator speed of 1 gives 3 / |-3| = 1. The absolute value keeps the
    // length positive for states that run backwards; a total speed of 0 makes it infinite.
    outlook.length = motionDuration / std::fabs(state.m_Speed * outlook.speedMultiplier * m_AnimatorSpeed);
    // A leaf names its clip by an index into the binding set. Entries there may be without a clip,
    // and those are left out.
    for (const BlendTreeLeaf& leaf : blendTrees.GetLeaves())
        if (const AnimationClip* clip = m_Instance->clips->clips[leaf.clip].clip)
            outlook.clips.push_back({clip->GetInstanceID(), leaf.weight});
    return outlook;
}

bool AnimatorControllerPlayable::GetStateInfo(int32_t layer, StateSlot slot, AnimatorStateInfo& info) const
{
    const StateMachineMemory* memory = ValidateLayer(layer) ? GetMachineMemory(layer) : nullptr;
    // The slot is used as an index below, so it must be in range. The next state only counts
    // during a transition. Wherever this method returns false, info stays as the caller had it.
    if (!memory || slot >= kStateSlotCount || (slot == kNextState && !memory->isInTransition))
        return false;
    const StateProgress& progress = memory->states[slot];
    const auto& states = GetMachine(layer)->m_StateConstantArray;
    // The index may fit no state, so it has to be checked before the constant is read.
    if (progress.index >= states.size())
        return false;
    const StateConstant& state = *states[progress.index];
    // The ids become signed here. Whoever compares them with a hash must cast it in the same way,
    // as GotoState does.
    info = {.name = int32_t(state.m_NameID),
            .path = int32_t(state.m_PathID),
            .fullPath = int32_t(state.m_FullPathID),
            .normalizedTime = float(progress.time),
            .length = progress.duration,
            .speed = state.m_Speed,
            .speedMultiplier = progress.speedMultiplier,
            .tag = int32_t(state.m_TagID),
            .loop = state.m_Loop};
    // Such a state has no duration or multiplier of its own yet, so both are looked up ahead. The
    // other fields are good already.
    if (slot == kCurrentState && !progress.HasPlayed())
    {
        const StateOutlook outlook = LookAhead(layer, state);
        info.length = outlook.length;
        info.speedMultiplier = outlook.speedMultiplier;
    }
    return true;
}

bool AnimatorControllerPlayable::GetTransitionInfo(int32_t layer, AnimatorTransitionInfo& info) const
{
    const StateMachineMemory* memory = ValidateLayer(layer) ? GetMachineMemory(layer) : nullptr;
    if (!memory || !memory->isInTransition)
        return false;
    // Fields that aren't named here become 0. The ids and the type stay so if no transition
    // constant is found below, and the call still succeeds.
    info = {.hasFixedDuration = memory->hasFixedDuration,
            .duration = memory->transitionDuration,
            .normalizedTime = memory->transitionTime,
            .anyState = memory->transitionSource == -1};
    if (const TransitionConstant* transition = GetActiveTransition(*GetMachine(layer), *memory))
    {
        info.fullPath = int32_t(transition->m_FullPathID);
        info.userName = int32_t(transition->m_UserID);
        info.name = int32_t(transition->m_ID);
        info.transitionType = int32_t(memory->transitionFlags);
    }
    return true;
}

bool AnimatorControllerPlayable::HasState(int32_t layer, uint32_t id) const
{
    const StateMachineConstant* machine = ValidateLayer(layer) ? GetMachine(layer) : nullptr;
    // Looks the id up as ResolveLayer does. A synchronized layer can have the state, too, though
    // GotoState refuses to jump there.
    return machine && FindStateIndex(*machine, id) != -1;
}

/// Returns null also for a current state that is frozen as a pose: it plays no clips.
LayerStateMixer* AnimatorControllerPlayable::GetClipMixer(int32_t layer, bool current) const
{
    LayerStateMixer* mixer = ValidateLayer(layer) ? m_Instance->mixers[layer] : nullptr;
    // The mixer is null for a layer without a machine. A frozen source only hides the current
    // state; the clips of the next one can still be asked for.
    return mixer && !(current && mixer->HasFrozenSource()) ? mixer : nullptr;
}

int32_t AnimatorControllerPlayable::GetClipInfoCount(int32_t layer, bool current) const
{
    dynamic_array<AnimatorClipInfo> clips(kMemTempAlloc);
    // Collects the clips just to count them, so that the count follows the same rules as the list.
    // A failure counts as 0.
    GetClipInfo(layer, current, clips);
    return int32_t(clips.size());
}

bool AnimatorControllerPlayable::GetClipInfo(int32_t layer, bool current, dynamic_array<AnimatorClipInfo>& clips) const
{
    const LayerStateMixer* mixer = GetClipMixer(layer, current);
    if (!mixer)
        return false;
    // A mixer implies a machine, so neither the memory nor the constant can be null here. The
    // clips are appended: what the caller already has in the array stays.
    const StateProgress& progress = GetMachineMemory(layer)->states[kCurrentState];
    const auto& states = GetMachine(layer)->m_StateConstantArray;
    // The players have nothing to show for a state that hasn't played, so its clips come from the
    // blend tree. Their weights are those within the state.
    if (current && !progress.HasPlayed() && progress.index < states.size())
    {
        const StateOutlook outlook = LookAhead(layer, *states[progress.index]);
        clips.insert(clips.end(), outlook.clips.begin(), outlook.clips.end());
        return true;
    }
    // A transition that has just ended leaves its state in the place of the next one until the next frame.
    const bool isFinished = GetMachineMemory(layer)->mustResetMixers;
    if (isFinished && !current)
        return false;
    // When a transition from A to B has just ended, B is the current state but its clips are still
    // in the next player. So the current state is read from there, and the check above has already
    // said that there is no next one.
    const StatePlayer player = current && !isFinished ? kCurrentPlayer : kNextPlayer;
    const StatePlayerPlayable& state = mixer->GetPlayer(player);
    for (uint32_t i = 0; i < state.GetClipCount(); ++i)
    {
        const float weight = state.GetInputWeight(int32_t(i));
        const AnimationClip* clip = state.GetClipPlayable(i).GetClip();
        // Clips that add nothing are left out. The weight is the share in the state times that of
        // the state in the layer: 0.5 in a state that is blended in by 0.4 gives 0.2.
        if (clip && weight != 0)
            clips.push_back({clip->GetInstanceID(), weight * mixer->GetPlayerWeight(player)});
    }
    return true;
}

// --- Jumps ---

int32_t AnimatorControllerPlayable::ResolveLayer(const StateRequest& request) const
{
    if (!m_Instance)
        return -1;
    int32_t layer = request.layer;
    // State 0 isn't searched for: without a layer, the request goes to the first one.
    if (layer == -1 && request.state == 0)
        layer = 0;
    // Stops at the first match. Synchronized layers are passed over, as a jump on them would be
    // refused below.
    for (int32_t i = 0; i < GetLayerCount() && layer == -1; ++i)
        if (m_Instance->constant.m_LayerArray[i]->m_StateMachineSynchronizedLayerIndex == 0 && GetMachine(i) &&
            FindStateIndex(*GetMachine(i), request.state) != -1)
            layer = i;
    if (layer == -1)
        LogWarning("Animator.GotoState: State could not be found");
    // A failed search arrives here as -1 and is refused like any wrong index. A layer without a
    // machine is refused silently.
    if (!ValidateLayer(layer) || !GetMachine(layer))
        return -1;
    // Any slot but the first belongs to a layer that follows another one. Both use the same
    // machine memory, so a jump here would move the other layer as well.
    if (m_Instance->constant.m_LayerArray[layer]->m_StateMachineSynchronizedLayerIndex != 0)
    {
        LogWarning("Calling Animator.GotoState on Synchronize layer");
        return -1;
    }
    return layer;
}

/// Scripts may divide by 0, as in Play("Climb", 0, way / wholeWay). With such a time, a state or transition never ends.
static float GetUsableTime(float time)
{
    return std::isfinite(time) ? time : 0;
}

bool AnimatorControllerPlayable::GotoState(const StateRequest& request)
{
    const int32_t layer = ResolveLayer(request);
    if (layer == -1)
        return false;
    // ResolveLayer only returns layers with a machine, so the memory is there.
    StateMachineMemory& memory = *GetMachineMemory(layer);
    float offset = request.timeOffset;
    if (offset == StateRequest::kKeepTime)
    {
        AnimatorStateInfo info;
        const auto id = int32_t(request.state);
        // A state that plays already is left alone, and that counts as success. During a
        // transition the jump is made even if the current state is the one asked for.
        if (!memory.isInTransition && GetStateInfo(layer, kCurrentState, info) &&
            (info.name == id || info.path == id || info.fullPath == id))
            return true;
    }
    // Must come after the comparison with kKeepTime, which is minus infinity and becomes 0 here: a
    // state that wasn't playing starts from its beginning.
    offset = GetUsableTime(offset);
    memory.hasPendingStart = true;
    // Only one of the two offsets is set. 0.25 becomes a timeOffset of 0.25 s if the request is in
    // seconds, else a normalizedTime of a quarter of the state. A later request replaces one that
    // is still waiting.
    memory.gotoState = {.stateID = request.state,
                        .normalizedTime = request.isInSeconds ? 0 : offset,
                        .timeOffset = request.isInSeconds ? offset : 0,
                        .duration = GetUsableTime(request.transitionDuration),
                        .transitionTime = GetUsableTime(request.transitionTime),
                        .hasFixedDuration = request.isInSeconds};
    return true;
}

// --- Parameters ---

/// Points `value` to the parameter's value, if it is of that type.
template <class T>
uint32_t AnimatorControllerPlayable::AccessParameter(uint32_t id, bool isWritten, T*& value) const
{
    // The value is only pointed to when the result is kParameterDone. Callers start with null and
    // can tell success by the pointer.
    if (!m_Instance)
        return kParameterNotInitialized;
    const int32_t index = FindValueIndex(m_Instance->constant.m_Values, id);
    if (index == -1)
        return kParameterDoesNotExist;
    // Parameters that a curve drives can be read but not written. This is tested before the type,
    // so a write of the wrong type to such a parameter reports the curve.
    if (isWritten && IsParameterControlledByCurve(id) == kParameterIsControlledByCurve)
        return kParameterIsControlledByCurve;
    // The index counts all parameters, while m_Index counts within the array of one type. With a
    // float, an int and another float, the last has index 2 but is floats[1].
    const ValueConstant& parameter = m_Instance->constant.m_Values->m_ValueArray[index];
    ControllerParameters& parameters = m_Instance->memory.parameters;
    if constexpr (std::is_same_v<T, float>)
    {
        if (parameter.m_Type != kFloatValue)
            return kParameterHasOtherType;
        value = &parameters.floats[parameter.m_Index];
    }
    else if constexpr (std::is_same_v<T, int32_t>)
    {
        if (parameter.m_Type != kIntValue)
            return kParameterHasOtherType;
        value = &parameters.ints[parameter.m_Index];
    }
    else
    {
        // Triggers are kept among the bools, so both types lead to the same array.
        if (parameter.m_Type != kBoolValue && parameter.m_Type != kTriggerValue)
            return kParameterHasOtherType;
        value = &parameters.bools[parameter.m_Index];
    }
    return kParameterDone;
}

template <class T, class Access>
static uint32_t Read(T& result, Access access)
{
    T* value = nullptr;
    const uint32_t status = access(value);
    // On failure the result becomes 0 or false, so callers never see an old value.
    result = value ? *value : T();
    return status;
}
template <class T, class Access>
static uint32_t Write(T newValue, Access access)
{
    T* value = nullptr;
    const uint32_t status = access(value);
    // Without a place nothing is written, and the status tells why. SetFloat and SetBool don't use
    // this helper because they need the place to find a second array's element.
    if (value)
        *value = newValue;
    return status;
}

uint32_t AnimatorControllerPlayable::GetFloat(uint32_t id, float& value) const
{
    return Read(value, [&](float*& place) { return AccessParameter(id, false, place); });
}
uint32_t AnimatorControllerPlayable::SetFloat(uint32_t id, float value)
{
    float* place = nullptr;
    const uint32_t status = AccessParameter(id, true, place);
    if (place)
    {
        // Both arrays have the same order, so the distance from the start of floats is the index
        // in restingFloats: floats.data() + 3 leads to restingFloats[3]. The two must change
        // together.
        ControllerParameters& parameters = m_Instance->memory.parameters;
        *place = parameters.restingFloats[size_t(place - parameters.floats.data())] = value;
    }
    return status;
}
uint32_t AnimatorControllerPlayable::GetInteger(uint32_t id, int32_t& value) const
{
    return Read(value, [&](int32_t*& place) { return AccessParameter(id, false, place); });
}
uint32_t AnimatorControllerPlayable::SetInteger(uint32_t id, int32_t value)
{
    return Write(value, [&](int32_t*& place) { return AccessParameter(id, true, place); });
}
uint32_t AnimatorControllerPlayable::GetBool(uint32_t id, bool& value) const
{
    return Read(value, [&](bool*& place) { return AccessParameter(id, false, place); });
}
uint32_t AnimatorControllerPlayable::SetBool(uint32_t id, bool value)
{
    bool* place = nullptr;
    const uint32_t status = AccessParameter(id, true, place);
    // The distance from the start of bools is also the index in consumedTriggers. The mark is
    // cleared for each write, whatever the value and also for plain bools.
    if (place)
    {
        *place = value;
        // A script that hears of a transition may set its trigger again.
        m_Instance->consumedTriggers[size_t(place - m_Instance->memory.parameters.bools.data())] = false;
    }
    return status;
}

int32_t AnimatorControllerPlayable::GetParameterCount() const
{
    // A controller may have no table of parameters at all, which counts as none.
    return m_Instance && m_Instance->constant.m_Values ? int32_t(m_Instance->constant.m_Values->m_ValueArray.size())
                                                       : 0;
}

AnimatorControllerParameter AnimatorControllerPlayable::GetParameter(int32_t index) const
{
    const ValueConstant& constant = m_Instance->constant.m_Values->m_ValueArray[index];
    AnimatorControllerParameter parameter = {.name = ResolveHash(constant.m_ID), .type = constant.m_Type};
    const ValueArray* defaults = m_Instance->constant.m_DefaultValues;
    const auto get = [&](const auto& values, auto& value)
    {
        if (defaults && constant.m_Index < values.size())
            value = values[constant.m_Index];
    };
    // A trigger fits none of these cases, so its defaults stay 0 and false.
    if (constant.m_Type == kFloatValue)
        get(defaults->m_FloatValues, parameter.defaultFloat);
    else if (constant.m_Type == kIntValue)
        get(defaults->m_IntValues, parameter.defaultInt);
    else if (constant.m_Type == kBoolValue)
        get(defaults->m_BoolValues, parameter.defaultBool);
    return parameter;
}

core::string AnimatorControllerPlayable::ResolveHash(uint32_t id) const
{
    // Needs only the controller, not an instance, so hashes can be resolved even while nothing is
    // played.
    return m_Controller ? m_Controller->StringFromID(id) : core::string();
}

// --- Scripts on states ---

StateRange AnimatorControllerPlayable::FindBehaviours(const StateKey& key) const
{
    // The range counts places in the controller's list of indices, not scripts. GetBehaviourIndex
    // turns each place into an index into m_Behaviours.
    return m_Instance ? m_Controller->GetBehaviourDescription().Find(key) : StateRange();
}

int32_t AnimatorControllerPlayable::GetBehaviourIndex(uint32_t place) const
{
    const dynamic_array<uint32_t>& indices = m_Controller->GetBehaviourDescription().m_StateMachineBehaviourIndices;
    // With the indices {2, 0}, place 0 gives 2 if there are at least three behaviours, else -1.
    // Place 2 is past the end and gives -1, too.
    return place < indices.size() && indices[place] < m_Behaviours.size() ? int32_t(indices[place]) : -1;
}
