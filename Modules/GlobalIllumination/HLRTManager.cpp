#include "Modules/GlobalIllumination/HLRTManager.h"

#include "Modules/GlobalIllumination/AtlasedSystem.h"

HLRTManager* HLRTManager::Create(const Enlighten::UpdateManagerProperties& properties)
{
    return Geo::New<HLRTManager>("HLRTManager (properties)", properties);
}

void HLRTManager::Release()
{
    Geo::Delete(this, "HLRTManager this");
}

Enlighten::CpuSystem* HLRTManager::CreateSystem()
{
    return Geo::New<AtlasedSystem>("AtlasedSystem");
}
