#include "Runtime/Director/Tests/DirectorSystem.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Tests/Support/JobThreads.h"

#include <cmath>
#include <gtest/gtest.h>

namespace
{
/// Keeps what it has been told.
struct Probe : Playable
{
    Probe() : Playable(kPlayableScript) {}

    void PrepareFrame(const TraversalContext& context) override
    {
        ++prepared;
        seen = context.frame;
        delta = context.deltaTime;
        Playable::PrepareFrame(context);
    }
    void ProcessFrame(int32_t port, const PlayableFrameInfo& frame) override
    {
        ++processed;
        seen = frame;
        lastPort = port;
    }

    int prepared = 0;
    int processed = 0;
    int lastPort = -1;
    double delta = 0;
    PlayableFrameInfo seen;
};

/// All of it happens in the steps of the physics.
struct StepOutput : PlayableOutput
{
    explicit StepOutput(PlayableGraph& graph) : PlayableOutput(graph, kPlayableScript) {}

    ScriptingClassPtr GetScriptingType() const override { return nullptr; }
    void RegisterEvaluation(dynamic_array<ProcessEntry>& entries) override
    {
        entries.push_back({[](std::span<PlayableOutput* const>) {}, kDirectorFixedUpdate});
    }
    void BindTarget(Object*) override {}
    void OnTopologyChanged() override {}
};

struct GraphEvaluationTest : testing::Test, DirectorSystem
{
    PlayableOutput& MakeOutput(Playable& source, int32_t port = 0)
    {
        PlayableOutput& output = graph.CreateOutput<ScriptPlayableOutput>();
        output.SetSourcePlayable(&source, port);
        return output;
    }
};
} // namespace

TEST_F(GraphEvaluationTest, WeightsAndSpeedsMultiplyDownTheTree)
{
    Probe &root = Make<Probe>(), &middle = Make<Probe>(), &leaf = Make<Probe>();
    Playable::Connect(&middle, &root, 0, -1);
    Playable::Connect(&leaf, &middle, 0, -1);
    root.SetInputWeight(0, 0.5F);
    middle.SetInputWeight(0, 0.4F);
    root.SetSpeed(2);
    leaf.SetSpeed(3);
    MakeOutput(root);
    GetTimeManager().SetTimeScale(0.5F);
    graph.Play();
    RunFrame();
    EXPECT_FLOAT_EQ(leaf.seen.effectiveWeight, 0.2F);
    EXPECT_FLOAT_EQ(leaf.seen.weight, 0.4F);
    EXPECT_FLOAT_EQ(leaf.seen.effectiveSpeed, 3); // the time scale is a speed, too
    EXPECT_NEAR(leaf.GetTime(), 0.3, 1e-6);
    EXPECT_NEAR(leaf.seen.deltaTime, 0.1, 1e-6);
    EXPECT_EQ(leaf.processed, 1);

    middle.Pause();
    RunFrame();
    EXPECT_NEAR(leaf.GetTime(), 0.3, 1e-6);
    EXPECT_EQ(root.processed, 2);
    EXPECT_EQ(leaf.processed, 1);
}

/// As by scripts that divide by 0.
TEST_F(GraphEvaluationTest, WhoIsToldToGoEndlesslyFastStands)
{
    Probe &root = Make<Probe>(), &leaf = Make<Probe>();
    Playable::Connect(&leaf, &root, 0, -1);
    leaf.SetDuration(10);
    leaf.SetTimeWrapMode(kTimeWrapLoop);
    MakeOutput(root);
    graph.Play();
    for (const double speed : {1.0, double(INFINITY), double(NAN), 1.0})
    {
        root.SetSpeed(speed);
        RunFrame();
    }
    GetDirectorManager().EvaluateNow(graph, NAN);
    EXPECT_NEAR(leaf.GetTime(), 0.2, 1e-6);
}

