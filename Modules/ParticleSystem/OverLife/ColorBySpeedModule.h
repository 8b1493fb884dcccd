#pragma once

#include "Modules/ParticleSystem/MinMaxGradient.h"
#include "Modules/ParticleSystem/ParticleSystemModule.h"

class ParticleBuffer;
struct ParticleRecord;

struct ColorBySpeedSettings
{
    bool enabled = false;
    MinMaxGradient gradient{MinMaxGradient::kGradient}; ///< over the range of speeds
    Vector2f range = {0, 1};
};

/// Changes the colours of particles with their speeds.
class ColorBySpeedModule final : public ParticleSystemModule<ColorBySpeedModule, ColorBySpeedSettings>
{
public:
    static const char* GetTypeString() { return "ColorBySpeedModule"; }
    static constexpr bool kIsDrawn = true;

    /// Multiplies the colours of all particles. There is room for a multiple of 4.
    void UpdateColors(const ParticleBuffer& particles, ColorRGBA32* colors) const;
    ColorRGBA32 EvaluateColor(const ParticleRecord& particle, ColorRGBA32 color) const;
};
