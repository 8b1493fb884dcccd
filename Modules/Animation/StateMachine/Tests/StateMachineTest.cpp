/*
 * Runs small state machines step by step and compares them with expected text and numbers. A test
 * loads a controller description, changes parameters or asks for a state, and calls Step, which
 * evaluates the machine with fake mixers, resets the triggers that were used and describes the
 * outcome in a line. The fixture is itself the listener, so messages about inner machines arrive
 * while a step is still running and can ask for a state in the middle of it. Memory, mixers and
 * output last from one step to the next.
 */
#include "GameData/AnimatorController.h"
#include "Modules/Animation/Controller/AnimatorController.h"
#include "Modules/Animation/StateMachine/StateMachineEvaluation.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Tests/Support/AnimationSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <cmath>
#include <gtest/gtest.h>

using GameData::AnimatorCondition;
using GameData::AnimatorParameter;
using GameData::AnimatorState;
using GameData::AnimatorTransition;

/// Clip `i` of the controller.
static std::vector<GameData::BlendTreeNode> Clip(uint32_t i)
{
    // A tree of a single node. A state takes one such tree for each slot, so a layer finds its
    // motion by the place in the list.
    return {{.clip = i}};
}

namespace
{
/// Knows what it would play.
struct FakeMixer : StateMixer
{
    void SetState(StatePlayer player, const StateConstant&, const BlendTreeConstant* motion) override
    {
        // A state with a motion counts as having clips until SetLeaves says otherwise.
        hasLeaves[player] = motion != nullptr;
    }
    void SetLeaves(StatePlayer player, std::span<const BlendTreeLeaf> leaves, float, bool) override
    {
        hasLeaves[player] = !leaves.empty();
    }
    bool SetTimes(StatePlayer player, const StateTimes& newTimes, const StateMachineMemory&) override
    {
        times[player] = newTimes;
        // The weights of the leaves aren't looked at: having one is enough to count as playing.
        return hasLeaves[player];
    }
    void SetEmpty(StatePlayer player, bool value) override { isEmpty[player] = value; }
    bool HasMotion(StatePlayer player) const override
    {
        // The frozen pose stands in for the current state, whose leaves then don't count as motion
        // even while they are still noted.
        return !(player == kCurrentPlayer && isFrozen) && (hasLeaves[player] || isEmpty[player]);
    }
    void SetWeights(float current, float next) override
    {
        weights[0] = current;
        weights[1] = next;
    }
    void LeaveCurrentAt(double) override {}
    void FinishTransition() override
    {
        // The next player's leaves become the current one's, and the pose is given up. The weights
        // stay as they were last set.
        hasLeaves[0] = std::exchange(hasLeaves[1], false);
        isFrozen = isFrozenEmpty = false;
    }
    void FreezeSource(bool ikOnFeet, bool isSourceEmpty) override
    {
        isFrozen = true;
        frozenIKOnFeet = ikOnFeet;
        isFrozenEmpty = isSourceEmpty;
    }
    void CaptureSource() override { ++captureCount; }
    bool HasFrozenSource() const override { return isFrozen; }
    bool IsFrozenSourceEmpty() const override { return isFrozenEmpty; }

    bool hasLeaves[2] = {}, isEmpty[2] = {};
    StateTimes times[2] = {};
    float weights[2] = {};
    bool isFrozen = false, isFrozenEmpty = false, frozenIKOnFeet = false;
    int captureCount = 0;
};
} // namespace

/// All clips count as being one second long.
struct StateMachineTest : testing::Test, AnimationSystem, StateMachineListener
{
    void Load(GameData::AnimatorControllerDescription description)
    {
        // The tests use clips 0 and 1, so both need an entry in the controller.
        description.clips.resize(2);
        m_Controller = CreateEngineObject<AnimatorController>();
        ReadStored(*m_Controller, GameData::AnimatorController(description));
        ASSERT_TRUE(m_Controller->GetAsset());
        m_Memory = std::make_unique<ControllerMemory>(*m_Controller->GetAsset());
        // Mixers that are already there keep what they hold when a test loads again. One that
        // needs them fresh must reset them itself.
        m_Mixers.resize(description.layers.size());
    }
    const StateMachineConstant& GetMachine() { return *m_Controller->GetAsset()->m_StateMachineArray[0]; }
    StateMachineMemory& GetMemory() { return m_Memory->stateMachines[0]; }

