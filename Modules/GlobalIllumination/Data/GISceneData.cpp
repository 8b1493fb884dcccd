/*
 * Loads all files of each wanted system or probe set, and hands them to the manager only as a
 * complete set. For each hash, GIObjectFiles builds a path, opens the file, runs a reader on a
 * stream over it, and logs a failure. The small readers for textures, group maps and positions
 * create an object, fill it, and destroy it again if that fails, so they return a whole object or
 * null. An incomplete set is released on the spot, and loading goes on with the next hash.
 */
#include "Modules/GlobalIllumination/Data/GISceneData.h"

#include "Modules/GlobalIllumination/Data/GIFileStream.h"
#include "Modules/GlobalIllumination/Data/RadiosityDataManager.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Files/File.h"
#include "Runtime/Lighting/Lightmaps/EnlightenSceneMapping.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"

static ProfilerMarker s_LoadSystems("EnlightenRuntimeManager.LoadSystemsData", kProfilerLighting);
static ProfilerMarker s_LoadProbeSets("EnlightenRuntimeManager.LoadProbeSetsData", kProfilerLighting);

WantedGIData::WantedGIData(const EnlightenSceneMapping& mapping)
{
    for (const EnlightenSystemInformation& system : mapping.m_Systems)
        systems.Add(system.radiositySystemHash);
    for (const Hash128& probeSet : mapping.m_Probesets)
        probeSets.Add(probeSet);
}

namespace
{
/// The files of one system or probe set.
struct GIObjectFiles
{
    // Both fields only refer to what the caller holds, so this must not outlive the loop step that
    // made it.
    core::string_ref folder;
    const Hash128& hash;

    /// Returns false, with a message in the log, when there is no sound file of that kind.
    template <class T, class ReadObject>
    bool Read(T*& object, core::string_ref extension, ReadObject&& readObject) const
    {
        const core::string path = GetGIFileRelativePath(hash, extension);
        // Declared before the stream and so destroyed after it: the stream's destructor calls
        // Flush, which may still need the file.
        File file;
        if (!OpenGIFile(file, folder, path, false))
            return false;
        GIFileStream stream(file);
        object = readObject(stream);
        if (!object)
            LogError("Failed reading from: '%s'.\n", path.c_str());
        return object != nullptr;
    }

    // Appends the name of this build's platform: -1 is the first entry of the name table, so "iws"
    // becomes "iws.sse".
    template <class T, class ReadObject>
    bool ReadForPlatform(T*& object, const char* kind, ReadObject&& readObject) const
    {
        return Read(object, core::Format("%s.%s", kind, GetGIPlatformName(kGIPlatformOfThisBuild)), readObject);
    }
};
} // namespace

static Geo::GeoRGBXTexture* ReadRGBXTexture(GIFileStream& stream)
{
    Geo::GeoRGBXTexture* texture = Geo::GeoRGBXTexture::Create();
    // A null from Create is passed on as it is. Only a texture that failed to load has to be
    // released.
    if (!texture || texture->Load(stream))
        return texture;
    texture->Release();
    return nullptr;
}

static TexelGroupMap* ReadNewTexelGroupMap(GIFileStream& stream)
{
    // Starts as 0 x 0 without values; ReadTexelGroupMap then puts in the stored size and the
    // memory.
    TexelGroupMap* map = CreateTexelGroupMap(0, 0);
    if (!map || ReadTexelGroupMap(*map, stream))
        return map;
    DestroyTexelGroupMap(map);
    return nullptr;
}

static ProbeSetPositions* ReadPositions(GIFileStream& stream)
{
    ProbeSetPositions* positions = ProbeSetPositions::Create();
    if (!positions || positions->Read(stream))
        return positions;
    ProbeSetPositions::Destroy(positions);
    return nullptr;
}

void LoadSystemData(RadiosityDataManager& manager, int32_t sceneHandle, core::string_ref folder,
                    const SortedHashSet<Hash128>& systems)
{
    const ProfilerMarker::AutoSample sample(s_LoadSystems);
    for (const Hash128& hash : systems.GetEntries())
    {
        const GIObjectFiles files{folder, hash};
        RadiosityData data;
        data.systemHash = hash;
        // All of them, so that the log names each one that is missing.
        bool isComplete = files.ReadForPlatform(data.inputWorkspace, "iws",
                                                [](GIFileStream& stream) { return ReadInputWorkspace(stream); });
        // The operator &= evaluates its right side even when isComplete is already false, whereas
        // && would stop at the first failure.
        isComplete &= files.Read(data.visibilityData, "vis", &ReadVisibilityData);
        // A lambda, because a pointer to ReadRadSystemCore would lose its default mask,
        // kRuntimeGIBlocks, which reads only part of the blocks.
        isComplete &= files.ReadForPlatform(data.systemCore, "rsc",
                                            [](GIFileStream& stream) { return ReadRadSystemCore(stream); });
        isComplete &= files.Read(data.rgbxTexture, "rgb", &ReadRGBXTexture);
        isComplete &= files.Read(data.texelGroupMap, "ecm", &ReadNewTexelGroupMap);
        isComplete &= files.Read(data.materialData, "caw", &ReadClusterAlbedoWorkspaceMaterialData);
        // With five of the six files read, those five objects are freed, and the manager hears
        // nothing of this hash.
        if (isComplete)
            manager.AddRadiosityData(sceneHandle, data);
        else
            data.Release();
    }
}

void LoadProbeSetData(RadiosityDataManager& manager, int32_t sceneHandle, core::string_ref folder,
                      const SortedHashSet<Hash128>& probeSets)
{
    const ProfilerMarker::AutoSample sample(s_LoadProbeSets);
    for (const Hash128& hash : probeSets.GetEntries())
    {
        const GIObjectFiles files{folder, hash};
        ProbeSetData data;
        data.probeSetHash = hash;
        bool isComplete =
            files.ReadForPlatform(data.core, "rpc", [](GIFileStream& stream) { return ReadRadProbeSetCore(stream); });
        isComplete &= files.Read(data.positions, "pos", &ReadPositions);
        // Nothing here releases the data after the hand-over, so from then on the manager is
        // responsible for the pointers in it.
        if (isComplete)
            manager.AddProbeSetData(sceneHandle, data);
        else
            data.Release();
    }
}
