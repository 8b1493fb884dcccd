/*
 * Builds the mesh of a sliced or tiled sprite, one quad for each tile of each slice. The calling
 * thread works out the slices and the sprite's texture coordinates and gives the buffers their
 * final size; the job then only writes into them. With no tiles or too many, one stretched quad is
 * written at once instead and no job is scheduled. The job data is freed by whichever of the two
 * paths uses it.
 */
#include "Runtime/Sprites/Tiling/SlicedSpriteMesh.h"

#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Profiler/ProfilerMarker.h"

#include <algorithm>
#include <cmath>

namespace
{
ProfilerMarker s_FillMesh("Sprite.Get9SliceRenderDataJob", kProfilerRender);

/// All that the job needs.
struct SlicedSpriteJob
{
    // Holds a reference, so that the mesh outlives the job even if the sprite's render data moves
    // on to another.
    SharedObjectRef<SharedMeshData> mesh;
    SpriteSlices slices;
    Vector2f minUV, maxUV; ///< of the whole sprite
    // Signed like the direction of the coordinates, so that adding it to the minimum leads inwards
    // for mirrored sprites, too.
    Vector2f uvInset = Vector2f::kZero;
    Vector2f spriteSize;
    SpriteTilingRule rule;
};

/// Writes one quad after the other.
class QuadWriter
{
public:
    // Takes the addresses of the buffers, so these must have their final size by now. Nothing here
    // checks their end.
    explicit QuadWriter(SharedMeshData& mesh)
        : m_Positions(mesh.vertices.GetChannelData<Vector3f>(kChannelPosition))
        , m_UVs(mesh.vertices.GetChannelData<Vector2f>(kChannelTexCoord0))
        , m_Indices(reinterpret_cast<uint16_t*>(mesh.indices.data()))
    {
    }
    void Write(const Vector2f& min, const Vector2f& max, const Vector2f& minUV, const Vector2f& maxUV)
    {
        // Corners go around from the lower left: 0, then 1 at the lower right, 2 at the upper
        // right and 3 at the upper left. Indices have 16 bits, which is enough for 16384 quads.
        for (const uint32_t corner : {0, 2, 1, 0, 3, 2})
            *m_Indices++ = uint16_t(m_Vertex + corner);
        for (uint32_t corner = 0; corner < 4; ++corner, ++m_Vertex)
        {
            const bool isRight = corner == 1 || corner == 2, isTop = corner >= 2;
            m_Positions[m_Vertex] = Vector3f(isRight ? max.x : min.x, isTop ? max.y : min.y, 0);
            m_UVs[m_Vertex] = Vector2f(isRight ? maxUV.x : minUV.x, isTop ? maxUV.y : minUV.y);
        }
    }

private:
    StrideIterator<Vector3f> m_Positions;
    StrideIterator<Vector2f> m_UVs;
    uint16_t* m_Indices;
    uint32_t m_Vertex = 0;
};

/// Where borders meet, rounding may leave a part of no width between them: it mustn't turn over.
Vector2f LimitInset(const Vector2f& inset, const Vector2f& size)
{
    // An inset of 0.004 fits into 0.01 and stays; one of 0.006 becomes 0.005, where both sides
    // meet. Half of a negative size is negative, which keeps the direction.
    const auto limit = [](float inset, float size) { return std::abs(size) > 2 * std::abs(inset) ? inset : size / 2; };
    return {limit(inset.x, size.x), limit(inset.y, size.y)};
}

/// Where a tile begins, and the one before it ends: exactly there, or what lies behind would flash through the gap.
float GetTileEdge(const SpriteTiles& tiles, float index, float first, float last)
{
    // Neighbors compute their common edge from the same index and so get the same number. With
    // three tiles of 2 from 1 to 6, the edges are 1, 3, 5 and, for index 3, exactly 6.
    return index < tiles.GetCount() ? first + index * tiles.length : last;
}

void FillMesh(void* userData)
{
    const ProfilerMarker::AutoSample sample(s_FillMesh);
    auto* const job = static_cast<SlicedSpriteJob*>(userData);
    QuadWriter quads(*job->mesh);
    const auto getUV = [&](float x, float y)
    { return job->minUV + Scale(job->maxUV - job->minUV, Vector2f(x / job->spriteSize.x, y / job->spriteSize.y)); };
    // Must visit as many tiles as CountSpriteTiles has counted, with the same slices and rule, as
    // the buffers were sized by that.
    for (const SpriteSlice& slice : job->slices)
    {
        const Rectf& source = slice.source;
        const SpriteTiles columns(source.width, slice.destination.width, job->rule);
        const SpriteTiles rows(source.height, slice.destination.height, job->rule);
        Vector2f minUV = getUV(source.x, source.y), maxUV = getUV(source.GetRight(), source.GetBottom());
        // Limited by the whole slice and not by a cut tile, so that all tiles of a slice show
        // their pixels at the same scale.
        const Vector2f inset = LimitInset(job->uvInset, maxUV - minUV);
        minUV += inset;
        maxUV -= inset;
        const Rectf& area = slice.destination;
        for (float y = 0; y < rows.GetCount(); ++y)
            for (float x = 0; x < columns.GetCount(); ++x)
            {
                const Vector2f part(columns.GetFraction(x), rows.GetFraction(y));
                const Vector2f min(GetTileEdge(columns, x, area.x, area.GetRight()),
                                   GetTileEdge(rows, y, area.y, area.GetBottom()));
                const Vector2f max(GetTileEdge(columns, x + 1, area.x, area.GetRight()),
                                   GetTileEdge(rows, y + 1, area.y, area.GetBottom()));
                // A cut tile shows the beginning of the slice: with half of it left, the
                // coordinates end halfway.
                quads.Write(min, max, minUV, minUV + Scale(part, maxUV - minUV));
            }
    }
    DeleteWithLabel(job, kMemTempJobAlloc);
}
} // namespace

