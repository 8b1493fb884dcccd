#pragma once

#include "Modules/GlobalIllumination/Data/SortedHashSet.h"
#include "Runtime/Core/StringRef.h"

class RadiosityDataManager;
struct EnlightenSceneMapping;

/// The hashes of all that scenes ask for.
struct WantedGIData
{
    explicit WantedGIData(const EnlightenSceneMapping& mapping);

    SortedHashSet<Hash128> systems{kMemTempAlloc};
    SortedHashSet<Hash128> probeSets{kMemTempAlloc};
};

// Reading what was precomputed for a scene, for its systems and probe sets with these hashes. What is complete goes to
// the manager; for the rest, the log tells which files are missing or damaged. Any thread may call them.

void LoadSystemData(RadiosityDataManager& manager, int32_t sceneHandle, core::string_ref folder,
                    const SortedHashSet<Hash128>& systems);
void LoadProbeSetData(RadiosityDataManager& manager, int32_t sceneHandle, core::string_ref folder,
                      const SortedHashSet<Hash128>& probeSets);
