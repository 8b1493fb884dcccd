#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Director/ExposedReferenceTable.h"
#include "Runtime/Director/PlayableGraph.h"
#include "Runtime/GameCode/Behaviour.h"
#include "Runtime/GameCode/NotificationLinks.h"

class AnimationClip;

/// An object of a scene for an output of the asset, which names itself by an object of its own.
struct DirectorGenericBinding
{
    static const char* GetTypeString() { return "DirectorGenericBinding"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(key, "key");
        transfer.Transfer(value, "value");
    }

    PPtr<Object> key;
    PPtr<Object> value;
};

/// Plays a playable asset, such as a timeline, with objects of the scene:
///
///     director.SetPlayableAsset(&timeline);
///     director.SetGenericBinding(&track, &hero, &exception);
///     director.Play(&exception);
///
/// The asset builds a playable graph when it is first needed. The graph lives until the director stops, or its game
/// object is switched off; while the director alone is disabled, or pauses, the graph stands. Scripts are told when it
/// plays, pauses and stops.
///
/// Functions that take an exception slot call scripts, which may destroy the director. Main thread only.
class PlayableDirector final : public Behaviour
{
    DECLARE_NATIVE_CLASS(PlayableDirector, Behaviour, 320)
    DECLARE_OBJECT_TRANSFER()

public:
    PlayableDirector(MemLabelId label, ObjectCreationMode mode);
    static void InitializeClass();

    void MainThreadCleanup() override;
    void AwakeFromLoad(AwakeFromLoadMode mode) override;
    void CheckConsistency() override;
    void Reset() override;
    void Deactivate(DeactivateOperation operation) override;
    void LateUpdate() override;
    void AddToManager() override;
    void RemoveFromManager() override;

    // --- Playing ---

    void Play(ScriptingExceptionPtr* exception);
    /// Plays, but only moves on by whole frames of this rate.
    void PlayOnFrame(FrameRate frameRate, ScriptingExceptionPtr* exception);
    void Pause();
    void Resume(); ///< as Play, but never builds a graph
    void Stop();   ///< back to the initial time
    bool IsPlaying() const;
    /// Applies the present time without moving it on: now, or later in the frame.
    void Evaluate(ScriptingExceptionPtr* exception);
    void EvaluateNextFrame(ScriptingExceptionPtr* exception);
    /// Rebuilds the graph from the asset, at the time that was last set.
    void RebuildGraph(ScriptingExceptionPtr* exception);

    // --- Settings ---

    /// Sets what the director plays, and destroys the graph of the previous asset.
    void SetPlayableAsset(const Object* asset);
    Object* GetPlayableAsset() const; ///< null unless it is a script object
    double GetDuration() const;       ///< the asset's, in seconds
    double GetTime() const;
    void SetTime(double time);
    double GetInitialTime() const { return m_InitialTime; }
    void SetInitialTime(double time) { m_InitialTime = m_Time = time; }
    TimeWrapMode GetWrapMode() const { return m_WrapMode; }
    void SetWrapMode(TimeWrapMode mode); ///< with kTimeWrapNone it stops at the end
    DirectorUpdateMode GetTimeUpdateMode() const { return m_DirectorUpdateMode; }
    void SetTimeUpdateMode(DirectorUpdateMode mode);
    bool GetPlayOnAwake() const { return m_InitialState == kPlayStatePlaying; }
    void SetPlayOnAwake(bool play);
    PlayableGraphHandle GetGraphHandle() const { return m_Graph; }

    // --- Objects of the scene ---

    /// Binds an output of the asset, by the object that it refers to.
    void SetGenericBinding(PPtr<Object> key, PPtr<Object> value, ScriptingExceptionPtr* exception);
    Object* GetGenericBinding(const Object* key) const;
    bool HasGenericBinding(const Object* key) const { return key && FindBinding(key); } ///< it may be to nothing
    void ClearGenericBinding(const Object* key);                                        ///< outputs keep what they have
    void RebindPlayableGraphOutputs(ScriptingExceptionPtr* exception);

    ExposedReferenceTable& GetExposedReferences() { return m_ExposedReferences; }

private:
    ~PlayableDirector() override = default;

    PlayableGraph* GetGraph() const { return m_Graph.Get(); }
    Playable* GetRootPlayable() const { return m_Root.Get(); }
    bool CanPlay() const;
    bool HasEnded() const;

    void BuildGraph(ScriptingExceptionPtr* exception);
    void DestroyGraph();
    void OnClipDeleted(AnimationClip* clip);
    void LinkMotions(const PlayableGraph& graph);
    void PlayWith(const FrameRate* frameRate, ScriptingExceptionPtr* exception);
    void PlayInternal(const FrameRate* frameRate);
    void KeepPlayState();

    const DirectorGenericBinding* FindBinding(const Object* key) const;
    void AddBindingIfMissing(const DirectorGenericBinding& binding);
    void BindOutput(PlayableOutput& output, const Object& key, ScriptingExceptionPtr* exception);
    void BindOutputs(const PlayableGraph& graph, const Object* key, ScriptingExceptionPtr* exception);

    // Stored
    PPtr<Object> m_PlayableAsset;
    PlayState m_InitialState = kPlayStatePlaying;
    TimeWrapMode m_WrapMode = kTimeWrapNone;
    DirectorUpdateMode m_DirectorUpdateMode = kGameTime;
    double m_InitialTime = 0;
    dynamic_array<DirectorGenericBinding> m_SceneBindings;
    ExposedReferenceTable m_ExposedReferences;

    // Without a graph: where it goes on, and whether it does when it is switched on
    double m_Time = 0;
    PlayState m_PlayState = kPlayStatePlaying;

    PlayableGraphHandle m_Graph;
    PlayableHandle m_Root;              // what the asset has created
    NotificationLinks m_Motions{*this}; // the motions that the graph plays
    BehaviourListNode m_UpdateNode{this};
};
