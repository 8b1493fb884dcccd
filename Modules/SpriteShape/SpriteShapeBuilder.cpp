/*
 * Turns the points of a line into triangles for its edges, its corners and its inside, and gathers
 * them in one mesh. The constructor copies its input, adds bevels and closes the line. Build()
 * then chooses sprites and segments, samples the curves, and writes the inside, the corners and
 * the strips; the order matters, as each step works on the points and samples that earlier ones
 * left. Triangles pass through AddTriangles() into buckets, one for the inside and one for each
 * sprite. Afterwards WriteMesh() makes a part of each bucket that has triangles, and GetSprite()
 * finds the sprite of a part.
 */
#include "Modules/SpriteShape/SpriteShapeBuilder.h"

#include "Runtime/Graphics/SharedMeshData.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Sprites/Sprite.h"

#include <algorithm>
#include <utility>

static constexpr size_t kMostVertices = 65536; // for indices of 16 bits

static ProfilerMarker s_Builder("SpriteShape.Builder", kProfilerOther);
static ProfilerMarker s_Edges("SpriteShape.BuildJob.Edges", kProfilerOther);
static ProfilerMarker s_Heights("SpriteShape.BuildJob.Heights", kProfilerOther);
static ProfilerMarker s_Contour("SpriteShape.BuildJob.Contour", kProfilerOther);
static ProfilerMarker s_Corners("SpriteShape.BuildJob.Corners", kProfilerOther);

// --- Sprites ---

ShapeSpriteInfo::ShapeSpriteInfo(PPtr<Sprite> source) : sprite(source)
{
    const Sprite* const found = source;
    const Texture2D* const texture = found ? static_cast<Texture2D*>(found->GetRenderData().texture) : nullptr;
    // hasTexture keeps its default; BuildStrip and FindCorner pass over sprites without a texture.
    if (!texture)
        return;
    const SpriteRenderData& data = found->GetRenderData();
    const Rectf& rect = data.textureRect;
    const Vector2f uvPerPixel(data.downscaleMultiplier / float(texture->GetDataWidth()),
                              data.downscaleMultiplier / float(texture->GetDataHeight()));
    // From here on sizes are in units: 200 pixels at 100 pixels per unit make 2.
    const float unitsPerPixel = 1 / found->GetPixelsToUnits();
    const Vector4f edges = found->GetBorder() * unitsPerPixel;
    hasTexture = true;
    size = rect.GetSize() * unitsPerPixel;
    border = {edges.x, edges.y, edges.z, edges.w};
    pivotY = found->GetPivot().y;
    const Vector2f uvInset = GetUVInset(*texture);
    uvOrigin = Scale(rect.GetPosition(), uvPerPixel) + uvInset;
    // The inset is taken off at both sides, hence twice.
    uvSize = Scale(rect.GetSize(), uvPerPixel) - uvInset * 2;
    // A flipped sprite is read from its far side: an origin of 0.2 and a size of 0.5 become 0.7
    // and -0.5. The exchange returns the old size while it stores the new one.
    if (data.GetPackingRotation() & kSpriteFlippedHorizontally)
        uvOrigin.x += std::exchange(uvSize.x, -uvSize.x);
    if (data.GetPackingRotation() & kSpriteFlippedVertically)
        uvOrigin.y += std::exchange(uvSize.y, -uvSize.y);
}

float ShapeSpriteInfo::GetInnerWidth() const
{
    // Borders that fill the whole sprite may leave a tiny rest, or a negative one. Both become 0,
    // which makes BuildStrip skip the sprite before anything is divided by the width.
    constexpr float kRoundingError = 1e-5F;
    const float width = size.x - border.right - border.left;
    return width > size.x * kRoundingError ? width : 0;
}

// --- Building ---

SpriteShapeBuilder::SpriteShapeBuilder(const SpriteShapeBuildSettings& settings,
                                       std::span<const ShapeBuildPoint> points, std::span<const ShapeAngleRange> ranges,
                                       std::span<const ShapeSpriteInfo> edges, std::span<const ShapeSpriteInfo> corners)
    : m_Settings(settings)
{
    m_Ranges.assign(ranges.begin(), ranges.end());
    m_Edges.assign(edges.begin(), edges.end());
    m_Corners.assign(corners.begin(), corners.end());
    // Bucket 0 is the inside, then come the edges, then the corners. GetSprite() relies on this
    // order.
    m_Buckets.resize(1 + edges.size() + corners.size());
    // Has to be known before AddPoints(), as bevels are at least this long.
    for (const ShapeSpriteInfo& edge : edges)
        m_TallestEdge = std::max(m_TallestEdge, edge.size.y);
    AddPoints(points);
    // Without handles the curve between two such points is straight. This comes before the line is
    // closed, so that the copy of the first point gets it too.
    for (Point& point : m_Points)
        if (point.mode == ShapeBuildPoint::kLinear)
            point.leftTangent = point.rightTangent = Vector2f::kZero;
    // Copied first, because push_back may move the array that front() refers to. Three points
    // become four, and each curve lies between a point and the next in the array.
    if (m_Settings.isClosed && !m_Points.empty())
        m_Points.push_back(Point(m_Points.front()));
}

