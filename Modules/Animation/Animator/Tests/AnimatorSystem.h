#pragma once

#include "Modules/Animation/Animator/Animator.h"
#include "Modules/Animation/Clips/AnimationClip.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Director/DirectorManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/AnimationSystem.h"

/// Frames of 0.1 seconds, and clips to play.
struct AnimatorSystem : AnimationSystem
{
    AnimatorSystem()
    {
        GetTimeManager().SetCaptureDeltaTime(0.1F);
        RunFrame(); // takes no time: the clock begins
    }

    static void RunFrame()
    {
        GetTimeManager().Update(0);
        DirectorManager& director = GetDirectorManager();
        director.SampleTime();
        for (const DirectorPhase phase : {kDirectorUpdate, kDirectorAnimationBegin, kDirectorAnimationEnd})
            director.RunPhase(phase);
        director.DeferredEvaluate();
    }

    /// Moves a transform along x within a second.
    static AnimationClip& MakeClip(const char* name, const char* path, float from, float to)
    {
        auto* clip = CreateEngineObject<AnimationClip>();
        clip->SetName(name);
        AnimationCurveVec3 curve;
        const Vector3f slope(to - from, 0, 0);
        curve.AddKey({0, Vector3f(from, 0, 0), slope});
        curve.AddKey({1, Vector3f(to, 0, 0), slope});
        clip->AddPositionCurve(curve, path);
        clip->GenerateMuscleClip();
        return *clip;
    }

    static Transform& MakeChild(GameObject& parent, const char* name)
    {
        GameObject& child = MakeGameObject(name, Vector3f::kZero);
        child.GetTransform()->SetParent(parent.GetTransform());
        return *child.GetTransform();
    }

    static PlayableGraph& MakeGraph()
    {
        PlayableGraph& graph = *PlayableGraph::Create().Get();
        graph.SetTimeUpdateMode(kGameTime);
        graph.Play();
        return graph;
    }
    static AnimationClipPlayable& MakePlayable(PlayableGraph& graph, AnimationClip& clip)
    {
        auto& playable = graph.CreatePlayable<AnimationClipPlayable>();
        playable.SetClipAndWatch(&clip);
        return playable;
    }
};
