#include "Modules/UIToolkit/Shapes/ShapeGeometry.h"
#include "Modules/UIToolkit/Shapes/ShapePieces.h"

#include <algorithm>

static bool IsRound(Vector2f radius)
{
    return radius.x > kMinShapeSize && radius.y > kMinShapeSize;
}

static void AddRoundedQuadrant(MeshBuildBuffer& buffer, const UIRVertex& style, const Rectf& quadrant, Vector2f radius)
{
    if (!IsRound(radius))
    {
        AddAntiAliasedQuad(buffer, style, quadrant, kLeftEdge | kTopEdge);
        return;
    }
    const Vector2f centre = quadrant.GetPosition() + radius;
    AddCornerArc(buffer, style, style, centre, radius);
    AddQuadWithOneAAEdge(buffer, style, Rectf(centre.x, quadrant.y, quadrant.width - radius.x, quadrant.height),
                         kTopEdge);
    AddQuadWithOneAAEdge(buffer, style, Rectf(quadrant.x, centre.y, radius.x, quadrant.height - radius.y), kLeftEdge);
}

void RectGeometry(const RectParams& params, MeshBuildBuffer& buffer, bool isTextured, float depth)
{
    const Rectf& rect = params.rect;
    if (IsTooSmall(rect))
        return;
    const UIRVertex style = MakeShapeVertex(params.color, params.ids, depth);
    if (std::none_of(params.radii.begin(), params.radii.end(), &IsRound))
    {
        AddAntiAliasedQuad(buffer, style, rect, kAllEdges);
    }
    else
    {
        CornerRadii radii = params.radii;
        ClampRadii(radii, rect);
        const Rectf quadrant(rect.x, rect.y, rect.width * 0.5F, rect.height * 0.5F);
        BuildQuarters(buffer, rect, [&](int corner) { AddRoundedQuadrant(buffer, style, quadrant, radii[corner]); });
    }

    if (!isTextured)
        return;
    const Rectf& uv = params.uv;
    const Rectf& region = params.uvRegion;
    for (UIRVertex& vertex : buffer.vertices)
    {
        const float u = (vertex.position.x - rect.x) / rect.width * uv.width + uv.x;
        const float v = (1.0F - (vertex.position.y - rect.y) / rect.height) * uv.height + uv.y;
        vertex.uv = Vector2f(u * region.width + region.x, v * region.height + region.y);
    }
}