    /// Makes a step. Returns what is shown, as "Idle 0.50" or "Idle 0.50 -> Walk 0.10 (25%)", and what scripts would
    /// hear.
    std::string Step(float deltaTime, float speed = 1)
    {
        std::vector<StateMachineLayer> layers;
        for (uint32_t i = 0; i < m_Mixers.size(); ++i)
        {
            // The first layer counts in full for the length of a state. Another one counts by its
            // weight, or not at all when its flag is off, as the product is then 0.
            const LayerConstant& layer = *m_Controller->GetAsset()->m_LayerArray[i];
            layers.push_back({&m_Mixers[i], &m_Memory->layers[i], layer.m_StateMachineSynchronizedLayerIndex,
                              i == 0 ? 1 : layer.m_SyncedLayerAffectsTiming * m_Memory->layers[i].weight});
        }
        // The machine only marks the triggers that it used. They are reset after the evaluation,
        // so they keep their values while it runs.
        dynamic_array<bool> consumed(m_Memory->parameters.bools.size(), false);
        // True once for each memory. Putting back a copy from before the first step makes the
        // machine start anew.
        const bool isFirst = m_Memory->phase == ControllerMemory::kNotStarted;
        m_Memory->phase = ControllerMemory::kRunning;
        const StateMachineInput input = {.deltaTime = deltaTime,
                                         .speed = speed,
                                         .layers = layers,
                                         .layerIndex = 0,
                                         .isFirstUpdate = isFirst,
                                         .parameters = m_Memory->parameters,
                                         .consumedTriggers = consumed,
                                         .clips = nullptr,
                                         .blendTrees = m_BlendTrees,
                                         .listener = *this};
        // Taken before the evaluation, since a transition that ends within the step makes another
        // state the current one, and the text must still name the source.
        const uint32_t shown[] = {GetMemory().Current().index, 0};
        EvaluateStateMachine(GetMachine(), input, GetMemory(), m_Output);
        for (size_t i = 0; i < consumed.size(); ++i)
            if (consumed[i])
                m_Memory->parameters.bools[i] = false;
        // Takes the messages out as well, so that each line holds those of its own step.
        return Describe(shown[0]) + std::exchange(m_MachineMessages, "");
    }

    std::string Describe(uint32_t current)
    {
        const auto name = [](uint32_t index) { return std::string(1, char('A' + index)); };
        const auto print = [](const char* format, auto... values)
        {
            char text[100];
            snprintf(text, sizeof(text), format, values...);
            return std::string(text);
        };
        const auto messages = [&](const char* who, uint32_t bits)
        {
            std::string text;
            // Other bits, such as kOnStateUpdate, are left out of the text.
            for (const auto& [bit, what] : {std::pair(kOnStateEnter, " enters"), {kOnStateExit, " leaves"}})
                if (bits & bit)
                    text += std::string(", ") + who + what;
            return text;
        };
        const StateMachineMemory& memory = GetMemory();
        // Once a transition has ended, the memory has already moved on: its source is the previous
        // state and its goal the current one. The line still shows both, for this one step.
        const bool hasNext = memory.isInTransition || m_Output.isFinished;
        const StateProgress& source = memory.states[m_Output.isFinished ? kPreviousState : kCurrentState];
        const StateProgress& next = memory.states[m_Output.isFinished ? kCurrentState : kNextState];
        // A frozen source stands still, so neither its name nor its time would say what is on
        // show.
        std::string text = m_Mixers[0].isFrozen ? "pose" : name(current) + print(" %.2f", source.time);
        if (hasNext)
            text += " -> " + name(next.index) + print(" %.2f (%.0f%%)", next.time, m_Mixers[0].weights[1] * 100);
        return text + messages("source", m_Output.currentMessages) + messages("next", m_Output.nextMessages) +
               messages("interrupted", m_Output.interruptedMessages);
    }

    void OnStateMachineMessage(uint32_t id, int32_t, StateMachineMessage message) override
    {
        m_MachineMessages += (message == kOnStateMachineEnter ? ", into " : ", out of ") +
                             std::string(id == GameData::NameID("Fight") ? "Fight" : "Rest");
        // Asks from inside the evaluation, as a script would. The request lies in the memory when
        // the call returns, and the running step has to deal with it.
        if (m_Answer.stateID != 0)
            Go(m_Answer);
    }
    void Go(const GotoStateInfo& request)
    {
        GetMemory().hasPendingStart = true;
        GetMemory().gotoState = request;
    }
    bool IsStopped() const override { return m_IsStopped; }

