/*
 * Holds the tables that say which renderers, systems, atlases and terrains take part in real-time
 * global illumination, and answers lookups across them. The entries refer to each other by index,
 * so reading first resets or drops what leads outside the lists and then builds a sorted list of
 * instance IDs for the renderer lookups. Several scenes can share the tables: each one owns a
 * contiguous part of every list, noted in m_SceneRanges in the order of appending. Adding or
 * removing a scene therefore shifts the indices of the entries that moved and rebuilds the sorted
 * list.
 */
#include "Runtime/Lighting/Lightmaps/EnlightenSceneMapping.h"

#include "Runtime/Serialize/TransferFamiliesAll.h"

#include <algorithm>

// --- Stored form ---

template <class TransferFunction>
void EnlightenRendererInformation::Transfer(TransferFunction& transfer)
{
    // The emissive colour is not stored. A freshly read entry keeps the default of zero until
    // SetRendererEmissive gives it one.
    transfer.Transfer(renderer, "renderer");
    transfer.Transfer(dynamicLightmapSTInSystem, "dynamicLightmapSTInSystem");
    transfer.Transfer(systemId, "systemId");
    transfer.Transfer(instanceHash, "instanceHash");
}

template <class TransferFunction>
void EnlightenSystemInformation::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(rendererIndex, "rendererIndex");
    transfer.Transfer(rendererSize, "rendererSize");
    transfer.Transfer(atlasIndex, "atlasIndex");
    transfer.Transfer(atlasOffsetX, "atlasOffsetX");
    transfer.Transfer(atlasOffsetY, "atlasOffsetY");
    transfer.Transfer(inputSystemHash, "inputSystemHash");
    transfer.Transfer(radiositySystemHash, "radiositySystemHash");
}

template <class TransferFunction>
void EnlightenSystemAtlasInformation::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(atlasSize, "atlasSize");
    transfer.Transfer(atlasHash, "atlasHash");
    transfer.Transfer(firstSystemId, "firstSystemId");
}

template <class TransferFunction>
void EnlightenTerrainChunksInformation::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(firstSystemId, "firstSystemId");
    transfer.Transfer(numChunksInX, "numChunksInX");
    transfer.Transfer(numChunksInY, "numChunksInY");
}

template <class TransferFunction>
void EnlightenSceneMapping::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_Renderers, "m_Renderers");
    transfer.Transfer(m_Systems, "m_Systems");
    transfer.Transfer(m_Probesets, "m_Probesets");
    transfer.Transfer(m_SystemAtlases, "m_SystemAtlases");
    transfer.Transfer(m_TerrainChunks, "m_TerrainChunks");
    // Both steps wait until all five lists are read, because the checks compare indices in one
    // list with the size of another. The sorted list of IDs is not stored, so it has to be built
    // here before a renderer can be found.
    if constexpr (TransferFunction::kIsReading)
    {
        DropWhatDoesNotFit();
        RebuildRendererIndex();
    }
}
// The template's body is visible only here, so each transfer type used elsewhere needs its line.
// Without it, the program does not link.
template void EnlightenSceneMapping::Transfer(StreamedBinaryWrite&);
template void EnlightenSceneMapping::Transfer(StreamedBinaryRead&);
template void EnlightenSceneMapping::Transfer(PPtrRemapTransfer&);
template void EnlightenSceneMapping::Transfer(TypeTreeGenerator&);
template void EnlightenSceneMapping::Transfer(SafeBinaryRead&);

