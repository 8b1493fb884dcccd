#pragma once

#include "Runtime/Director/DirectorManager.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

/// A graph that follows game time, and frames of 0.1 seconds.
struct DirectorSystem : ScriptingSystem
{
    DirectorSystem()
    {
        GetTimeManager().SetCaptureDeltaTime(0.1F);
        RunFrame(); // takes no time: the clock begins
        graph.SetTimeUpdateMode(kGameTime);
    }

    static void RunFrame()
    {
        GetTimeManager().Update(0);
        DirectorManager& director = GetDirectorManager();
        director.SampleTime();
        director.RunPhase(kDirectorUpdate);
        director.RunPhase(kDirectorAnimationBegin);
        director.DeferredEvaluate();
    }

    template <class T, class... Arguments>
    T& Make(Arguments&&... arguments)
    {
        return graph.CreatePlayable<T>(std::forward<Arguments>(arguments)...);
    }
    Playable& Make() { return Make<Playable>(kPlayableScript); }

    PlayableGraph& graph = *PlayableGraph::Create().Get();
    CapturedLog log;
};
