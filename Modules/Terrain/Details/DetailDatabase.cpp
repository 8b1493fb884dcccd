#include "Modules/Terrain/TerrainData.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>

void DetailDatabase::CheckConsistency()
{
    constexpr int32_t kMostPatches = 512, kMostSamples = 4096; // along each side
    if (m_PatchCount < 0 || m_PatchCount > kMostPatches || m_PatchSamples < 1 || m_PatchSamples > kMostSamples)
    {
        m_PatchCount = 0;
        m_PatchSamples = 32;
    }
    const size_t patchCount = size_t(m_PatchCount) * size_t(m_PatchCount);
    const size_t sampleCount = size_t(m_PatchSamples) * size_t(m_PatchSamples);
    if (m_Patches.size() != patchCount)
    {
        m_Patches.clear();
        m_Patches.resize(patchCount);
    }

    dynamic_array<uint8_t> missing(kMemTempAlloc);
    for (DetailPatch& patch : m_Patches)
    {
        if (patch.coverage.size() != patch.layerIndices.size() * sampleCount)
        {
            patch.layerIndices.clear();
            patch.coverage.clear();
        }
        for (size_t layer = patch.layerIndices.size(); layer-- > 0;)
        {
            if (patch.layerIndices[layer] < m_DetailPrototypes.size())
                continue;
            missing.push_back(patch.layerIndices[layer]);
            patch.layerIndices.erase(patch.layerIndices.begin() + layer);
            const uint8_t* slice = patch.coverage.begin() + layer * sampleCount;
            patch.coverage.erase(slice, slice + sampleCount);
        }
    }
    std::sort(missing.begin(), missing.end());
    const uint8_t* end = std::unique(missing.begin(), missing.end());
    for (const uint8_t* layer = missing.begin(); layer != end; ++layer)
        LogErrorObject(m_Owner.GetInstanceID(), "Detail removed: invalid detail layer %d", int32_t(*layer));
}
