#pragma once

#include "Modules/ParticleSystem/MinMaxGradient.h"
#include "Modules/ParticleSystem/ParticleSystemModule.h"

class ParticleBuffer;
struct ParticleRecord;

struct ColorSettings
{
    bool enabled = false;
    MinMaxGradient gradient{MinMaxGradient::kGradient};
};

/// Changes the colours of particles over their life.
class ColorModule final : public ParticleSystemModule<ColorModule, ColorSettings>
{
public:
    static const char* GetTypeString() { return "ColorModule"; }
    static constexpr bool kIsDrawn = true;

    /// Multiplies the colours of all particles. There is room for a multiple of 4.
    void UpdateColors(const ParticleBuffer& particles, ColorRGBA32* colors) const;
    ColorRGBA32 EvaluateColor(const ParticleRecord& particle, ColorRGBA32 color) const;
};
