#include "Host/Sound/CustomDSP.h"

#include "Host/Sound/Mixer.h"

#include <cmath>

namespace SoundKit
{
CustomDSP::CustomDSP(System& system, const DSPDescription& description)
    : DSP(system, description.name), m_Description(description)
{
    SetUserData(description.userData);
}

Result CustomDSP::Create()
{
    const Result result = m_Description.create ? m_Description.create(m_State) : kOk;
    if (result != kOk)
        delete this;
    return result;
}

void CustomDSP::Release()
{
    Remove(); // the mixer has done with it
    if (m_Description.release)
        m_Description.release(m_State);
    DSP::Release();
}

Result CustomDSP::SetParameter(int32_t index, float value)
{
    if (index < 0 || index >= m_Description.parameterCount)
        return kInvalidParameter;
    if (!std::isfinite(value))
        return kInvalidNumber;
    MixerLock lock(GetMixer());
    return m_Description.setParameter ? m_Description.setParameter(m_State, index, value) : kOk;
}

Result CustomDSP::GetParameter(int32_t index, float* value) const
{
    if (index < 0 || index >= m_Description.parameterCount)
        return kInvalidParameter;
    char text[32] = {};
    MixerLock lock(GetMixer());
    return m_Description.getParameter ? m_Description.getParameter(m_State, index, value, text) : kUnsupported;
}

void CustomDSP::Process(float* input, float* output, uint32_t frames, int32_t inputChannels, int32_t outputChannels)
{
    if (!m_Description.read)
        return;
    m_Description.read(m_State, input, output, frames, inputChannels, outputChannels);
    RemoveNonsense(output, size_t(frames) * size_t(outputChannels));
}

void CustomDSP::SetPosition(uint32_t frame)
{
    if (m_Description.setPosition)
        m_Description.setPosition(m_State, frame);
}
} // namespace SoundKit