TEST_F(GraphEvaluationTest, WaitsForAClock)
{
    Probe& source = Make<Probe>();
    MakeOutput(source);
    graph.SetTimeUpdateMode(kManual);
    graph.Play();
    RunFrame();
    EXPECT_EQ(source.prepared, 0);
    graph.SetTimeUpdateMode(kGameTime);
    RunFrame();
    EXPECT_EQ(source.prepared, 1);
    graph.SetTimeUpdateMode(kManual);
    EXPECT_FALSE(graph.IsPlaying());
}

TEST_F(GraphEvaluationTest, FixedStepsLoseNoTime)
{
    TimeManager& time = GetTimeManager();
    time.SetCaptureDeltaTime(0);
    double now = GetTimeSinceStartup();
    const auto runHalfASecond = [&](float timeScale)
    {
        time.SetTimeScale(timeScale);
        for (int i = 0; i < 10; ++i)
        {
            time.Update(now += 0.05);
            GetDirectorManager().SampleTime();
            while (time.StepFixedTime())
            {
                GetDirectorManager().FixedSampleTime();
                GetDirectorManager().RunPhase(kDirectorFixedUpdate);
            }
            GetDirectorManager().RunPhase(kDirectorUpdate);
        }
    };
    runHalfASecond(1);
    for (const auto& [mode, seconds] : {std::pair(kDSPClock, 1.5), {kGameTime, 1.0}, {kUnscaledGameTime, 1.5}})
    {
        PlayableGraph& graph = *PlayableGraph::Create().Get();
        Probe& source = graph.CreatePlayable<Probe>();
        graph.CreateOutput<StepOutput>().SetSourcePlayable(&source, 0);
        graph.SetTimeUpdateMode(mode);
        graph.SetUpdatePhase(kDirectorFixedUpdate);
        graph.Play();
        runHalfASecond(1);
        runHalfASecond(0);
        runHalfASecond(1);
        EXPECT_NEAR(source.GetTime(), seconds, 0.05) << mode;
    }
}

TEST_F(GraphEvaluationTest, DelaysPassInTheTimeOfThoseAbove)
{
    Probe &root = Make<Probe>(), &child = Make<Probe>();
    Playable::Connect(&child, &root, 0, -1);
    MakeOutput(root);
    child.SetDelay(0.25);
    graph.Play();
    RunFrame();
    RunFrame();
    EXPECT_NEAR(child.GetDelay(), 0.05, 1e-6);
    EXPECT_EQ(child.prepared + child.processed, 0);
    RunFrame(); // half of the frame is left
    EXPECT_EQ(child.GetPlayState(), kPlayStatePlaying);
    EXPECT_NEAR(child.GetTime(), 0.05, 1e-6);
    EXPECT_NEAR(child.delta, 0.05, 1e-6);

    child.SetDelay(1);
    root.Pause();
    RunFrame();
    EXPECT_EQ(child.GetDelay(), 1);
}

TEST_F(GraphEvaluationTest, SharedPlayablesArePreparedOnceAndProcessedForEachOutput)
{
    Probe &root = Make<Probe>(), &first = Make<Probe>(), &second = Make<Probe>();
    root.SetOutputCount(3);
    Playable::Connect(&first, &root, 0, -1);
    Playable::Connect(&second, &root, 0, -1);
    for (int port = 0; port < 3; ++port)
        MakeOutput(root, port);
    graph.Evaluate(0, 0, 0.5);
    EXPECT_EQ(root.prepared, 1);
    EXPECT_EQ(first.processed, 3);
    EXPECT_EQ(root.GetTime(), 0.5);

    root.SetPassthrough(true); // each output has an input of its own; the third one, which there isn't, has the first
    graph.Evaluate(0, 0, 0);
    EXPECT_EQ(first.processed, 5);
    EXPECT_EQ(second.processed, 4);
    EXPECT_EQ(first.prepared, 2);
}

