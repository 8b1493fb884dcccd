/*
 * Keeps the arrays that a script fills with the geometry of a shape, and packs them into a mesh
 * for drawing. The script sets the sizes first and then writes through the pointers that the
 * getters return; these lead into the arrays themselves, so a later change of size can make them
 * invalid. Pack leaves the arrays as they are: it takes the segments that have something to draw,
 * sorts them by sprite and joins neighbours with equal textures into one submesh. Counts and
 * indices may hold anything, so they are checked or clamped here.
 */
#include "Modules/SpriteShape/ScriptedShape.h"

#include "Runtime/Sprites/SpriteRenderData.h"

#include <algorithm>
#include <cstring>

static constexpr size_t kMostVertices = 65536; // for indices of 16 bits

static void Resize(SharedMeshData& mesh, uint32_t vertexCount, uint32_t indexCount, uint32_t channels)
{
    mesh.vertices.Resize(vertexCount, channels, ~channels, mesh.vertices.GetChannelOrder(),
                         kDefaultVertexChannelFormats);
    ResizeSpriteIndexBuffer(mesh, indexCount);
}

ScriptedShape::ScriptedShape() : m_Mesh(NewWithLabel<SharedMeshData>(kMemSprites, kMemSprites)) {}

void ScriptedShape::SetMeshSize(int32_t vertexCount, int32_t indexCount, uint32_t channels)
{
    // Negative sizes count as zero. The least channels are there whatever the script asks for, and
    // bits beyond the known channels are dropped.
    constexpr uint32_t kAllChannels = (1 << kShaderChannelCount) - 1;
    Resize(*m_Mesh, uint32_t(std::max(vertexCount, 0)), uint32_t(std::max(indexCount, 0)),
           (channels | kLeastChannels) & kAllChannels);
}

void ScriptedShape::SetSegmentCount(int32_t count)
{
    // The array only grows: after 8 segments, a count of 5 leaves all 8. FindDrawnSegments goes
    // through all of them, so segments no longer in use need counts of zero.
    if (count > int32_t(m_Segments.size()))
        m_Segments.resize(size_t(count), ScriptShapeSegment());
}

SpriteShapeDataInfo ScriptedShape::GetIndices()
{
    return {m_Mesh->indices.data(), int32_t(m_Mesh->GetIndexCount()), 0, sizeof(uint16_t)};
}

SpriteShapeDataInfo ScriptedShape::GetSegments()
{
    return {m_Segments.data(), int32_t(m_Segments.size()), 0, sizeof(ScriptShapeSegment)};
}

SpriteShapeDataInfo ScriptedShape::GetChannel(int32_t channel)
{
    VertexData& vertices = m_Mesh->vertices;
    // As an unsigned number, a negative channel is huge, so one comparison covers both ends. A
    // channel that the mesh lacks gives an empty result.
    if (uint32_t(channel) >= kShaderChannelCount || !vertices.HasChannel(uint32_t(channel)))
        return {};
    return {vertices.GetData(), int32_t(vertices.GetVertexCount()),
            int32_t(vertices.GetChannelOffset(uint32_t(channel))),
            int32_t(vertices.GetStreamOfChannel(uint32_t(channel)).stride)};
}

// Copies channel by channel, so the two meshes may arrange their vertices differently. The target
// needs the source's channels in the same formats, which Pack ensures by resizing it with the
// source's channel mask.
static void CopyVertices(const VertexData& source, size_t from, VertexData& target, size_t to, size_t count)
{
    for (uint32_t channel = 0; channel < kShaderChannelCount; ++channel)
    {
        const auto values = source.GetChannelData<uint8_t>(channel);
        const auto copies = target.GetChannelData<uint8_t>(channel);
        const size_t size = source.GetChannel(channel).GetSize();
        for (size_t i = 0; source.HasChannel(channel) && i < count; ++i)
            memcpy(&copies[to + i], &values[from + i], size);
    }
}

/// The place in the script's arrays where a segment begins.
struct ScriptedShape::Place
{
    // Segments store only their counts, so the beginning is the sum of all counts before: after
    // segments with 6 and 9 indices, the third begins at index 15.
    const ScriptShapeSegment* segment;
    size_t firstIndex, firstVertex;
};

