#pragma once

#include "Modules/UIToolkit/Shapes/MeshBuildBuffer.h"
#include "Modules/UIToolkit/Shapes/ShapeParams.h"

// Shapes are put together from these. Rectangles, borders and slices are symmetrical: each builds its top left quarter
// from these pieces, and mirrors it into the other corners.

/// Smaller shapes aren't drawn, and corners with smaller radii aren't round.
inline constexpr float kMinShapeSize = 0.001F;

/// How far a smoothed edge reaches beyond its true place.
inline constexpr float kEdgeMargin = 2.0F;

/// The sides of a quad, as a mask.
enum QuadEdges : uint32_t
{
    kLeftEdge = 1,
    kTopEdge = 2,
    kRightEdge = 4,
    kBottomEdge = 8,
    kAllEdges = 15
};

/// The corners of a quad: bottom left, top left, top right, bottom right. Edge k goes from corner k to the next.
using QuadCorners = std::array<Vector2f, 4>;
QuadCorners GetQuadCorners(const Rectf& rect);

/// Returns a vertex to copy all others of a piece from.
UIRVertex MakeShapeVertex(const ColorRGBAf& color, const ShapeIds& ids, float depth);

UIRVertex& WriteShapeVertex(MeshBuildBuffer& buffer, const UIRVertex& style, Vector2f position);
void WriteArcVertex(MeshBuildBuffer& buffer, const UIRVertex& style, Vector2f position, Vector2f outerArc,
                    Vector2f innerArc = UIRVertex::kNoArc);

/// Adds a quad. The given edges are smoothed.
void AddAntiAliasedQuad(MeshBuildBuffer& buffer, const UIRVertex& style, const Rectf& rect, uint32_t edges);
/// Does the same for a quad of any shape, with more triangles.
void AddAntiAliasedFan(MeshBuildBuffer& buffer, const UIRVertex& style, const QuadCorners& corners, uint32_t edges);
/// These add a quad without smoothed edges, and one with exactly one.
void AddPlainQuad(MeshBuildBuffer& buffer, const UIRVertex& style, const Rectf& rect);
void AddQuadWithOneAAEdge(MeshBuildBuffer& buffer, const UIRVertex& style, const Rectf& rect, QuadEdges edge);
/// Adds a quad with all edges smoothed. It is for long ones, which the fan would blur.
void AddElongatedAAQuad(MeshBuildBuffer& buffer, const UIRVertex& style, const Rectf& rect);

/// Adds the top left quarter of an ellipse. Two styles meet on its diagonal, and the first lies on the left.
/// `apexOffset` moves the corner that they share away from the centre.
void AddCornerArc(MeshBuildBuffer& buffer, const UIRVertex& first, const UIRVertex& second, Vector2f centre,
                  Vector2f radii, Vector2f apexOffset = Vector2f::kZero);

/// Remembers where a piece begins, to mirror it when it is complete.
class MirroredPiece
{
public:
    explicit MirroredPiece(MeshBuildBuffer& buffer)
        : m_Buffer(buffer), m_FirstVertex(buffer.vertices.size()), m_FirstIndex(buffer.indices.size())
    {
    }

    /// Mirrors the piece at the vertical line through the centre, at the horizontal one, or at both. Triangles still
    /// face the same side.
    void Mirror(Vector2f centre, bool isMirroredInX, bool isMirroredInY);

private:
    MeshBuildBuffer& m_Buffer;
    size_t m_FirstVertex;
    size_t m_FirstIndex;
};

/// Limits radii to half the rectangle.
void ClampRadii(CornerRadii& radii, const Rectf& rect);

inline bool IsTooSmall(const Rectf& rect)
{
    return !(rect.width >= kMinShapeSize && rect.height >= kMinShapeSize);
}

/// Builds a quarter for each corner, from the top left one clockwise: `build(corner)` writes the quarter at the top
/// left.
template <class Build>
void BuildQuarters(MeshBuildBuffer& buffer, const Rectf& rect, Build build)
{
    const Vector2f centre = rect.GetPosition() + rect.GetSize() * 0.5F;
    for (int corner = 0; corner < 4; ++corner)
    {
        MirroredPiece quarter(buffer);
        build(corner);
        quarter.Mirror(centre, corner == 1 || corner == 2, corner >= 2);
    }
}
