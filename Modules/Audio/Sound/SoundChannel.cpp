/*
 * Holds the settings of one playing sound and passes them to the kit's channel, which may arrive
 * later than the settings do. A setter stores its value first; AppliesNow then lets it through or
 * notes it in m_Pending, and SetFMODChannel hands over what was noted. Volume, frequency, pan and
 * pause are put together from several fields by the Apply methods. An instance ends by deleting
 * itself, in Stop or when the kit's channel reports its end, and its destructor clears the weak
 * target through which a SoundChannel refers to it.
 */
#include "Modules/Audio/Sound/SoundChannel.h"

#include "Host/Sound/Channel.h"
#include "Host/Sound/DSP.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Sound/SoundManager.h"
#include "Modules/Audio/SoundErrors.h"
#include "Modules/Audio/ToSoundKit.h"

#include <algorithm>

SoundChannel::SoundChannel(SoundChannelInstance& instance) : m_Target(instance.m_Target) {}

SoundChannelInstance::SoundChannelInstance(const SoundHandle& sound, bool paused)
    : m_IsPaused(paused), m_Sound(sound), m_Target(WeakTarget<SoundChannelInstance>::Create(this))
{
    // Without a sound manager the instance is simply in no list.
    if (SoundManager* manager = GetSoundManager())
        manager->m_Channels.PushFront(m_ManagerNode);
}

/// A stream plays but once: its clip opens a new one the next time.
SoundChannelInstance::~SoundChannelInstance()
{
    ReleasePluginDSP();
    m_SoundNode.Unlink();
    // Each SoundChannel made from this instance took over its target, and learns here that the
    // instance has gone.
    m_Target->target = nullptr;
    const SoundHandle::Instance* sound = m_Sound.Get();
    if (!sound || !(sound->m_Mode & SoundKit::kCreateStream) || sound->m_Source.m_Size == 0)
        return;
    if (AudioClip* owner = sound->GetOwner())
        owner->ReleaseSoundIfCurrent(m_Sound);
}

void SoundChannelInstance::ReleasePluginDSP()
{
    // Both Stop and the destructor come here; the exchange makes the second call do nothing.
    if (SoundKit::DSP* released = std::exchange(m_PluginDSP, nullptr))
        released->Release();
}

// Deletes the instance, by way of FMODChannelCallback when there is a channel. Callers must not
// use it afterwards.
void SoundChannelInstance::Stop()
{
    ReleasePluginDSP();
    if (m_FMODChannel)
        m_FMODChannel->Stop(); // tells of the end
    else
        DeleteWithLabel(this, kMemAudio);
}

void SoundChannelInstance::FMODChannelCallback(SoundKit::Channel& channel)
{
    SoundChannelInstance* owner = SoundUserData<SoundChannelInstance>::GetOwner(channel.GetUserData());
    // Taken away before the owner is deleted, because it points to a member of the owner.
    channel.SetUserData(nullptr);
    DeleteWithLabel(owner, kMemAudio);
}

void SoundChannelInstance::SetFMODChannel(SoundKit::Channel* channel)
{
    m_FMODChannel = channel;
    if (!channel)
        return;
    // The DSP may have been made before there was a channel; see GetOrCreatePluginDSP.
    if (m_PluginDSP)
        channel->AddDSP(*m_PluginDSP);
    // Set before the callback, which finds the owner through it.
    channel->SetUserData(&m_UserData);
    channel->SetCallback(&FMODChannelCallback);
    // ApplyFrequency multiplies this, so it must be read before that runs. A channel at 44100 with
    // a pitch of 1.5 and a Doppler pitch of 1 gets 66150.
    m_BaseFrequency = channel->GetFrequency();
    ApplyPending();
    ApplyVolume();
    ApplyFrequency();
    ApplyPan();
    ApplyPanLevel();
    ApplyPaused(); // it may begin to sound: all else is in place
}

