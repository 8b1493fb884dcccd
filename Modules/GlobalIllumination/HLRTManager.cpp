/*
 * Has the update manager build AtlasedSystems in CreateSystem, which is what allows FindSystem to
 * cast its result down without a check.
 */
#include "Modules/GlobalIllumination/HLRTManager.h"

#include "Modules/GlobalIllumination/Systems/AtlasedSystem.h"

HLRTManager* HLRTManager::Create(const Enlighten::UpdateManagerProperties& properties)
{
    return Geo::New<HLRTManager>("HLRTManager (properties)", properties);
}

void HLRTManager::Release()
{
    // Pairs with the Geo::New in Create, so the manager must not be freed in another way.
    Geo::Delete(this, "HLRTManager this");
}

AtlasedSystem* HLRTManager::FindSystem(const Hash128& guid) const
{
    return static_cast<AtlasedSystem*>(MultithreadCpuUpdateManager::FindSystem(ToGeoGuid(guid)));
}

Hash128 HLRTManager::GetSystemCoreHash(const Hash128& guid) const
{
    const AtlasedSystem* const system = FindSystem(guid);
    return system ? system->dataHash : Hash128();
}

Enlighten::CpuSystem* HLRTManager::CreateSystem()
{
    return Geo::New<AtlasedSystem>("AtlasedSystem");
}
