/*
 * Returns borrowed shadow textures, then drops their records so that no later lookup finds them.
 */
#include "Runtime/Camera/TemporaryTargetMap.h"

#include "Runtime/Graphics/RenderBufferManager.h"

void TemporaryTargetMap::ClearAndRelease()
{
    for (const auto& [lightID, map] : m_ShadowMaps)
        if (map.shadowTexture)
            RenderBufferManager::Get()->ReleaseTempBuffer(map.shadowTexture);
    m_ShadowMaps.clear();
}
