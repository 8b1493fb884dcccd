/*
 * Stores a group's identifier, mixer and children, and turns identifiers back into group objects
 * by walking down the children. Sinks are handed on to the mixer, since the group itself holds no
 * sound state.
 */
#include "Modules/Audio/Mixer/AudioMixerGroup.h"

#include "Modules/Audio/Mixer/AudioMixer.h"
#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/Serialize/ObjectTransfer.h"
#include "Runtime/Serialize/ReplacedClassIDs.h"

static constexpr int32_t kReplacedIDs[] = {243};
static constexpr ReplacedClassIDs kReplaced = {kReplacedIDs};
static const TypeAttribute kAttributes[] = {{&ReplacedClassIDs::GetKind(), &kReplaced}};
REGISTER_NATIVE_CLASS(AudioMixerGroup, "Audio", {}, "", kAttributes)

template <class TransferFunction>
void AudioMixerGroup::Transfer(TransferFunction& transfer)
{
    Super::Transfer(transfer);
    transfer.Transfer(m_AudioMixer, "m_AudioMixer");
    transfer.Transfer(m_GroupID, "m_GroupID");
    transfer.Transfer(m_Children, "m_Children");
}
IMPLEMENT_OBJECT_TRANSFER(AudioMixerGroup)

void AudioMixerGroup::AwakeFromLoad(AwakeFromLoadMode mode)
{
    Super::AwakeFromLoad(mode);
    // An instantiated copy gets an identifier of its own, or it would share that of the group it
    // was copied from.
    if (mode & kAwakeInstantiated)
        CreateGUID(m_GroupID);
}

void AudioMixerGroup::CollectGroupsByGUID(const dynamic_array<GUID>& wanted,
                                          dynamic_array<PPtr<AudioMixerGroup>>& found) const
{
    // Files may say that a group is below itself: each is visited once.
    dynamic_array<const AudioMixerGroup*> met(kMemTempAlloc);
    dynamic_array<const AudioMixerGroup*> waiting(kMemTempAlloc);
    waiting.push_back(this);
    while (!waiting.empty())
    {
        const AudioMixerGroup* group = waiting.back();
        waiting.pop_back();
        // A child reference may lead to no object, which gives null here.
        if (!group || contains(met, group))
            continue;
        met.push_back(group);
        if (contains(wanted, group->m_GroupID))
            found.emplace_back(group);
        // The last one pushed is visited first, so children go in backwards: for A and B, A and
        // all below it come before B.
        for (size_t i = group->m_Children.size(); i > 0; --i)
            waiting.push_back(group->m_Children[i - 1]);
    }
}

bool AudioMixerGroup::AddSink(float* buffer, uint32_t length, bool isExcluded) const
{
    AudioMixer* mixer = m_AudioMixer;
    return mixer && mixer->AddGroupSink(*this, buffer, length, isExcluded);
}
