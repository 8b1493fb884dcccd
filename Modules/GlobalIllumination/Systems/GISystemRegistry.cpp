/*
 * Keeps the solver's systems in step with the wanted ones and gives each a rectangle in the
 * textures of an atlas. SyncSystems removes and adds systems; for a new one, AddOutputs finds its
 * atlas through the scene mapping and connects its outputs. Around a solver update, FindPixels has
 * to come first and Upload last. An atlas stays until ReleaseUnusedAtlases finds it without users,
 * so that has to run after systems are removed.
 */
#include "Modules/GlobalIllumination/Systems/GISystemRegistry.h"

#include "Modules/GlobalIllumination/Data/RadiosityDataManager.h"
#include "Modules/GlobalIllumination/HLRTManager.h"
#include "Modules/GlobalIllumination/Systems/AtlasedSystem.h"
#include "Modules/GlobalIllumination/Systems/QuarnGPUTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Lighting/LightmapSettings.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"

static ProfilerMarker s_UpdateSystems("EnlightenRuntimeManager.UpdateSystems", kProfilerLighting);
static ProfilerMarker s_UpdateTextures("EnlightenRuntimeManager.UpdateGpuTexture", kProfilerLighting);

// --- Which systems there are ---

dynamic_array<Hash128> GISystemRegistry::SyncSystems(const SortedHashSet<Hash128>& wanted,
                                                     const EnlightenSceneMapping& mapping, HLRTManager& manager,
                                                     RadiosityDataManager& data)
{
    const ProfilerMarker::AutoSample sample(s_UpdateSystems);
    dynamic_array<Hash128> missing(kMemTempAlloc), unwanted(kMemTempAlloc), added(kMemTempAlloc);
    // Without a difference the manager isn't touched, nor are its systems refreshed. A system that
    // failed to be added still counts as missing, so it is tried again.
    if (Difference(m_Systems, wanted, missing, unwanted) == 0)
        return added;
    for (const Hash128& dataHash : unwanted)
    {
        // The GUID comes from the entry, so the manager's system must go before the entry is
        // erased.
        manager.RemoveSystem(ToGeoGuid(m_Systems.Find(dataHash)->guid));
        m_Systems.Erase(dataHash);
    }
    for (const Hash128& dataHash : missing)
        if (AddSystem(dataHash, mapping, manager, data))
            added.push_back(m_Systems.Find(dataHash)->guid);
    // One refresh after all changes is enough, however many systems came or went.
    manager.RefreshAllSystems();
    return added;
}

void GISystemRegistry::RemoveAll(HLRTManager& manager)
{
    for (const RegisteredGIObject& system : GetSystems())
        manager.RemoveSystem(ToGeoGuid(system.guid));
    m_Systems.Clear();
}

bool GISystemRegistry::AddSystem(const Hash128& dataHash, const EnlightenSceneMapping& mapping, HLRTManager& manager,
                                 RadiosityDataManager& data)
{
    const core::string name = Hash128ToString(dataHash);
    const RadiosityData* const found = data.FindRadiosityData(dataHash);
    // Data can be loaded and still lack the core that the solver needs, so both are checked.
    if (!found || !found->systemCore)
    {
        LogError("Error adding Enlighten system data: %s. RadiosityData is missing.", name.c_str());
        return false;
    }
    auto* const system =
        static_cast<AtlasedSystem*>(manager.AllocateSystem(found->inputWorkspace, found->visibilityData));
    // Each step needs the ones before it: the solution space takes the outputs that AddOutputs has
    // made, and the manager gets only a complete system. The first failure ends the chain and
    // names the problem.
    const char* problem = nullptr;
    if (!system)
        problem = "Failed to allocate system.";
    else if (!AddOutputs(*system, *found, mapping))
        problem = "Failed to get the system texture pointer.";
    else if (!manager.AllocateSystemSolutionSpace(*system, found->systemCore, system->outputs))
        problem = "Failed to allocate system solution space.";
    else if (!manager.AddSystem(system))
        problem = "Failed to add system to manager.";
    if (problem)
    {
        LogError("Error adding Enlighten system %s: %s", name.c_str(), problem);
        manager.ReleaseSystem(system);
        return false;
    }
    // Only a system that the manager has accepted is registered, so each entry has its counterpart
    // there.
    system->dataHash = dataHash;
    m_Systems.Add({dataHash, ToHash128(system->GetGuid())});
    return true;
}

// --- Where their light goes ---

/// A part of an atlas must lie in it whole.
static bool Contains(const Texture2D& atlas, int32_t x, int32_t y, int32_t width, int32_t height)
{
    // The position is subtracted from the atlas size, because x + width could overflow with bad
    // data. In an atlas 512 wide, a part at x = 384 may be up to 128 wide.
    return x >= 0 && y >= 0 && width > 0 && height > 0 && width <= atlas.GetDataWidth() - x &&
           height <= atlas.GetDataHeight() - y;
}

