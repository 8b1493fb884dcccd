/*
 * Lets scripts run a PlayableAsset through a component of the scene and hear when it plays, pauses
 * or stops. The methods hand the director and their arguments to the engine, so time, modes and
 * bindings are kept by the player. What this type itself adds as state is the three callbacks,
 * which the player's messages reach through Raise.
 */
#pragma once

#include "ScriptClasses/Playables.h"

#include <functional>

namespace QuarnEngine
{

/// Plays a playable asset with objects of the scene:
///
///     director->SetGenericBinding(track, hero);
///     director->stopped = [] { Debug::Log("The end."); };
///     director->Play(timeline);
#define CALL "QuarnEngine.Playables.PlayableDirector::"
// CALL and the literal after it join into one string at compile time, so CALL "Play" is the full
// name that CallEngine takes as its template argument.
struct PlayableDirector : Behaviour
{
    PlayableDirector() {}

    void Play() { CallEngine<CALL "Play">(this); }
    void Play(PlayableAsset* asset)
    {
        // The asset must be set first, because Play() takes none and starts what the director
        // holds. It stays set, so a later Play() uses it again.
        SetPlayableAsset(asset);
        Play();
    }
    /// Plays in whole frames.
    void Play(FrameRate frameRate) { CallEngine<CALL "PlayOnFrame_Injected">(this, frameRate); }
    void Pause() { CallEngine<CALL "Pause">(this); }
    void Resume() { CallEngine<CALL "Resume">(this); }
    void Stop() { CallEngine<CALL "Stop">(this); }
    PlayState GetState() { return CallEngine<CALL "GetPlayState", PlayState>(this); }
    void Evaluate() { CallEngine<CALL "Evaluate">(this); }
    void DeferredEvaluate() { CallEngine<CALL "EvaluateNextFrame">(this); }
    void RebuildGraph() { CallEngine<CALL "RebuildGraph">(this); }
    // The result is a value of node and version that owns nothing: letting it go doesn't destroy
    // the graph.
    PlayableGraph GetPlayableGraph() { return CallEngine<CALL "GetGraphHandle_Injected", PlayableGraph>(this); }

    PlayableAsset* GetPlayableAsset() { return CallEngine<CALL "Internal_GetPlayableAsset", PlayableAsset*>(this); }
    void SetPlayableAsset(PlayableAsset* asset) { CallEngine<CALL "SetPlayableAsset">(this, asset); }
    double GetDuration() { return CallEngine<CALL "get_duration", double>(this); }
    double GetTime() { return CallEngine<CALL "get_time", double>(this); }
    void SetTime(double time) { CallEngine<CALL "set_time">(this, time); }
    double GetInitialTime() { return CallEngine<CALL "get_initialTime", double>(this); }
    void SetInitialTime(double time) { CallEngine<CALL "set_initialTime">(this, time); }
    bool GetPlayOnAwake() { return CallEngine<CALL "GetPlayOnAwake", bool>(this); }
    void SetPlayOnAwake(bool play) { CallEngine<CALL "SetPlayOnAwake">(this, play); }
    /// With 0, the director holds the end. With 1, it begins again, and with 2, it stops.
    int32_t GetExtrapolationMode() { return CallEngine<CALL "GetWrapMode", int32_t>(this); }
    // The number goes to the engine unchecked, so callers have to keep to the modes listed at the
    // getter.
    void SetExtrapolationMode(int32_t mode) { CallEngine<CALL "SetWrapMode">(this, mode); }
    DirectorUpdateMode GetTimeUpdateMode() { return CallEngine<CALL "get_timeUpdateMode", DirectorUpdateMode>(this); }
    void SetTimeUpdateMode(DirectorUpdateMode mode) { CallEngine<CALL "set_timeUpdateMode">(this, mode); }

    /// The key is the object that an output of the asset refers to.
    Object* GetGenericBinding(Object* key) { return CallEngine<CALL "GetGenericBinding", Object*>(this, key); }
    void SetGenericBinding(Object* key, Object* value)
    {
        CallEngine<CALL "Internal_SetGenericBinding">(this, key, value);
    }
    bool HasGenericBinding(Object* key) { return CallEngine<CALL "HasGenericBinding", bool>(this, key); }
    void ClearGenericBinding(Object* key) { CallEngine<CALL "ClearGenericBinding">(this, key); }
    // The engine fills isKnown through its address. It tells a name that has a null value from one
    // that has no value, which the returned pointer alone can't.
    Object* GetReferenceValue(PropertyName name, bool& isKnown)
    {
        return CallEngine<CALL "GetReferenceValue_Injected", Object*>(this, name, &isKnown);
    }
    void SetReferenceValue(PropertyName name, Object* value)
    {
        CallEngine<CALL "SetReferenceValue_Injected">(this, name, value);
    }
    void ClearReferenceValue(PropertyName name) { CallEngine<CALL "ClearReferenceValue_Injected">(this, name); }

    // Each event has room for one callback, and assigning another replaces it. All three are empty
    // in a new director.
    std::function<void()> played;
    std::function<void()> paused;
    std::function<void()> stopped;
};
#undef CALL

} // namespace QuarnEngine