    AnimatorController* m_Controller = nullptr;
    std::unique_ptr<ControllerMemory> m_Memory;
    std::vector<FakeMixer> m_Mixers;
    BlendTreeEvaluator m_BlendTrees;
    // Kept between steps, because the evaluation expects the output of the step before.
    StateMachineOutput m_Output;
    std::string m_MachineMessages;
    GotoStateInfo m_Answer; // what a script asks for when it hears of them
    bool m_IsStopped = false;
};

TEST_F(StateMachineTest, ATriggerOpensATransitionOnce)
{
    // With clips of one second, seconds and state times are the same numbers. The transition opens
    // at the end of the third step, so B is still at 0 there; the next step brings it to 0.25 /
    // 0.5 = 50%.
    Load({.parameters = {{"go", AnimatorParameter::kTrigger}},
          .stateMachines = {{.states = {{.name = "A",
                                         .motions = {Clip(0)},
                                         .transitions = {{.destination = 1, .conditions = {{"go"}}, .duration = 0.5F}}},
                                        {.name = "B", .motions = {Clip(1)}}}}}});
    EXPECT_EQ(Step(0.25F), "A 0.25, source enters");
    EXPECT_EQ(Step(0.25F), "A 0.50");
    m_Memory->parameters.bools[0] = true;
    EXPECT_EQ(Step(0.25F), "A 0.75 -> B 0.00 (0%), next enters");
    // The machine marked the trigger as used, and Step has reset it.
    EXPECT_FALSE(m_Memory->parameters.bools[0]);
    EXPECT_EQ(Step(0.25F), "A 1.00 -> B 0.25 (50%)");
    EXPECT_EQ(Step(0.25F), "A 1.25 -> B 0.50 (100%), source leaves");
    EXPECT_EQ(Step(0.25F), "B 0.75");
}

TEST_F(StateMachineTest, ExitTimesArePassedOnceOrEachTimeThrough)
{
    // Where the state must be left, starting at `from` with steps of `step`. -1 for never.
    const struct
    {
        // Below 1, an exit time comes round in each time through: from 0.8 in steps of 0.3, the
        // state gets to 2.0 with the fourth and so passes 1.75. Above 1, it is passed just once:
        // from 1.6, an exit time of 1.5 lies behind for good.
        float exitTime;
        double from; // the last one has idled for days
        float step;
        int steps;
    } cases[] = {{0.75F, 0.7F, 0.1F, 1}, {0.75F, 1.7F, 0.1F, 1},  {0.75F, 0.8F, 0.3F, 4}, {0, 0.95F, 0.1F, 1},
                 {1.5F, 0.4F, 0.25F, 5}, {1.5F, 1.6F, 0.25F, -1}, {0.75F, 1e6, 0.04F, 19}};
    for (const auto& c : cases)
    {
        Load({.stateMachines = {
                  {.states = {{.motions = {Clip(0)}, .transitions = {{.destination = 1, .exitTime = c.exitTime}}},
                              {.motions = {Clip(0)}}}}}});
        // Set before the first step, which goes on from here.
        GetMemory().Current().time = c.from;
        int steps = 0;
        do
            Step(c.step);
        while (++steps < 20 && GetMemory().Current().index == 0);
        EXPECT_EQ(steps, c.steps == -1 ? 20 : c.steps) << c.exitTime << " from " << c.from;
        if (c.steps == -1)
            continue;
        // What is left of the step after the exit time goes to the next state. From 0.8, four
        // steps of 0.3 give 2.0; less 0.75 that is 1.25, and fmod takes off the full round, so the
        // next state stands at 0.25.
        EXPECT_NEAR(GetMemory().Current().time, std::fmod(c.from + double(c.step) * c.steps - c.exitTime, 1), 1e-5);
    }
}

TEST_F(StateMachineTest, DancersKeepTheBeat)
{
    Load({.stateMachines = {{.states = {{.motions = {Clip(0)}}}}}});
    constexpr float kFrame = 1.0F / 144;
    // Ten minutes, or 86400 frames. The state's time isn't wrapped, so it ends near 600, where
    // neighbouring floats lie about 0.00006 apart: a sum kept in float couldn't stay within the
    // tolerance. The rounding of kFrame itself is on both sides and cancels out.
    constexpr int kFrames = 10 * 60 * 144;
    for (int i = 0; i < kFrames; ++i)
        Step(kFrame);
    EXPECT_NEAR(GetMemory().Current().time, double(kFrame) * kFrames, 1e-6);
}