void SoundChannelInstance::ApplyPending()
{
    // Emptied before anything is applied, since a position that is not ready sets its bit again,
    // and that bit must survive.
    const uint32_t pending = std::exchange(m_Pending, 0);
    if (pending & kMute)
        SetMute(m_IsMuted);
    if (pending & kLoop)
        SetLoop(m_IsLooping);
    if (pending & kPositionPCM)
        ApplyPositionPCM();
    if (pending & kGroup)
        SetChannelGroup(m_Group);
    if (pending & kPriority)
        SetPriority(m_Priority);
    if (pending & kReverb)
        SetReverbRoom(m_ReverbRoom);
    // Each of these delays has its own bit, kFirstDelay shifted up by the type. The shift binds
    // tighter than the &.
    for (const DelayType type : {kDSPClockStart, kDSPClockEnd, kDSPClockPause})
        if (pending & kFirstDelay << type)
            SetDelay(type, m_Delays[type]);
    if (pending & kPosition3D)
        Set3DAttributes(&m_Position3D, nullptr);
    if (pending & kDistances)
        Set3DMinMaxDistance(m_MinDistance, m_MaxDistance);
    if (pending & kSpread)
        Set3DSpread(m_Spread);
}

/// Whether the kit's channel can have it now. If not, it gets it later.
bool SoundChannelInstance::AppliesNow(uint32_t property)
{
    if (!m_FMODChannel)
        m_Pending |= property;
    return m_FMODChannel != nullptr;
}

void SoundChannelInstance::Set3DAttributes(const Vector3f* position, const Vector3f* velocity)
{
    if (position)
        m_Position3D = *position;
    if (velocity)
        m_Velocity = *velocity;
    // The kit takes both vectors at once, so the one that was not given is sent again as it was
    // last stored.
    if (AppliesNow((position ? kPosition3D : 0) | (velocity ? kVelocity : 0)))
        m_FMODChannel->Set3DAttributes(ToSoundKit(m_Position3D), ToSoundKit(m_Velocity));
}

void SoundChannelInstance::Set3DMinMaxDistance(float minDistance, float maxDistance)
{
    m_MinDistance = minDistance;
    m_MaxDistance = maxDistance;
    // The fields keep the values as given, and only the kit gets corrected ones: -1 and -5 become
    // 0 and 0, while 10 and 5 become 10 and 10.
    const float least = std::max(minDistance, 0.0F);
    if (AppliesNow(kDistances))
        m_FMODChannel->Set3DMinMaxDistance(least, std::max(maxDistance, least));
}

void SoundChannelInstance::Set3DSpread(float degrees)
{
    m_Spread = degrees;
    if (AppliesNow(kSpread))
        m_FMODChannel->Set3DSpread(std::clamp(degrees, 0.0F, 360.0F));
}

void SoundChannelInstance::SetChannelGroup(SoundKit::ChannelGroup* group)
{
    m_Group = group;
    if (AppliesNow(kGroup))
        m_FMODChannel->SetChannelGroup(group);
}

void SoundChannelInstance::SetDelay(DelayType type, uint64_t clock)
{
    m_Delays[type] = clock;
    // kEndDelay is only stored: it is neither sent to the kit nor noted as pending.
    if (type != kEndDelay && AppliesNow(kFirstDelay << type))
        m_FMODChannel->SetDelay(SoundKit::DelayType(type), clock);
}

void SoundChannelInstance::SetMute(bool mute)
{
    m_IsMuted = mute;
    if (AppliesNow(kMute))
        m_FMODChannel->SetMute(mute);
}

void SoundChannelInstance::SetPriority(int32_t priority)
{
    m_Priority = priority;
    if (AppliesNow(kPriority))
        m_FMODChannel->SetPriority(priority);
}

void SoundChannelInstance::SetReverbRoom(int32_t millibels)
{
    m_ReverbRoom = millibels;
    if (AppliesNow(kReverb))
        m_FMODChannel->SetReverbRoom(millibels);
}

void SoundChannelInstance::SetLoop(bool loop)
{
    m_IsLooping = loop;
    if (AppliesNow(kLoop))
        m_FMODChannel->SetMode(loop ? SoundKit::kLoopNormal : SoundKit::kLoopOff);
}

void SoundChannelInstance::SetPositionPCM(uint32_t frame)
{
    m_PositionPCM = frame;
    if (AppliesNow(kPositionPCM))
        ApplyPositionPCM();
}

