#pragma once

#include "Modules/GlobalIllumination/Data/SortedHashSet.h"
#include "Modules/GlobalIllumination/Systems/AtlasTextureSet.h"
#include "Modules/GlobalIllumination/Systems/RegisteredGIObject.h"

#include <map>

class AtlasedSystem;
class HLRTManager;
class RadiosityDataManager;
struct EnlightenSceneMapping;
struct RadiosityData;

/// Gives the solver the systems that the scenes want, as far as their data are loaded, each with a place in an atlas:
///
///     registry.SyncSystems(wanted.systems, mapping, *manager, data);
///     registry.PublishOutputTextures(mapping, *manager);      // from now on, surfaces are lit by them
///
/// Main thread only. It is for one manager, until it has removed all systems from there.
class GISystemRegistry
{
public:
    /// Adds and removes systems until there are exactly the wanted ones. The log tells which can't be had: they are
    /// tried again the next time. Returns the GUIDs of the new ones.
    dynamic_array<Hash128> SyncSystems(const SortedHashSet<Hash128>& wanted, const EnlightenSceneMapping& mapping,
                                       HLRTManager& manager, RadiosityDataManager& data);
    void RemoveAll(HLRTManager& manager);

    const dynamic_array<RegisteredGIObject>& GetSystems() const { return m_Systems.GetEntries(); }
    bool HasSystem(const Hash128& dataHash) const { return m_Systems.Find(dataHash) != nullptr; }

    /// Hands the textures to the lightmap settings.
    void PublishOutputTextures(const EnlightenSceneMapping& mapping, const HLRTManager& manager) const;

    // The atlases, around an update of the solver

    void FindPixels();
    /// Returns false when nothing has changed.
    bool Upload();
    void ReleaseUnusedAtlases();

private:
    /// Returns false, with an error in the log, when the system can't be had.
    bool AddSystem(const Hash128& dataHash, const EnlightenSceneMapping& mapping, HLRTManager& manager,
                   RadiosityDataManager& data);
    bool AddOutputs(AtlasedSystem& system, const RadiosityData& data, const EnlightenSceneMapping& mapping);

    SortedHashSet<RegisteredGIObject> m_Systems{kMemGI};
    std::map<Hash128, AtlasTextureSet, HashLess> m_Atlases; // by the hash of each in the scenes
};