void ScheduleSlicedSpriteMesh(JobFence& fence, const Sprite& sprite, const Vector2f& size, const SpriteTilingRule& rule,
                              SpriteRenderData& data)
{
    auto* const job = NewWithLabel<SlicedSpriteJob>(kMemTempJobAlloc);
    job->rule = rule;
    job->spriteSize = sprite.GetSizeInUnits();
    const Vector2f origin = -Scale(sprite.GetPivot(), size);
    GetSourceAndDestinationRect(sprite.GetBorder() / sprite.GetPixelsToUnits(), origin, size, job->spriteSize,
                                rule.isTiled, job->slices);

    // Without a texture both corners stay at zero.
    Vector2f uvs[2] = {Vector2f::kZero, Vector2f::kZero};
    const Vector2f corner = -Scale(sprite.GetPivot(), job->spriteSize);
    const Vector3f corners[2] = {Vector3f(corner.x, corner.y, 0),
                                 Vector3f(corner.x + job->spriteSize.x, corner.y + job->spriteSize.y, 0)};
    if (const Texture2D* texture = sprite.GetRenderData().texture)
    {
        // Only two opposite corners are needed, as the rest lies between them in proportion.
        GenerateSpriteUVs({*texture, sprite.GetRenderData(), sprite.GetPivot(), sprite.GetRect()},
                          {corners, sizeof(corners[0])}, {uvs, sizeof(uvs[0])}, 2);
        const Vector2f inset = GetUVInset(*texture); // pages of atlases may have it mirrored
        job->uvInset = {std::copysign(inset.x, uvs[1].x - uvs[0].x), std::copysign(inset.y, uvs[1].y - uvs[0].y)};
    }
    job->minUV = uvs[0];
    job->maxUV = uvs[1];

    // A double, since the number of tiles can go beyond what an integer holds.
    const double quadCount = CountSpriteTiles(job->slices, rule);
    const bool fits = quadCount > 0 && quadCount <= kMostSpriteTiles;
    // No tiles at all is no error and isn't logged, but it leads to the stretched quad as well.
    if (!fits && quadCount != 0)
        LogError("Cannot generate 9 slice most likely because the size is too big. Requires %d vertices and %d indices",
                 int(std::min(quadCount * 4, double(INT32_MAX))), int(std::min(quadCount * 6, double(INT32_MAX))));
    data.uvTransform = sprite.GetRenderData().uvTransform; // its pixels are as large
    // Gives this data a mesh that others don't draw from. Resizing has to follow it and precede
    // the job.
    SharedMeshData& mesh = data.UnshareMeshData();
    ResizeSpriteVertexData(mesh, fits ? uint32_t(quadCount) * 4 : 4);
    ResizeSpriteIndexBuffer(mesh, fits ? uint32_t(quadCount) * 6 : 6);
    data.SetSingleSubMesh();
    if (fits)
    {
        job->mesh = SharedObjectRef<SharedMeshData>(&mesh);
        ScheduleJob(fence, &FillMesh, job);
    }
    else
    {
        // All of the sprite, stretched.
        QuadWriter(mesh).Write(origin, origin + size, job->minUV, job->maxUV);
        // Nobody else would free it, as the job that does so otherwise isn't scheduled.
        DeleteWithLabel(job, kMemTempJobAlloc);
    }
}
