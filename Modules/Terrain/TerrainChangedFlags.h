#pragma once

#include <cstdint>

/// The changes of which terrain data tells those who use it. Scripts get the word with "OnTerrainChanged".
enum TerrainChangedFlags : uint32_t
{
    kHeightsChanged = 0x001,
    kTreeInstancesChanged = 0x002,      ///< comes with changes of heights and holes, too: trees follow the ground
    kHeightsChangedLodDeferred = 0x004, ///< what patches are made of is found out later
    kEverythingChanged = 0x008,
    kDetailLayerChanged = 0x010,
    kResolutionChanged = 0x020,
    kHolesChanged = 0x040,
    kHolesChangedLodDeferred = 0x080,
    kTerrainDataDestroyed = 0x100,
};
