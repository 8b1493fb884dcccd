/*
 * Walks from an output through the playables behind it, depth first, and gives the audio playables
 * among them channel groups, weights and play states. Visit does the walking: it calls one
 * function on the way down and another on the way back up, while a Step on the stack carries what
 * was settled above. Connect builds the groups and leaves new ones muted. Update hands on the
 * frame and then unmutes them, so a Connect needs an Update after it before its new groups are
 * heard. TearDown undoes both.
 */
#include "Modules/Audio/Playables/AudioPlayableWalk.h"

#include "Host/Sound/ChannelGroup.h"
#include "Host/Sound/System.h"
#include "Modules/Audio/AudioManager.h"

/// Sets how loud a group is in the group that it lies in.
static void SetGroupMix(SoundKit::ChannelGroup& group, float mix)
{
    SoundKit::DSPConnection* connection = nullptr;
    // A group that has no output connection yet has no mix to set.
    if (!group.GetDSPHead()->GetOutput(0, &connection) || !connection)
        return;
    connection->SetMix(mix);
    connection->SetRelativeAudibility(mix);
}

/// `before` and `after` its inputs, for each audio playable.
template <class Before, class After>
void AudioPlayableWalk::Visit(const Step& step, Before before, After after)
{
    // The steps on the stack are the path back to the output, so a loop shows as the same playable
    // with the same port. A playable on two separate branches is still visited twice.
    for (const Step* above = step.above; above; above = above->above)
        if (&above->playable == &step.playable && above->port == step.port)
            return; // leads back to itself
    Playable& playable = step.playable;
    AudioPlayable* audio = playable.GetKind() == kPlayableAudio ? static_cast<AudioPlayable*>(&playable) : nullptr;
    if (audio)
        before(*audio, step);

    const int32_t count = playable.GetInputCount();
    // A passthrough playable hands on just the input with the number of the port: port 2 takes
    // input 2, or nothing if there are two inputs. Port -1 takes them all.
    const bool takesOne = playable.IsPassthrough() && step.port >= 0;
    for (int32_t i = takesOne ? step.port : 0; i < (takesOne ? std::min(step.port + 1, count) : count); ++i)
    {
        const PlayableInput input = playable.GetInputs()[i];
        if (!input.source)
            continue;
        Step next{*input.source, input.sourcePort, &step};
        next.parent = audio ? audio : step.parent;
        // Counts from the nearest audio playable. With 0.5 into a playable that isn't audio and
        // 0.5 from there to a clip, the clip gets 0.25; directly below an audio playable it would
        // get 0.5.
        next.weight = audio ? input.weight : input.weight * step.weight;
        // Unlike the weight, this goes on through audio playables, until inputs branch and it
        // starts again.
        next.chainWeight = count < 2 ? step.chainWeight * input.weight : next.weight;
        next.needsGroup = count > 1 || (!audio && step.needsGroup);
        next.isPlaying = step.isPlaying && input.source->GetPlayState() == kPlayStatePlaying;
        Visit(next, before, after);
    }
    if (audio)
        after(*audio, step);
}

/// `target` is for those without a parent.
void AudioPlayableWalk::AssignGroup(const Step& step, SoundKit::System& system, SoundKit::ChannelGroup* target,
                                    dynamic_array<SoundKit::ChannelGroup*>& discarded)
{
    auto& playable = static_cast<AudioPlayable&>(step.playable);
    if (step.parent)
    {
        step.parent->m_HasGroupsBehind = step.needsGroup;
        if (step.parent->m_ChannelGroup)
            target = step.parent->m_ChannelGroup;
    }
    if (!target)
        return;

    // An owned group below the wrong parent counts as in place, too: it is kept and moved further
    // down. A shared one has to be the target itself.
    const bool isInPlace =
        step.needsGroup == playable.m_OwnsChannelGroup && (step.needsGroup || playable.m_ChannelGroup == target);
    if (!isInPlace)
    {
        if (playable.m_OwnsChannelGroup)
            discarded.push_back(playable.m_ChannelGroup); // once nothing is in it any more
        playable.m_ChannelGroup = target;
        playable.m_OwnsChannelGroup =
            step.needsGroup &&
            CheckSoundCall(system.CreateChannelGroup("AudioPlayable Group", &playable.m_ChannelGroup),
                           kAudioPlayableSource,
                           "data.fmodSystem->createChannelGroup(\"AudioPlayable Group\", &newGroup)");
        // Connect attaches what has moved once its inputs are done; the mute lasts until
        // ApplyWeights.
        playable.m_HasMoved = playable.m_IsMuted = true;
    }
    if (!playable.m_OwnsChannelGroup)
        return;
    if (playable.m_ChannelGroup->GetParentGroup() != target)
        CheckSoundCall(target->AddGroup(*playable.m_ChannelGroup), kAudioPlayableSource,
                       "targetChannelGroup->addGroup(newGroup)");
    if (playable.m_IsMuted)
        SetGroupMix(*playable.m_ChannelGroup, 0); // until the weights are right
}

void AudioPlayableWalk::ApplyWeights(const Step& step)
{
    auto& playable = static_cast<AudioPlayable&>(step.playable);
    playable.ApplyWeight(step.weight);
    if (playable.m_HasGroupsBehind && playable.m_ChannelGroup)
        playable.m_ChannelGroup->GetDSPHead()->SetRelativeAudibility(step.chainWeight);
    // Comes after ApplyWeight, so that a new group isn't heard at a wrong weight. A shared group
    // isn't this playable's to unmute.
    if (std::exchange(playable.m_IsMuted, false) && playable.m_OwnsChannelGroup)
        SetGroupMix(*playable.m_ChannelGroup, 1);
}

void AudioPlayableWalk::Connect(Playable& source, int32_t port, SoundKit::System& system,
                                SoundKit::ChannelGroup* target)
{
    dynamic_array<SoundKit::ChannelGroup*> discarded(kMemTempAlloc);
    Visit(
        {source, port}, [&](AudioPlayable&, const Step& step) { AssignGroup(step, system, target, discarded); },
        [&](AudioPlayable& playable, const Step&)
        {
            if (std::exchange(playable.m_HasMoved, false))
                playable.Attach(system);
        });
    // The walk has attached the moved playables to their new groups by now.
    for (SoundKit::ChannelGroup* group : discarded)
        group->Release();
}

void AudioPlayableWalk::Update(Playable& source, int32_t port, const AudioPlayableUpdate& update)
{
    Visit(
        {source, port},
        [&](AudioPlayable& playable, const Step& step)
        {
            // A copy, so that a paused branch doesn't stop its siblings, which start from the same
            // update.
            AudioPlayableUpdate own = update;
            own.isPlaying &= step.isPlaying;
            own.isScrubbing &= step.isPlaying;
            playable.Update(own);
        },
        [](AudioPlayable&, const Step& step) { ApplyWeights(step); });
}

void AudioPlayableWalk::TearDown(Playable& source, int32_t port)
{
    // Stops from the top down and releases from the bottom up, so that a group goes after those
    // within it.
    Visit(
        {source, port}, [](AudioPlayable& playable, const Step&) { playable.Stop(); },
        [](AudioPlayable& playable, const Step&) { playable.ReleaseChannelGroup(); });
}