/// Indices in damaged files may lead anywhere.
void EnlightenSceneMapping::DropWhatDoesNotFit()
{
    // The cast lets one comparison catch both ends: -1 becomes 4294967295, which is too large as
    // well. With 3 systems, 2 stays, while 3 and -7 become -1.
    const auto drop = [](int32_t& index, size_t count)
    {
        if (uint32_t(index) >= count)
            index = -1;
    };
    for (EnlightenRendererInformation& renderer : m_Renderers)
        drop(renderer.systemId, m_Systems.size());
    for (EnlightenSystemInformation& system : m_Systems)
    {
        drop(system.atlasIndex, m_SystemAtlases.size());
        // Added in 64 bits, since a 32-bit sum could wrap: 4294967295 + 2 would give 1 and pass. A
        // system that fails becomes empty, and GetRendererOfSystem then answers null for it.
        if (uint64_t(system.rendererIndex) + system.rendererSize > m_Renderers.size())
            system.rendererIndex = system.rendererSize = 0;
    }
    for (EnlightenSystemAtlasInformation& atlas : m_SystemAtlases)
        drop(atlas.firstSystemId, m_Systems.size());
    // Terrains are dropped whole, because the lookups below index m_Systems with their grid
    // unchecked. The division avoids an overflowing product, and the tests before it keep out a
    // divisor of zero. With 10 systems and a first one of 4, 6 are left: a grid of 3 x 2 stays as
    // 6 / 3 = 2, but 4 x 2 goes as 6 / 4 = 1.
    erase_if(m_TerrainChunks,
             [&](const EnlightenTerrainChunksInformation& terrain)
             {
                 const int64_t left = int64_t(m_Systems.size()) - terrain.firstSystemId;
                 return terrain.firstSystemId < 0 || terrain.numChunksInX < 1 || terrain.numChunksInY < 1 ||
                        left / terrain.numChunksInX < terrain.numChunksInY;
             });
}

// --- Questions ---

void EnlightenSceneMapping::RebuildRendererIndex()
{
    // The pairs hold places in m_Renderers, so they are stale as soon as renderers are added,
    // removed or reordered. Whoever changes that list must call this afterwards.
    m_RendererIndex.clear();
    m_RendererIndex.reserve(m_Renderers.size());
    for (size_t i = 0; i < m_Renderers.size(); ++i)
        m_RendererIndex.emplace_back(m_Renderers[i].renderer.GetInstanceID(), int32_t(i));
    std::sort(m_RendererIndex.begin(), m_RendererIndex.end()); // of several with one ID, the first is found
}

// Places start at 0, so the pair (ID, 0) sorts before or level with every entry of that ID. With
// the pairs (-8, 2), (5, 0), (5, 3), a search for 5 gives place 0. A search for 1 also stops at
// (5, 0), but the IDs differ and the answer is -1.
int32_t EnlightenSceneMapping::FindRendererIndex(int32_t rendererID) const
{
    const auto found = std::lower_bound(m_RendererIndex.begin(), m_RendererIndex.end(), std::pair(rendererID, 0));
    return found != m_RendererIndex.end() && found->first == rendererID ? found->second : -1;
}

// An index of -1 turns into a huge unsigned number and gives null, so lookups can be chained
// without testing for it. The pointer leads into the list itself and must not be kept while scenes
// are added or removed.
template <class T>
static const T* FindIn(const dynamic_array<T>& list, int32_t index)
{
    return uint32_t(index) < list.size() ? &list[index] : nullptr;
}

const EnlightenRendererInformation* EnlightenSceneMapping::FindRendererInformation(int32_t rendererID) const
{
    return FindIn(m_Renderers, FindRendererIndex(rendererID));
}

// Goes from the ID to the renderer and on to its system. The hash is zero also for a known
// renderer whose systemId is -1, so a caller can't tell the two cases apart.
Hash128 EnlightenSceneMapping::GetInputSystemHashOfRenderer(int32_t rendererID) const
{
    const EnlightenRendererInformation* renderer = FindRendererInformation(rendererID);
    const EnlightenSystemInformation* system = renderer ? FindIn(m_Systems, renderer->systemId) : nullptr;
    return system ? system->inputSystemHash : Hash128();
}

