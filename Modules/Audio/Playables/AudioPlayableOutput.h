#pragma once

#include "Modules/Audio/Source/AudioSource.h"
#include "Runtime/Director/PlayableOutput.h"

/// Plays the sound of a playable graph, through an audio source or straight into the mix.
///
/// Each frame it gives the playables behind it their places in the sound kit's tree of channel groups, and has them
/// play what the frame needs.
class AudioPlayableOutput final : public PlayableOutput
{
public:
    explicit AudioPlayableOutput(PlayableGraph& graph);

    ScriptingClassPtr GetScriptingType() const override;
    void RegisterEvaluation(dynamic_array<ProcessEntry>& entries) override;
    bool SetSourcePlayable(Playable* playable, int32_t port) override;
    void BindTarget(Object* target) override;
    void OnTopologyChanged() override { m_AreConnectionsDirty = true; }
    void Cleanup() override;
    void PrepareFrame(const PlayableFrameInfo& frame, int32_t index) override;

    void SetTarget(PPtr<AudioSource> target);
    AudioSource* GetTarget() const { return m_Target; }
    /// Called when a clip plays through the output in this frame.
    void UseTarget();
    /// Sets whether one hears something when the time of a graph is moved that doesn't play.
    void SetEvaluateOnSeek(bool evaluate) { m_EvaluatesOnSeek = evaluate; }
    bool GetEvaluateOnSeek() const { return m_EvaluatesOnSeek; }

    /// Called when the sound system stops. Nothing of it may be left then.
    void TearDown();

private:
    static void OnApplyFMOD(std::span<PlayableOutput* const> outputs);
    void Apply(SoundKit::System& system);
    void ReleaseTarget();

    ListNode<AudioPlayableOutput> m_ManagerNode{this};
    PPtr<AudioSource> m_Target;
    bool m_IsUsingTarget = false;
    bool m_AreConnectionsDirty = false; // the playables behind it have changed
    bool m_EvaluatesOnSeek = true;
    bool m_IsEvaluated = false; // the graph is evaluated, not played
    uint64_t m_Clock = 0;       // of the frame; 0: there is none
    uint32_t m_SampleRate = 0;
};
