#pragma once

#include "Host/Enlighten/CpuSystem.h"
#include "Runtime/Core/Hash128.h"

class AtlasTextureSet;

/// A GI system whose lightmap lies in an atlas. An HLRTManager makes it. Main thread only.
class AtlasedSystem final : public Enlighten::CpuSystem
{
public:
    ~AtlasedSystem() override;

    Hash128 dataHash;                                              ///< of its RadiosityData
    AtlasTextureSet* atlas = nullptr;                              ///< outlives the system
    Enlighten::IGpuTexture* outputs[Enlighten::kOutputCount] = {}; ///< owned

protected:
    void PublishOutput() override;
};
