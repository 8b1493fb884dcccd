/*
 * Releases a system's outputs together with it, and marks valid outputs in the atlas for the next
 * upload.
 */
#include "Modules/GlobalIllumination/Systems/AtlasedSystem.h"

#include "Modules/GlobalIllumination/Systems/AtlasTextureSet.h"

AtlasedSystem::~AtlasedSystem()
{
    for (Enlighten::IGpuTexture* output : outputs)
        if (output)
            output->Release();
}

void AtlasedSystem::PublishOutput()
{
    // The output's number is also the index of its texture in the atlas.
    for (const Enlighten::SystemOutput output : {Enlighten::kIrradiance, Enlighten::kDirectionality})
        if (atlas && IsOutputValid(output))
            atlas->isDirty[output] = atlas->isValid[output] = true;
}
