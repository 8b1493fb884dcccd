// The line itself, and the triangles inside it.

#include "Modules/SpriteShape/SpriteShapeBuilder.h"
#include "Runtime/Math/Tesselator.h"

#include <algorithm>
#include <cmath>

// Each curve gets `detail` samples with both its ends, so the place where two curves meet is there
// twice. A detail of 4 gives t = 0, 1/3, 2/3 and 1. It must be at least 2, or t would be 0 / 0.
void SpriteShapeBuilder::Tessellate()
{
    const uint32_t count = m_Settings.detail;
    for (size_t i = 0; i + 1 < m_Points.size(); ++i)
    {
        Point& point = m_Points[i];
        const Point& next = m_Points[i + 1];
        const Vector2f handle = point.position + point.rightTangent, nextHandle = next.position + next.leftTangent;
        point.firstSample = uint32_t(m_Samples.size());
        for (uint32_t k = 0; k < count; ++k)
        {
            const float t = float(k) / float(count - 1), s = 1 - t;
            // A cubic Bézier curve. Its handles are stored relative to their points, while heights
            // simply change evenly with t.
            m_Samples.push_back(s * s * s * point.position + 3 * s * s * t * handle + 3 * s * t * t * nextHandle +
                                t * t * t * next.position);
            m_Heights.push_back(point.height + (next.height - point.height) * t);
        }
    }
    // One past the last sample, so that the last curve, too, ends where the next point begins.
    m_Points.back().firstSample = uint32_t(m_Samples.size());
}

void SpriteShapeBuilder::WriteFill()
{
    if (!m_Settings.isClosed || !m_Settings.hasFill)
        return;
    // Each point once.
    dynamic_array<Vector2f> line(kMemTempJobAlloc);
    // The last sample of a curve is the first of the next one, or of the whole line. With a detail
    // of 4, samples 3, 7, 11 and so on are left out.
    for (size_t i = 0; i < m_Samples.size(); ++i)
        if ((i + 1) % m_Settings.detail != 0)
            line.push_back(m_Samples[i]);

    constexpr float kFarthest = 1e15F; // products that overflow would crash the tesselator
    // How far the inside reaches below a strip that lies beside the line, as a part of that strip: if both ended there,
    // dots of the background would show between them.
    constexpr float kHidden = 1.0F / 256;
    dynamic_array<Vector2f> contour(kMemTempJobAlloc);
    for (size_t i = 0; i < line.size(); ++i)
    {
        // Each curve has left detail - 1 places in `line`: with a detail of 4, place 5 belongs to
        // curve 1.
        const Point& curve = m_Points[i / (m_Settings.detail - 1)];
        const ShapeSpriteInfo* const strip = curve.isDrawn ? &m_Edges[curve.sprite] : nullptr;
        const float offset =
            m_Settings.fillOffset * m_TallestEdge + (strip ? kHidden * (1 - strip->pivotY) * strip->size.y : 0);
        const Vector2f& previous = line[i > 0 ? i - 1 : line.size() - 1];
        const Vector2f& next = line[i + 1 < line.size() ? i + 1 : 0];
        // The sum of both unit directions, turned left, halves the angle between them, so a
        // positive offset moves the contour to the left of the line.
        const Vector2f out = TurnLeft(NormalizeSafe(line[i] - previous) + NormalizeSafe(next - line[i]));
        const Vector2f place = line[i] + offset * NormalizeSafe(out);
        // Written as a negation so that NaN ends up here too. One such place gives up the whole
        // inside.
        if (!(std::abs(place.x) <= kFarthest && std::abs(place.y) <= kFarthest))
            return;
        contour.push_back(place);
    }

    constexpr int kDimensions = 2, kCorners = 3;
    const Tesselator tesselator = MakeTesselator<kMemSprites>(contour.size());
    tessAddContour(tesselator.get(), kDimensions, contour.data(), sizeof(Vector2f), int(contour.size()));
    // With the nonzero rule, parts that the line goes around twice in the same direction are
    // filled as well.
    if (!tessTesselate(tesselator.get(), TESS_WINDING_NONZERO, TESS_POLYGONS, kCorners, kDimensions, nullptr))
        return;
    // Read from the tesselator and not from `contour`, since it adds vertices where the line
    // crosses itself.
    const auto* const places = reinterpret_cast<const Vector2f*>(tessGetVertices(tesselator.get()));
    const TESSindex* corners = tessGetElements(tesselator.get());
    for (int left = tessGetElementCount(tesselator.get()); left > 0; --left, corners += kCorners)
    {
        ShapeVertex vertices[kCorners];
        for (int i = 0; i < kCorners; ++i)
        {
            const Vector2f& place = places[corners[i]];
            // With plain axes, no origin and a fillSize of 2 by 2, the place (3, 1) gets (1.5,
            // 0.5): the texture repeats after each fillSize.
            const Vector2f onTexture =
                place.x * m_Settings.fillXAxis + place.y * m_Settings.fillYAxis + m_Settings.fillOrigin;
            vertices[i] = {Vector3f(place.x, place.y, 0),
                           {onTexture.x / m_Settings.fillSize.x, onTexture.y / m_Settings.fillSize.y}};
        }
        constexpr uint16_t kTriangle[] = {0, 1, 2};
        // Triangles share no vertices, so each one takes three from the limit that the corners and
        // strips have to share.
        AddTriangles(kFill, vertices, kTriangle);
    }
}
