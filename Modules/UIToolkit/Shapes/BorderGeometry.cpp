#include "Modules/UIToolkit/Shapes/ShapeGeometry.h"
#include "Modules/UIToolkit/Shapes/ShapePieces.h"

#include <algorithm>
#include <cmath>

namespace
{
/// A quarter of a border. It has a vertical side, which is the left one until the quarter is mirrored, and a horizontal
/// one above.
struct BorderQuadrant
{
    MeshBuildBuffer& buffer;
    UIRVertex vertical;
    UIRVertex horizontal;
    Vector2f widths; ///< x is that of the vertical side
    Vector2f radii;

    void Add(const Rectf& rect) const;

private:
    // Arcs of 1 lie on the outer and on the inner edge. Sides begin on the line from the corner to `mitre` further in.
    void AddVerticalSide(const Rectf& rect, float mitre) const;
    void AddHorizontalSide(const Rectf& rect, float mitre) const;
    void AddRingCorner(Vector2f centre) const;
    void AddMixedCorner(Vector2f corner) const;
};

void BorderQuadrant::Add(const Rectf& rect) const
{
    const bool hasVertical = widths.x > kMinShapeSize;
    const bool hasHorizontal = widths.y > kMinShapeSize;
    if (!hasVertical && !hasHorizontal)
        return;
    if (!(radii.x >= kMinShapeSize && radii.y >= kMinShapeSize))
    {
        if (hasVertical)
            AddVerticalSide(Rectf(rect.x, rect.y, widths.x, rect.height), widths.y);
        if (hasHorizontal)
            AddHorizontalSide(Rectf(rect.x, rect.y, rect.width, widths.y), widths.x);
        return;
    }

    const Vector2f corner = rect.GetPosition();
    const Vector2f inner = radii - widths;
    if (inner.x > kMinShapeSize && inner.y > kMinShapeSize)
        AddRingCorner(corner + radii);
    else if (std::abs(inner.x) <= kMinShapeSize && std::abs(inner.y) <= kMinShapeSize)
        AddCornerArc(buffer, vertical, horizontal, corner + radii, radii);
    else
        AddMixedCorner(corner);

    const Vector2f box(std::max(widths.x, radii.x), std::max(widths.y, radii.y));
    AddVerticalSide(Rectf(rect.x, rect.y + box.y, widths.x, rect.height - box.y), 0.0F);
    AddHorizontalSide(Rectf(rect.x + box.x, rect.y, rect.width - box.x, widths.y), 0.0F);
}

constexpr float kMitreMargin = kEdgeMargin * 1.4142F; // along the diagonal

/// How much of the margin fits: the inner end of a mitre stays in its quarter, beside the mirrored ones.
float GetFittingShare(float margin, float room)
{
    return margin > room ? std::max(room, 0.0F) / margin : 1.0F;
}

void BorderQuadrant::AddVerticalSide(const Rectf& rect, float mitre) const
{
    if (IsTooSmall(rect))
        return;
    const size_t base = buffer.vertices.size();
    const float width = rect.width;
    const Vector2f margin = Vector2f(width, mitre) * (kMitreMargin / std::sqrt(width * width + mitre * mitre));
    const float innerEnd = rect.GetRight() + kEdgeMargin;
    const float reach = width + 2.0F * kEdgeMargin;
    const auto write = [&](Vector2f position)
    {
        const float depth = innerEnd - position.x;
        WriteArcVertex(buffer, vertical, position, Vector2f(depth / (reach - kEdgeMargin), 0.0F),
                       Vector2f(depth / kEdgeMargin, 0.0F));
    };
    write(rect.GetPosition() - margin);
    write(Vector2f(rect.GetRight(), rect.y + mitre) + margin * GetFittingShare(margin.y, rect.height - mitre));
    write(Vector2f(innerEnd, rect.GetBottom()));
    write(Vector2f(rect.x - kEdgeMargin, rect.GetBottom()));
    buffer.WriteTriangle(base, base + 1, base + 3); // the second corner may point inwards
    buffer.WriteTriangle(base + 1, base + 2, base + 3);
}

void BorderQuadrant::AddHorizontalSide(const Rectf& rect, float mitre) const
{
    if (IsTooSmall(rect))
        return;
    const size_t base = buffer.vertices.size();
    const float height = rect.height;
    const Vector2f margin = Vector2f(mitre, height) * (kMitreMargin / std::sqrt(mitre * mitre + height * height));
    const float innerEnd = rect.GetBottom() + kEdgeMargin;
    const float reach = height + 2.0F * kEdgeMargin;
    const auto write = [&](Vector2f position)
    {
        const float depth = innerEnd - position.y;
        WriteArcVertex(buffer, horizontal, position, Vector2f(0.0F, depth / (reach - kEdgeMargin)),
                       Vector2f(0.0F, depth / kEdgeMargin));
    };
    write(rect.GetPosition() - margin);
    write(Vector2f(rect.GetRight(), rect.y - kEdgeMargin));
    write(Vector2f(rect.GetRight(), innerEnd));
    write(Vector2f(rect.x + mitre, rect.GetBottom()) + margin * GetFittingShare(margin.x, rect.width - mitre));
    buffer.WriteTriangle(base, base + 1, base + 3); // the last corner may point inwards
    buffer.WriteTriangle(base + 1, base + 2, base + 3);
}

/// Adds the corner of a ring. Both of its edges are ellipses.
void BorderQuadrant::AddRingCorner(Vector2f centre) const
{
    const size_t base = buffer.vertices.size();
    const Vector2f inner(radii.x / (radii.x - widths.x), radii.y / (radii.y - widths.y));
    const auto write = [&](const UIRVertex& style, float x, float y) // in radii
    {
        WriteArcVertex(buffer, style, centre - Vector2f(x * radii.x, y * radii.y), Vector2f(x, y),
                       Vector2f(x * inner.x, y * inner.y));
    };
    write(vertical, 0.0F, 0.0F);
    write(vertical, 1.0F, 0.0F);
    write(vertical, 1.0F, 1.0F);
    write(horizontal, 1.0F, 1.0F);
    write(horizontal, 0.0F, 1.0F);
    write(horizontal, 0.0F, 0.0F);
    buffer.WriteTriangle(base, base + 1, base + 2);
    buffer.WriteTriangle(base + 3, base + 4, base + 5);
}

/// A side is at least as wide as the corner is round, so the inner edge is square. The sides meet on the line to the
/// inner corner. Where it leaves the round part, that has its apex, and quads fill what is left on either side.
void BorderQuadrant::AddMixedCorner(Vector2f corner) const
{
    const Vector2f apex = widths.x * radii.y <= widths.y * radii.x ? Vector2f(widths.x * radii.y / widths.y, radii.y)
                                                                   : Vector2f(radii.x, widths.y * radii.x / widths.x);
    AddCornerArc(buffer, vertical, horizontal, corner + radii, radii, apex - radii);

    const auto addQuad = [&](const UIRVertex& style, QuadCorners quad, QuadEdges edge)
    {
        for (Vector2f& point : quad)
            point += corner;
        AddAntiAliasedFan(buffer, style, quad, edge);
    };
    const Vector2f leftEnd(0.0F, radii.y);
    const Vector2f topEnd(radii.x, 0.0F);
    if (widths.x > kMinShapeSize)
    {
        if (widths.y > radii.y + kMinShapeSize)
            addQuad(vertical, {Vector2f(0.0F, widths.y), leftEnd, apex, widths}, kLeftEdge);
        else if (apex.y < radii.y - kMinShapeSize)
            addQuad(vertical, {leftEnd, apex, widths, Vector2f(widths.x, radii.y)}, kRightEdge);
    }
    if (widths.y > kMinShapeSize)
    {
        if (widths.x > radii.x + kMinShapeSize)
            addQuad(horizontal, {apex, topEnd, Vector2f(widths.x, 0.0F), widths}, kTopEdge);
        else if (apex.x < radii.x - kMinShapeSize)
            addQuad(horizontal, {widths, apex, topEnd, Vector2f(radii.x, widths.y)}, kBottomEdge);
    }
}
} // namespace

void BorderGeometry(const BorderParams& params, MeshBuildBuffer& buffer, float depth)
{
    const Rectf& rect = params.rect;
    if (IsTooSmall(rect))
        return;
    CornerRadii radii = params.radii;
    ClampRadii(radii, rect);
    std::array<UIRVertex, 4> styles;
    std::array<float, 4> widths;
    for (int side = 0; side < 4; ++side)
    {
        const float half = (side % 2 == 0 ? rect.width : rect.height) * 0.5F;
        widths[side] = std::max(0.0F, std::min(params.widths[side], half));
        styles[side] = MakeShapeVertex(params.colors[side], params.ids[side], depth);
    }

    const Rectf quadrant(rect.x, rect.y, rect.width * 0.5F, rect.height * 0.5F);
    BuildQuarters(buffer, rect,
                  [&](int corner)
                  {
                      const int vertical = corner == 1 || corner == 2 ? 2 : 0;
                      const int horizontal = corner >= 2 ? 3 : 1;
                      BorderQuadrant{buffer, styles[vertical], styles[horizontal],
                                     Vector2f(widths[vertical], widths[horizontal]), radii[corner]}
                          .Add(quadrant);
                  });
}