// The count is asked first because it is 0 for an index outside the list, which keeps
// m_Systems[system] in bounds. It also rules out empty systems, whose rendererIndex would lead to
// a renderer that isn't theirs.
const EnlightenRendererInformation* EnlightenSceneMapping::GetRendererOfSystem(int32_t system) const
{
    return GetRendererCountOfSystem(system) > 0 ? &m_Renderers[m_Systems[system].rendererIndex] : nullptr;
}

uint32_t EnlightenSceneMapping::GetRendererCountOfSystem(int32_t system) const
{
    const EnlightenSystemInformation* found = FindIn(m_Systems, system);
    return found ? found->rendererSize : 0;
}

// When several systems have the same hash, for example in two scenes, the one with the lowest
// index is found.
int32_t EnlightenSceneMapping::FindSystemIndex(const Hash128& inputHash) const
{
    const auto found = std::ranges::find(m_Systems, inputHash, &EnlightenSystemInformation::inputSystemHash);
    return found != m_Systems.end() ? int32_t(found - m_Systems.begin()) : -1;
}

const EnlightenSystemInformation* EnlightenSceneMapping::FindSystem(const Hash128& inputHash) const
{
    return FindIn(m_Systems, FindSystemIndex(inputHash));
}

// Takes null as well, so the result of FindSystem can be passed on untested.
const EnlightenSystemAtlasInformation*
EnlightenSceneMapping::GetAtlasOfSystem(const EnlightenSystemInformation* system) const
{
    return system ? FindIn(m_SystemAtlases, system->atlasIndex) : nullptr;
}

const EnlightenSystemAtlasInformation* EnlightenSceneMapping::FindAtlasOfSystemHash(const Hash128& inputHash) const
{
    return GetAtlasOfSystem(FindSystem(inputHash));
}

// Replaces what the list held. Duplicates are kept, so the hash at place i is that of system i.
void EnlightenSceneMapping::GetRadiositySystemHashes(dynamic_array<Hash128>& hashes) const
{
    hashes.clear();
    for (const EnlightenSystemInformation& system : m_Systems)
        hashes.push_back(system.radiositySystemHash);
}

// Indexing m_Systems directly relies on firstSystemId being valid: reading drops terrains that
// don't fit, and the scene changes below shift the rest.
const EnlightenTerrainChunksInformation*
EnlightenSceneMapping::FindTerrainChunksOfSystem(const Hash128& inputHash) const
{
    const auto found = std::ranges::find_if(m_TerrainChunks, [&](const EnlightenTerrainChunksInformation& terrain)
                                            { return m_Systems[terrain.firstSystemId].inputSystemHash == inputHash; });
    return found != m_TerrainChunks.end() ? found : nullptr;
}

// A terrain is known by the first renderer of its first system. If that system has no renderers,
// the terrain matches no ID.
const EnlightenTerrainChunksInformation* EnlightenSceneMapping::FindTerrainChunksOfRenderer(int32_t rendererID) const
{
    const auto isRenderers = [&](const EnlightenTerrainChunksInformation& terrain)
    {
        const auto* first = GetRendererOfSystem(terrain.firstSystemId);
        return first && first->renderer.GetInstanceID() == rendererID;
    };
    const auto found = std::ranges::find_if(m_TerrainChunks, isRenderers);
    return found != m_TerrainChunks.end() ? found : nullptr;
}

bool EnlightenSceneMapping::GetTerrainChunkScaleOffset(int32_t rendererID, const Hash128& inputHash,
                                                       Vector4f& scaleOffset) const
{
    const EnlightenTerrainChunksInformation* terrain = FindTerrainChunksOfRenderer(rendererID);
    if (!terrain)
        return false;
    // Each system covers an equal cell of the grid. In a grid of 4 x 2, the system at i = 7 is in
    // column 7 % 4 = 3 and row 7 / 4 = 1, which gives a scale of (0.25, 0.5) and an offset of
    // (0.75, 0.5). When no system of this terrain has the hash, scaleOffset is left as it was.
    const float width = 1.0F / float(terrain->numChunksInX), height = 1.0F / float(terrain->numChunksInY);
    for (int32_t i = 0; i < terrain->numChunksInX * terrain->numChunksInY; ++i)
        if (m_Systems[terrain->firstSystemId + i].inputSystemHash == inputHash)
        {
            scaleOffset = {width, height, float(i % terrain->numChunksInX) * width,
                           float(i / terrain->numChunksInX) * height};
            return true;
        }
    return false;
}