TEST_F(StateMachineTest, AnAnimatorsSpeedCountsOnce)
{
    // Half a time through A, whatever the speed. B's exit time is then seen although the fade isn't over.
    Load({.stateMachines = {
              {.states = {
                   {.motions = {Clip(0)},
                    .transitions = {{.destination = 1, .duration = 1, .exitTime = 0.5F, .interruptionSource = 2}}},
                   {.motions = {Clip(0)}, .transitions = {{.destination = 2, .exitTime = 0.5F}}},
                   {.motions = {Clip(0)}}}}}});
    const float speeds[] = {0.5F, 1, 2};
    for (const float speed : speeds)
    {
        *m_Memory = ControllerMemory(*m_Controller->GetAsset());
        // The new memory starts over in the first state, so the mixer must forget what it played
        // at the last speed.
        m_Mixers[0] = {};
        // Dividing by the speed makes each step cover 0.125 of a time through. After five, A is at
        // 0.625, which is 0.125 past its exit time.
        for (int i = 0; i < 5; ++i)
            Step(0.125F / speed, speed);
        EXPECT_NEAR(GetMemory().transitionTime, 0.125F, 1e-5F) << speed;
        int steps = 0;
        while (GetMemory().Current().index != 2 && ++steps < 100)
            Step(0.125F / speed, speed);
        // B is at 0.125 when the loop begins and gets to its exit time of 0.5 with the third step;
        // the last state is the current one a step later. If the speed counted twice, or not at
        // all, the numbers for 0.5 and 2 would differ.
        EXPECT_EQ(steps, 4) << speed;
    }
}

TEST_F(StateMachineTest, TransitionsInterruptOthersInTheirOrder)
{
    // The order of the transitions decides: while the one on c is active, the one on b stands
    // before it and may interrupt, but the one on d stands after it and may not.
    const AnimatorCondition b = {"b"}, c = {"c"}, d = {"d"};
    Load(
        {.parameters = {{"b", AnimatorParameter::kTrigger},
                        {"c", AnimatorParameter::kTrigger},
                        {"d", AnimatorParameter::kTrigger}},
         .stateMachines = {
             {.states = {{.motions = {Clip(0)},
                          .transitions = {{.destination = 1, .conditions = {b}, .duration = 1},
                                          {.destination = 2, .conditions = {c}, .duration = 1, .interruptionSource = 1},
                                          {.destination = 3, .conditions = {d}, .duration = 1}}},
                         {.motions = {Clip(0)}},
                         {.motions = {Clip(0)}},
                         {.motions = {Clip(0)}}}}}});
    // Lets A enter first, so that the lines below are free of that message.
    Step(0);
    m_Memory->parameters.bools[1] = true;
    EXPECT_EQ(Step(0.25F), "A 0.25 -> C 0.00 (0%), next enters");
    m_Memory->parameters.bools[2] = true;
    EXPECT_EQ(Step(0.25F), "A 0.50 -> C 0.25 (25%)") << "comes after the active one";
    m_Memory->parameters.bools[0] = true;
    // The mix of A and C becomes a still pose to fade from. C leaves at once, as the transition no
    // longer leads there, but A is told to leave only when the transition to B ends.
    EXPECT_EQ(Step(0.25F), "pose -> B 0.00 (0%), next enters, interrupted leaves");
    EXPECT_EQ(m_Mixers[0].captureCount, 1);
    EXPECT_EQ(Step(0.25F), "pose -> B 0.25 (25%)") << "lets nothing interrupt it";
    Step(0.25F);
    Step(0.25F);
    EXPECT_EQ(Step(0.25F), "pose -> B 1.00 (100%), source leaves");
    EXPECT_EQ(Step(0.25F), "B 1.25");
}

TEST_F(StateMachineTest, AStateThatStandsStillPassesNoExitTime)
{
    const auto interruptible = [](uint32_t destination, float exitTime)
    {
        // The transition to C stands after the one to B, so it can interrupt that one only with
        // isOrdered off.
        return AnimatorTransition{.destination = destination,
                                  .duration = 1,
                                  .exitTime = exitTime,
                                  .interruptionSource = 1,
                                  .isOrdered = false};
    };
    Load({.stateMachines = {
              {.states = {{.motions = {Clip(0)}, .transitions = {interruptible(1, 0.25F), interruptible(2, 0.5F)}},
                          {.motions = {Clip(0)}},
                          {.motions = {Clip(0)}}}}}});
    Step(0.25F);
    // A got to 0.25 in the first step, which opened the way to B, and gets to 0.5 in this one,
    // which opens the way to C.
    EXPECT_EQ(Step(0.25F), "pose -> C 0.00 (0%), next enters, interrupted leaves");
    // A is still at 0.5, the exit time of this very transition. If standing there counted as
    // passing it, the fade would start over instead of reaching 25%.
    EXPECT_EQ(Step(0.25F), "pose -> C 0.25 (25%)");
}

