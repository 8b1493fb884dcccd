/*
 * Holds the settings of two streams of custom data, each filled from up to four curves or from a
 * colour, and declares the update that writes them for a range of particles.
 */
#pragma once

#include "Modules/ParticleSystem/MinMaxGradient.h"
#include "Modules/ParticleSystem/ParticleSystemModule.h"

class ParticleBuffer;

struct CustomDataSettings
{
    enum class Mode : int32_t
    {
        // The order matters: scripts set the mode by number, clamped to 0 to 2.
        kDisabled,
        kVector,
        kColor
    };

    static constexpr int kStreams = 2;
    static constexpr int kComponents = 4;
    static constexpr SettingRange<int32_t> kComponentCountRange = {1, kComponents};

    struct Stream
    {
        Mode mode = Mode::kDisabled;
        // Only counts in mode kVector.
        int32_t vectorComponentCount = kComponents;
        MinMaxGradient color;
        MinMaxCurve vector[kComponents] = {MinMaxCurve(0), MinMaxCurve(0), MinMaxCurve(0), MinMaxCurve(0)};
    };

    bool enabled = false;
    Stream streams[kStreams];
};

/// Gives each particle two vectors. The game's shaders and scripts decide what they mean.
class CustomDataModule final : public ParticleSystemModule<CustomDataModule, CustomDataSettings>
{
public:
    static const char* GetTypeString() { return "CustomDataModule"; }

    void UpdateCustomData(ParticleBuffer& particles, size_t first, size_t end) const;
};
