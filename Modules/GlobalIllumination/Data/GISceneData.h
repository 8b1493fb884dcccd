#pragma once

#include "Modules/GlobalIllumination/Data/SortedHashSet.h"
#include "Runtime/Core/StringRef.h"

class RadiosityDataManager;
struct EnlightenSceneMapping;

/// The hashes of everything that scenes ask for.
struct WantedGIData
{
    explicit WantedGIData(const EnlightenSceneMapping& mapping);

    SortedHashSet<Hash128> systems{kMemTempAlloc};
    SortedHashSet<Hash128> probeSets{kMemTempAlloc};
};

// These read what was precomputed for a scene's systems and probe sets. Complete data go to the manager. For the rest,
// the log tells which files are missing or damaged. Any thread may call them.

void LoadSystemData(RadiosityDataManager& manager, int32_t sceneHandle, core::string_ref folder,
                    const SortedHashSet<Hash128>& systems);
void LoadProbeSetData(RadiosityDataManager& manager, int32_t sceneHandle, core::string_ref folder,
                      const SortedHashSet<Hash128>& probeSets);
