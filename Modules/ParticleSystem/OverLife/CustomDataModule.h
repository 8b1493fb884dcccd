#pragma once

#include "Modules/ParticleSystem/MinMaxGradient.h"
#include "Modules/ParticleSystem/ParticleSystemModule.h"

class ParticleBuffer;

/// Two vectors for each particle, which mean what the game's shaders and scripts make of them.
class CustomDataModule final : public ParticleSystemModule
{
public:
    enum class Mode : int32_t
    {
        kDisabled,
        kVector,
        kColor
    };

    static constexpr int kStreams = 2;
    static constexpr int kComponents = 4;
    static constexpr SettingRange<int32_t> kComponentCountRange = {1, kComponents};

    static const char* GetTypeString() { return "CustomDataModule"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer);

    CustomDataModule() { Reset(); }

    void Reset() override;

    void UpdateCustomData(ParticleBuffer& particles, size_t first, size_t end) const;

    struct Stream
    {
        Mode mode;
        int32_t vectorComponentCount;
        MinMaxGradient color;
        MinMaxCurve vector[kComponents];
    };
    Stream streams[kStreams];
};