// Solves for the transform that, applied after the renderer's own, equals the one in the system.
// On one axis, with 0.5 and offset 0.25 in the system and 2 and offset 0.5 of its own, the scale
// is 0.25 and the offset 0.25 - 0.5 * 0.25 = 0.125. Coordinate 1 then leads to 2.5 and on to 0.75,
// as 1 * 0.5 + 0.25 does directly. Neither of the renderer's own scales may be zero.
Vector4f GetRealtimeLightmapScaleOffset(const EnlightenRendererInformation& information, const Vector4f* ownScaleOffset)
{
    const Vector4f& inSystem = information.dynamicLightmapSTInSystem;
    if (!ownScaleOffset)
        return inSystem;
    const float x = inSystem.x / ownScaleOffset->x, y = inSystem.y / ownScaleOffset->y;
    return {x, y, inSystem.z - ownScaleOffset->z * x, inSystem.w - ownScaleOffset->w * y};
}

// --- Changes ---

void EnlightenSceneMapping::SetRendererEmissive(int32_t rendererID, const ColorRGBAf& color)
{
    if (const int32_t index = FindRendererIndex(rendererID); index >= 0)
        m_Renderers[index].emissive = color;
}

// Forgets all earlier ranges. A mapping without systems and probe sets gets none, so
// FindSceneRange answers -1 for its scene.
void EnlightenSceneMapping::InitSceneRanges(int32_t sceneHandle)
{
    const auto whole = [](const auto& list) { return Part{0, int32_t(list.size())}; };
    m_SceneRanges.clear();
    if (!IsEmpty())
        m_SceneRanges.push_back({sceneHandle, whole(m_Renderers), whole(m_Systems), whole(m_Probesets),
                                 whole(m_SystemAtlases), whole(m_TerrainChunks)});
}

// The answer is a place in m_SceneRanges, as RemoveScene expects it. It no longer holds once a
// scene has been removed, as later ranges move up.
int32_t EnlightenSceneMapping::FindSceneRange(int32_t sceneHandle) const
{
    const auto found = std::ranges::find(m_SceneRanges, sceneHandle, &SceneParts::sceneHandle);
    return found != m_SceneRanges.end() ? int32_t(found - m_SceneRanges.begin()) : -1;
}

// Only the handle changes; entries and indices stay where they are.
void EnlightenSceneMapping::GiveSceneTo(int32_t sceneHandle, int32_t newSceneHandle)
{
    for (SceneParts& scene : m_SceneRanges)
        if (scene.sceneHandle == sceneHandle)
            scene.sceneHandle = newSceneHandle;
}

/// The entries that an index leads to have moved.
static void Move(int32_t& index, int32_t delta)
{
    // -1 has to stay as it is: moved by 5, it would become 4 and lead to a stranger's entry.
    if (index >= 0)
        index += delta;
}

