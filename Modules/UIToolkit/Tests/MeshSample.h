/*
 * Paints a mesh at a single point on the CPU, so that tests can ask what is drawn there without a
 * device. Look takes the triangles in index order and weighs the point against their corners;
 * where the arcs don't cut it away, the triangle adds to the count and replaces colour and uv, so
 * the last one wins.
 */
#pragma once

#include "Modules/UIToolkit/Shapes/MeshBuildBuffer.h"

#include <cmath>

/// The colour that the toolkit's shader would draw at a point.
struct Sample
{
    int count = 0; ///< how often it is painted
    ColorRGBA32 tint{0, 0, 0, 0};
    Vector2f uv{0.0F, 0.0F};
};

inline Sample Look(const MeshWriteData& mesh, float x, float y)
{
    Sample sample;
    for (uint32_t i = 0; i + 2 < mesh.indexCount; i += 3)
    {
        const UIRVertex& a = mesh.vertices[mesh.indices[i]];
        const UIRVertex& b = mesh.vertices[mesh.indices[i + 1]];
        const UIRVertex& c = mesh.vertices[mesh.indices[i + 2]];
        const auto cross = [](double ux, double uy, double vx, double vy) { return ux * vy - uy * vx; };
        const double abx = b.position.x - a.position.x, aby = b.position.y - a.position.y;
        const double acx = c.position.x - a.position.x, acy = c.position.y - a.position.y;
        // Signed, so that the weights come out alike for both windings.
        const double area = cross(abx, aby, acx, acy);
        const double wb = cross(x - a.position.x, y - a.position.y, acx, acy) / area;
        const double wc = cross(abx, aby, x - a.position.x, y - a.position.y) / area;
        // Negated so that a triangle without area, whose weights are NaN or infinite, is skipped
        // too. A point on the edge between b and c doesn't count.
        if (!(wb >= 0 && wc >= 0 && wb + wc < 1))
            continue;
        const auto mix = [&](Vector2f UIRVertex::*field)
        { return a.*field * float(1 - wb - wc) + b.*field * float(wb) + c.*field * float(wc); };
        const auto length = [](Vector2f v) { return std::hypot(v.x, v.y); };
        const Vector2f outerArc = mix(&UIRVertex::outerArc);
        const bool isOutside = outerArc.x > -9999.0F && length(outerArc) > 1.0F; // else there is no outer arc
        if (a.flags[2] && (isOutside || length(mix(&UIRVertex::innerArc)) < 1.0F))
            continue;
        ++sample.count;
        sample.tint = a.tint;
        sample.uv = mix(&UIRVertex::uv);
    }
    return sample;
}
