/*
 * Joins channels and groups into a tree for the mix. Each group owns two units: a mixer that sums
 * its channels and subgroups, and a head behind it that holds volume and mute and keeps a history
 * for the analysis. The head feeds the parent's mixer, and added units go between the group's own
 * two. A change of the tree is therefore made twice, in the lists of groups and in the connections
 * of the units.
 */
#include "Host/Sound/ChannelGroup.h"

#include "Host/Sound/Channel.h"
#include "Host/Sound/Mixer.h"

#include <algorithm>
#include <cmath>
#include <kissfft/kiss_fftr.h>

namespace SoundKit
{
ChannelGroup::ChannelGroup(System& system, const char* name)
    : m_System(system), m_Name(name), m_Head(new GroupHead(system)), m_Mixer(new GroupMixer(system))
{
    m_Head->AddInput(*m_Mixer);
}

ChannelGroup::~ChannelGroup()
{
    for (DSP* unit : {static_cast<DSP*>(m_Head), static_cast<DSP*>(m_Mixer)})
    {
        unit->DisconnectAll();
        delete unit;
    }
}

void ChannelGroup::Release()
{
    MixerLock lock(m_System.m_Mixer.get());
    if (ChannelGroup* master = m_System.GetMasterChannelGroup())
    {
        // Only an empty group fades out its last frame, since the sound of its children goes on in
        // the master group. This has to happen while the parent is still known.
        const float* last = m_Groups.empty() && m_Channels.empty() ? m_Head->GetLastFrame() : nullptr;
        if (last && m_Parent)
            m_Parent->m_Mixer->FadeOut(*m_System.m_Mixer, last);
        // Each call takes the last group out of this list, which ends the loop.
        while (!m_Groups.empty())
            m_Groups.back()->SetParent(master);
        while (!m_Channels.empty())
            m_Channels.back()->SetChannelGroup(master);
    }
    SetParent(nullptr);
    --m_System.m_ObjectCount;
    delete this;
}

// Takes no lock itself: Release and AddGroup hold it already. Null leaves the group outside the
// tree.
void ChannelGroup::SetParent(ChannelGroup* parent)
{
    if (m_Parent)
    {
        std::erase(m_Parent->m_Groups, this);
        m_Head->DisconnectFrom(*m_Parent->m_Mixer);
    }
    m_Parent = parent;
    if (!parent)
        return;
    parent->m_Groups.push_back(this);
    parent->m_Mixer->AddInput(*m_Head);
}

Result ChannelGroup::AddGroup(ChannelGroup& group)
{
    // If the walk up from here meets the group, it would end up below itself, and walks such as
    // that of GetPitch would never end.
    for (const ChannelGroup* ancestor = this; ancestor; ancestor = ancestor->m_Parent)
        if (ancestor == &group)
            return kInvalidParameter;
    MixerLock lock(m_System.m_Mixer.get());
    if (!group.m_Parent)
        group.SetParent(this);
    if (group.m_Parent == this)
        return kOk;
    std::erase(group.m_Parent->m_Groups, &group);
    m_Groups.push_back(&group);
    // m_Parent must still be the old parent here, as its mixer is the output to leave.
    group.m_Head->MoveOutput(*group.m_Parent->m_Mixer, *m_Mixer);
    group.m_Parent = this;
    return kOk;
}

Result ChannelGroup::AddDSP(DSP& unit, DSPConnection** connection)
{
    MixerLock lock(m_System.m_Mixer.get());
    unit.Remove();
    m_Head->SmoothNextBlock();
    if (m_Head->IsHeard() && unit.m_MixedBlock != m_System.m_Mixer->GetBlock()) // else it only changes its place
        unit.JoinSound();
    // What fed the head now feeds the unit, and the unit alone feeds the head. So the unit added
    // last works last, just before the volume.
    while (DSP* input = m_Head->GetInput(0))
    {
        m_Head->DisconnectFrom(*input);
        unit.AddInput(*input);
    }
    unit.m_IsActive = true;
    return m_Head->AddInput(unit, connection);
}

DSP* ChannelGroup::GetDSPHead() const
{
    return m_Head;
}

void ChannelGroup::SetVolume(float volume)
{
    MixerLock lock(m_System.m_Mixer.get());
    m_Head->m_Volume = std::isfinite(volume) ? volume : 0;
    BeginWithGain();
}

void ChannelGroup::SetMute(bool isMuted)
{
    MixerLock lock(m_System.m_Mixer.get());
    m_Head->m_IsMuted = isMuted;
    BeginWithGain();
}

/// Begins with the new gain. Sounds that are heard already get there within a block, and those that begin now have it
/// from their first sample on.
void ChannelGroup::BeginWithGain()
{
    for (int32_t i = 0; i < m_Head->GetNumInputs(); ++i)
        if (m_Head->GetInput(i)->IsHeard())
            return;
    m_Head->SkipToGain();
}

void ChannelGroup::SetPitch(float pitch)
{
    MixerLock lock(m_System.m_Mixer.get());
    m_Pitch = pitch;
}

float ChannelGroup::GetPitch() const
{
    float pitch = 1;
    // Pitches multiply up to the root: 2 within a parent of 0.5 gives 1.
    for (const ChannelGroup* group = this; group; group = group->m_Parent)
        pitch *= group->m_Pitch;
    return pitch;
}

float ChannelGroup::GetAbsoluteAudibility() const
{
    MixerLock lock(m_System.m_Mixer.get());
    return m_Mixer->GetAudibility(m_System.m_Mixer->NewSearch());
}

// --- Analysis ---

Result ChannelGroup::GetWaveData(float* samples, int32_t count, int32_t channel)
{
    const int32_t channels = m_System.m_Mixer->GetChannels();
    if (count < 0 || count > int32_t(GroupHead::kHistoryFrames) || channel < 0 || channel >= channels)
        return kInvalidParameter;
    MixerLock lock(m_System.m_Mixer.get());
    m_Head->CopyHistory(samples, uint32_t(count), channel, channels);
    return kOk;
}

/// The factor for a stretch of samples whose ends must not be heard. `x` goes from 0 to 1.
static float GetWindow(int32_t window, float x)
{
    constexpr float kTurn = 2 * 3.14159265F;
    const float wave = std::cos(kTurn * x), second = std::cos(2 * kTurn * x), third = std::cos(3 * kTurn * x);
    switch (window)
    {
    case 1: // triangle
        return 1 - std::fabs(2 * x - 1);
    case 2: // Hamming
        return 0.54F - 0.46F * wave;
    case 3: // Hanning
        return 0.5F - 0.5F * wave;
    case 4: // Blackman
        return 0.42F - 0.5F * wave + 0.08F * second;
    case 5: // Blackman and Harris
        return 0.35875F - 0.48829F * wave + 0.14128F * second - 0.01168F * third;
    default:
        return 1;
    }
}

Result ChannelGroup::GetSpectrum(float* levels, int32_t count, int32_t channel, int32_t window)
{
    const auto length = size_t(count) * 2;
    // Each level takes two samples, so count is at most half of the history, and it has to be a
    // power of two.
    if (count < 2 || length > GroupHead::kHistoryFrames || (count & (count - 1)) != 0)
        return kInvalidParameter;
    std::vector<float> samples(length);
    if (const Result result = GetWaveData(samples.data(), int32_t(length), channel))
        return result;
    float sum = 0;
    for (size_t i = 0; i < length; ++i)
    {
        const float factor = GetWindow(window, float(i) / float(length));
        samples[i] *= factor;
        // The window weakens the samples, and dividing by the sum of its factors makes up for
        // that. A sine of amplitude 1 that fits a band gives about 1, whatever the window.
        sum += factor;
    }

    std::vector<kiss_fft_cpx> frequencies(length / 2 + 1);
    const kiss_fftr_cfg transform = kiss_fftr_alloc(int(length), 0, nullptr, nullptr);
    kiss_fftr(transform, samples.data(), frequencies.data());
    kiss_fftr_free(transform);
    // The transform gives count + 1 bands, and the last one, at half the sample rate, is left out.
    // At 48000 Hz, 512 levels lie 46.875 Hz apart.
    for (int32_t i = 0; i < count; ++i)
        levels[i] = std::hypot(frequencies[size_t(i)].r, frequencies[size_t(i)].i) * 2 / sum;
    return kOk;
}
} // namespace SoundKit
