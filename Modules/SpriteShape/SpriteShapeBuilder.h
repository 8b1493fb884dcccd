#pragma once

#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/MinMaxAABB.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector4f.h"

#include <climits>
#include <span>

class SharedMeshData;
class Sprite;

/// A point of the line around a shape. Between two points, the line is a Bezier curve.
struct ShapeBuildPoint
{
    enum Mode : int32_t
    {
        kLinear,
        kContinuous, ///< the strip goes on behind it without a seam
        kBroken,
        kBevel ///< made by the builder, with the sprite of the point before
    };

    Vector2f position;
    Vector2f leftTangent;  ///< to the handle of the curve that comes in
    Vector2f rightTangent; ///< to that of the curve that goes out
    float depth = 0;       ///< of the point itself: what is drawn is flat
    Mode mode = kLinear;
    float height = 1;          ///< of the strip, as a factor
    float bevelAngleLimit = 0; ///< in degrees. Like the fraction, 0 stands for that of the shape
    float bevelFraction = 0;
    uint32_t spriteVariant = 0; ///< index among the sprites of the angle range
    bool isCorner = false;      ///< may have a corner sprite
};

/// The sprites for lines that run in certain directions: 0 is up, 90 is to the right.
struct ShapeAngleRange
{
    float start = 0; ///< in degrees
    float end = 0;
    uint32_t spriteCount = 0; ///< they follow those of the range before
};

/// The parts of a sprite that the builder needs. Lengths are in the shape's units.
struct ShapeSpriteInfo
{
    ShapeSpriteInfo() = default;
    /// Reads a sprite, on the main thread only. One without a texture makes no triangles.
    explicit ShapeSpriteInfo(PPtr<Sprite> source);

    /// The width of the part that is repeated between the borders at both ends. 0 when nothing worth drawing is left.
    float GetInnerWidth() const;
    /// Leads from a place on the sprite, between 0 and 1, to one in its texture.
    Vector2f MapUV(const Vector2f& place) const
    {
        return {uvOrigin.x + place.x * uvSize.x, uvOrigin.y + place.y * uvSize.y};
    }

    PPtr<Sprite> sprite;
    bool hasTexture = false;
    Vector2f size = Vector2f::kZero;
    struct
    {
        float left = 0, bottom = 0, right = 0, top = 0;
    } border;
    float pivotY = 0.5F;
    // Where the sprite lies in its texture
    Vector2f uvOrigin = Vector2f::kZero;
    Vector2f uvSize = Vector2f::kZero;
};

struct SpriteShapeBuildSettings
{
    bool isClosed = false;
    bool hasFill = false;      ///< a closed shape gets an inside
    bool hasCorners = true;    ///< else strips alone
    bool stretchTiles = false; ///< so that each strip has whole ones
    bool useSpriteBorders = false;
    uint32_t detail = 16; ///< samples of each curve, from 4 on
    float cornerAngleThreshold = 30;
    float bevelAngleLimit = 0;
    float bevelFraction = 0;
    float fillOffset = 0; ///< by which the inside reaches out, in heights of the tallest sprite
    // The place of the fill texture
    Vector2f fillXAxis = Vector2f::kXAxis;
    Vector2f fillYAxis = Vector2f::kYAxis;
    Vector2f fillOrigin = Vector2f::kZero;
    Vector2f fillSize = Vector2f::kOne; ///< of the texture, in units
};

struct ShapeVertex
{
    Vector3f position;
    Vector2f uv;
};

/// Makes the triangles of a shape that a line describes: an inside that is filled with a texture, strips of sprites
/// along the line, and pieces for its corners.
///
///     SpriteShapeBuilder builder(settings, points, ranges, edgeSprites, cornerSprites);
///     builder.Build();                                              // on any thread
///     for (const int32_t bucket : builder.WriteMesh(mesh))
///         ... builder.GetSprite(bucket) ...                         // the texture of each part
///
/// Each sprite has a bucket of triangles, and so has the inside. A shape can have as many vertices as 16 bits can
/// count; the rest is left out.
class SpriteShapeBuilder
{
public:
    static constexpr uint32_t kCornerCount = 8;
    static constexpr int32_t kFill = 0; ///< the bucket of the inside

    /// Makes a builder. `edges` has the sprites of all ranges, one range after the other. There are 8 corner sprites,
    /// or none.
    SpriteShapeBuilder(const SpriteShapeBuildSettings& settings, std::span<const ShapeBuildPoint> points,
                       std::span<const ShapeAngleRange> ranges, std::span<const ShapeSpriteInfo> edges,
                       std::span<const ShapeSpriteInfo> corners);

    /// Whether there is no line.
    bool IsEmpty() const { return m_Points.size() < 2; }
    void Build();

