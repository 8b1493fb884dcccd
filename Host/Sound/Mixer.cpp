/*
 * Mixes one block at a time: it picks the channels that are really heard, lets the playing ones
 * add their sound to group sums, then asks the root unit for the result. A sum, a fade or a
 * smoothing bears the number of its block and counts only in that one, so old ones need no
 * clearing up. CreateGraph must run before the first block; the reverb joins on demand.
 */
#include "Host/Sound/Mixer.h"

#include "Host/Sound/Channel.h"
#include "Host/Sound/Effects/Effects.h"
#include "Host/Sound/Threads.h"

#include <algorithm>
#include <cstring>
#include <tuple>
#include <utility>

namespace SoundKit
{
// The first to ask in a block gets zeros; later ones get the same buffer with what was added so
// far.
float* GroupMixer::GetSum(const Mixer& mixer)
{
    if (m_SumBlock != mixer.GetBlock())
    {
        m_SumBlock = mixer.GetBlock();
        const size_t size = size_t(mixer.GetBlockFrames()) * size_t(mixer.GetChannels());
        m_Channels.Reserve(size);
        std::memset(m_Channels.Data(), 0, size * sizeof(float));
    }
    return m_Channels.Data();
}

const float* GroupMixer::GetDirectInput(uint64_t block)
{
    // The fade goes in through GetSum, which also stamps the block. So a group where only a fade
    // is left still returns its sum, while one that nobody asked for returns null.
    if (m_FadeBlock == block)
    {
        const Mixer& mixer = *GetMixer();
        AddFading(GetSum(mixer), m_Fading, mixer.GetBlockFrames(), mixer.GetChannels());
    }
    return m_SumBlock == block ? m_Channels.Data() : nullptr;
}

void GroupMixer::FadeOut(const Mixer& mixer, const float* lastFrame)
{
    const uint64_t next = mixer.GetBlock() + 1;
    // Several may be cut off before the same block: the first clears the old frame, the others add
    // theirs, so 0.2 and 0.3 fade as 0.5.
    if (std::exchange(m_FadeBlock, next) != next)
        std::memset(m_Fading, 0, sizeof m_Fading);
    for (int32_t channel = 0; channel < mixer.GetChannels(); ++channel)
        m_Fading[channel] += lastFrame[channel];
}

void GroupHead::SmoothNextBlock()
{
    if (!IsHeard())
        return; // there is nothing to smooth: sounds begin at once
    std::copy_n(GetLastFrame(), GetMixer()->GetChannels(), m_End);
    m_SmoothBlock = GetMixer()->GetBlock() + 1;
}

// Without bypass, Process may be skipped only when it would change nothing and no history is kept.
// The last gain counts too: after a change from 0.5 to 1, one more block must run to ramp up.
bool GroupHead::PassesThrough()
{
    const bool isPlain = m_LastGain == 1 && GetGain() == 1 && m_History.Size() == 0;
    return GetBypass() || (isPlain && m_SmoothBlock != GetMixer()->GetBlock());
}

void GroupHead::Process(float* input, float* output, uint32_t frames, int32_t, int32_t channels)
{
    const float gain = GetGain();
    // The gain moves in a straight line: from 1 to 0.5 in 1000 frames, each frame takes off
    // 0.0005. The last frame stops one step short, and the next block starts at the exact gain.
    const float step = (gain - m_LastGain) / float(frames);
    float current = m_LastGain;
    const float* in = input;
    float* out = output;
    for (uint32_t frame = 0; frame < frames; ++frame, current += step)
        for (int32_t channel = 0; channel < channels; ++channel)
            *out++ = *in++ * current;
    m_LastGain = gain;
    if (m_SmoothBlock == GetMixer()->GetBlock())
    {
        // m_End becomes the jump between the blocks: if the old one ended at 0.5 and this one
        // starts at 0.2, 0.3 is left to fade.
        for (int32_t channel = 0; channel < channels; ++channel)
            m_End[channel] -= output[channel];
        AddFading(output, m_End, frames, channels);
    }

    if (m_History.Size() != 0)
        KeepHistory(output, frames, channels);
}

void GroupHead::KeepHistory(const float* samples, uint32_t frames, int32_t channels)
{
    for (uint32_t done = 0; done < frames;)
    {
        // With 1024 frames and the next place at 16000, 384 go to the end of the ring and 640 to
        // its start.
        const uint32_t piece = std::min(frames - done, kHistoryFrames - m_HistoryFrame);
        std::memcpy(m_History.Data() + size_t(m_HistoryFrame) * size_t(channels),
                    samples + size_t(done) * size_t(channels), size_t(piece) * size_t(channels) * sizeof(float));
        m_HistoryFrame = (m_HistoryFrame + piece) % kHistoryFrames;
        done += piece;
    }
}

void GroupHead::CopyHistory(float* samples, uint32_t count, int32_t channel, int32_t channelCount)
{
    // The ring is made when somebody first asks. From then on PassesThrough keeps Process running
    // unless the unit is bypassed. The last block, if there is one, gives the first reader
    // something.
    if (m_History.Size() == 0)
    {
        m_History.Resize(size_t(kHistoryFrames) * size_t(channelCount));
        if (const float* last = GetLastBlock())
            KeepHistory(last, GetMixer()->GetBlockFrames(), channelCount);
    }
    for (uint32_t i = 0; i < count; ++i)
    {
        const uint32_t back = count - i;
        // The newest frame is 1 back. With m_HistoryFrame at 10, 20 back is frame 16374.
        const uint32_t frame = (m_HistoryFrame + kHistoryFrames - back) % kHistoryFrames;
        samples[i] = back > kHistoryFrames ? 0 : m_History[size_t(frame) * size_t(channelCount) + size_t(channel)];
    }
}

Mixer::Mixer(System& system, int32_t maxChannels)
    : m_System(system)
    , m_Channels(system.GetSoftwareFormat().outputChannels)
    , m_SampleRate(system.GetSoftwareFormat().sampleRate)
    , m_BlockFrames(system.m_BlockFrames)
    , m_MaxChannels(maxChannels)
{
    m_Silence.Resize(size_t(m_BlockFrames) * kMaxChannels);
    m_Samples.Resize(size_t(m_BlockFrames) * kMaxChannels);
}

void Mixer::CreateGraph()
{
    m_Output = new GroupMixer(m_System);
    m_Master = new ChannelGroup(m_System, "Master");
    m_Output->AddInput(*m_Master->GetDSPHead());
}

Mixer::~Mixer()
{
    for (Channel* channel : m_Pool)
        delete channel;
    delete m_Master;
    for (DSP* unit : {static_cast<DSP*>(m_Reverb), static_cast<DSP*>(m_ReverbInput), static_cast<DSP*>(m_Output)})
        if (unit)
        {
            unit->DisconnectAll();
            delete unit;
        }
}

uint64_t Mixer::GetClock() const
{
    return m_System.GetDSPClock();
}

void Mixer::MixBlock(float* out)
{
    const uint32_t samples = m_BlockFrames * uint32_t(m_Channels);
    m_System.SendEvent(kMixBegins, nullptr, samples);
    {
        std::lock_guard lock(m_Lock);
        // Counted before anything else, so that fades and smoothing set for the next block come
        // due in this one.
        ++m_Block;
        ChooseRealChannels();
        m_LoudnessSearch = NewSearch();
        for (Channel* channel : m_Playing)
            channel->Mix(*this);
        if (const float* mix = m_Output->Mix(m_Block, m_BlockFrames, m_Channels))
            std::memcpy(out, mix, samples * sizeof(float));
        else
            std::memset(out, 0, samples * sizeof(float));
        m_System.m_Clock += m_BlockFrames;
    }
    m_System.SendEvent(kMixCompletes, out, samples);
    if (m_System.m_Streams->HasStreams())
        m_System.m_Streams->Wake();
}

/// The most important ones, and of equally important ones the loudest. Who is heard now stays until another is clearly
/// louder: else, of many alike around a listener who moves, others would be heard in each block.
/// What is silent or out of earshot takes no place from others, however important it is.
void Mixer::ChooseRealChannels()
{
    m_Candidates.clear();
    for (Channel* channel : m_Playing)
        if (channel->m_State == Channel::kPlaying && !channel->IsWaiting(GetClock()))
            m_Candidates.push_back(channel);
    const auto limit = size_t(m_System.m_SoftwareChannels);
    if (m_Candidates.size() > limit)
    {
        const uint64_t search = NewSearch();
        for (Channel* channel : m_Candidates)
            channel->m_Audibility = channel->ComputeAudibility(search);
        constexpr float kClearly = 1.12F; // times as loud: 1 dB
        // Smaller ranks win: the audible before the silent, then the lower priority number, then
        // the louder. One with gains at 0.5 counts as 0.56, so a newcomer of the same priority at
        // 0.55 stays behind it.
        const auto getRank = [](const Channel* channel)
        {
            const float loudness = channel->m_Audibility * (channel->m_HasGains ? kClearly : 1);
            return std::tuple(channel->m_Audibility == 0, channel->m_Priority, -loudness);
        };
        std::nth_element(m_Candidates.begin(), m_Candidates.begin() + ptrdiff_t(limit), m_Candidates.end(),
                         [&](const Channel* a, const Channel* b) { return getRank(a) < getRank(b); });
    }
    for (size_t i = 0; i < m_Candidates.size(); ++i)
        m_Candidates[i]->m_IsVirtual.store(i >= limit, std::memory_order_relaxed);
}

const float* Mixer::RunUnit(DSP& unit, int32_t channels)
{
    const size_t size = size_t(m_BlockFrames) * size_t(channels);
    unit.m_Output.Reserve(size);
    // An inactive or bypassed unit thus gives silence.
    std::memset(unit.m_Output.Data(), 0, size * sizeof(float));
    if (unit.m_IsActive && !unit.m_IsBypassed)
        unit.Process(m_Silence.Data(), unit.m_Output.Data(), m_BlockFrames, channels, channels);
    return unit.m_Output.Data();
}

int32_t Mixer::GetUnitChannels(const DSP& unit) const
{
    return unit.GetChannels() > 0 ? unit.GetChannels() : m_Channels;
}

void Mixer::SetUnitPosition(DSP& unit, uint32_t frame)
{
    unit.SetPosition(frame);
}

void Mixer::CreateReverbUnit()
{
    if (m_Reverb)
        return;
    m_ReverbInput = new GroupMixer(m_System);
    m_Reverb = CreateEffect(m_System, kReverbUnit);
    m_Reverb->m_IsActive = true;
    m_Reverb->SetParameter(kReverbDryLevel, -10000);
    m_Reverb->AddInput(*m_ReverbInput);
    m_Output->AddInput(*m_Reverb);
}

// Asking counts as adding: GetSum stamps the block, so the reverb gets an input even if nothing is
// added.
float* Mixer::GetReverbInput()
{
    return m_ReverbInput ? m_ReverbInput->GetSum(*this) : nullptr;
}
} // namespace SoundKit
