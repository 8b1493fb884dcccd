#pragma once

#include "Host/Sound/DSP.h"

namespace SoundKit
{
/// A unit that does its work with the caller's functions.
class CustomDSP final : public DSP
{
public:
    CustomDSP(System& system, const DSPDescription& description);
    Result Create(); ///< deletes it when that fails
    void Release() override;

    int32_t GetNumParameters() const override { return m_Description.parameterCount; }
    Result SetParameter(int32_t index, float value) override;
    Result GetParameter(int32_t index, float* value) const override;

private:
    void Process(float* input, float* output, uint32_t frames, int32_t inputChannels, int32_t outputChannels) override;
    void SetPosition(uint32_t frame) override;
    int32_t GetChannels() const override { return m_Description.channels; }

    const DSPDescription m_Description;
    mutable DSPState m_State{this};
};
} // namespace SoundKit
