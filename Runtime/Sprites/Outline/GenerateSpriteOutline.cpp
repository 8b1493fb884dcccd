/*
 * Turns the part of a texture that a sprite occupies into closed paths or into triangles, and
 * finds the border of a mesh that already exists. Both generators widen the rectangle to whole
 * pixels, then fill a SpriteMeshGenerator, either with the outlines that came with the source or
 * with what the pixels show. Inside it, points count from the corner of that pixel region, and the
 * pivot is subtracted at the end. An empty region or unreadable pixels give an empty result. The
 * mesh border is found from indices and positions alone.
 */
#include "Runtime/Sprites/Outline/GenerateSpriteOutline.h"

#include "Runtime/Core/HashMap.h"
#include "Runtime/Graphics/SharedMeshData.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace
{
/// The whole pixels in which a sprite lies.
struct SpriteRegion
{
    explicit SpriteRegion(const SpriteOutlineSource& source)
    {
        if (!source.texture)
            return;
        const Rectf& rect = source.rect;
        // Rounds outwards, so that partly covered pixels belong to the region: 2.3 to 6.7 becomes
        // 2 to 7, five pixels with the centre at 2.5.
        const float x = std::floor(rect.x), y = std::floor(rect.y);
        const float right = std::ceil(rect.GetRight()), top = std::ceil(rect.GetBottom());
        const auto width = float(source.texture->GetDataWidth()), height = float(source.texture->GetDataHeight());
        // Written as a negation so that NaN is refused too, which leaves the region empty. One
        // pixel beyond the right or top edge is let through here and cut off below.
        if (!(x >= 0 && y >= 0 && right <= width + 1 && top <= height + 1))
            return;
        pixels =
            RectInt(int32_t(x), int32_t(y), int32_t(std::min(right, width) - x), int32_t(std::min(top, height) - y));
        center = Vector2f(float(pixels.width), float(pixels.height)) * 0.5F;
        pivot = source.offset + center - (rect.GetPosition() - Vector2f(x, y));
    }
    bool IsEmpty() const { return pixels.width <= 0 || pixels.height <= 0; }

    RectInt pixels = RectInt(0, 0, 0, 0);
    Vector2f center = Vector2f::kZero; ///< seen from the corner of `pixels`
    Vector2f pivot = Vector2f::kZero;
};

/// Returns false when there is nothing to read.
bool Generate(SpriteMeshGenerator& generator, const SpriteRegion& region, const SpriteOutlineSource& source,
              const SpriteMeshOptions& options)
{
    if (source.outlines && !source.outlines->empty())
    {
        // Each path is copied, because the source's outlines must stay counted from the centre.
        // The options play no part for them.
        for (Path2D path : *source.outlines)
        {
            for (Vector2f& point : path)
                point += region.center;
            generator.AddPath(path);
        }
        return true;
    }
    dynamic_array<ColorRGBA32> pixels(kMemTempAlloc);
    pixels.resize_uninitialized(size_t(region.pixels.width) * region.pixels.height);
    if (source.texture->GetPixelBlock32(region.pixels, 0, pixels.data()) != kTextureAccessOK)
    {
        LogError("Sprite outline generation failed - could not read texture pixel data. Did you forget to make the "
                 "texture readable?");
        return false;
    }
    generator.MakeShape(pixels.data(), options);
    return true;
}
} // namespace

PathList2D GenerateSpriteOutline(const SpriteOutlineSource& source, const SpriteMeshOptions& options)
{
    PathList2D outlines;
    const SpriteRegion region(source);
    if (region.IsEmpty())
        return outlines;
    SpriteMeshGenerator generator(region.pixels.width, region.pixels.height);
    if (!Generate(generator, region, source, options))
        return outlines;
    for (int32_t i = 0; i < generator.GetPathCount(); ++i)
    {
        outlines.push_back(generator.GetPath(i));
        for (Vector2f& point : outlines.back())
            point -= region.pivot;
    }
    return outlines;
}

