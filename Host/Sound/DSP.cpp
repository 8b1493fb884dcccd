#include "Host/Sound/DSP.h"

#include "Host/Sound/Channel.h"
#include "Host/Sound/Mixer.h"
#include "Host/Sound/System.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

namespace SoundKit
{
using Float4 = float __attribute__((vector_size(16), aligned(16)));

/// Adds, while the gain goes from one value to another.
static void AddWithGain(float* sum, const float* samples, uint32_t frames, int32_t channels, float from, float to)
{
    const size_t count = size_t(frames) * size_t(channels);
    if (from == to)
    {
        size_t i = 0;
        for (; i + 4 <= count; i += 4)
            *reinterpret_cast<Float4*>(sum + i) += *reinterpret_cast<const Float4*>(samples + i) * to;
        for (; i < count; ++i)
            sum[i] += samples[i] * to;
        return;
    }
    const float step = (to - from) / float(frames);
    for (uint32_t frame = 0; frame < frames; ++frame, from += step)
        for (int32_t channel = 0; channel < channels; ++channel)
            *sum++ += *samples++ * from;
}

void AddFading(float* sum, const float* lastFrame, uint32_t frames, int32_t channels)
{
    for (uint32_t left = frames; left-- > 0;)
        for (int32_t channel = 0; channel < channels; ++channel)
            *sum++ += lastFrame[channel] * float(left) / float(frames);
}

void RemoveNonsense(float* samples, size_t count)
{
    constexpr float kLoudest = 1e9F;
    size_t i = 0;
    for (; i + 4 <= count; i += 4)
    {
        Float4& four = *reinterpret_cast<Float4*>(samples + i);
        four = (four < kLoudest) & (four > -kLoudest) ? four : Float4();
    }
    for (; i < count; ++i)
        samples[i] = std::fabs(samples[i]) < kLoudest ? samples[i] : 0;
}

DSP::DSP(System& system, const char* name) : m_System(system), m_Name(name) {}

DSP::~DSP() = default;

Mixer* DSP::GetMixer() const
{
    return m_System.m_Mixer.get();
}

void DSP::Release()
{
    Remove();
    --m_System.m_ObjectCount;
    delete this;
}

void DSP::SetActive(bool isActive)
{
    const Mixer* mixer = GetMixer();
    MixerLock lock(GetMixer());
    if (!std::exchange(m_IsActive, isActive) || isActive)
        return;
    if (const float* last = GetLastFrame())
    {
        std::copy_n(last, mixer->GetChannels(), m_Fading);
        m_FadeBlock = m_MixedBlock + 1;
    }
}

void DSP::SetBypass(bool isBypassed)
{
    MixerLock lock(GetMixer());
    if (std::exchange(m_IsBypassed, isBypassed) == isBypassed)
        return;
    if (!isBypassed && IsHeard())
        JoinSound();
    SmoothNextBlock();
}

void DSP::SmoothNextBlock()
{
    for (const DSPConnection* output : m_Outputs)
        output->m_To.SmoothNextBlock();
}

// --- Connections ---

DSP* DSP::GetInput(int32_t index, DSPConnection** connection) const
{
    DSPConnection* found = size_t(index) < m_Inputs.size() ? m_Inputs[size_t(index)] : nullptr;
    if (connection)
        *connection = found;
    return found ? &found->m_From : nullptr;
}

DSP* DSP::GetOutput(int32_t index, DSPConnection** connection) const
{
    DSPConnection* found = size_t(index) < m_Outputs.size() ? m_Outputs[size_t(index)] : nullptr;
    if (connection)
        *connection = found;
    return found ? &found->m_To : nullptr;
}

/// Visits every unit once, however many ways there are.
bool DSP::LeadsTo(const DSP& target, uint64_t search) const
{
    if (this == &target)
        return true;
    if (m_Search == search)
        return false;
    m_Search = search;
    return std::any_of(m_Outputs.begin(), m_Outputs.end(),
                       [&](const DSPConnection* output)
                       { return output->m_LastBlock == 0 && output->m_To.LeadsTo(target, search); });
}

Result DSP::AddInput(DSP& input, DSPConnection** connection)
{
    if (!m_System.m_Mixer)
        return kNotInitialized;
    MixerLock lock(GetMixer());
    if (LeadsTo(input, m_System.m_Mixer->NewSearch()))
        return kInvalidParameter;
    auto* added = new DSPConnection(input, *this);
    m_Inputs.push_back(added);
    input.m_Outputs.push_back(added);
    if (connection)
        *connection = added;
    return kOk;
}

void DSP::Disconnect(DSPConnection* connection)
{
    connection->m_To.ForgetLastBlock();
    std::erase(connection->m_To.m_Inputs, connection);
    std::erase(connection->m_From.m_Outputs, connection);
    delete connection;
}

/// Forgets the last block, also in the units that this one plays into: those that change nothing share its samples.
void DSP::ForgetLastBlock()
{
    if (!m_Mixed)
        return;
    if (const float* last = GetLastFrame())
    {
        std::copy_n(last, GetMixer()->GetChannels(), m_LastFrame);
        m_IsForgotten = true;
    }
    m_Mixed = nullptr;
    for (const DSPConnection* output : m_Outputs)
        output->m_To.ForgetLastBlock();
}

const float* DSP::GetLastFrame() const
{
    const Mixer* mixer = GetMixer();
    if (!mixer || m_MixedBlock != mixer->GetBlock())
        return nullptr;
    if (m_Mixed)
        return m_Mixed + size_t(mixer->GetBlockFrames() - 1) * size_t(mixer->GetChannels());
    return m_IsForgotten ? m_LastFrame : nullptr;
}

bool DSP::IsHeard() const
{
    const float* last = GetLastFrame();
    return last && std::any_of(last, last + GetMixer()->GetChannels(), [](float sample) { return sample != 0; });
}

void DSP::DisconnectFrom(DSP& other)
{
    MixerLock lock(GetMixer());
    for (const auto* list : {&m_Inputs, &m_Outputs})
        for (const auto connections = *list; DSPConnection * connection : connections)
            if (&connection->m_From == &other || &connection->m_To == &other)
                Disconnect(connection);
}

void DSP::DisconnectAll()
{
    MixerLock lock(GetMixer());
    while (!m_Inputs.empty())
        Disconnect(m_Inputs.back());
    DisconnectOutputs();
}

void DSP::DisconnectOutputs()
{
    MixerLock lock(GetMixer());
    while (!m_Outputs.empty())
        Disconnect(m_Outputs.back());
}

void DSP::MoveOutput(DSP& from, DSP& to)
{
    MixerLock lock(GetMixer());
    if (!IsHeard())
    {
        DisconnectFrom(from);
        to.AddInput(*this);
        return;
    }
    for (DSPConnection* output : m_Outputs)
        if (&output->m_To == &from)
        {
            output->SetMix(0);
            output->SetRelativeAudibility(0);
            output->m_LastBlock = GetMixer()->GetBlock() + 1;
        }
    DSPConnection* added = nullptr;
    if (to.AddInput(*this, &added) != kOk)
        return;
    added->m_LastMix = 0;
    std::rotate(m_Outputs.begin(), m_Outputs.end() - 1, m_Outputs.end()); // GetOutput(0) returns this one
}

void DSP::Remove()
{
    if (m_Channel && m_Channel->m_Unit == this)
        m_Channel->Stop();
    MixerLock lock(GetMixer());
    if (m_Channel)
    {
        std::erase(m_Channel->m_Units, this);
        m_Channel = nullptr;
    }
    SmoothNextBlock();
    for (const DSPConnection* output : m_Outputs)
        for (const DSPConnection* input : m_Inputs)
        {
            DSPConnection* joined = nullptr;
            if (output->m_To.AddInput(input->m_From, &joined) == kOk)
                joined->SetMix(input->GetMix() * output->GetMix());
        }
    DisconnectAll();
}

// --- The mix ---

const float* DSP::Mix(uint64_t block, uint32_t frames, int32_t channels)
{
    if (m_MixedBlock == block)
        return m_Mixed;
    m_MixedBlock = block;
    m_Mixed = nullptr;
    m_IsForgotten = false;
    const size_t size = size_t(frames) * size_t(channels);
    if (!m_IsActive && m_FadeBlock != block)
        return nullptr;
    if (!m_IsActive)
    {
        m_Output.Reserve(size);
        std::memset(m_Output.Data(), 0, size * sizeof(float));
        AddFading(m_Output.Data(), m_Fading, frames, channels);
        return m_Mixed = m_Output.Data();
    }

    const float* input = SumInputs(block, frames, channels);
    if (PassesThrough())
        return m_Mixed = input;
    m_Output.Reserve(size);
    std::memset(m_Output.Data(), 0, size * sizeof(float));
    Process(const_cast<float*>(input ? input : m_System.m_Mixer->GetSilence()), m_Output.Data(), frames, channels,
            channels);
    return m_Mixed = m_Output.Data();
}

/// Adds up the inputs. A single one that comes as it is needs no sum.
const float* DSP::SumInputs(uint64_t block, uint32_t frames, int32_t channels)
{
    const float* single = GetDirectInput(block);
    const size_t size = size_t(frames) * size_t(channels);
    const auto addSingle = [&]
    {
        m_Sum.Reserve(size);
        if (single)
            std::memcpy(m_Sum.Data(), single, size * sizeof(float));
        else
            std::memset(m_Sum.Data(), 0, size * sizeof(float));
        single = m_Sum.Data();
    };
    bool isLeft = false;
    for (DSPConnection* connection : m_Inputs)
    {
        isLeft |= connection->m_LastBlock != 0;
        if (connection->m_LastBlock != 0 && connection->m_LastBlock != block) // this unit has rested since
            continue;
        const float* samples = connection->m_From.Mix(block, frames, channels); // runs also when nobody hears it
        const float mix = connection->GetMix();
        const float last = connection->m_LastMix < 0 ? mix : connection->m_LastMix;
        connection->m_LastMix = mix;
        if (!samples || (mix == 0 && last == 0))
            continue;
        if (!single && mix == 1 && last == 1)
        {
            single = samples;
            continue;
        }
        if (single != m_Sum.Data() || !single)
            addSingle();
        AddWithGain(m_Sum.Data(), samples, frames, channels, last, mix);
    }
    for (size_t i = m_Inputs.size(); isLeft && i-- > 0;)
        if (m_Inputs[i]->m_LastBlock != 0)
            Disconnect(m_Inputs[i]);
    return single;
}

float DSP::GetShare(uint64_t search, float (DSPConnection::*getMix)() const, float (DSP::*getGain)() const)
{
    if (m_Search == search)
        return m_Share;
    m_Search = search;
    m_Share = 0;
    if (!m_IsActive)
        return 0;
    float outputs = this == &m_System.m_Mixer->GetOutput() ? 1 : 0;
    for (const DSPConnection* output : m_Outputs)
        outputs += (output->*getMix)() * output->m_To.GetShare(search, getMix, getGain);
    return m_Share = outputs * (this->*getGain)();
}
} // namespace SoundKit