/// Finds the segments that have something to draw, sorted by their sprites. Also counts the indices and vertices of all
/// of them.
dynamic_array<ScriptedShape::Place> ScriptedShape::FindDrawnSegments(size_t& drawnIndexCount,
                                                                     size_t& drawnVertexCount) const
{
    dynamic_array<Place> places(kMemTempAlloc);
    size_t indexCount = 0, vertexCount = 0; // of all segments so far
    drawnIndexCount = drawnVertexCount = 0;
    for (const ScriptShapeSegment& segment : m_Segments)
    {
        const Place place = {&segment, indexCount, vertexCount};
        const auto indices = size_t(std::max(segment.indexCount, 0)),
                   vertices = size_t(std::max(segment.vertexCount, 0));
        indexCount += indices;
        vertexCount += vertices;
        // Ends at the first segment that reaches beyond the arrays or would bring the drawn
        // vertices above the limit, and drops all that follow. After 65000 vertices, a segment
        // with 600 ends the search even if a smaller one comes next.
        if (indexCount > m_Mesh->GetIndexCount() || vertexCount > m_Mesh->vertices.GetVertexCount() ||
            drawnVertexCount + vertices > kMostVertices)
            break;
        // Checked only after the sums have grown, since a segment with vertices but no indices
        // still takes up room in the arrays.
        if (indices == 0 || vertices == 0)
            continue;
        places.push_back(place);
        drawnIndexCount += indices;
        drawnVertexCount += vertices;
    }
    // The fill has a negative sprite and so comes first, behind the border. Being stable, the sort
    // keeps segments of the same sprite in the script's order.
    std::stable_sort(places.begin(), places.end(),
                     [](const Place& a, const Place& b) { return a.segment->sprite < b.segment->sprite; });
    return places;
}

dynamic_array<int32_t> ScriptedShape::Pack(SharedMeshData& target, const void* fillTexture,
                                           const dynamic_array<const void*>& textures) const
{
    size_t drawnIndexCount, drawnVertexCount;
    const dynamic_array<Place> places = FindDrawnSegments(drawnIndexCount, drawnVertexCount);
    target.subMeshes.clear();
    Resize(target, uint32_t(drawnVertexCount), uint32_t(drawnIndexCount), m_Mesh->vertices.GetChannelMask());
    const auto* const sourceIndices = reinterpret_cast<const uint16_t*>(m_Mesh->indices.data());
    // Taken only now, because resizing the target may move its buffer.
    auto* const targetIndices = reinterpret_cast<uint16_t*>(target.indices.data());
    const auto getTexture = [&](int32_t sprite) {
        return sprite < 0 ? fillTexture : size_t(sprite) < textures.size() ? textures[sprite] : nullptr;
    };

    dynamic_array<int32_t> parts;
    size_t nextIndex = 0, nextVertex = 0;
    for (const auto& [segment, firstIndex, firstVertex] : places)
    {
        // With a textured fill, the border begins a part of its own even if its texture is the
        // same: fill and sprite 0 give the parts -1 and 0. If neither has a texture, they are
        // joined.
        const bool isBehindFill = fillTexture && !parts.empty() && parts.back() < 0 && segment->sprite >= 0;
        if (parts.empty() || isBehindFill || getTexture(segment->sprite) != getTexture(parts.back()))
        {
            // A part goes by the sprite of its first segment, and the returned list runs parallel
            // to the submeshes.
            parts.push_back(segment->sprite);
            SubMesh& subMesh = target.subMeshes.emplace_back();
            subMesh.firstIndexByte = uint32_t(nextIndex * sizeof(uint16_t));
            subMesh.firstVertex = uint32_t(nextVertex);
        }
        CopyVertices(m_Mesh->vertices, firstVertex, target.vertices, nextVertex, size_t(segment->vertexCount));
        // The script counts from the segment's first vertex, the target from the mesh's. If 8
        // vertices are already there, index 3 becomes 11; in a segment of 4 vertices, index 9 is
        // first clamped to 3. No segment here is empty, so the upper bound isn't negative, and the
        // limit on vertices keeps the sum within 16 bits.
        for (int32_t i = 0; i < segment->indexCount; ++i)
            targetIndices[nextIndex + i] =
                uint16_t(nextVertex + std::min<int32_t>(sourceIndices[firstIndex + i], segment->vertexCount - 1));
        SubMesh& subMesh = target.subMeshes.back();
        subMesh.indexCount += uint32_t(segment->indexCount);
        subMesh.vertexCount += uint32_t(segment->vertexCount);
        nextIndex += size_t(segment->indexCount);
        nextVertex += size_t(segment->vertexCount);
    }
    return parts;
}
