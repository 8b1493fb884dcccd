#include "Modules/UIToolkit/Shapes/ShapePieces.h"

#include <algorithm>
#include <cmath>

static float GetLength(Vector2f v)
{
    return std::sqrt(v.x * v.x + v.y * v.y);
}

QuadCorners GetQuadCorners(const Rectf& rect)
{
    return {Vector2f(rect.x, rect.GetBottom()), rect.GetPosition(), Vector2f(rect.GetRight(), rect.y),
            Vector2f(rect.GetRight(), rect.GetBottom())};
}

UIRVertex MakeShapeVertex(const ColorRGBAf& color, const ShapeIds& ids, float depth)
{
    UIRVertex vertex{};
    vertex.position = Vector3f(0.0F, 0.0F, depth);
    vertex.tint = ColorRGBA32(color);
    vertex.ids[UIRVertex::kShapeId] = ids.id;
    vertex.flags[UIRVertex::kHasShapeIds] = ids.isSet != 0;
    vertex.pageIds[UIRVertex::kFirstShapePageId] = ids.firstPageId;
    vertex.pageIds[UIRVertex::kSecondShapePageId] = ids.secondPageId;
    return vertex;
}

UIRVertex& WriteShapeVertex(MeshBuildBuffer& buffer, const UIRVertex& style, Vector2f position)
{
    UIRVertex& vertex = buffer.WriteVertex(style);
    vertex.position.x = position.x;
    vertex.position.y = position.y;
    return vertex;
}

void WriteArcVertex(MeshBuildBuffer& buffer, const UIRVertex& style, Vector2f position, Vector2f outerArc,
                    Vector2f innerArc)
{
    UIRVertex& vertex = WriteShapeVertex(buffer, style, position);
    vertex.flags[UIRVertex::kHasArcs] = 1;
    vertex.outerArc = outerArc;
    vertex.innerArc = innerArc;
}

void AddAntiAliasedQuad(MeshBuildBuffer& buffer, const UIRVertex& style, const Rectf& rect, uint32_t edges)
{
    if (IsTooSmall(rect))
        return;
    if (edges == 0)
        AddPlainQuad(buffer, style, rect);
    else if ((edges & (edges - 1)) == 0)
        AddQuadWithOneAAEdge(buffer, style, rect, QuadEdges(edges));
    else if (edges == kAllEdges && std::max(rect.width / rect.height, rect.height / rect.width) > 2.0F)
        AddElongatedAAQuad(buffer, style, rect);
    else
        AddAntiAliasedFan(buffer, style, GetQuadCorners(rect), edges);
}

void AddAntiAliasedFan(MeshBuildBuffer& buffer, const UIRVertex& style, const QuadCorners& corners, uint32_t edges)
{
    const Vector2f centre = (corners[0] + corners[1] + corners[2] + corners[3]) * 0.25F;
    for (int edge = 0; edge < 4; ++edge)
    {
        const size_t base = buffer.vertices.size();
        const Vector2f from = corners[edge];
        const Vector2f to = corners[(edge + 1) % 4];
        if (edges & 1U << edge)
        {
            // Both ends move by the same factor: the edge stays parallel, and the arc's length is 1 all along it.
            const float arc = 1.0F + kEdgeMargin / std::min(GetLength(from - centre), GetLength(to - centre));
            WriteArcVertex(buffer, style, centre + (from - centre) * arc, Vector2f(arc, 0.0F));
            WriteArcVertex(buffer, style, centre + (to - centre) * arc, Vector2f(arc, 0.0F));
            WriteArcVertex(buffer, style, centre, Vector2f::kZero);
        }
        else
        {
            WriteShapeVertex(buffer, style, from);
            WriteShapeVertex(buffer, style, to);
            WriteShapeVertex(buffer, style, centre);
        }
        buffer.WriteTriangle(base, base + 1, base + 2);
    }
}

void AddPlainQuad(MeshBuildBuffer& buffer, const UIRVertex& style, const Rectf& rect)
{
    const size_t base = buffer.vertices.size();
    const QuadCorners corners = GetQuadCorners(rect);
    for (const int corner : {1, 2, 0, 3})
        WriteShapeVertex(buffer, style, corners[corner]);
    buffer.WriteTriangle(base, base + 1, base + 2);
    buffer.WriteTriangle(base + 3, base + 2, base + 1);
}

void AddQuadWithOneAAEdge(MeshBuildBuffer& buffer, const UIRVertex& style, const Rectf& rect, QuadEdges edge)
{
    if (IsTooSmall(rect))
        return;
    const size_t base = buffer.vertices.size();
    const float left = rect.x - (edge == kLeftEdge ? kEdgeMargin : 0.0F);
    const float top = rect.y - (edge == kTopEdge ? kEdgeMargin : 0.0F);
    const float right = rect.GetRight() + (edge == kRightEdge ? kEdgeMargin : 0.0F);
    const float bottom = rect.GetBottom() + (edge == kBottomEdge ? kEdgeMargin : 0.0F);
    const Vector2f arc = edge & (kLeftEdge | kRightEdge) ? Vector2f((rect.width + kEdgeMargin) / rect.width, 0.0F)
                                                         : Vector2f(0.0F, (rect.height + kEdgeMargin) / rect.height);
    const auto write = [&](float x, float y, uint32_t itsEdges)
    { WriteArcVertex(buffer, style, Vector2f(x, y), edge & itsEdges ? arc : Vector2f::kZero); };
    write(left, top, kLeftEdge | kTopEdge);
    write(right, top, kRightEdge | kTopEdge);
    write(right, bottom, kRightEdge | kBottomEdge);
    write(left, bottom, kLeftEdge | kBottomEdge);
    buffer.WriteTriangle(base, base + 1, base + 2);
    buffer.WriteTriangle(base, base + 2, base + 3);
}