SpriteOutlineMesh GenerateSpriteMesh(const SpriteOutlineSource& source, const SpriteMeshOptions& options,
                                     bool roundsToPixels)
{
    SpriteOutlineMesh mesh;
    // Set before the first return, so that a mesh without triangles has bounds too. GetBounds
    // replaces them if there are paths.
    mesh.bounds = Rectf(0, 0, source.rect.width, source.rect.height);
    const SpriteRegion region(source);
    if (region.IsEmpty())
        return mesh;
    // The pivot has the rectangle's fraction taken off, so adding the full position gives the
    // region's corner plus half its size plus the offset.
    mesh.origin = source.rect.GetPosition() + region.pivot;
    SpriteMeshGenerator generator(region.pixels.width, region.pixels.height);
    if (!Generate(generator, region, source, options) ||
        !generator.Decompose(roundsToPixels, mesh.vertices, mesh.indices))
    {
        mesh.indices.clear();
        return mesh;
    }
    for (Vector2f& vertex : mesh.vertices)
        vertex -= region.pivot;
    // Reversing the whole list also turns each triangle round: 0 1 2 3 4 5 becomes 5 4 3, then 2 1
    // 0.
    std::reverse(mesh.indices.begin(), mesh.indices.end()); // sprites face the other way
    generator.GetBounds(mesh.bounds);
    return mesh;
}

// Counts the triangles at each edge, keeps the edges with one, then follows them from end to
// start. Triangles 0 1 2 and 2 1 3 share the edge between 1 and 2, which leaves the loop 0, 1, 3,
// 2.
Path2D GetMeshBoundaryOutline(const SharedMeshData& mesh)
{
    struct Edge
    {
        uint16_t from, to;
        uint32_t triangleCount;
        uint32_t next; // with the same start
    };
    constexpr uint32_t kNone = ~0U;
    const uint32_t vertexCount = mesh.vertices.GetVertexCount();
    const auto positions = mesh.vertices.GetChannelData<const Vector2f>(kChannelPosition);
    const auto* const indices = reinterpret_cast<const uint16_t*>(mesh.indices.data());
    Path2D outline;
    dynamic_array<Edge> edges(kMemTempAlloc);
    core::hash_map<uint32_t, uint32_t> edgesByVertices;
    for (size_t i = 0; positions && i + 3 <= mesh.GetIndexCount(); i += 3)
    {
        if (std::any_of(indices + i, indices + i + 3, [=](uint16_t index) { return index >= vertexCount; }))
            continue;
        for (size_t corner = 0; corner < 3; ++corner)
        {
            const uint16_t from = indices[i + corner], to = indices[i + (corner + 1) % 3];
            // The lower index goes first, so that both directions give one key: 3 to 7 and 7 to 3
            // are both 196615. The edge keeps the direction in which it was met first.
            const uint32_t key = uint32_t(std::min(from, to)) << 16 | std::max(from, to);
            const auto [entry, isNew] = edgesByVertices.insert(key, uint32_t(edges.size()));
            if (isNew)
                edges.push_back({from, to, 0, kNone});
            ++edges[entry->second].triangleCount;
        }
    }
    // From here on, the edge numbers in the map are out of date.
    erase_if(edges, [](const Edge& edge) { return edge.triangleCount != 1; });

    dynamic_array<uint32_t> firstFrom(vertexCount, kNone, kMemTempAlloc);
    // Backwards, so that each list begins with its lowest edge. The walk below relies on it: edges
    // before `oldest` are used up, so the search for a new start can't run past the end.
    for (size_t i = edges.size(); i-- > 0;)
        edges[i].next = std::exchange(firstFrom[edges[i].from], uint32_t(i));
    uint32_t oldest = 0, vertex = 0;
    while (outline.size() < edges.size())
    {
        while (firstFrom[vertex] == kNone) // the loop is closed: another one begins
            vertex = edges[oldest++].from;
        // Each round uses up one edge, so the walk ends even where loops touch at a vertex.
        const Edge& edge = edges[firstFrom[vertex]];
        firstFrom[vertex] = edge.next;
        outline.push_back(positions[vertex]);
        vertex = edge.to;
    }
    return outline;
}