TEST_F(GraphEvaluationTest, WhatLeadsBackToItselfIsNotProcessed)
{
    Probe &a = Make<Probe>(), &b = Make<Probe>();
    a.SetOutputCount(2);
    Playable::Connect(&a, &b, 1, -1);
    Playable::Connect(&b, &a, 0, -1);
    MakeOutput(a);
    for (const bool isPassthrough : {false, true})
    {
        SCOPED_TRACE(isPassthrough);
        a.SetPassthrough(isPassthrough);
        b.SetPassthrough(isPassthrough);
        graph.SetTopologyDirty();
        const int prepared = a.prepared;
        graph.Evaluate(0, 0, 0);
        graph.Evaluate(0, 0, 0);
        EXPECT_EQ(a.prepared, prepared + 2);
        EXPECT_EQ(log.TakeText(), "A cycle has been detected in an unnamed PlayableGraph; cycles are not supported.\n");
    }
    EXPECT_EQ(a.processed, 0);
    graph.DestroySubgraph(a);
    EXPECT_EQ(graph.GetPlayableCount(), 0);

    // Two ways to the same playable are no cycle.
    Probe &root = Make<Probe>(), &left = Make<Probe>(), &right = Make<Probe>(), &shared = Make<Probe>();
    shared.SetOutputCount(2);
    Playable::Connect(&left, &root, 0, -1);
    Playable::Connect(&right, &root, 0, -1);
    Playable::Connect(&shared, &left, 0, -1);
    Playable::Connect(&shared, &right, 1, -1);
    MakeOutput(root);
    graph.Evaluate(0, 0, 0);
    EXPECT_EQ(shared.prepared, 1);
    EXPECT_EQ(shared.processed, 2);
}

TEST_F(GraphEvaluationTest, OutputsTakeWhatSuitsThem)
{
    Probe& source = Make<Probe>();
    PlayableOutput &output = MakeOutput(source), &other = graph.CreateOutput<ScriptPlayableOutput>();
    EXPECT_FALSE(other.SetSourcePlayable(&source, 0));
    EXPECT_EQ(log.TakeText(), "Cannot set multiple PlayableOutputs to the same source playable and output port\n");
    EXPECT_FALSE(other.SetSourcePlayable(&Make<Playable>(kPlayableAudio), 0));
    EXPECT_TRUE(other.SetSourcePlayable(&source, 1));
    EXPECT_TRUE(output.SetSourcePlayable(&source, 2));
    EXPECT_TRUE(other.SetSourcePlayable(&source, 0)); // where the first one was
    EXPECT_EQ(other.GetSourceOutputPort(), 0);
    EXPECT_FALSE(graph.IsDone());
    graph.DestroyPlayable(source);
    EXPECT_TRUE(graph.IsDone());
    EXPECT_EQ(output.GetSourcePlayable(), nullptr);
}

struct ThreadedGraphEvaluationTest : testing::Test, JobThreads, DirectorSystem
{
};

TEST_F(ThreadedGraphEvaluationTest, GraphsWithoutScriptsArePreparedSideBySide)
{
    std::vector<Probe*> probes;
    for (int i = 0; i < 200; ++i)
    {
        PlayableGraph& other = *PlayableGraph::Create().Get();
        other.SetTimeUpdateMode(kGameTime);
        for (int k = 0; k < 10; ++k)
        {
            probes.push_back(&other.CreatePlayable<Probe>());
            if (k > 0)
                Playable::Connect(probes.back(), probes[i * 10], 0, -1);
        }
        other.CreateOutput<ScriptPlayableOutput>().SetSourcePlayable(probes[i * 10], 0);
        other.Play();
        if (i % 3 == 0) // comes to light in the job, which leaves it to the main thread
            probes.back()->SetScriptInstance(
                CreateScriptingObjectConstructed(FindGameClass("Game.NotificationListener")));
    }
    for (int frame = 0; frame < 10; ++frame)
        RunFrame();
    for (const Probe* probe : probes)
        ASSERT_NEAR(probe->GetTime(), 1, 0.101); // it may have missed that frame
}
