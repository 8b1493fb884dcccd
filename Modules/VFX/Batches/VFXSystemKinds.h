#pragma once

#include "Modules/VFX/Batches/VFXSystem.h"

// CreateSystem and its like choose from these. Each returns null when the description is wrong.

VFXSystem* CreateSpawnerSystem(VisualEffect& effect, uint32_t systemIndex);
VFXSystem* CreateParticleSystem(VisualEffect& effect, uint32_t systemIndex);
VFXSystem* CreateMeshSystem(VisualEffect& effect, uint32_t systemIndex);
VFXSystem* CreateOutputEventSystem(VisualEffect& effect, uint32_t systemIndex);

// Particles are simulated for all effects of a batch together. These make the shared parts.
VFXBatchSystemInfo* CreateParticleBatchSystemInfo(const VisualEffectAsset& asset, uint32_t systemIndex);
VFXBatchSystem* CreateParticleBatchSystem(const VisualEffectAsset& asset, VFXBatchSystemInfo& info, VFXBatch& batch);