void SpriteShapeBuilder::Build()
{
    const ProfilerMarker::AutoSample sample(s_Builder);
    if (IsEmpty())
        return;
    ChooseSprites();
    FindSegments();
    {
        const ProfilerMarker::AutoSample heightSample(s_Heights);
        Tessellate();
    }
    {
        const ProfilerMarker::AutoSample contourSample(s_Contour);
        WriteFill();
    }
    {
        const ProfilerMarker::AutoSample cornerSample(s_Corners);
        // The last point is either an end or the first one again, and the first point of an open
        // line is an end.
        for (uint32_t i = 0; i + 1 < m_Points.size(); ++i)
            if (m_Points[i].corner != kNone && (i > 0 || m_Settings.isClosed))
                BuildCorner(i);
    }
    {
        const ProfilerMarker::AutoSample edgeSample(s_Edges);
        // The strips lie at -0.001, -0.002 and so on, while the inside and the corners stay at 0.
        constexpr float kDepthStep = -0.001F; // later strips lie before others
        for (size_t i = 0; i < m_Segments.size(); ++i)
            BuildStrip(m_Segments[i], kDepthStep * float(i + 1));
    }
    // Vertices don't carry the depth of the points, so the bounds get it here. One value that
    // isn't finite would spoil them.
    for (const Point& point : m_Points)
        if (const Vector3f place(point.position.x, point.position.y, point.depth); IsFinite(place))
            m_Bounds.Encapsulate(place);
    if (m_IsCut)
        LogWarning("A sprite shape needs more than %d vertices. The rest isn't drawn: divide the shape, or use less "
                   "detail.",
                   int32_t(kMostVertices));
}

// Takes all the given triangles or none. The limit counts the vertices of all buckets together,
// because WriteMesh() puts them into one array with indices of 16 bits. With 65534 vertices in
// place, a quad of four is refused.
void SpriteShapeBuilder::AddTriangles(uint32_t bucket, std::span<const ShapeVertex> vertices,
                                      std::span<const uint16_t> indices)
{
    const auto isSound = [](const ShapeVertex& vertex) { return IsFinite(vertex.position); };
    if (!std::all_of(vertices.begin(), vertices.end(), isSound))
        return;
    if (m_VertexCount + vertices.size() > kMostVertices)
    {
        m_IsCut = true;
        return;
    }
    auto& [bucketVertices, bucketIndices] = m_Buckets[bucket];
    // The indices count from the first of the given vertices, so they are added while the bucket
    // still has its old size: with 8 vertices in it, index 3 becomes 11.
    for (const uint16_t index : indices)
        bucketIndices.push_back(uint16_t(bucketVertices.size() + index));
    bucketVertices.insert(bucketVertices.end(), vertices.data(), vertices.data() + vertices.size());
    m_VertexCount += vertices.size();
    for (const ShapeVertex& vertex : vertices)
        m_Bounds.Encapsulate(vertex.position);
}

// --- The result ---

PPtr<Sprite> SpriteShapeBuilder::GetSprite(int32_t bucket) const
{
    if (bucket == kFill)
        return {};
    // With three edges, bucket 2 is edge 1, and bucket 5 is corner 1.
    const size_t sprite = size_t(bucket) - 1;
    return sprite < m_Edges.size() ? m_Edges[sprite].sprite : m_Corners[sprite - m_Edges.size()].sprite;
}

dynamic_array<int32_t> SpriteShapeBuilder::WriteMesh(SharedMeshData& mesh) const
{
    size_t indexCount = 0;
    for (const Bucket& bucket : m_Buckets)
        indexCount += bucket.indices.size();
    // What the mesh held before is replaced. m_VertexCount is the sum over all buckets, so the
    // vertices written below fill the arrays exactly.
    mesh.subMeshes.clear();
    mesh.indexFormat = kMeshIndices16;
    ResizeSpriteVertexData(mesh, uint32_t(m_VertexCount));
    ResizeSpriteIndexBuffer(mesh, uint32_t(indexCount));
    const auto positions = mesh.vertices.GetChannelData<Vector3f>(kChannelPosition);
    const auto uvs = mesh.vertices.GetChannelData<Vector2f>(kChannelTexCoord0);
    auto* index = reinterpret_cast<uint16_t*>(mesh.indices.data());

    dynamic_array<int32_t> parts;
    uint32_t firstVertex = 0, firstIndex = 0;
    for (size_t i = 0; i < m_Buckets.size(); ++i)
    {
        const auto& [vertices, indices] = m_Buckets[i];
        if (indices.empty())
            continue;
        for (size_t k = 0; k < vertices.size(); ++k)
        {
            positions[firstVertex + k] = vertices[k].position;
            uvs[firstVertex + k] = vertices[k].uv;
        }
        // Indices count from the start of the whole mesh, not of the part. They fit into 16 bits
        // because AddTriangles() stops at 65536 vertices.
        for (const uint16_t inBucket : indices)
            *index++ = uint16_t(firstVertex + inBucket);
        SubMesh& subMesh = mesh.subMeshes.emplace_back();
        // In bytes: a part that begins at index 6 starts at byte 12.
        subMesh.firstIndexByte = firstIndex * sizeof(uint16_t);
        subMesh.indexCount = uint32_t(indices.size());
        subMesh.firstVertex = firstVertex;
        subMesh.vertexCount = uint32_t(vertices.size());
        firstVertex += subMesh.vertexCount;
        firstIndex += subMesh.indexCount;
        // The number of the bucket, for GetSprite(). Entry k belongs to subMeshes[k], as empty
        // buckets are in neither.
        parts.push_back(int32_t(i));
    }
    return parts;
}