    /// Replaces all that the mesh has. Buckets without triangles make no part of it. Returns the buckets of the parts.
    dynamic_array<int32_t> WriteMesh(SharedMeshData& mesh) const;
    /// The sprite of a bucket. Null for the inside.
    PPtr<Sprite> GetSprite(int32_t bucket) const;
    /// The box around all that is drawn, and around all points.
    AABB GetBounds() const { return m_Bounds.ToAABB(); }

private:
    static constexpr int32_t kNone = -1;
    static constexpr int32_t kFirstLeftCorner = 4; ///< those before it are for turns to the right

    /// A point of the line, with everything that the builder finds out about it.
    struct Point : ShapeBuildPoint
    {
        int32_t sprite = 0;       // of the curve that begins here
        bool isDrawn = false;     // that curve has a sprite of its own
        int32_t corner = kNone;   // the corner sprite
        uint32_t firstSample = 0; // of that curve
    };
    /// Curves that are drawn as one strip.
    struct Segment
    {
        uint32_t first, last; // points
        int32_t sprite;
    };
    struct Bucket
    {
        dynamic_array<ShapeVertex> vertices{kMemSprites};
        dynamic_array<uint16_t> indices{kMemSprites};
    };
    /// A point at which a strip is cut: where a tile begins, or the line turns.
    struct TilePoint
    {
        Vector2f position;
        float height;
        int32_t sprite;
    };
    /// The two ends of a cut across a strip, at one of these points.
    struct Column
    {
        Vector2f bottom, top;
        float height; ///< of the strip, as a factor
    };
    /// A piece of the line between two points, with the part of the sprite that it shows.
    struct EdgeQuad
    {
        Column start, end;
        float startU = 0, endU = 0;
    };
    struct Caps
    {
        bool left, right;
    };

    // Points (ShapePoints.cpp)
    int32_t FindAngleRangeSprite(uint32_t variant, const Vector2f& direction) const;
    void AddPoints(std::span<const ShapeBuildPoint> points);
    void AddBevel(const ShapeBuildPoint& previous, const ShapeBuildPoint& point, const ShapeBuildPoint& next,
                  float angle);
    int32_t FindCorner(uint32_t index) const;
    void ChooseSprites();
    void FindSegments();

    // The line and what lies inside (ShapeFill.cpp)
    void Tessellate();
    void WriteFill();

    // Corners (ShapeCorners.cpp)
    void BuildCorner(uint32_t index);

    // Strips (ShapeStrips.cpp)
    void BuildStrip(const Segment& segment, float z);
    float GetTileWidth(const Segment& segment) const;
    void CutIntoTiles(const Segment& segment, float tileWidth, dynamic_array<TilePoint>& path) const;
    static void ComputeEdgeQuads(std::span<const TilePoint> path, float height, const Vector2f& behind,
                                 std::span<EdgeQuad> quads);
    void ComputeEdgeUVs(std::span<const TilePoint> path, const Caps& caps, float tileWidth,
                        std::span<EdgeQuad> quads) const;
    void EmitEdgeQuads(const EdgeQuad& quad, const TilePoint& tile, const ShapeSpriteInfo& segmentSprite, float z);

    /// The first of a strip's samples, which lie in [begin, end).
    uint32_t GetFirstSample(const Segment& segment) const { return m_Points[segment.first].firstSample; }
    uint32_t GetEndSample(const Segment& segment) const { return m_Points[segment.last].firstSample; }
    uint32_t GetCornerBucket(int32_t corner) const { return uint32_t(1 + m_Edges.size() + size_t(corner)); }
    /// Adds triangles to a bucket, if there is room and all vertices have a place. The indices are relative to the
    /// vertices.
    void AddTriangles(uint32_t bucket, std::span<const ShapeVertex> vertices, std::span<const uint16_t> indices);

    const SpriteShapeBuildSettings m_Settings;
    dynamic_array<ShapeAngleRange> m_Ranges{kMemSprites};
    dynamic_array<ShapeSpriteInfo> m_Edges{kMemSprites};
    dynamic_array<ShapeSpriteInfo> m_Corners{kMemSprites};
    float m_TallestEdge = 0;
    bool m_HasBevels = false;

    dynamic_array<Point> m_Points{kMemSprites}; // a closed line ends with its first point again
    dynamic_array<Segment> m_Segments{kMemSprites};
    // Samples of all curves, one curve after the other: where two meet, there are two samples.
    dynamic_array<Vector2f> m_Samples{kMemSprites};
    dynamic_array<float> m_Heights{kMemSprites};

    dynamic_array<Bucket> m_Buckets{kMemSprites}; // the inside, the edge sprites, the corner sprites
    size_t m_VertexCount = 0;
    bool m_IsCut = false; // there were more vertices than indices reach
    MinMaxAABB m_Bounds;
};

/// Turns a vector by a quarter to the left.
constexpr Vector2f TurnLeft(const Vector2f& v)
{
    return Vector2f(-v.y, v.x);
}
