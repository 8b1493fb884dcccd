#include "Modules/Animation/StateMachine/StateMachineEvaluation.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

int32_t FindStateIndex(const StateMachineConstant& machine, uint32_t id)
{
    const auto& states = machine.m_StateConstantArray;
    const auto found =
        std::find_if(states.begin(), states.end(),
                     [&](const StateConstant* state)
                     { return state->m_FullPathID == id || state->m_PathID == id || state->m_NameID == id; });
    return found == states.end() ? -1 : int32_t(found - states.begin());
}

static const TransitionArray& GetTransitions(const StateMachineConstant& machine, int32_t source)
{
    return source == -1 ? machine.m_AnyStateTransitionConstantArray
                        : machine.m_StateConstantArray[source]->m_TransitionConstantArray;
}

const TransitionConstant* GetActiveTransition(const StateMachineConstant& machine, const StateMachineMemory& memory)
{
    return memory.transitionIndex == -1 ? nullptr
                                        : GetTransitions(machine, memory.transitionSource)[memory.transitionIndex];
}

static bool EvaluateCondition(const ConditionConstant& condition, const ControllerParameters& parameters)
{
    const auto compare = [&](float value)
    {
        return condition.m_ConditionMode == kConditionGreater
                   ? value > condition.m_EventThreshold
                   : condition.m_ConditionMode == kConditionLess && value < condition.m_EventThreshold;
    };
    const uint32_t index = condition.m_ParameterIndex;
    switch (condition.m_ParameterType)
    {
    case kFloatValue:
        return compare(parameters.floats[index]);
    case kIntValue:
    {
        const auto value = float(parameters.ints[index]);
        if (condition.m_ConditionMode == kConditionEquals)
            return value == condition.m_EventThreshold;
        if (condition.m_ConditionMode == kConditionNotEqual)
            return value != condition.m_EventThreshold;
        return compare(value);
    }
    case kBoolValue:
        if (condition.m_ConditionMode == kConditionIfNot)
            return !parameters.bools[index];
        [[fallthrough]];
    case kTriggerValue:
        return condition.m_ConditionMode == kConditionIf && parameters.bools[index];
    default: // there is no such parameter
        return false;
    }
}

static bool AllHold(const ConditionArray& conditions, const ControllerParameters& parameters)
{
    return std::all_of(conditions.begin(), conditions.end(),
                       [&](const ConditionConstant* condition) { return EvaluateCondition(*condition, parameters); });
}

/// A state's last step, to see what it has passed.
struct TimeWindow
{
    explicit TimeWindow(const StateProgress& state)
        : previous(state.previousTime), now(state.time), isForward(!(state.speedMultiplier < 0))
    {
    }

    bool Passes(float time, double offset) const
    {
        const float from = float(previous - offset), to = float(now - offset);
        return isForward ? from < time && time <= to : to <= time && time < from;
    }

    double previous, now;
    bool isForward;
};

/// How long ago the exit time was passed, or a negative infinity. Above 1 it is a single moment; up to 1 it comes again
/// each time through.
static float GetTimePastExit(float exitTime, const TimeWindow& window)
{
    const double cycles[] = {exitTime > 1 ? 0 : std::trunc(window.previous), exitTime > 1 ? 0 : std::trunc(window.now)};
    for (const double cycle : cycles)
        if (window.Passes(exitTime, cycle))
            return float(window.now - cycle) - exitTime;
    return -std::numeric_limits<float>::infinity();
}

namespace
{
/// One step of one machine.
class Evaluation
{
public:
    Evaluation(const StateMachineConstant& machine, const StateMachineInput& input, StateMachineMemory& memory,
               StateMachineOutput& output)
        : m_Machine(machine), m_Input(input), m_Memory(memory), m_Output(output)
    {
    }

    void Run();
    void RunCurrentState()
    {
        SetUpPlayers(kCurrentPlayer);
        EvaluateState(kCurrentPlayer, false);
        UpdateAutoWeights();
    }

private:
    /// A transition that was taken.
    struct Start
    {
        bool isTaken = false;
        float timePastExit = 0;
    };