TEST_F(StateMachineTest, ScriptsJumpToStates)
{
    Load({.stateMachines = {{.states = {{.name = "A", .motions = {Clip(0)}}, {.name = "B", .motions = {Clip(0)}}}}}});
    Step(0.25F);
    // Without a state ID, the request is for the current state. It is put at 0.5, and the step's
    // 0.25 isn't added.
    Go({.normalizedTime = 0.5F});
    EXPECT_EQ(Step(0.25F), "A 0.50") << "within the state";
    Go({.stateID = GameData::NameID("B"), .normalizedTime = 0.5F});
    // A still goes on by the step, from 0.5 to 0.75, while B stands at just the time that was
    // asked for. Without a duration, the transition ends in the same step.
    EXPECT_EQ(Step(0.25F), "A 0.75 -> B 0.50 (100%), source leaves, next enters");
    Go({.stateID = GameData::NameID("Base Layer.A"), .timeOffset = 0.1F, .duration = 0.5F, .hasFixedDuration = true});
    // The step already counts for the fade, 0.25 / 0.5 = 50%, but not for A, which is still at its
    // offset. A transition opened by a trigger starts at 0% instead.
    EXPECT_EQ(Step(0.25F), "B 0.75 -> A 0.10 (50%), next enters");
    Go({.stateID = GameData::NameID("B"), .duration = 1});
    // A request during a transition interrupts it: the mix of B and A freezes, and the new fade is
    // at 0.25 / 1 = 25%.
    EXPECT_EQ(Step(0.25F), "pose -> B 0.00 (25%), next enters, interrupted leaves");
    Go({.stateID = 123});
    // No state has this ID, so the request is dropped and the running fade goes on.
    EXPECT_EQ(Step(0.25F), "pose -> B 0.25 (50%)");

    // In seconds, while the animator stands still.
    Go({.stateID = GameData::NameID("A"), .timeOffset = 0.3F, .hasFixedDuration = true});
    // Speed 0 holds the states' times, yet a transition without a duration still ends at once. The
    // clip lasts one second, so an offset of 0.3 seconds is 0.3 of the state.
    EXPECT_EQ(Step(0.25F, 0), "pose -> A 0.30 (100%), source leaves, next enters, interrupted leaves");
    Go({.timeOffset = 0.6F});
    EXPECT_EQ(Step(0.25F, 0), "A 0.60");
}

TEST_F(StateMachineTest, SelectorsLeadIntoAndOutOfMachines)
{
    // Added to a selector's place in the list, this makes a destination. Rest, at 0, leads on to
    // Fight, at 1; Fight leads to the third state if brave is on, and back to Rest if not.
    const uint32_t selector = 30000;
    Load({.parameters = {{"brave", AnimatorParameter::kBool, 1}, {"go", AnimatorParameter::kTrigger, 1}},
          .stateMachines = {
              {.states = {{.motions = {Clip(0)}, .transitions = {{.destination = selector, .conditions = {{"go"}}}}},
                          {.name = "B", .motions = {Clip(0)}},
                          {.motions = {Clip(0)}}},
               .selectors = {
                   {.name = "Rest", .isEntry = false, .choices = {{.destination = selector + 1}}},
                   {.name = "Fight",
                    .choices = {{.destination = 2, .conditions = {{"brave"}}}, {.destination = selector}}}}}}});
    // Copied before the first step, so that the parts below start alike: in A, with both
    // parameters on.
    const ControllerMemory start = *m_Memory;
    EXPECT_EQ(Step(0.25F),
              "A 0.25 -> C 0.00 (100%), source enters, source leaves, next enters, out of Rest, into Fight");

    // Round in a circle, for ever.
    *m_Memory = start;
    m_Memory->parameters.bools[0] = false;
    Step(0.25F);
    // Fight's second choice leads back to Rest, so the search finds no state. The step must return
    // all the same, and A stays the current one.
    EXPECT_EQ(GetMemory().Current().index, 0);

    // Whoever hears of it wants another state.
    *m_Memory = start;
    m_Answer = {.stateID = GameData::NameID("B"), .normalizedTime = 0.5F};
    // Both messages are still heard, but the request wins over C, the state that the selectors had
    // found.
    EXPECT_EQ(Step(0.25F),
              "A 0.25 -> B 0.50 (100%), source enters, source leaves, next enters, out of Rest, into Fight");
    *m_Memory = start;
    m_Answer = {.stateID = 123};
    Step(0.25F);
    // A request for an unknown state changes nothing, so C, the selectors' choice, stands.
    EXPECT_EQ(GetMemory().Current().index, 2);

    // Or ends it all.
    *m_Memory = start;
    m_IsStopped = true;
    Step(0.25F);
    // The trigger was on, but a step that is stopped on the way leaves no active transition in the
    // memory.
    EXPECT_EQ(GetMemory().transitionIndex, -1);
}

