/*
 * Times single steps of an animator state machine. DescribeController builds the description,
 * which is stored and read back into an engine controller; its constants then size the memory that
 * the steps work on. The mixer and the listener do nothing, so what is measured is the evaluation
 * itself. Memory is passed from step to step without a reset, so the iterations form one
 * continuous run and not repeated first steps.
 */
#include "GameData/AnimatorController.h"
#include "Modules/Animation/Controller/AnimatorController.h"
#include "Modules/Animation/StateMachine/StateMachineEvaluation.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Tests/Support/AnimationSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <benchmark/benchmark.h>
#include <string>

// One step of a large machine, without the clips that it would play: 50 states with three transitions each, 50 more out
// of any state, 100 parameters.

static constexpr uint32_t kStateCount = 50;
static constexpr uint32_t kParameterCount = 100;

static GameData::AnimatorControllerDescription DescribeController()
{
    using enum GameData::AnimatorParameter::Type;
    using GameData::AnimatorCondition;
    GameData::AnimatorControllerDescription controller;
    // Parameters are named by their index and their types take turns: 0 is a float, 1 an int, 2 a
    // bool, 3 a float again. makeTransition relies on this pattern.
    for (uint32_t i = 0; i < kParameterCount; ++i)
        controller.parameters.push_back({std::to_string(i), i % 3 == 0 ? kFloat : i % 3 == 1 ? kInt : kBool});
    const auto makeTransition = [](uint32_t i) -> GameData::AnimatorTransition
    {
        // Reducing by 99, itself a multiple of 3, keeps the result a multiple of 3. So the first
        // condition always tests a float and the second, one further on, an int: i = 40 gives 120
        // % 99 = 21, hence parameters 21 and 22. The highest pair is 96 and 97, within the 100.
        const uint32_t parameter = i * 3 % (kParameterCount - 1);
        // As 7 and 50 share no factor, any 50 successive values of i lead to 50 different states;
        // i = 10 leads to state 21.
        return {.destination = (i * 7 + 1) % kStateCount,
                .conditions = {{std::to_string(parameter), AnimatorCondition::kLess, 0.5F},
                               {std::to_string(parameter + 1), AnimatorCondition::kGreater, 0.5F}},
                .duration = 0.25F};
    };
    GameData::AnimatorStateMachine machine;
    for (uint32_t i = 0; i < kStateCount; ++i)
    {
        machine.states.push_back({.name = "state " + std::to_string(i), .motions = {{{.clip = 0}}}});
        // State 2 gets transitions 6, 7 and 8, so the numbers run from 0 to 149 without repeats.
        // Those out of any state use 0 to 49 again, with the same conditions and destinations.
        for (uint32_t transition = 0; transition < 3; ++transition)
            machine.states.back().transitions.push_back(makeTransition(i * 3 + transition));
        machine.anyStateTransitions.push_back(makeTransition(i));
    }
    controller.stateMachines = {machine};
    controller.clips.resize(1); // which the states name
    return controller;
}

namespace
{
// Accepts whatever the evaluator passes on and drops it. The answers are constant: there is a
// motion, and no source is frozen.
struct SilentMixer final : StateMixer
{
    void SetState(StatePlayer, const StateConstant&, const BlendTreeConstant*) override {}
    void SetLeaves(StatePlayer, std::span<const BlendTreeLeaf>, float, bool) override {}
    bool SetTimes(StatePlayer, const StateTimes&, const StateMachineMemory&) override { return true; }
    void SetEmpty(StatePlayer, bool) override {}
    bool HasMotion(StatePlayer) const override { return true; }
    void SetWeights(float, float) override {}
    void LeaveCurrentAt(double) override {}
    void FinishTransition() override {}
    void FreezeSource(bool, bool) override {}
    void CaptureSource() override {}
    bool HasFrozenSource() const override { return false; }
    bool IsFrozenSourceEmpty() const override { return false; }
};
struct SilentListener final : StateMachineListener
{
    void OnStateMachineMessage(uint32_t, int32_t, StateMachineMessage) override {}
    bool IsStopped() const override { return false; }
};
} // namespace

static void StateMachines_Step(benchmark::State& state)
{
    const AnimationSystem system;
    auto& controller = *CreateEngineObject<AnimatorController>();
    ReadStored(controller, GameData::AnimatorController(DescribeController()));
    // The constants are reached through the controller, which must stay loaded while the loop
    // runs.
    const ControllerConstant& constant = *controller.GetAsset();
    ControllerMemory memory(constant);
    // One flag for each bool value in memory, all unset at first.
    dynamic_array<bool> consumed(memory.parameters.bools.size(), false);
    SilentMixer mixer;
    SilentListener listener;
    BlendTreeEvaluator blendTrees;
    // The layer points to the mixer and into memory, so both are declared before it and outlive
    // it.
    const StateMachineLayer layer = {&mixer, &memory.layers[0], 0, 1};
    // The same input serves each step. isFirstUpdate is false even for the first one, and no
    // parameter is changed between steps.
    const StateMachineInput input = {.deltaTime = 0.016F,
                                     .speed = 1,
                                     .layers = {&layer, 1},
                                     .layerIndex = 0,
                                     .isFirstUpdate = false,
                                     .parameters = memory.parameters,
                                     .consumedTriggers = consumed,
                                     .clips = nullptr,
                                     .blendTrees = blendTrees,
                                     .listener = listener};
    StateMachineOutput output;
    for (auto _ : state)
        EvaluateStateMachine(*constant.m_StateMachineArray[0], input, memory.stateMachines[0], output);
}
BENCHMARK(StateMachines_Step);
