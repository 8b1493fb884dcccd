#include "Runtime/Director/ExposedReferenceTable.h"
#include "Runtime/Director/PlayableAsset.h"
#include "Runtime/Director/ScriptFieldBinding.h"
#include "Runtime/Director/Tests/DirectorSystem.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Jobs/JobSystem.h"
#include "Runtime/Math/Vector3f.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Mono/TextAsset.h"
#include "Runtime/Player/UnusedAssets.h"

#include <functional>
#include <gtest/gtest.h>
#include <random>

namespace
{
std::string s_Trace;
std::function<void(Playable&, const std::string&)> s_OnCall;

struct ScriptPlayablesTest : testing::Test, DirectorSystem
{
    ScriptPlayablesTest()
    {
        s_Trace.clear();
        scripting_add_internal_call("Game.PlayableTracer::Call", &OnCall);
        s_OnCall = [](Playable& playable, const std::string& method)
        { s_Trace += method + char('0' + int(playable.GetSpeed())) + ' '; }; // the speed tells playables apart
    }
    ~ScriptPlayablesTest() { s_OnCall = nullptr; }

    static void OnCall(ScriptingObjectPtr, const char* method, const PlayableHandle* playable, const ScriptFrameInfo*,
                       ScriptingObjectPtr)
    {
        if (s_OnCall)
            s_OnCall(*playable->Get(), method);
    }

    static Playable& MakeTracer(PlayableGraph& graph, double speed, const char* scriptClass = "Game.PlayableTracer")
    {
        Playable& playable = graph.CreatePlayable<Playable>(kPlayableScript);
        playable.SetSpeed(speed);
        playable.SetScriptInstance(CreateScriptingObjectConstructed(FindGameClass(scriptClass)));
        return playable;
    }

    static char* GetField(ScriptingObjectPtr tracer, const char* name)
    {
        const ScriptingFieldPtr field = scripting_class_get_field_from_name(FindGameClass("Game.PlayableTracer"), name);
        return reinterpret_cast<char*>(tracer) + scripting_field_get_offset(field);
    }

    static std::string TakeTrace() { return std::exchange(s_Trace, ""); }
};
} // namespace

TEST_F(ScriptPlayablesTest, AreToldOfTheirLife)
{
    Playable &parent = MakeTracer(graph, 1), &child = MakeTracer(graph, 2, "Game.QuietTracer");
    EXPECT_EQ(TakeTrace(), "OnPlayableCreate1 OnPlayableCreate2 ");
    Playable::Connect(&child, &parent, 0, -1);
    graph.CreateOutput<ScriptPlayableOutput>().SetSourcePlayable(&parent, 0);
    graph.Play();
    RunFrame();
    EXPECT_EQ(TakeTrace(), "OnGraphStart1 OnBehaviourPlay1 OnGraphStart2 OnBehaviourPlay2 PrepareFrame1 PrepareFrame2 "
                           "ProcessFrame2 ProcessFrame1 ");
    child.SetDelay(0.25);
    child.SetLeadTime(0.16F);
    RunFrame();
    EXPECT_EQ(TakeTrace(), "PrepareFrame1 OnBehaviourDelay2 PrepareData2 ProcessFrame1 ");
    child.Pause();
    RunFrame();
    EXPECT_EQ(TakeTrace(), "PrepareFrame1 OnBehaviourPause2 ProcessFrame1 ");

    graph.Stop();
    graph.Play();
    graph.Stop(); // the last counts
    RunFrame();
    EXPECT_EQ(TakeTrace(), "OnBehaviourPause1 OnGraphStop1 OnGraphStop2 OnGraphStart1 OnBehaviourPlay1 OnGraphStart2 "
                           "OnBehaviourPause1 OnGraphStop1 OnGraphStop2 ");
    RunFrame();
    EXPECT_EQ(TakeTrace(), "");
    graph.Destroy();
    RunFrame();
    EXPECT_EQ(TakeTrace(), "OnPlayableDestroy1 OnPlayableDestroy2 ");
}

/// While the graph stands.
TEST_F(ScriptPlayablesTest, AskToBeEvaluatedOnceMore)
{
    graph.CreateOutput<ScriptPlayableOutput>().SetSourcePlayable(&MakeTracer(graph, 1), 0);
    int count = 0;
    s_OnCall = [&](Playable&, const std::string& method)
    {
        if (method == "ProcessFrame" && ++count < 3)
            graph.RequestDeferredEvaluation();
    };
    graph.RequestDeferredEvaluation();
    for (const int expected : {1, 2, 3, 3})
    {
        RunFrame();
        EXPECT_EQ(count, expected);
    }
}

TEST_F(ScriptPlayablesTest, HearNothingOnceScriptClassesHaveChanged)
{
    graph.CreateOutput<ScriptPlayableOutput>().SetSourcePlayable(&MakeTracer(graph, 1), 0);
    GetDirectorManager().FlushCallbackCache();
    TakeTrace();
    GetDirectorManager().EvaluateNow(graph, 0);
    EXPECT_EQ(TakeTrace(), "");
    MakeTracer(graph, 2);
    EXPECT_EQ(TakeTrace(), "OnPlayableCreate2 ");
}

