/*
 * Lets systems share an atlas's textures: each output slot counts as one use of the set until the
 * system dies, and publishing marks the lightmap textures for upload.
 */
#include "Modules/GlobalIllumination/AtlasedSystem.h"

AtlasedSystem::~AtlasedSystem()
{
    for (Enlighten::IGpuTexture* output : outputs)
    {
        if (textureSet)
            --textureSet->userCount;
        if (output)
            output->Release();
    }
}

void AtlasedSystem::PublishOutput()
{
    if (!textureSet)
        return;
    for (const Enlighten::SystemOutput output : {Enlighten::kIrradiance, Enlighten::kDirectionality})
    {
        textureSet->isDirty[output] = true;
        textureSet->isValid[output] = IsOutputValid(output);
    }
}