void AddElongatedAAQuad(MeshBuildBuffer& buffer, const UIRVertex& style, const Rectf& rect)
{
    // The middle line is as far from the ends as from the long sides: lengths of arcs tell the way to the next edge.
    const size_t base = buffer.vertices.size();
    const float inset = std::min(rect.width, rect.height) * 0.5F;
    const Vector2f outer(0.0F, (inset + kEdgeMargin) / inset);
    const float left = rect.x - kEdgeMargin;
    const float top = rect.y - kEdgeMargin;
    const float right = rect.GetRight() + kEdgeMargin;
    const float bottom = rect.GetBottom() + kEdgeMargin;
    const Vector2f centre = rect.GetPosition() + rect.GetSize() * 0.5F;
    if (rect.width >= rect.height)
    {
        WriteArcVertex(buffer, style, Vector2f(left, top), outer);
        WriteArcVertex(buffer, style, Vector2f(right, top), outer);
        WriteArcVertex(buffer, style, Vector2f(rect.x + inset, centre.y), Vector2f::kZero);
        WriteArcVertex(buffer, style, Vector2f(rect.GetRight() - inset, centre.y), Vector2f::kZero);
        WriteArcVertex(buffer, style, Vector2f(left, bottom), outer);
    }
    else
    {
        WriteArcVertex(buffer, style, Vector2f(right, top), outer);
        WriteArcVertex(buffer, style, Vector2f(right, bottom), outer);
        WriteArcVertex(buffer, style, Vector2f(centre.x, rect.y + inset), Vector2f::kZero);
        WriteArcVertex(buffer, style, Vector2f(centre.x, rect.GetBottom() - inset), Vector2f::kZero);
        WriteArcVertex(buffer, style, Vector2f(left, top), outer);
    }
    WriteArcVertex(buffer, style, Vector2f(rect.width >= rect.height ? right : left, bottom), outer);
    buffer.WriteTriangle(base, base + 1, base + 2);
    buffer.WriteTriangle(base + 2, base + 1, base + 3);
    buffer.WriteTriangle(base + 4, base + 2, base + 5);
    buffer.WriteTriangle(base + 2, base + 3, base + 5);
    buffer.WriteTriangle(base + 2, base + 4, base);
    buffer.WriteTriangle(base + 3, base + 1, base + 5);
}

void AddCornerArc(MeshBuildBuffer& buffer, const UIRVertex& first, const UIRVertex& second, Vector2f centre,
                  Vector2f radii, Vector2f apexOffset)
{
    const size_t base = buffer.vertices.size();
    const Vector2f apex = centre + apexOffset;
    const Vector2f corner = centre - radii - Vector2f(kEdgeMargin, kEdgeMargin);
    Vector2f left(corner.x, centre.y);
    Vector2f top(centre.x, corner.y);
    // The sides still go through the ends of the arc.
    left.y -= apexOffset.y / radii.x * kEdgeMargin;
    top.x -= apexOffset.x / radii.y * kEdgeMargin;

    const auto write = [&](const UIRVertex& style, Vector2f position)
    {
        const Vector2f ray = centre - position;
        WriteArcVertex(buffer, style, position, Vector2f(ray.x / radii.x, ray.y / radii.y));
    };
    write(first, apex);
    write(first, left);
    write(first, corner);
    write(second, corner);
    write(second, top);
    write(second, apex);
    buffer.WriteTriangle(base, base + 1, base + 2);
    buffer.WriteTriangle(base + 3, base + 4, base + 5);
}

void MirroredPiece::Mirror(Vector2f centre, bool isMirroredInX, bool isMirroredInY)
{
    for (UIRVertex* vertex = m_Buffer.vertices.begin() + m_FirstVertex; vertex != m_Buffer.vertices.end(); ++vertex)
    {
        if (isMirroredInX)
            vertex->position.x = 2.0F * centre.x - vertex->position.x;
        if (isMirroredInY)
            vertex->position.y = 2.0F * centre.y - vertex->position.y;
    }
    if (isMirroredInX != isMirroredInY)
        for (size_t i = m_FirstIndex; i < m_Buffer.indices.size(); i += 3)
            std::swap(m_Buffer.indices[i], m_Buffer.indices[i + 1]);
}

void ClampRadii(CornerRadii& radii, const Rectf& rect)
{
    for (Vector2f& radius : radii)
        radius = Vector2f(std::min(radius.x, rect.width * 0.5F), std::min(radius.y, rect.height * 0.5F));
}
