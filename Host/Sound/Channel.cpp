/*
 * Plays one sound: takes frames from a source, brings them to the rate of the mix, sends them
 * through the channel's own units and adds them to its group's sum. The setters work under the
 * mixer's lock, and Mix picks their values up with its next block, where gains slide from the old
 * to the new so that changes don't click. Mix either skips or calls MixPart, which reads, applies
 * the units, computes gains and mixes, in that order. Between blocks it keeps the place between
 * two frames, a short window of frames already read, the last gains and the last frame heard.
 */
#include "Host/Sound/Channel.h"

#include "Host/Sound/Mixer.h"
#include "Host/Sound/Resampling.h"
#include "Host/Sound/VoiceSource.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace SoundKit
{
namespace
{
// Turns a level into a factor for samples: 2000 units are a factor of ten, so 0 gives 1 and -2000
// gives 0.1. From -10000 down it is exactly 0, which lets MixIntoReverb leave the reverb out.
float GetLevel(int32_t hundredthsOfDecibel)
{
    return hundredthsOfDecibel <= -10000 ? 0 : std::pow(10.0F, float(hundredthsOfDecibel) / 2000);
}

Vector operator-(const Vector& a, const Vector& b)
{
    return {a.x - b.x, a.y - b.y, a.z - b.z};
}
float Dot(const Vector& a, const Vector& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}
} // namespace

Channel::Channel(System& system) : m_System(system) {}
Channel::~Channel() = default;

// Puts the settings back to their defaults, since the channel may have played another sound
// before. m_Gains and m_ReverbGain may keep old values: while m_HasGains is false, the first block
// takes the new ones instead.
void Channel::Begin(std::unique_ptr<VoiceSource> source, Sound* sound, DSP* unit, uint32_t mode, float frequency,
                    bool isPaused)
{
    m_Source = std::move(source);
    m_Sound = sound;
    m_Unit = unit;
    m_Mode = mode & (k2D | k3D | kLoopNormal);
    m_Source->SetLoop(mode & kLoopNormal);
    m_Frequency = frequency;
    m_IsPaused = isPaused;
    m_Volume = 1;
    m_Pan = 0;
    m_PanLevel = 1;
    m_Spread = 0;
    m_MinDistance = 1;
    m_MaxDistance = 10000;
    m_Priority = 128;
    m_ReverbRoom = 0;
    m_IsMuted = false;
    m_IsVirtual = false;
    std::fill(std::begin(m_Delays), std::end(m_Delays), 0);
    m_Position = m_Velocity = {};
    UpdateOffset();
    m_Place = 0;
    m_WindowFrames = 0;
    m_HasGains = m_IsFadingIn = m_HasJumped = false;
    std::fill(std::begin(m_LastFrame), std::end(m_LastFrame), 0.0F);
    m_State = kPlaying;
    SetChannelGroup(m_System.GetMasterChannelGroup());
}

void Channel::End()
{
    // BreakOff needs the group's mixer and the last frame, so it comes before the group is let go.
    // A sound that has ended by itself gets no fading.
    if (m_State == kPlaying)
        BreakOff();
    m_State = kEnded;
    if (m_Group)
        std::erase(m_Group->m_Channels, this);
    m_Group = nullptr;
    // The units aren't owned here: they lose their link to the channel, but aren't deleted.
    for (DSP* unit : m_Units)
        unit->m_Channel = nullptr;
    m_Units.clear();
    if (m_Unit)
        m_Unit->m_Channel = nullptr;
    m_Unit = nullptr;
    m_Sound = nullptr;
    m_Source.reset();
}

void Channel::Stop()
{
    // kEnded passes as well, so a sound that has run out but hasn't been reported is finished now.
    if (m_State != kFree)
        m_System.FinishChannel(*this);
}

bool Channel::IsPlaying() const
{
    MixerLock lock(m_System.m_Mixer.get());
    return m_State == kPlaying;
}

// --- Settings ---

void Channel::SetPaused(bool isPaused)
{
    MixerLock lock(m_System.m_Mixer.get());
    m_IsPaused = isPaused;
}

void Channel::SetMode(uint32_t mode)
{
    MixerLock lock(m_System.m_Mixer.get());
    // The two pairs of flags change apart from each other: k3D alone keeps the looping, and
    // kLoopOff alone keeps 2D or 3D.
    if (mode & (k2D | k3D))
        m_Mode = (m_Mode & ~(k2D | k3D)) | (mode & (k2D | k3D));
    if (!(mode & (kLoopOff | kLoopNormal)))
        return;
    m_Mode = (m_Mode & ~kLoopNormal) | (mode & kLoopNormal);
    if (m_Source)
        m_Source->SetLoop(mode & kLoopNormal);
}

void Channel::SetVolume(float volume)
{
    MixerLock lock(m_System.m_Mixer.get());
    m_Volume = std::max(volume, 0.0F);
}

void Channel::SetMute(bool isMuted)
{
    MixerLock lock(m_System.m_Mixer.get());
    m_IsMuted = isMuted;
}

void Channel::SetPriority(int32_t priority)
{
    MixerLock lock(m_System.m_Mixer.get());
    m_Priority = priority;
}

void Channel::SetFrequency(float frequency)
{
    MixerLock lock(m_System.m_Mixer.get());
    const bool turns = (frequency < 0) != (m_Frequency < 0);
    m_Frequency = frequency;
    if (!turns || !m_Source)
        return;
    // The position is read before the source turns round, while the frames read ahead still count
    // in the old direction. SetPosition then drops those frames. Both take the mixer's lock again,
    // so the lock has to allow nesting.
    const uint32_t position = GetPosition();
    m_Source->SetBackwards(frequency < 0);
    SetPosition(position);
}

void Channel::SetPan(float pan)
{
    MixerLock lock(m_System.m_Mixer.get());
    m_Pan = std::clamp(pan, -1.0F, 1.0F);
}

Result Channel::SetPosition(uint32_t frame)
{
    MixerLock lock(m_System.m_Mixer.get());
    if (!m_Source)
        return kInvalidHandle;
    if (const Result result = m_Source->SetPosition(frame))
        return result;
    // The window holds frames from the old place, so it is emptied. m_HasJumped makes the next
    // block slide from the last frame heard to the new one.
    m_HasJumped = true;
    m_WindowFrames = 0;
    m_Place = 0;
    return kOk;
}

uint32_t Channel::GetPosition() const
{
    MixerLock lock(m_System.m_Mixer.get());
    // The source is ahead of what is heard. The window holds one frame that has passed and, behind
    // it, those still to come: with 3 frames in it, the source is told of 2. An empty window means
    // that nothing was read ahead.
    return m_Source ? m_Source->GetPosition(std::max(m_WindowFrames, 1u) - 1) : 0;
}

void Channel::SetDelay(DelayType type, uint64_t clock)
{
    MixerLock lock(m_System.m_Mixer.get());
    m_Delays[type] = clock;
    // Only a start in the future concerns a sound that plays already. BreakOff leaves a last frame
    // of zeros, so with m_HasJumped the sound later comes in from silence.
    if (type != kDSPClockStart || clock <= m_System.GetDSPClock())
        return;
    BreakOff(); // it has begun already, and waits
    m_HasJumped = true;
}

void Channel::SetChannelGroup(ChannelGroup* group)
{
    MixerLock lock(m_System.m_Mixer.get());
    if (m_Group)
        std::erase(m_Group->m_Channels, this);
    // The mixing code uses m_Group without a check, so null becomes the master group here.
    m_Group = group ? group : m_System.GetMasterChannelGroup();
    m_Group->m_Channels.push_back(this);
}

void Channel::AddDSP(DSP& unit)
{
    MixerLock lock(m_System.m_Mixer.get());
    unit.Remove();
    unit.m_Channel = this;
    unit.m_IsActive = true;
    m_Units.push_back(&unit);
}

void Channel::Set3DAttributes(const Vector& position, const Vector& velocity)
{
    MixerLock lock(m_System.m_Mixer.get());
    m_Position = position;
    m_Velocity = velocity;
    UpdateOffset();
}

void Channel::UpdateOffset()
{
    m_Offset = m_Position - m_System.m_Listener.position;
}

void Channel::Set3DMinMaxDistance(float minDistance, float maxDistance)
{
    MixerLock lock(m_System.m_Mixer.get());
    m_MinDistance = minDistance;
    m_MaxDistance = maxDistance;
}

void Channel::Set3DSpread(float degrees)
{
    MixerLock lock(m_System.m_Mixer.get());
    m_Spread = degrees;
}

void Channel::Set3DPanLevel(float level)
{
    MixerLock lock(m_System.m_Mixer.get());
    m_PanLevel = level;
}

void Channel::SetReverbRoom(int32_t room)
{
    MixerLock lock(m_System.m_Mixer.get());
    m_ReverbRoom = room;
}

// --- The mix ---

/// Mixes a block of the channel. A channel that becomes virtual fades away first, and one that is real again fades in.
void Channel::Mix(Mixer& mixer)
{
    const uint64_t now = mixer.GetClock();
    const uint32_t frames = mixer.GetBlockFrames();
    // BeginPause sets m_IsFadingIn, so a long pause fades out once and its later blocks do
    // nothing. A channel that wasn't heard yet has nothing to fade.
    if (m_State == kPlaying && m_IsPaused && m_HasGains && !m_IsFadingIn)
        BeginPause(mixer);
    if (m_State != kPlaying || m_IsPaused || m_Delays[kDSPClockStart] >= now + frames)
        return;
    // Tells where in this block a time falls, from 0 to frames. With the clock at 1000 and a block
    // of 500 frames, a start at 1200 and an end at 1400 give 200 and 400. A time in the past gives
    // 0, so an end that has passed mixes nothing and ends the channel.
    const auto getOffset = [&](DelayType type) -> uint32_t
    {
        const uint64_t clock = m_Delays[type];
        return clock <= now ? 0 : uint32_t(std::min<uint64_t>(clock - now, frames));
    };
    const bool isToEnd = m_Delays[kDSPClockEnd] != 0 && m_Delays[kDSPClockEnd] < now + frames;
    const bool isToPause = m_Delays[kDSPClockPause] != 0 && m_Delays[kDSPClockPause] < now + frames;
    const uint32_t begin = getOffset(kDSPClockStart);
    const uint32_t end =
        std::min(isToEnd ? getOffset(kDSPClockEnd) : frames, isToPause ? getOffset(kDSPClockPause) : frames);

    // The first virtual block is still mixed, sliding to silence; only after it is m_HasGains
    // false. A source that can't skip is read on and mixed with gains of 0.
    const bool isSkipped = m_IsVirtual && !m_HasGains && m_Source->CanSkip();
    if (begin < end && isSkipped)
        Skip(mixer, end - begin);
    else if (begin < end)
        MixPart(mixer, begin, end - begin);
    if (isToEnd)
        m_State = kEnded;
    if (isToPause)
    {
        m_IsPaused = true;
        m_HasGains = false; // later it begins at once with its gains, just as it has stopped
        std::fill(std::begin(m_LastFrame), std::end(m_LastFrame), 0.0F);
        // If the time stayed, the channel would pause again as soon as it is resumed.
        m_Delays[kDSPClockPause] = 0;
    }
}

/// Lets the last samples fade away. A pause that ends before the next block never gets here, and isn't heard.
void Channel::BeginPause(const Mixer& mixer)
{
    AddFading(m_Group->m_Mixer->GetSum(mixer), m_LastFrame, mixer.GetBlockFrames(), mixer.GetChannels());
    std::fill(std::begin(m_LastFrame), std::end(m_LastFrame), 0.0F);
    m_IsFadingIn = true; // once it goes on
}

/// Ends the sound. Its last samples fade away in its group.
void Channel::BreakOff()
{
    m_Group->m_Mixer->FadeOut(*m_System.m_Mixer, m_LastFrame);
    std::fill(std::begin(m_LastFrame), std::end(m_LastFrame), 0.0F);
}

/// How far the sound moves on with each frame of the mix, in parts of its own frames.
uint64_t Channel::GetStep(const Mixer& mixer) const
{
    constexpr double kFastest = 64;
    // The sign is dropped, as the source itself runs backwards. A sound at 22050 Hz in a mix at
    // 44100, with no other change of pitch, gives 0.5 and so half of kOneFrame. A speed that isn't
    // a number fails the comparison below and gives 0.
    const double speed =
        std::fabs(double(m_Frequency) * m_Group->GetPitch() * GetDopplerFactor()) / mixer.GetSampleRate();
    return speed > 0 ? uint64_t(std::min(speed, kFastest) * double(kOneFrame) + 0.5) : 0;
}

void Channel::Skip(const Mixer& mixer, uint32_t frames)
{
    // The source has read ahead, so it first goes back to what is heard. The position has to be
    // asked for while the window still counts those frames.
    const uint32_t position = GetPosition();
    if (m_WindowFrames > 0)
        m_Source->SetPosition(position);
    m_WindowFrames = 0;
    // The part of a frame that has passed already counts, or music that comes and goes would fall behind the rest.
    const double way = double(std::exchange(m_Place, 0) + GetStep(mixer) * frames) / double(kOneFrame);
    m_IsFadingIn = true; // once it is heard again
    m_Source->Skip(m_Frequency < 0 ? -way : way);
    if (m_Source->HasEnded())
        m_State = kEnded;
}

void Channel::MixPart(Mixer& mixer, uint32_t begin, uint32_t frames)
{
    const int32_t channels = m_Source->m_Channels;
    float* samples = mixer.m_Samples.Data();
    const uint32_t made = ReadSamples(mixer, samples, frames);
    RemoveNonsense(samples, size_t(made) * size_t(channels));
    const bool isInterrupted = made < frames && m_State == kPlaying; // its stream is late, or it has no speed
    // A sound that has just ended is filled up with silence. One that is only late holds its last
    // frame, so that it doesn't drop to 0 in the middle of a block.
    for (size_t i = size_t(made) * size_t(channels); i < size_t(frames) * size_t(channels); ++i)
        samples[i] = isInterrupted && made > 0 ? samples[i - size_t(channels)] : 0; // the next block lets it fade

    samples = ApplyUnits(samples, frames);

    GainMatrix gains;
    ComputeGains(mixer, gains);
    if (m_IsVirtual)
        std::memset(gains, 0, sizeof gains);
    // m_Gains is where the slide begins. A sound that fades in begins at silence, and one that
    // wasn't heard before has its full gains at once, which keeps its attack.
    if (m_IsFadingIn)
        std::memset(m_Gains, 0, sizeof gains);
    else if (!m_HasGains)
        std::memcpy(m_Gains, gains, sizeof gains);
    const int32_t speakers = mixer.GetChannels();
    float* sum = m_Group->m_Mixer->GetSum(mixer) + size_t(begin) * size_t(speakers);
    MixWithGains(samples, channels, sum, speakers, frames, m_Gains, gains);

    // What the last frame differs from the first one now is added, and fades over the block. If a
    // loudspeaker was at 0.5 and the new samples begin at 0.1, 0.4 is added at first, so that the
    // output goes on from 0.5.
    if (m_HasGains && (m_HasJumped || (isInterrupted && made == 0)))
    {
        float first[kMaxChannels];
        ComputeFrame(samples, m_Gains, first);
        for (int32_t speaker = 0; speaker < speakers; ++speaker)
            m_LastFrame[speaker] -= first[speaker];
        AddFading(sum, m_LastFrame, frames, speakers);
    }
    m_HasJumped = isInterrupted;
    ComputeFrame(samples + size_t(frames - 1) * size_t(channels), gains, m_LastFrame);

    if (float* reverb = mixer.GetReverbInput())
        MixIntoReverb(mixer, samples, frames, gains, reverb + size_t(begin) * size_t(speakers));
    // This comes after the reverb, which slides from the same old gains and needs m_HasGains as it
    // was.
    std::memcpy(m_Gains, gains, sizeof gains);
    m_HasGains = !m_IsVirtual;
    m_IsFadingIn = m_IsVirtual;
}

/// Returns where the last unit has left the samples.
float* Channel::ApplyUnits(float* samples, uint32_t frames)
{
    const int32_t channels = m_Source->m_Channels;
    for (DSP* unit : m_Units)
    {
        if (!unit->m_IsActive || unit->m_IsBypassed)
            continue;
        const size_t size = size_t(frames) * size_t(channels);
        // Each unit has its own buffer, which is the input of the next one. It is cleared first,
        // so a unit that writes nothing gives silence and not its last block.
        unit->m_Output.Reserve(size);
        std::memset(unit->m_Output.Data(), 0, size * sizeof(float));
        unit->Process(samples, unit->m_Output.Data(), frames, channels, channels);
        samples = unit->m_Output.Data();
    }
    return samples;
}

/// The gains go from those of the last block to the new ones.
void Channel::MixIntoReverb(const Mixer& mixer, const float* samples, uint32_t frames, const GainMatrix& gains,
                            float* reverb)
{
    constexpr float kLoudest = 1e9F; // beyond, the reverb would keep it for good
    const float wanted = GetLevel(m_ReverbRoom) * mixer.GetLoudness(*m_Group);
    // A value that isn't a number fails the comparison too, and ends as 0. A room of -2000 and a
    // loudness of 0.5 give 0.05.
    const float level = wanted < kLoudest ? wanted : 0;
    const int32_t channels = m_Source->m_Channels, speakers = mixer.GetChannels();
    GainMatrix from, to;
    for (int32_t channel = 0; channel < channels; ++channel)
        for (int32_t speaker = 0; speaker < speakers; ++speaker)
        {
            from[channel][speaker] = m_Gains[channel][speaker] * (m_HasGains ? m_ReverbGain : level);
            to[channel][speaker] = gains[channel][speaker] * level;
        }
    m_ReverbGain = level;
    if (level > 0)
        MixWithGains(samples, channels, reverb, speakers, frames, from, to);
}

/// Mixes a frame of the sound for each loudspeaker.
void Channel::ComputeFrame(const float* samples, const GainMatrix& gains, float* frame) const
{
    for (int32_t speaker = 0; speaker < m_System.m_Mixer->GetChannels(); ++speaker)
    {
        frame[speaker] = 0;
        for (int32_t channel = 0; channel < m_Source->m_Channels; ++channel)
            frame[speaker] += samples[channel] * gains[channel][speaker];
    }
}

/// Fills the window with the frame before the next one, and with what follows it. Returns how many frames there are.
/// There are fewer when the sound has ended, or its stream is late. Before its beginning and behind its end, a sound
/// goes on as it is there: or else bars of music, one after the other, had a tick between them.
uint32_t Channel::FillWindow(float* window, uint32_t needed)
{
    const auto stride = size_t(m_Source->m_Channels);
    // Place 0 is kept for the frame before, even at the beginning, when there is none yet. With 3
    // frames in the window and 6 needed, 3 more are read.
    uint32_t have = std::max(m_WindowFrames, 1u);
    std::memcpy(window, m_Window, m_WindowFrames * stride * sizeof(float));
    if (have < needed)
        have += m_Source->Read(window + have * stride, needed - have);
    if (have == 1)
        return m_WindowFrames;
    if (m_WindowFrames == 0)
        std::copy_n(window + stride, stride, window);
    // These copies are there for the curve. They don't count in the result, so the sound gets no
    // longer.
    for (uint32_t frame = have; m_Source->HasEnded() && frame < needed; ++frame)
        std::copy_n(window + (have - 1) * stride, stride, window + frame * stride);
    return have;
}

/// Reads samples at the sound's pitch. Returns fewer for the same reasons as FillWindow.
uint32_t Channel::ReadSamples(Mixer& mixer, float* samples, uint32_t frames)
{
    const auto stride = size_t(m_Source->m_Channels);
    const uint64_t step = GetStep(mixer);
    if (step == 0)
        return 0;
    const bool isPlain = step == kOneFrame && m_Place == 0;
    const uint32_t behind = isPlain ? 0 : 2; // frames that a curve needs behind the one it begins at
    const auto last = uint32_t((m_Place + step * (frames - 1)) >> 32);
    const auto next = uint32_t((m_Place + step * frames) >> 32); // fast sounds leave frames out
    // At half speed, 4 samples from place 0 reach frame 1, so 1 + 2 + 2 = 5 frames are needed. At
    // four times the speed the last sample is at 12, but the next block begins at 16 and has to
    // find the frame before it, so 17 are needed.
    const uint32_t needed = std::max(last + 2 + behind, next + 1);

    // The 4 extra frames leave room for a kept window that is longer than what is needed now.
    mixer.m_Window.Reserve((size_t(needed) + 4) * stride);
    float* window = mixer.m_Window.Data();
    const uint32_t have = FillWindow(window, needed);
    const bool hasEnded = m_Source->HasEnded();
    if (have < 2)
    {
        if (hasEnded)
            m_State = kEnded;
        return 0;
    }

    constexpr uint64_t kRounding = kOneFrame / 64; // steps add up to a little less than whole frames
    if (have < needed)
    {
        // A late stream keeps back the frames whose followers the curve still lacks; an ended
        // sound has copies for that. With 6 frames of a late stream at half speed from place 0, 6
        // - 1 - 2 = 3 can be played and give 6 samples. The inner min keeps the subtraction from
        // wrapping below 0.
        const uint32_t playable = have - 1 - (hasEnded ? 0 : std::min(have - 1, behind));
        const uint64_t end = (uint64_t(playable) << 32) - (hasEnded ? kRounding : 0);
        frames = std::min(frames, uint32_t((end - std::min(end, m_Place) + step - 1) / step));
    }

    if (isPlain)
        std::memcpy(samples, window + stride, frames * stride * sizeof(float));
    else
        Resample(window, m_Source->m_Channels, m_Place, step, frames, samples);

    m_Place += step * frames;
    // Less than a 64th of a frame before the end counts as the end, or else rounding could leave a
    // stray sample for another block.
    const bool isOver = (m_Place + kRounding) >> 32 >= have - 1;
    const auto passed = uint32_t(m_Place >> 32);
    m_Place &= kOneFrame - 1;
    if (hasEnded && isOver)
    {
        m_State = kEnded;
        return frames;
    }
    // Frames that have passed are dropped, but at least one stays as the frame before the next.
    // After 4 samples at half speed, 2 of 5 frames have passed and 3 stay.
    m_WindowFrames = have - std::min(passed, have - 1);
    std::memcpy(m_Window, window + (have - m_WindowFrames) * stride, m_WindowFrames * stride * sizeof(float));
    return frames;
}

void Channel::ComputeGains(const Mixer& mixer, GainMatrix& gains) const
{
    const int32_t channels = m_Source->m_Channels;
    const int32_t speakers = mixer.GetChannels();
    const float volume = m_IsMuted ? 0 : m_Volume;
    const float level = m_Mode & k3D ? m_PanLevel : 0;
    GainMatrix inSpace = {};
    if (level < 1)
        PanInPlane(gains, channels, speakers, m_Pan);
    if (level > 0)
    {
        const Listener& listener = m_System.m_Listener;
        // The products turn the offset into the listener's own axes.
        PanToDirection(inSpace, channels, speakers,
                       {Dot(m_Offset, listener.right), Dot(m_Offset, listener.up), Dot(m_Offset, listener.forward)},
                       m_Spread);
    }
    const float distance = GetDistanceGain();
    for (int32_t channel = 0; channel < channels; ++channel)
        for (int32_t speaker = 0; speaker < speakers; ++speaker)
        {
            // At a level of 1 PanInPlane hasn't filled the gains, so they mustn't be read.
            // Distance weakens only the 3D share: with volume 0.5, level 0.25, a flat gain of 1,
            // one of 0.8 in space and a distance gain of 0.5, the result is 0.5 * (0.75 + 0.1) =
            // 0.425.
            const float flat = level < 1 ? gains[channel][speaker] * (1 - level) : 0;
            const float gain = volume * (flat + inSpace[channel][speaker] * level * distance);
            gains[channel][speaker] = std::isfinite(gain) ? gain : 0; // or else effects keep it for good
        }
}

float Channel::ComputeAudibility(uint64_t search) const
{
    // This is the blend of ComputeGains without the loudspeakers. m_IsVirtual isn't looked at, so
    // virtual channels can be compared with those that are heard.
    const float level = m_Mode & k3D ? m_PanLevel : 0;
    const float audibility =
        (m_IsMuted ? 0 : m_Volume) * (1 - level + level * GetDistanceGain()) * m_Group->m_Mixer->GetAudibility(search);
    return std::isfinite(audibility) ? audibility : 0; // as it is mixed
}

float Channel::GetDistanceGain() const
{
    if (!(m_Mode & k3D))
        return 1;
    const Listener& listener = m_System.m_Listener;
    const float distance = std::sqrt(Dot(m_Offset, m_Offset));
    // A rolloff function replaces the whole curve, with its minimum and maximum distance.
    if (m_System.m_Rolloff)
        return m_System.m_Rolloff(const_cast<Channel&>(*this), distance);
    // With a minimum and a scale of 1, distance 4 gives 1 / (1 + 3) = 0.25. Behind the maximum it
    // gets no quieter. std::clamp needs a minimum that isn't above the maximum.
    const float beyond = std::clamp(distance, m_MinDistance, m_MaxDistance) - m_MinDistance;
    return beyond > 0 ? m_MinDistance / (m_MinDistance + beyond * listener.rolloffScale) : 1;
}

float Channel::GetDopplerFactor() const
{
    constexpr float kSpeedOfSound = 340; // metres a second
    const Listener& listener = m_System.m_Listener;
    const float distance = std::sqrt(Dot(m_Offset, m_Offset));
    if (!(m_Mode & k3D) || listener.dopplerScale == 0 || distance == 0)
        return 1;
    // This is positive when the two move apart: 34 metres a second at a scale of 1 give 306 / 340
    // = 0.9, and coming closer as fast gives 1.1. The lower bound keeps the factor above 0 when
    // the sound flees faster than sound travels.
    const float away = Dot(m_Velocity - listener.velocity, m_Offset) / distance * listener.distanceFactor;
    return std::max((kSpeedOfSound - away * listener.dopplerScale) / kSpeedOfSound, 1e-6F);
}
} // namespace SoundKit
