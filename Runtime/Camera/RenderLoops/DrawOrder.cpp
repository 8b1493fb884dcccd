#include "Runtime/Camera/RenderLoops/DrawOrder.h"

#include "Runtime/BaseClasses/ObjectAge.h"
#include "Runtime/Camera/RenderNode.h"
#include "Runtime/Camera/RenderNodes/RenderNodeDraws.h"
#include "Runtime/Graphics/DrawMeshData.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/SharedMaterialData.h"

#include <algorithm>
#include <numeric>

namespace
{
/// Layers, then render queues.
void AppendQueue(const RenderObjectData& object, DrawOrderKey& key)
{
    constexpr int32_t kSignBit = 0x8000;
    key.Append(object.sortingKey, 32);
    key.Append(uint32_t(object.renderQueue + kSignBit), 16);
}

/// Parts of one static batch go together, in the order in which they lie in the mesh.
void AppendStaticBatch(const ForwardDrawOrder& draw, DrawOrderKey& key)
{
    key.Append(draw.object.batchKey, 32);
    key.Append(draw.node.meshID, 32);
    key.Append(draw.node.staticBatchFirstSubMesh, 16);
}

[[gnu::always_inline]] inline void AppendStates(const RenderNode& node, const Shader& shader, DrawOrderKey& key)
{
    constexpr uint32_t kSignBit = 0x80000000;
    key.Append(node.lightmapIndex[kStaticLightmap], 16);
    key.Append(node.lightmapIndex[kDynamicLightmap], 16);
    key.Append(uint32_t(shader.GetInstanceID()) ^ kSignBit, 32);
}
} // namespace

/// A radix sort, byte by byte from the last to the first. Most bytes are the same in all keys; the others take a tenth
/// of the time of comparisons, whose results no processor foresees. The word that counts goes along with each place, so
/// that memory is read in its order.
dynamic_array<uint32_t> DrawOrderKey::Sort(const dynamic_array<DrawOrderKey>& keys)
{
    struct Entry
    {
        uint64_t word;
        uint32_t key;
    };
    decltype(m_Words) differing = {};
    dynamic_array<Entry> entries(kMemTempAlloc), next(kMemTempAlloc);
    entries.reserve(keys.size());
    next.resize_uninitialized(keys.size());
    for (uint32_t i = 0; i < keys.size(); ++i)
    {
        for (size_t word = 0; word < differing.size(); ++word)
            differing[word] |= keys[i].m_Words[word] ^ keys[0].m_Words[word];
        entries.push_back({0, i});
    }
    for (size_t word = differing.size(); word-- > 0;)
    {
        if (differing[word] == 0)
            continue;
        for (Entry& entry : entries)
            entry.word = keys[entry.key].m_Words[word];
        for (uint32_t shift = 0; shift < 64; shift += 8)
        {
            if ((differing[word] >> shift & 0xFF) == 0)
                continue;
            const auto getByte = [&](const Entry& entry) { return entry.word >> shift & 0xFF; };
            uint32_t places[256] = {}; // first how many have the byte, then where the next of them goes
            for (const Entry& entry : entries)
                ++places[getByte(entry)];
            std::exclusive_scan(std::begin(places), std::end(places), places, 0U);
            for (const Entry& entry : entries)
                next[places[getByte(entry)]++] = entry;
            entries.swap(next);
        }
    }

    dynamic_array<uint32_t> order(kMemTempAlloc);
    order.reserve(entries.size());
    for (const Entry& entry : entries)
        order.push_back(entry.key);
    return order;
}

uint32_t GetAgeRank(const RenderNode& node, uint32_t nodeIndex)
{
    return node.rendererID != 0 ? GetObjectAge(node.rendererID) : 0xC0000000 | nodeIndex;
}

uint32_t GetMaterialLayer(const RenderNode& node, uint32_t materialIndex)
{
    if (materialIndex == 0)
        return 0;
    size_t count = node.staticBatchSubMeshCount;
    if (count == 0 && node.draw == &DrawMeshNode)
        if (const SharedMeshData* const geometry = static_cast<const DrawMeshData*>(node.drawData)->geometry)
            count = geometry->subMeshes.size();
    return count != 0 && materialIndex >= count ? uint32_t(materialIndex - count + 1) : 0;
}

DrawOrderKey GetOpaqueOrder(const ForwardDrawOrder& draw, bool sortsByDistance)
{
    const bool isStatic = draw.node.staticBatchSubMeshCount != 0;
    DrawOrderKey key;
    AppendQueue(draw.object, key);
    key.Append(!draw.isFirstPass, 1);
    key.Append(GetMaterialLayer(draw.node, draw.object.GetMaterialIndex()), 16);
    key.Append(!isStatic, 1);
    if (isStatic)
    {
        AppendStaticBatch(draw, key);
        key.Append(draw.passIndex, 8);
    }
    else
    {
        // Distances are negative: their upper bits are the sign and how large the distance is, in powers of 4.
        key.Append(sortsByDistance ? std::bit_cast<uint32_t>(draw.object.sortDistance) >> 24 : 0, 8);
        AppendStates(draw.node, *draw.object.shader, key);
        key.Append(draw.object.batchKey, 32);
        key.Append(draw.passIndex, 8);
        key.AppendReversed(draw.object.instancingKey, 32);
        key.AppendFloat(-draw.object.sortDistance);
        key.AppendReversed(draw.node.order, 16);
    }
    key.Append(GetAgeRank(draw.node, draw.object.nodeIndex), 32);
    return key;
}

DrawOrderKey GetTransparentOrder(const ForwardDrawOrder& draw)
{
    const bool isStatic = draw.node.staticBatchSubMeshCount != 0;
    // The materials of a renderer stay together, in their order.
    const bool isAlone = draw.node.materialCount <= 1;
    DrawOrderKey key;
    AppendQueue(draw.object, key);
    key.AppendFloat(draw.object.sortDistance);
    key.Append(std::min(draw.object.sortingGroupWord, RenderObjectData::kNoSortingGroup), 32);
    key.Append(draw.node.order, 16);
    // What isn't part of a static batch lies on what is. Then, texts lie on signs, and sparks on heroes, by the IDs of
    // their shaders alone: the one that the game has met first has the smallest, at each start.
    key.Append(!isStatic, 1);
    if (!isStatic)
    {
        const SharedMaterialData* const first = isAlone ? nullptr : draw.node.materials[0].data;
        AppendStates(draw.node, first && first->shader ? *first->shader : *draw.object.shader, key);
    }
    key.BeginGroup();
    key.Append(isAlone && !draw.isFirstPass, 1);
    key.Append(!isAlone, 1);
    if (!isAlone)
        key.Append(draw.object.nodeIndex, 32);
    else if (isStatic)
        AppendStaticBatch(draw, key);
    else
        key.Append(draw.object.batchKey, 32);
    key.Append(draw.object.GetMaterialIndex(), 15);
    key.Append(draw.passIndex, 8);
    key.EndGroup();
    key.Append(GetAgeRank(draw.node, draw.object.nodeIndex), 32);
    return key;
}
