#include "Modules/Audio/Playables/AudioPlayableOutput.h"

#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/AudioScriptingClasses.h"
#include "Modules/Audio/Playables/AudioPlayableWalk.h"
#include "Runtime/Director/BoundTarget.h"
#include "Runtime/Director/DirectorManager.h"
#include "Runtime/Logging/LogEntry.h"

AudioPlayableOutput::AudioPlayableOutput(PlayableGraph& graph) : PlayableOutput(graph, kPlayableAudio)
{
    if (AudioManager* manager = GetAudioManagerPtr())
        manager->AddPlayableOutput(m_ManagerNode);
}

ScriptingClassPtr AudioPlayableOutput::GetScriptingType() const
{
    return GetAudioModuleScriptingClasses().AudioPlayableOutput;
}

void AudioPlayableOutput::RegisterEvaluation(dynamic_array<ProcessEntry>& entries)
{
    entries.push_back({&OnApplyFMOD, kDirectorLateUpdate});
}

void AudioPlayableOutput::SetTarget(PPtr<AudioSource> target)
{
    ReleaseTarget();
    m_Target = target;
    m_AreConnectionsDirty = true;
}

void AudioPlayableOutput::BindTarget(Object* target)
{
    SetTarget(FindBoundTarget<AudioSource>(target));
}

void AudioPlayableOutput::UseTarget()
{
    AudioSource* target = m_Target;
    if (target && !std::exchange(m_IsUsingTarget, true))
        target->CountPlayableOutput(true);
}

/// Gives the target up, since nothing of this output plays through it any more. Others may go on playing there.
void AudioPlayableOutput::ReleaseTarget()
{
    AudioSource* target = m_Target;
    if (std::exchange(m_IsUsingTarget, false) && target)
        target->CountPlayableOutput(false);
}

void AudioPlayableOutput::TearDown()
{
    if (Playable* source = GetSourcePlayable())
        AudioPlayableWalk::TearDown(*source, GetSourceOutputPort());
    ReleaseTarget();
    m_AreConnectionsDirty = true;
}

bool AudioPlayableOutput::SetSourcePlayable(Playable* playable, int32_t port)
{
    if (playable != GetSourcePlayable())
        TearDown();
    return PlayableOutput::SetSourcePlayable(playable, port);
}

void AudioPlayableOutput::Cleanup()
{
    TearDown();
    m_ManagerNode.Unlink();
}

void AudioPlayableOutput::PrepareFrame(const PlayableFrameInfo& frame, int32_t index)
{
    m_Clock = frame.audioClock;
    m_SampleRate = frame.sampleRate;
    m_IsEvaluated = frame.evaluationType == kEvaluationEvaluate;
    if (frame.evaluationType == kEvaluationStop || frame.evaluationType == kEvaluationDestroy)
        ReleaseTarget();
}

void AudioPlayableOutput::OnApplyFMOD(std::span<PlayableOutput* const> outputs)
{
    const AudioManager* manager = GetAudioManagerPtr();
    SoundKit::System* system = manager ? manager->GetFMODSystem() : nullptr;
    if (!system)
    {
        LogError("AudioPlayableOutput::OnApplyFMOD: Could not get FMOD System.");
        return;
    }
    for (PlayableOutput* output : outputs)
        static_cast<AudioPlayableOutput*>(output)->Apply(*system);
}

void AudioPlayableOutput::Apply(SoundKit::System& system)
{
    Playable* source = GetSourcePlayable();
    const uint64_t clock = std::exchange(m_Clock, 0);
    if (!source || clock == 0)
        return;
    const AudioManager& manager = GetAudioManager();
    const PlayableGraph& graph = GetGraph();
    AudioSource* target = m_Target;
    const bool canBeHeard =
        target ? target->IsAddedToManager() && (!manager.GetListenerPause() || target->GetIgnoreListenerPause())
               : !manager.GetListenerPause();
    const bool isHeard = canBeHeard && source->GetPlayState() == kPlayStatePlaying;

    AudioPlayableUpdate update{*this};
    update.source = target;
    update.isPlaying = isHeard && graph.IsPlaying() && graph.GetTimeUpdateMode() != kManual;
    update.isScrubbing = isHeard && m_IsEvaluated && m_EvaluatesOnSeek;
    update.clock = clock;
    update.sampleRate = m_SampleRate;
    if (update.isPlaying || update.isScrubbing || m_AreConnectionsDirty) // the target's groups come and go
    {
        m_AreConnectionsDirty = false;
        AudioPlayableWalk::Connect(*source, GetSourceOutputPort(), system,
                                   target ? target->GetDryGroup() : manager.GetChannelGroup(true, false));
    }
    ReleaseTarget(); // until a clip plays
    AudioPlayableWalk::Update(*source, GetSourceOutputPort(), update);
}