TEST_F(ScriptPlayablesTest, MayDoAnythingAtAnyTime)
{
    std::mt19937 random(7);
    const auto below = [&](size_t end) { return int32_t(random() % end); };
    std::vector<PlayableGraphHandle> graphs;
    std::vector<PlayableHandle> playables;
    std::vector<PlayableOutputHandle> outputs;
    int depth = 0;
    s_OnCall = [&](Playable&, const std::string&)
    {
        if (below(4) || depth > 3)
            return;
        ++depth;
        if (graphs.size() < 4)
            graphs.push_back(PlayableGraph::Create());
        const int32_t chosen = below(graphs.size());
        PlayableGraph* any = graphs[chosen].Get();
        if (!any)
        {
            graphs.erase(graphs.begin() + chosen);
            --depth;
            return;
        }
        Playable* playable = playables.empty() ? nullptr : playables[below(playables.size())].Get();
        Playable* other = playables.empty() ? nullptr : playables[below(playables.size())].Get();
        PlayableOutput* output = outputs.empty() ? nullptr : outputs[below(outputs.size())].Get();
        switch (below(24))
        {
        case 0:
            any->Play();
            break;
        case 1:
            any->Stop();
            break;
        case 2:
            if (below(3) == 0)
                any->Destroy();
            break;
        case 3:
            GetDirectorManager().EvaluateNow(*any, 0.1);
            break;
        case 4:
            GetDirectorManager().QueueEvaluation(any->GetHandle());
            break;
        case 5:
            any->RequestDeferredEvaluation();
            break;
        case 6:
            if (playable)
                playable->GetGraph()->DestroyPlayable(*playable);
            break;
        case 7:
            if (playable && below(4) == 0)
                playable->GetGraph()->DestroySubgraph(*playable);
            break;
        case 8:
            if (output)
                output->GetGraph().DestroyOutput(*output);
            break;
        case 9:
            if (output && playable && playable->GetGraph() == &output->GetGraph())
                output->SetSourcePlayable(playable, below(3));
            break;
        case 10:
            if (output)
                output->PushNotification({}, nullptr, nullptr);
            break;
        case 11:
            outputs.push_back(any->CreateOutput<ScriptPlayableOutput>().GetHandle());
            break;
        case 12:
            if (playable)
                playable->SetScriptInstance(nullptr);
            break;
        case 13:
            if (playable)
                playable->SetInputCount(below(4));
            break;
        case 14:
            if (playable)
                playable->SetPassthrough(below(2));
            break;
        default:
            if (below(3) == 0 && playables.size() < 5000)
                playables.push_back(MakeTracer(*any, 1).GetHandle());
            else if (playable && other && playable->GetGraph() == other->GetGraph() && !playable->GetOutput(0))
                Playable::Connect(playable, other, 0, below(2) - 1);
        }
        --depth;
    };
    Playable& root = MakeTracer(graph, 1);
    graph.CreateOutput<ScriptPlayableOutput>().SetSourcePlayable(&root, 0);
    graph.Play();
    for (int frame = 0; frame < 3000; ++frame)
    {
        RunFrame();
        log.TakeText();
    }
    EXPECT_GT(playables.size(), 100U);
}

TEST_F(ScriptPlayablesTest, DestroyThemselvesAndThoseAbove)
{
    Playable &parent = MakeTracer(graph, 1), &child = MakeTracer(graph, 2);
    const PlayableHandle parentHandle = parent.GetHandle();
    Playable::Connect(&child, &parent, 0, -1);
    graph.CreateOutput<ScriptPlayableOutput>().SetSourcePlayable(&parent, 0);
    s_OnCall = [&](Playable& playable, const std::string& method)
    {
        s_Trace += method + char('0' + int(playable.GetSpeed())) + ' ';
        if (method == "ProcessFrame")
        {
            graph.DestroyPlayable(parent);
            EXPECT_FALSE(parentHandle.IsValid());
        }
        if (method == "OnPlayableDestroy")
            graph.DestroyPlayable(playable);
    };
    graph.Play();
    TakeTrace();
    RunFrame();
    EXPECT_EQ(TakeTrace(), "OnGraphStart1 OnBehaviourPlay1 OnGraphStart2 OnBehaviourPlay2 PrepareFrame1 PrepareFrame2 "
                           "ProcessFrame2 OnGraphStop1 OnPlayableDestroy1 ");
    EXPECT_EQ(graph.GetPlayableCount(), 1);
}

