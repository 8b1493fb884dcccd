/*
 * Gives particle and mesh effects null in place of a system or a shared batch part. Only the
 * particle kind's batch info is made, and it refers to the description inside the asset, so the
 * asset's systems must outlive it.
 */
#include "Modules/VFX/Batches/VFXSystemKinds.h"

#include "Modules/VFX/Data/VisualEffectAsset.h"
#include "Runtime/Allocator/Allocate.h"

// Provisional: there are no particles and meshes yet. Effects do without them.

VFXSystem* CreateParticleSystem(VisualEffect&, uint32_t)
{
    return nullptr;
}

VFXSystem* CreateMeshSystem(VisualEffect&, uint32_t)
{
    return nullptr;
}

VFXBatchSystemInfo* CreateParticleBatchSystemInfo(const VisualEffectAsset& asset, uint32_t systemIndex)
{
    return NewWithLabel<VFXBatchSystemInfo>(kMemVFX, asset.GetSystems()[systemIndex], systemIndex);
}

VFXBatchSystem* CreateParticleBatchSystem(const VisualEffectAsset&, VFXBatchSystemInfo&, VFXBatch&)
{
    return nullptr;
}
