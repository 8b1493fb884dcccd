#include "Runtime/Player/Loading/SceneLighting.h"

#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Modules/GlobalIlluminationInterface.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"

const LightmapSettings* FindLightmapSettings(AwakeFromLoadQueue& sceneObjects)
{
    const NativeTypeRecord* type = GetManagerType(kLightmapSettings);
    const Object* found = nullptr;
    sceneObjects.ForEach(
        [&](const Object& object)
        {
            if (&object.GetType() == type)
                found = &object;
        });
    return static_cast<const LightmapSettings*>(found);
}

void LoadSceneLighting(int32_t sceneHandle, core::string_ref folder, const LightmapSettings& lightmaps,
                       const LightingSettings* lighting)
{
    GlobalIlluminationInterface& illumination = *GetGlobalIlluminationInterface();
    illumination.LoadSceneData(sceneHandle, folder, lightmaps.GetEnlightenSceneMapping());
    if (!lighting || !lighting->GetRealtimeGI())
        return;
    illumination.UpdateAllMaterials();
    illumination.UpdateEnvironment();
}
