#pragma once

#include "Runtime/Camera/RendererScene.h"
#include "Runtime/Graphics/RendererUpdateManager.h"
#include "Runtime/Lighting/LightManager.h"
#include "Runtime/Modules/ParticleSystemInterface.h"

/// Call it before anything is culled or drawn: renderers and lights follow their game objects.
inline void UpdateAllRenderers()
{
    if (ParticleSystemInterface* particles = GetParticleSystemInterface())
        particles->PrepareRenderers();
    GetRendererUpdateManager().BeginFrame(GetRendererScene());
    GetRendererUpdateManager().UpdateAll(GetRendererScene());
    GetLightManager().UpdateChangedTransforms();
}