/// While it waits, nothing is heard of the last position.
void SoundChannelInstance::ApplyPositionPCM()
{
    const SoundKit::Result result = m_FMODChannel->SetPosition(m_PositionPCM);
    const bool isWaiting = result == SoundKit::kNotReady;
    // Acts only when the state changes. The first refusal sets the bit and pauses the channel; the
    // first answer other than "not ready" clears it and lets the channel go on, unless it is
    // paused for another reason.
    if (isWaiting != bool(m_Pending & kPositionPCM))
    {
        m_Pending ^= kPositionPCM;
        ApplyPaused();
    }
    // Not being ready is no error, so it is not reported; the manager is told that there is
    // something to retry. Other results are checked.
    if (!isWaiting)
        CheckSoundCall(result, "./Modules/Audio/Public/sound/SoundChannel.cpp",
                       "m_FMODChannel->setPosition(position, FMOD_TIMEUNIT_PCM)");
    else if (SoundManager* manager = GetSoundManager())
        manager->m_HasPositionsToRetry = true;
}

// Does nothing when there is no channel, or when the position has been settled meanwhile.
void SoundChannelInstance::RetryPosition()
{
    if (m_FMODChannel && m_Pending & kPositionPCM)
        ApplyPositionPCM();
}

uint32_t SoundChannelInstance::GetPositionPCM() const
{
    // While a position waits, or there is no channel, this is the position last asked for and not
    // the kit's.
    return m_FMODChannel && !(m_Pending & kPositionPCM) ? m_FMODChannel->GetPosition() : m_PositionPCM;
}

bool SoundChannelInstance::IsPlaying() const
{
    return m_FMODChannel && m_FMODChannel->IsPlaying();
}

bool SoundChannelInstance::IsVirtual() const
{
    // Without a channel nothing can be heard, so the instance counts as virtual.
    return !m_FMODChannel || m_FMODChannel->IsVirtual();
}

// --- What several owners have a say in ---

void SoundChannelInstance::ApplyVolume()
{
    // The factors multiply: 0.5, 0.8 and 0.5 give 0.2, and a single 0 silences the channel. The
    // one-shot scale counts only while its flag is set.
    if (m_FMODChannel)
        m_FMODChannel->SetVolume(m_Volume * m_PlayableVolume * m_DistanceGain *
                                 (m_Flags & kOneShot ? m_OneShotVolumeScale : 1));
}

void SoundChannelInstance::ApplyFrequency()
{
    if (m_FMODChannel)
        m_FMODChannel->SetFrequency(m_Pitch * m_DopplerPitch * m_BaseFrequency);
}

void SoundChannelInstance::ApplyPaused()
{
    // One reason is enough to pause, so taking one away starts the channel only if the other two
    // are gone as well.
    if (m_FMODChannel)
        m_FMODChannel->SetPaused(m_IsPaused || m_IsPausedBySystem || m_Pending & kPositionPCM);
}

void SoundChannelInstance::ApplyPan()
{
    // The two pans add up: 0.7 and 0.6 make 1.3, which is cut to 1.
    if (m_FMODChannel)
        m_FMODChannel->SetPan(std::clamp(m_Pan + m_PlayablePan, -1.0F, 1.0F));
}

void SoundChannelInstance::ApplyPanLevel()
{
    // Channels in 2D mode are left alone. For others the sum is kept from 0 to 1.
    if (m_FMODChannel && !(m_FMODChannel->GetMode() & SoundKit::k2D))
        m_FMODChannel->Set3DPanLevel(std::clamp(m_PanLevel + m_PlayablePanLevel, 0.0F, 1.0F));
}

SoundKit::DSP* SoundChannelInstance::GetOrCreatePluginDSP(uint32_t kind)
{
    AudioManager& manager = GetAudioManager();
    // Made once: later calls get the same DSP, whatever kind they ask for. It stays null when the
    // manager has no definition for the kind.
    if (!m_PluginDSP)
        if (const AudioPluginEffectEntry* effect = manager.GetAmbisonicDecoderDefinition(kind))
            m_PluginDSP = effect->CreateDSP(*manager.GetFMODSystem(), {.isAmbisonicDecoder = true});
    // Without a channel the DSP just waits here, and SetFMODChannel adds it later.
    if (m_PluginDSP && m_FMODChannel)
        m_FMODChannel->AddDSP(*m_PluginDSP);
    return m_PluginDSP;
}