/// Copies the surfaces that fit. All others are left out, since only tools look at them.
static void CopySurfaces(const Geo::GeoRGBXTexture* picture, int32_t x, int32_t y, Texture2D& atlas)
{
    ImageReference pixels;
    if (!picture || !atlas.GetWritableImageReference(pixels, 0, 0))
        return;
    const auto width = int(picture->GetWidth()), height = int(picture->GetHeight());
    // The cast is needed only because an ImageReference takes writable pixels; here it is the
    // source of the copy. Its rows are packed, with 4 bytes per texel.
    pixels.BlitImageAt(
        x, y, ImageReference(width, height, width * 4, kFormatRGBA8_UNorm, const_cast<uint8_t*>(picture->GetTexels())));
}

bool GISystemRegistry::AddOutputs(AtlasedSystem& system, const RadiosityData& data,
                                  const EnlightenSceneMapping& mapping)
{
    const EnlightenSystemInformation* const place = mapping.FindSystem(ToHash128(data.systemCore->guid));
    const EnlightenSystemAtlasInformation* const information = mapping.GetAtlasOfSystem(place);
    // The place is read only below this check, when its atlas is known.
    if (!information || information->atlasSize <= 0)
        return false;
    // This makes the atlas if it is new. A std::map never moves its entries, so the pointer in the
    // system stays good while other atlases come and go.
    AtlasTextureSet& atlas = m_Atlases[information->atlasHash];
    system.atlas = &atlas;
    const int32_t x = place->atlasOffsetX, y = place->atlasOffsetY;
    for (const Enlighten::SystemOutput output : {Enlighten::kIrradiance, Enlighten::kDirectionality})
    {
        const Texture2D* const texture =
            atlas.Require(AtlasTextureSet::Texture(output), uint32_t(information->atlasSize));
        // The texture itself is measured, not atlasSize, since Require may return an older one of
        // another size. If the second output fails, the first is already in the system, whose
        // destructor releases it.
        if (!texture || !Contains(*texture, x, y, data.systemCore->outputWidth, data.systemCore->outputHeight))
            return false;
        system.outputs[output] =
            QuarnGPUTexture::Create(QuarnGPUTextureUpdater::Create(atlas, output, uint32_t(x), uint32_t(y)));
    }
    // A system works without this texture, so its absence is no failure. The solver never writes
    // to it: what is copied here is final, and therefore valid at once.
    if (Texture2D* surfaces = atlas.Require(AtlasTextureSet::kSurfaces, uint32_t(information->atlasSize)))
    {
        CopySurfaces(data.rgbxTexture, x, y, *surfaces);
        atlas.isDirty[AtlasTextureSet::kSurfaces] = atlas.isValid[AtlasTextureSet::kSurfaces] = true;
    }
    return true;
}

void GISystemRegistry::PublishOutputTextures(const EnlightenSceneMapping& mapping, const HLRTManager& manager) const
{
    dynamic_array<LightmapTextureIDs> lightmaps(kMemTempAlloc);
    // Every atlas adds exactly one entry, black if need be. If one were left out, all later
    // atlases would move to another index.
    for (const EnlightenSystemAtlasInformation& information : mapping.m_SystemAtlases)
    {
        // A negative ID becomes a huge number through the cast, so it selects none just like one
        // beyond the end.
        const EnlightenSystemInformation none, &first = size_t(information.firstSystemId) < mapping.m_Systems.size()
                                                            ? mapping.m_Systems[size_t(information.firstSystemId)]
                                                            : none;
        // All systems of an atlas share its textures, so the first one can stand for them.
        const AtlasedSystem* const system = manager.FindSystem(first.inputSystemHash);
        const auto find = [&](AtlasTextureSet::Texture texture)
        { return system ? system->atlas->Find(texture) : nullptr; };
        if (!find(AtlasTextureSet::kIrradiance))
            LogWarning("GI output for inputsystem: %s (%s) is missing.", Hash128ToString(first.inputSystemHash).c_str(),
                       Hash128ToString(first.radiositySystemHash).c_str());
        lightmaps.push_back({GetTextureIDOrBlack(find(AtlasTextureSet::kIrradiance)),
                             GetTextureIDOrBlack(find(AtlasTextureSet::kDirectionality)),
                             GetTextureIDOrBlack(find(AtlasTextureSet::kSurfaces))});
    }
    GetLightmapSettings().SetRealtimeLightmapTextures(lightmaps);
}

// --- Atlases ---

void GISystemRegistry::FindPixels()
{
    for (auto& [hash, atlas] : m_Atlases)
        atlas.FindPixels();
}

bool GISystemRegistry::Upload()
{
    const ProfilerMarker::AutoSample sample(s_UpdateTextures);
    bool hasChanged = false;
    // The |= calls Upload for every atlas, while a || would stop uploading after the first change.
    for (auto& [hash, atlas] : m_Atlases)
        hasChanged |= atlas.Upload();
    return hasChanged;
}

void GISystemRegistry::ReleaseUnusedAtlases()
{
    // Systems hold plain pointers to their atlas, so the count must reach zero before it may go.
    std::erase_if(m_Atlases, [](const auto& entry) { return entry.second.userCount == 0; });
}