TEST_F(ScriptPlayablesTest, CommandsOfScriptsAreNotLost)
{
    std::vector<PlayableGraphHandle> graphs;
    for (int i = 0; i < 40; ++i)
    {
        PlayableGraph& next = *PlayableGraph::Create().Get();
        next.CreateOutput<ScriptPlayableOutput>().SetSourcePlayable(&MakeTracer(next, 1), 0);
        next.Play();
        graphs.push_back(next.GetHandle());
    }
    size_t gone = 0;
    s_OnCall = [&](Playable&, const std::string& method)
    {
        if (method == "OnPlayableDestroy" && ++gone < graphs.size())
            graphs[gone].Get()->Destroy();
    };
    RunFrame();
    graphs[0].Get()->Destroy();
    GetDirectorManager().ProcessCommands();
    EXPECT_EQ(gone, 16U);
    RunFrame();
    EXPECT_EQ(gone, graphs.size());
}

TEST_F(ScriptPlayablesTest, EngineAnswersScripts)
{
    RunScript("Game.PlayableCalls", "CheckGraphs");
    EXPECT_EQ(log.TakeText(), "");
    RunScript("Game.PlayableCalls", "CheckPlayables");
    EXPECT_EQ(log.TakeText(), "");
    RunScript("Game.PlayableCalls", "CheckOutputs");
    EXPECT_EQ(log.TakeText(), "Cannot set multiple PlayableOutputs to the same source playable and output port\n");
}

TEST_F(ScriptPlayablesTest, AssetsBuildTheirPlayables)
{
    const int32_t asset = GetInstanceIDFromScriptingWrapper(RunScript("Game.PlayableCalls", "MakeAsset"));
    double duration = 0;
    EXPECT_TRUE(GetPlayableAssetDuration(asset, duration));
    EXPECT_EQ(duration, 5);
    GameObject& owner = MakeGameObject("stage", {});
    EXPECT_TRUE(CreatePlayableFromAsset(asset, graph.GetHandle(), &owner).IsValid());
    EXPECT_EQ(TakeTrace(), "OnPlayableCreate1 ");
    EXPECT_FALSE(GetPlayableAssetDuration(owner.GetInstanceID(), duration));
    EXPECT_TRUE(CreatePlayableFromAsset(asset, {}, &owner).IsNull());
}

TEST_F(ScriptPlayablesTest, ReferencesStandUnderTheirNames)
{
    ExposedReferenceTable table;
    const GameObject& lamp = MakeGameObject("lamp", {});
    table.Set({3}, &lamp);
    table.Set({-5}, nullptr);
    table.Set({7}, &lamp);
    table.Clear({7});
    bool isKnown = false;
    EXPECT_EQ(table.Get({3}, isKnown), &lamp);
    EXPECT_TRUE(isKnown);
    EXPECT_EQ(table.Get({-5}, isKnown), nullptr);
    EXPECT_TRUE(isKnown);
    EXPECT_EQ(table.Get({7}, isKnown), nullptr);
    EXPECT_FALSE(isKnown);
}

TEST_F(ScriptPlayablesTest, WhatOnlyTheyReferToStays)
{
    InitializeJobSystem();
    auto* text = MakeObject<TextAsset>();
    const int32_t textID = text->GetInstanceID();
    Playable& playable = MakeTracer(graph, 1);
    *reinterpret_cast<ScriptingObjectPtr*>(GetField(playable.GetScriptInstance(), "asset")) =
        GetOrCreateScriptingWrapper(text);
    auto* shown = MakeObject<TextAsset>();
    const int32_t shownID = shown->GetInstanceID();
    auto& output = graph.CreateOutput<ScriptPlayableOutput>();
    output.SetUserData(GetOrCreateScriptingWrapper(shown));
    UnloadUnusedAssets();
    EXPECT_TRUE(Object::FindLoaded(textID) && Object::FindLoaded(shownID));
    graph.DestroyPlayable(playable);
    graph.DestroyOutput(output);
    UnloadUnusedAssets();
    EXPECT_FALSE(Object::FindLoaded(textID) || Object::FindLoaded(shownID));
    ShutdownJobSystem();
    DestroyJobSystem();
}

TEST_F(ScriptPlayablesTest, FieldsOfAnyObjectCanBeAnimated)
{
    const ScriptingObjectPtr tracer = CreateScriptingObjectConstructed(FindGameClass("Game.QuietTracer"));
    ScriptFieldBinding binding;
    ASSERT_TRUE(ResolveScriptFieldPath("brightness", tracer, binding));
    WriteScriptFieldValue(binding, tracer, 0.5F);
    EXPECT_EQ(*reinterpret_cast<float*>(GetField(tracer, "brightness")), 0.5F);
    ASSERT_TRUE(ResolveScriptFieldPath("isLit", tracer, binding));
    WriteScriptFieldValue(binding, tracer, -0.002F);
    EXPECT_TRUE(*GetField(tracer, "isLit"));
    WriteScriptFieldValue(binding, tracer, 0.0005F);
    EXPECT_FALSE(*GetField(tracer, "isLit"));
    for (const char* path : {"", "brightnes", "brightness.x", "total", "asset", "asset.brightness"})
        EXPECT_FALSE(ResolveScriptFieldPath(path, tracer, binding)) << path;
}
