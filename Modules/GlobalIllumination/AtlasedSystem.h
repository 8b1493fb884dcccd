#pragma once

#include "Host/Enlighten/CpuSystem.h"

#include <cstdint>

/// The textures that the lightmaps of several systems share.
struct AtlasTextureSet
{
    enum Texture
    {
        kIrradiance,
        kDirectionality,
        kSurfaces, ///< the pictures that were precomputed with the systems
        kTextureCount
    };

    int32_t textureIDs[kTextureCount] = {}; ///< 0 for none
    bool isDirty[kTextureCount] = {};       ///< must be uploaded
    bool isValid[kTextureCount] = {};       ///< holds more than its first black
    int32_t userCount = 0;                  ///< a system counts once for each of its outputs
};

/// A GI system whose lightmap lies in an atlas. An HLRTManager makes it. Main thread only.
class AtlasedSystem final : public Enlighten::CpuSystem
{
public:
    ~AtlasedSystem() override;

    AtlasTextureSet* textureSet = nullptr;                         ///< outlives the system
    Enlighten::IGpuTexture* outputs[Enlighten::kOutputCount] = {}; ///< owned; each one a user of the set

protected:
    void PublishOutput() override;
};