TEST_F(StateMachineTest, LayersWithoutMotionFadeAsAWhole)
{
    // The second layer has nothing to say about A.
    Load({.stateMachines = {{.states = {{.motions = {Clip(0), {}},
                                         .transitions = {{.destination = 1, .duration = 1, .exitTime = 0.25F}}},
                                        {.motions = {Clip(0), Clip(1)}}}}},
          .layers = {{}, {.name = "Arms", .slot = 1}}});
    Step(0.25F);
    Step(0.25F);
    // The first step gets to the exit time and the second adds 0.25 of a duration of 1. This layer
    // has motions for both states, so its mixer fades between them.
    EXPECT_FLOAT_EQ(m_Mixers[0].weights[1], 0.25F);
    EXPECT_FLOAT_EQ(m_Memory->layers[0].autoWeight, 1);
    // With no motion for A, there is nothing here to fade from. B gets the full weight in the
    // mixer, and the layer as a whole fades in by its autoWeight instead.
    EXPECT_FLOAT_EQ(m_Mixers[1].weights[1], 1);
    EXPECT_FLOAT_EQ(m_Memory->layers[1].autoWeight, 0.25F);
}

TEST_F(StateMachineTest, ConditionsComparePastTypes)
{
    const struct
    {
        AnimatorParameter parameter;
        // The mode must suit the parameter's type. kEquals fails on a float even for 3 against 3,
        // kIf fails on an int of 3, and kIfNot holds for a bool that is off but not for such a
        // trigger. A mode that doesn't exist fails too.
        AnimatorCondition::Mode mode;
        float threshold;
        bool holds;
        const char* asked = "p";
    } cases[] = {
        {{"p", AnimatorParameter::kInt, 3}, AnimatorCondition::kGreater, 2.5F, true},
        {{"p", AnimatorParameter::kInt, 3}, AnimatorCondition::kEquals, 3, true},
        {{"p", AnimatorParameter::kInt, 3}, AnimatorCondition::kNotEqual, 3, false},
        {{"p", AnimatorParameter::kInt, 3}, AnimatorCondition::kIf, 0, false},
        {{"p", AnimatorParameter::kFloat, 3}, AnimatorCondition::kLess, 4, true},
        {{"p", AnimatorParameter::kFloat, 3}, AnimatorCondition::kEquals, 3, false},
        {{"p", AnimatorParameter::kBool, 0}, AnimatorCondition::kIfNot, 0, true},
        {{"p", AnimatorParameter::kTrigger, 0}, AnimatorCondition::kIfNot, 0, false},
        {{"p", AnimatorParameter::kBool, 1}, AnimatorCondition::kIf, 0, false, ""}, // there is none of this name
        {{"p", AnimatorParameter::kBool, 1}, AnimatorCondition::Mode(5), 0, false},
    };
    for (const auto& c : cases)
    {
        const AnimatorTransition transition = {.destination = 1, .conditions = {{c.asked, c.mode, c.threshold}}};
        Load({.parameters = {c.parameter},
              .stateMachines = {{.states = {{.motions = {Clip(0)}, .transitions = {transition}}, {}}}}});
        // No time passes, and the transition has neither an exit time nor a duration. The
        // condition alone decides, and if it holds, the second state is the current one right
        // after this step.
        Step(0);
        EXPECT_EQ(GetMemory().Current().index == 1, c.holds) << int(c.parameter.type) << ", mode " << c.mode;
    }
}
