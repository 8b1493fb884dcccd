#pragma once

#include "Modules/VFX/Batches/VFXSystem.h"

// What CreateSystem and its like choose from. Each is null when the description is wrong.

VFXSystem* CreateSpawnerSystem(VisualEffect& effect, uint32_t systemIndex);
VFXSystem* CreateParticleSystem(VisualEffect& effect, uint32_t systemIndex);
VFXSystem* CreateMeshSystem(VisualEffect& effect, uint32_t systemIndex);
VFXSystem* CreateOutputEventSystem(VisualEffect& effect, uint32_t systemIndex);

// Particles are simulated for all effects of a batch together.
VFXBatchSystemInfo* CreateParticleBatchSystemInfo(const VisualEffectAsset& asset, uint32_t systemIndex);
VFXBatchSystem* CreateParticleBatchSystem(const VisualEffectAsset& asset, VFXBatchSystemInfo& info, VFXBatch& batch);