    const StateConstant& GetState(uint32_t index) const { return *m_Machine.m_StateConstantArray[index]; }
    const StateConstant& GetCurrentState() const { return GetState(m_Memory.Current().index); }

    void SetUpPlayers(StatePlayer player);
    void UpdateAutoWeights();
    void EvaluateState(StatePlayer player, bool isResynchronized);
    void EvaluateFrozenState();
    float UpdateSpeed(StateProgress& progress, const StateConstant& state, float motionDuration) const;
    float EvaluateMotions(StatePlayer player, const StateConstant& state);

    bool StartRequestedTransition();
    Start FindTransition(bool wasInTransition);
    Start TryTransitions(int32_t source, uint32_t count, const TimeWindow& window);
    bool StartTransition(int32_t source, uint32_t index, const TimeWindow& window, float timePastExit);
    uint32_t ResolveDestination(uint32_t destination);
    void ConsumeTriggers(const ConditionArray& conditions) const;
    void Interrupt(bool ikOnFeet);

    void AdvanceTransition(const Start& start, bool isTaken);
    bool IsCut() const;
    void FadeLayers();
    void CompleteTransition();

    const StateMachineConstant& m_Machine;
    const StateMachineInput& m_Input;
    StateMachineMemory& m_Memory;
    StateMachineOutput& m_Output;
};

void Evaluation::Run()
{
    if (m_Machine.m_StateConstantArray.empty())
    {
        m_Output.wasInterrupted = false;
        for (const StateMachineLayer& layer : m_Input.layers)
            layer.memory->autoWeight = 0;
        return;
    }
    const bool lastIKOnFeet = std::exchange(m_Output, {}).ikOnFeet;

    if (std::exchange(m_Memory.mustResetMixers, false))
    {
        for (const StateMachineLayer& layer : m_Input.layers)
            layer.mixer->FinishTransition();
        m_Memory.hasFrozenSource = false;
    }
    if (!m_Memory.hasFrozenSource && !m_Input.layers.empty() &&
        (m_Memory.mustRebuildPlayers || !m_Input.layers[0].mixer->HasMotion(kCurrentPlayer)))
        SetUpPlayers(kCurrentPlayer);
    for (const StateMachineLayer& layer : m_Input.layers)
        layer.mixer->SetWeights(1, 0);

    if (m_Memory.hasFrozenSource)
        EvaluateFrozenState();
    else
        EvaluateState(kCurrentPlayer, false);

    const bool wasInTransition = m_Memory.isInTransition;
    if (wasInTransition)
        m_Memory.states[kInterruptedState] = m_Memory.Next();
    const bool isRequested = StartRequestedTransition();
    Start start;
    if (!m_Memory.isForcedTransition && !m_Memory.mustRebuildPlayers) // a recording shows only what was taken then
    {
        start = FindTransition(wasInTransition);
        if (m_Input.listener.IsStopped())
            return;
    }
    const bool isTaken = isRequested || start.isTaken;
    m_Output.wasInterrupted = wasInTransition && isTaken;
    if (m_Output.wasInterrupted)
        Interrupt(lastIKOnFeet);
    UpdateAutoWeights();
    if (m_Memory.isInTransition)
        AdvanceTransition(start, isTaken);
}

void Evaluation::SetUpPlayers(StatePlayer player)
{
    const StateConstant& state = GetState(m_Memory.states[player].index);
    for (const StateMachineLayer& layer : m_Input.layers)
        layer.mixer->SetState(player, state, state.GetBlendTree(layer.slot));
}

void Evaluation::UpdateAutoWeights()
{
    for (const StateMachineLayer& layer : m_Input.layers)
        layer.memory->autoWeight = m_Memory.hasFrozenSource || layer.mixer->HasMotion(kCurrentPlayer) ? 1 : 0;
}

// --- States ---

/// Returns the state's speed, with its parameter and the animator's own speed.
float Evaluation::UpdateSpeed(StateProgress& progress, const StateConstant& state, float motionDuration) const
{
    progress.speedMultiplier =
        state.m_SpeedParameter == kNoParameter ? 1 : GetUsableSpeed(m_Input.parameters.floats[state.m_SpeedParameter]);
    const float speed = std::fabs(state.m_Speed) * progress.speedMultiplier * m_Input.speed;
    progress.duration = speed == 0 ? std::numeric_limits<float>::infinity() : motionDuration / std::fabs(speed);
    return speed;
}

/// Returns how long the state is. Layers with high slots override lower ones, as much as they may.
float Evaluation::EvaluateMotions(StatePlayer player, const StateConstant& state)
{
    const ControllerParameters& parameters = m_Input.parameters;
    const bool mirror =
        state.m_MirrorParameter == kNoParameter ? state.m_Mirror : parameters.bools[state.m_MirrorParameter];
    const float cycleOffset = state.m_CycleOffsetParameter == kNoParameter
                                  ? state.m_CycleOffset
                                  : parameters.floats[state.m_CycleOffsetParameter];

    float duration = 0, share = 1;
    for (size_t i = m_Input.layers.size(); i-- > 0;)
    {
        const StateMachineLayer& layer = m_Input.layers[i];
        const BlendTreeConstant* tree = state.GetBlendTree(layer.slot);
        if (!tree)
        {
            layer.mixer->SetLeaves(player, {}, 0, false);
            continue;
        }
        const float length = m_Input.blendTrees.Evaluate(*tree, parameters.floats, m_Input.clips);
        layer.mixer->SetLeaves(player, m_Input.blendTrees.GetLeaves(), std::clamp(cycleOffset, 0.0F, 1.0F), mirror);
        duration += length * layer.timingWeight * share;
        share -= layer.timingWeight * share;
    }
    return duration == 0 ? 1 : duration;
}

void Evaluation::EvaluateState(StatePlayer player, bool isResynchronized)
{
    StateProgress& progress = m_Memory.states[player];
    const StateConstant& state = GetState(progress.index);
    const float motionDuration = EvaluateMotions(player, state);
    if (player == kNextPlayer)
        m_Memory.nextMotionDuration = motionDuration;
    const float speed = UpdateSpeed(progress, state, motionDuration);
    const float step = m_Input.deltaTime * speed / motionDuration;

    const GotoStateInfo& start = m_Memory.gotoState;
    // Scripts scrub through states that stand still. What a transition is late by doesn't move those.
    const bool isScrubbed = speed == 0 && (isResynchronized || player == kCurrentPlayer);
    const float offsetDuration = isScrubbed ? motionDuration : progress.duration;
    if (m_Memory.hasPendingStart && start.stateID == 0)
    {
        const float offset = speed < 0 ? -start.timeOffset : start.timeOffset;
        progress.time = start.normalizedTime + offset / offsetDuration;
        progress.previousTime = IsCut() ? start.normalizedTime : progress.time - step;
        m_Memory.hasPendingStart = false;
    }
    else if (isResynchronized)
    {
        progress.time += start.timeOffset / offsetDuration;
        progress.previousTime = progress.time - step;
    }
    else
    {
        progress.previousTime = progress.time;
        progress.time += step;
    }

    const bool isDriven = state.m_TimeParameter != kNoParameter;
    const StateTimes times = {.clipTime = isDriven ? m_Input.parameters.floats[state.m_TimeParameter] : progress.time,
                              .isDrivenByParameter = isDriven,
                              .time = progress.time,
                              .previousTime = progress.previousTime,
                              .duration = progress.duration,
                              .speedMultiplier = progress.speedMultiplier};
    for (const StateMachineLayer& layer : m_Input.layers)
    {
        const bool playsClips = layer.mixer->SetTimes(player, times, m_Memory);
        layer.mixer->SetEmpty(player, !state.m_WriteDefaultValues && !playsClips);
    }
    uint32_t& messages = player == kCurrentPlayer ? m_Output.currentMessages : m_Output.nextMessages;
    if (!messages)
        messages = (m_Input.isFirstUpdate ? kOnStateEnter : kOnStateUpdate) | kOnStateMove | kOnStateIK;
    m_Output.ikOnFeet |= state.m_IKOnFeet;
}

/// The state is left already, and shown as a pose.
void Evaluation::EvaluateFrozenState()
{
    StateProgress& progress = m_Memory.Current();
    UpdateSpeed(progress, GetCurrentState(), m_Memory.nextMotionDuration);
    progress.previousTime = progress.time; // so that it passes no exit times any more
    m_Output.currentMessages = kOnStateUpdate | kOnStateMove | kOnStateIK;
}

// --- Which transition is taken ---

bool Evaluation::StartRequestedTransition()
{
    const GotoStateInfo& request = m_Memory.gotoState;
    const int32_t index = m_Memory.hasPendingStart && request.stateID ? FindStateIndex(m_Machine, request.stateID) : -1;
    if (index == -1)
        return false;
    m_Memory.hasPendingStart = false;
    m_Memory.isInTransition = true;
    m_Memory.isForcedTransition = true;
    m_Memory.Next().index = uint32_t(index);
    m_Memory.Next().time = request.normalizedTime;
    m_Memory.transitionIndex = -1;
    m_Memory.transitionSource = -1;
    m_Memory.transitionDuration = request.duration;
    m_Memory.transitionOffset = request.normalizedTime;
    m_Memory.transitionTime = request.transitionTime;
    m_Memory.transitionStartTime = float(m_Memory.Current().time);
    m_Memory.hasFixedDuration = request.hasFixedDuration;
    m_Output.nextMessages = kOnStateEnter | kOnStateMove | kOnStateIK;
    return true;
}

Evaluation::Start Evaluation::FindTransition(bool wasInTransition)
{
    enum Source
    {
        kAnyState,
        kCurrent,
        kNext
    };
    // Which lists may interrupt, and in which order.
    static constexpr std::initializer_list<Source> kOrders[] = {
        {}, {kAnyState, kCurrent}, {kAnyState, kNext}, {kAnyState, kCurrent, kNext}, {kAnyState, kNext, kCurrent}};
    const TransitionConstant* active = GetActiveTransition(m_Machine, m_Memory);
    const uint32_t order = active ? uint32_t(active->m_InterruptionSource) : uint32_t(kCurrent);
    if (order >= std::size(kOrders))
        return {};

    const bool isOrdered = wasInTransition && active && active->m_OrderedInterruption;
    const Source activeSource = m_Memory.transitionSource == -1                                  ? kAnyState
                                : m_Memory.transitionSource == int32_t(m_Memory.Current().index) ? kCurrent
                                                                                                 : kNext;
    for (const Source source : kOrders[order])
    {
        const StateProgress& state = m_Memory.states[source == kNext ? kNextState : kCurrentState];
        const int32_t owner = source == kAnyState ? -1 : int32_t(state.index);
        const bool isLast = isOrdered && source == activeSource; // only those before the active one may interrupt it
        const uint32_t count =
            isLast && source != kNext ? uint32_t(m_Memory.transitionIndex) : GetTransitions(m_Machine, owner).size();
        const Start start = TryTransitions(owner, count, TimeWindow(state));
        if (start.isTaken || isLast || m_Input.listener.IsStopped())
            return start;
    }
    return {};
}

Evaluation::Start Evaluation::TryTransitions(int32_t source, uint32_t count, const TimeWindow& window)
{
    const TransitionArray& transitions = GetTransitions(m_Machine, source);
    for (uint32_t i = 0; i < std::min(count, transitions.size()); ++i)
    {
        const TransitionConstant& transition = *transitions[i];
        float timePastExit = 0;
        if (transition.m_HasExitTime)
        {
            timePastExit = GetTimePastExit(transition.m_ExitTime, window);
            if (std::isinf(timePastExit))
                continue;
        }
        else if (transition.m_ConditionConstantArray.empty())
        {
            continue;
        }
        if (!AllHold(transition.m_ConditionConstantArray, m_Input.parameters))
            continue;
        if (!transition.m_CanTransitionToSelf && !m_Memory.isInTransition &&
            transition.m_DestinationState == m_Memory.Current().index)
            continue;
        return {StartTransition(source, i, window, timePastExit), timePastExit};
    }
    return {};
}

/// Returns false when somebody has stopped the evaluation meanwhile.
bool Evaluation::StartTransition(int32_t source, uint32_t index, const TimeWindow& window, float timePastExit)
{
    const TransitionConstant& transition = *GetTransitions(m_Machine, source)[index];
    ConsumeTriggers(transition.m_ConditionConstantArray);
    m_Memory.isInTransition = true;
    m_Memory.transitionFlags = kTransitionNormal;
    m_Memory.hasPendingStart = false;
    const uint32_t destination = ResolveDestination(transition.m_DestinationState);
    if (m_Input.listener.IsStopped())
        return false;
    if (StartRequestedTransition()) // a script that was told may have asked for another one
        return true;
    m_Memory.Next().index = destination;
    m_Memory.transitionIndex = int32_t(index);
    m_Memory.transitionSource = source;
    m_Memory.transitionDuration = transition.m_TransitionDuration;
    m_Memory.transitionOffset = transition.m_TransitionOffset;
    m_Memory.transitionTime = 0;
    m_Memory.transitionStartTime = transition.m_HasExitTime ? transition.m_ExitTime : float(window.now);
    m_Memory.hasFixedDuration = transition.m_HasFixedDuration;

    const float duration = m_Memory.Current().duration;
    m_Memory.hasPendingStart = true;
    m_Memory.gotoState = {.normalizedTime = transition.m_TransitionOffset,
                          .timeOffset = std::isinf(duration) ? 0 : timePastExit * duration};
    m_Output.nextMessages = kOnStateEnter | kOnStateMove | kOnStateIK;
    return true;
}

/// Follows the selectors up to a state. Returns the first state if they lead nowhere.
uint32_t Evaluation::ResolveDestination(uint32_t destination)
{
    const auto& selectors = m_Machine.m_SelectorStateConstantArray;
    for (uint32_t step = 0; step <= selectors.size(); ++step) // more would go round in a circle
    {
        if (destination == kNoDestination || m_Input.listener.IsStopped())
            return 0;
        if (destination < kSelectorOffset)
            return destination;
        const SelectorStateConstant& selector = *selectors[destination - kSelectorOffset];
        m_Memory.transitionFlags |= selector.m_IsEntry ? kTransitionEntered : kTransitionLeft;
        m_Input.listener.OnStateMachineMessage(selector.m_FullPathID, m_Input.layerIndex,
                                               selector.m_IsEntry ? kOnStateMachineEnter : kOnStateMachineExit);
        if (m_Input.listener.IsStopped())
            return 0;

        const auto& choices = selector.m_TransitionConstantArray;
        const auto open = std::find_if(choices.begin(), choices.end(),
                                       [&](const SelectorTransitionConstant* choice)
                                       { return AllHold(choice->m_ConditionConstantArray, m_Input.parameters); });
        if (open == choices.end())
            return 0;
        const SelectorTransitionConstant& choice = **open;
        ConsumeTriggers(choice.m_ConditionConstantArray);
        destination = choice.m_Destination;
    }
    return 0;
}

void Evaluation::ConsumeTriggers(const ConditionArray& conditions) const
{
    for (const ConditionConstant* condition : conditions)
        if (condition->m_ConditionMode == kConditionIf && condition->m_ParameterType == kTriggerValue)
            m_Input.consumedTriggers[condition->m_ParameterIndex] = true;
}

// --- How it goes on ---

void Evaluation::Interrupt(bool ikOnFeet)
{
    m_Output.interruptedMessages = kOnStateExit | kOnStateMove | kOnStateIK;
    const bool wasFrozen = std::exchange(m_Memory.hasFrozenSource, true);
    for (const StateMachineLayer& layer : m_Input.layers)
    {
        if (!wasFrozen)
            layer.mixer->FreezeSource(ikOnFeet, !layer.mixer->HasMotion(kCurrentPlayer));
        layer.memory->lastAutoWeight = layer.memory->autoWeight;
        layer.memory->wasShown = layer.isShown;
        layer.mixer->CaptureSource();
    }
}

void Evaluation::AdvanceTransition(const Start& start, bool isTaken)
{
    if (isTaken || m_Memory.mustRebuildPlayers)
        SetUpPlayers(kNextPlayer);

    const float duration = m_Memory.Current().duration;
    float step = 0;
    if (start.isTaken)
        step = start.timePastExit * (m_Memory.hasFixedDuration && !std::isinf(duration) ? duration : 1);
    else if (m_Memory.hasFixedDuration || duration == 0)
        step = m_Input.deltaTime * m_Input.speed;
    else // the duration knows how fast the animator is, but not whether it runs backwards
        step = std::copysign(m_Input.deltaTime / duration, m_Input.deltaTime * m_Input.speed);
    m_Memory.transitionTime += m_Memory.transitionDuration == 0 ? 1 : step / m_Memory.transitionDuration;
    if (start.isTaken && IsCut() && GetCurrentState().m_TimeParameter == kNoParameter)
        for (const StateMachineLayer& layer : m_Input.layers)
            layer.mixer->LeaveCurrentAt(m_Memory.Current().time - start.timePastExit);

    EvaluateState(kNextPlayer, m_Memory.isForcedTransition && isTaken);
    FadeLayers();
    if (m_Memory.transitionTime >= 1)
        CompleteTransition();
}

/// Whether the transition leads from the exit time of one state straight into the next one, with no fade that would be
/// seen. Each of them then moves the object for its part of the step.
bool Evaluation::IsCut() const
{
    const TransitionConstant* transition = GetActiveTransition(m_Machine, m_Memory);
    return transition && transition->m_HasExitTime && m_Memory.transitionTime >= 1 && !m_Memory.hasFrozenSource;
}

void Evaluation::FadeLayers()
{
    const float progress = std::clamp(m_Memory.transitionTime, 0.0F, 1.0F);
    for (const StateMachineLayer& layer : m_Input.layers)
    {
        const bool isFrozen = layer.mixer->HasFrozenSource();
        const bool showsSource =
            !layer.mixer->IsFrozenSourceEmpty() && (m_Memory.hasFrozenSource || layer.mixer->HasMotion(kCurrentPlayer));
        const bool showsNext = layer.mixer->HasMotion(kNextPlayer);
        // If one of the two states has no motion, the whole layer fades instead of that state.
        const bool hasSource = isFrozen ? layer.memory->wasShown : showsSource;
        const float nextWeight = !showsNext ? 0 : hasSource ? progress : 1;
        layer.mixer->SetWeights(1 - nextWeight, nextWeight);

        const float from = isFrozen ? layer.memory->lastAutoWeight : float(showsSource);
        layer.memory->autoWeight = from + (float(showsNext) - from) * progress;
    }
}

void Evaluation::CompleteTransition()
{
    m_Output.isFinished = true;
    // A state that is left in its first frame still hears that it was entered.
    m_Output.currentMessages = (m_Output.currentMessages & kOnStateEnter) | kOnStateExit | kOnStateMove | kOnStateIK;
    m_Memory.states[kPreviousState] = m_Memory.Current();
    m_Memory.Current() = m_Memory.Next();
    m_Memory.isInTransition = false;
    m_Memory.isForcedTransition = false;
    m_Memory.transitionTime = 0;
    m_Memory.transitionOffset = 0;
    m_Memory.transitionIndex = -1;
    m_Memory.transitionSource = -1;
    m_Memory.mustResetMixers = true;
}
} // namespace

void EvaluateStateMachine(const StateMachineConstant& machine, const StateMachineInput& input,
                          StateMachineMemory& memory, StateMachineOutput& output)
{
    Evaluation(machine, input, memory, output).Run();
}

void EvaluateStateMachineCurrentState(const StateMachineConstant& machine, const StateMachineInput& input,
                                      StateMachineMemory& memory, StateMachineOutput& output)
{
    if (!machine.m_StateConstantArray.empty())
        Evaluation(machine, input, memory, output).RunCurrentState();
}
