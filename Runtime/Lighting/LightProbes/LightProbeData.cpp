/*
 * Stores and loads light probes' places with the cells between them, and guards the numbers by
 * which these refer to each other. On reading, LightProbeData::Transfer takes in the arrays, then
 * resets or drops numbers that lead outside them, and lastly builds the bounding box, which isn't
 * stored. The map of probe sets is a sorted array: Find and Insert share one binary search and
 * rely on that order.
 */
#include "Runtime/Lighting/LightProbes/LightProbeData.h"

#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"

#include <algorithm>
#include <cmath>

// --- Stored form ---

template <class TransferFunction>
void Tetrahedron::Transfer(TransferFunction& transfer)
{
    // The arrays are stored as eight separate fields, not as sequences, so these names and their
    // order belong to the stored form.
    static constexpr const char* kIndices[] = {"indices[0]", "indices[1]", "indices[2]", "indices[3]"};
    static constexpr const char* kNeighbors[] = {"neighbors[0]", "neighbors[1]", "neighbors[2]", "neighbors[3]"};
    for (int i = 0; i < 4; ++i)
        transfer.Transfer(indices[i], kIndices[i]);
    for (int i = 0; i < 4; ++i)
        transfer.Transfer(neighbors[i], kNeighbors[i]);
    transfer.Transfer(matrix, "matrix");
}

template <class TransferFunction>
void ProbeSetIndex::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_Hash, "m_Hash");
    transfer.Transfer(m_Offset, "m_Offset");
    transfer.Transfer(m_Size, "m_Size");
}

namespace
{
/// An array of four, stored as a sequence. Further ones are skipped, missing ones stay.
template <class T>
struct StaticVector
{
    static const char* GetTypeString() { return "staticvector"; }
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        // Writing sends this copy of all four. After reading, a stored list of two changes
        // values[0] and values[1] only, and one of six loses its last two.
        dynamic_array<T> list(values, values + 4, kMemTempAlloc);
        transfer.TransferArray(list);
        if constexpr (TransferFunction::kIsReading)
            std::copy_n(list.begin(), std::min<size_t>(list.size(), 4), values);
    }

    T (&values)[4];
};
} // namespace

template <class TransferFunction>
void LightProbeOcclusion::Transfer(TransferFunction& transfer)
{
    // These hold references to the members, so reading into them fills the probe itself.
    StaticVector<int32_t> lights = {m_ProbeOcclusionLightIndex};
    StaticVector<float> occlusion = {m_Occlusion};
    StaticVector<int8_t> channels = {m_OcclusionMaskChannel};
    transfer.Transfer(lights, "m_ProbeOcclusionLightIndex");
    transfer.Transfer(occlusion, "m_Occlusion");
    transfer.Transfer(channels, "m_OcclusionMaskChannel");
}
template void LightProbeOcclusion::Transfer(StreamedBinaryWrite&);
template void LightProbeOcclusion::Transfer(StreamedBinaryRead&);
template void LightProbeOcclusion::Transfer(PPtrRemapTransfer&);
template void LightProbeOcclusion::Transfer(TypeTreeGenerator&);
template void LightProbeOcclusion::Transfer(SafeBinaryRead&);

template <class TransferFunction>
void ProbeSetTetrahedralization::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_Tetrahedra, "m_Tetrahedra");
    transfer.Transfer(m_HullRays, "m_HullRays");
}

template <class TransferFunction>
void ProbeSetIndexMap::Transfer(TransferFunction& transfer)
{
    transfer.TransferArray(entries);
}

template <class TransferFunction>
void LightProbeData::Transfer(TransferFunction& transfer)
{
    transfer.Transfer(m_Tetrahedralization, "m_Tetrahedralization");
    transfer.Transfer(m_ProbeSets, "m_ProbeSets");
    transfer.Transfer(m_Positions, "m_Positions");
    transfer.Transfer(m_NonTetrahedralizedProbeSetIndexMap, "m_NonTetrahedralizedProbeSetIndexMap");
    if constexpr (TransferFunction::kIsReading)
    {
        // Indices in damaged files may lead anywhere. Those of probes are tested when a place is looked for.
        const size_t cellCount = m_Tetrahedralization.m_Tetrahedra.size();
        // The cast makes negative numbers huge, so one test covers both ends: with 10 cells, 9
        // stays, while 10 and -5 become -1.
        for (Tetrahedron& cell : m_Tetrahedralization.m_Tetrahedra)
            for (int32_t& neighbor : cell.neighbors)
                neighbor = uint32_t(neighbor) < cellCount ? neighbor : -1;
        // Signs are tested first, since a negative number cast to size_t could wrap the sum back
        // into range. With 100 positions, offset 90 and size 20 reach 110, so the set is emptied.
        // It keeps its place in the array, as the map refers to sets by number.
        for (ProbeSetIndex& set : m_ProbeSets)
            if (set.m_Offset < 0 || set.m_Size < 0 || size_t(set.m_Offset) + size_t(set.m_Size) > m_Positions.size())
                set.m_Offset = set.m_Size = 0;
        erase_if(m_NonTetrahedralizedProbeSetIndexMap.entries,
                 [&](const auto& entry) { return uint32_t(entry.second) >= m_ProbeSets.size(); });
        BuildBoundingBox();
    }
}
template void LightProbeData::Transfer(StreamedBinaryWrite&);
template void LightProbeData::Transfer(StreamedBinaryRead&);
template void LightProbeData::Transfer(PPtrRemapTransfer&);
template void LightProbeData::Transfer(TypeTreeGenerator&);
template void LightProbeData::Transfer(SafeBinaryRead&);

// --- Probe sets ---

static auto FindPlace(const dynamic_array<std::pair<Hash128, int32_t>>& entries, const Hash128& hash)
{
    // Gives the first entry whose hash isn't below the wanted one, or the end. The entries must be
    // in HashOrder.
    return std::ranges::lower_bound(entries, hash, HashOrder(), &std::pair<Hash128, int32_t>::first);
}

int32_t ProbeSetIndexMap::Find(const Hash128& hash) const
{
    const auto found = FindPlace(entries, hash);
    // The place may hold the next greater hash: with 10 and 30 there, a search for 20 stops at 30
    // and must give -1.
    return found != entries.end() && found->first == hash ? found->second : -1;
}

void ProbeSetIndexMap::Insert(const Hash128& hash, int32_t probeSet)
{
    // Inserting before the first greater hash keeps the order that FindPlace needs.
    const auto place = FindPlace(entries, hash);
    if (place == entries.end() || place->first != hash)
        entries.insert(place, {hash, probeSet});
}

// --- The box ---

bool LightProbeData::BoundingBoxContains(const Vector3f& point) const
{
    for (int i = 0; i < 3; ++i)
        if (!std::isfinite(boundingBox.m_Min[i]) || !std::isfinite(boundingBox.m_Max[i]))
        {
            LogError("LightProbeData BoundingBox isn't finite.");
            return true;
        }
    return boundingBox.Contains(point);
}

void LightProbeData::BuildBoundingBox()
{
    boundingBox = {};
    for (const Tetrahedron& cell : m_Tetrahedralization.m_Tetrahedra)
    {
        // The fourth index of an outer cell is a marker, not a probe, so it is left out. One index
        // out of range excludes the whole cell.
        const int32_t* const last = cell.indices + cell.GetProbeCount();
        if (std::all_of(cell.indices, last, [&](int32_t probe) { return uint32_t(probe) < m_Positions.size(); }))
            for (const int32_t* probe = cell.indices; probe != last; ++probe)
                boundingBox.Encapsulate(m_Positions[*probe]);
    }
}