// The entries of `other` count from the start of its own lists. Once copied behind the present
// ones, their indices grow by the place where the matching part begins: with 10 systems present,
// systemId 2 becomes 12. Earlier scenes stay untouched. Ranges inside `other` are not taken over;
// everything it holds becomes one range.
void EnlightenSceneMapping::AppendScene(int32_t sceneHandle, const EnlightenSceneMapping& other)
{
    const auto append = [](auto& list, const auto& added)
    {
        const Part part = {int32_t(list.size()), int32_t(added.size())};
        list.insert(list.end(), added.begin(), added.end());
        return part;
    };
    const SceneParts scene = {sceneHandle,
                              append(m_Renderers, other.m_Renderers),
                              append(m_Systems, other.m_Systems),
                              append(m_Probesets, other.m_Probesets),
                              append(m_SystemAtlases, other.m_SystemAtlases),
                              append(m_TerrainChunks, other.m_TerrainChunks)};
    m_SceneRanges.push_back(scene);
    for (size_t i = scene.renderers.first; i < m_Renderers.size(); ++i)
        Move(m_Renderers[i].systemId, scene.systems.first);
    for (size_t i = scene.systems.first; i < m_Systems.size(); ++i)
    {
        // This index is unsigned and has no value for none, so it is moved without a test. For an
        // empty system it doesn't matter, as its count stays 0.
        m_Systems[i].rendererIndex += scene.renderers.first;
        Move(m_Systems[i].atlasIndex, scene.atlases.first);
    }
    for (size_t i = scene.atlases.first; i < m_SystemAtlases.size(); ++i)
        Move(m_SystemAtlases[i].firstSystemId, scene.systems.first);
    for (size_t i = scene.terrains.first; i < m_TerrainChunks.size(); ++i)
        m_TerrainChunks[i].firstSystemId += scene.systems.first;
    RebuildRendererIndex();
}

// Expects a valid place from FindSceneRange, so -1 must be sorted out before.
LightmapIndexShift EnlightenSceneMapping::RemoveScene(int32_t range)
{
    // A copy, since the range itself is erased below while its numbers are still needed.
    const SceneParts gone = m_SceneRanges[range];
    // Takes the scene's part out of one list and moves the parts of later scenes up. With the
    // parts {0, 3}, {3, 2} and {5, 4}, removing the second erases the entries 3 and 4 and turns
    // the third into {3, 4}.
    const auto remove = [&](auto& list, Part SceneParts::*part)
    {
        const auto [first, count] = gone.*part;
        list.erase(list.begin() + first, list.begin() + first + count);
        for (size_t i = range + 1; i < m_SceneRanges.size(); ++i)
            (m_SceneRanges[i].*part).first -= count;
    };
    remove(m_Renderers, &SceneParts::renderers);
    remove(m_Systems, &SceneParts::systems);
    remove(m_Probesets, &SceneParts::probesets);
    remove(m_SystemAtlases, &SceneParts::atlases);
    remove(m_TerrainChunks, &SceneParts::terrains);
    // Must come after the five calls, which expect the later ranges to start at range + 1.
    m_SceneRanges.erase(m_SceneRanges.begin() + range);

    // What lies behind the removed parts belongs to later scenes, whose systems have all moved.
    for (size_t i = gone.renderers.first; i < m_Renderers.size(); ++i)
        Move(m_Renderers[i].systemId, -gone.systems.count);
    for (size_t i = gone.systems.first; i < m_Systems.size(); ++i)
    {
        // Later scenes refer only to their own parts, which lay behind the removed ones, so
        // subtracting the count can't lead below zero.
        m_Systems[i].rendererIndex -= gone.renderers.count;
        Move(m_Systems[i].atlasIndex, -gone.atlases.count);
    }
    for (size_t i = gone.atlases.first; i < m_SystemAtlases.size(); ++i)
        Move(m_SystemAtlases[i].firstSystemId, -gone.systems.count);
    for (size_t i = gone.terrains.first; i < m_TerrainChunks.size(); ++i)
        m_TerrainChunks[i].firstSystemId -= gone.systems.count;
    RebuildRendererIndex();
    if (gone.atlases.count == 0)
        return {};
    // Real-time lightmaps behind the removed atlases move up. If atlases 2 and 3 are gone, this is
    // {4, -2}, and lightmap 5 becomes 3.
    return {uint32_t(gone.atlases.first + gone.atlases.count), -gone.atlases.count};
}
