#pragma once

#include "Host/Gpu/Raster/PixelStage.h"

#include <algorithm>

namespace Host::Gpu
{
/// A vertex on the target: pixels to the right and down, and a depth.
struct ScreenVertex
{
    double x;
    double y;
    double z;
    double inverseW;
};

/// Tells where a fragment function finds its inputs among the results of the vertex function.
struct VaryingLinks
{
    const std::vector<Varying>* varyings; ///< the fragment function's
    std::vector<uint8_t> sources;         ///< for each of them
};

/// Mixes vertices by their weights at a place.
class VertexInterpolator : public Interpolator
{
protected:
    /// Flat values are the first vertex's, though it may have been cut away.
    VertexInterpolator(const VaryingLinks& links, const ShadedVertex& first) : m_Links(links), m_First(first) {}

    /// The weights are those on the screen.
    void Mix(Invocation& invocation, const ShadedVertex* const* vertices, const ScreenVertex* places,
             const double* weights, int count) const
    {
        double corrected[3];
        double w = 0;
        double z = 0;
        for (int i = 0; i < count; ++i)
        {
            corrected[i] = weights[i] * places[i].inverseW;
            w += corrected[i];
            z += weights[i] * places[i].z;
        }
        invocation.position[2] = float(z);
        invocation.position[3] = float(w);
        for (size_t k = 0; k < m_Links.sources.size(); ++k)
        {
            const uint8_t from = m_Links.sources[k];
            if ((*m_Links.varyings)[k].isFlat)
            {
                invocation.varyings[k] = m_First.varyings[from];
                continue;
            }
            Float4& to = invocation.varyings[k];
            for (int channel = 0; channel < 4; ++channel)
            {
                double sum = 0;
                for (int i = 0; i < count; ++i)
                    sum += corrected[i] * vertices[i]->varyings[from][channel];
                to[channel] = float(sum / w);
            }
        }
    }

private:
    const VaryingLinks& m_Links;
    const ShadedVertex& m_First;
};

/// Weighs each corner by the area that lies opposite to it.
class TriangleInterpolator final : public VertexInterpolator
{
public:
    TriangleInterpolator(const VaryingLinks& links, const ShadedVertex& first, const ShadedVertex* const* vertices,
                         const ScreenVertex* places)
        : VertexInterpolator(links, first)
        , m_Vertices(vertices)
        , m_Places(places)
        , m_Area((places[1].x - places[0].x) * (places[2].y - places[0].y) -
                 (places[2].x - places[0].x) * (places[1].y - places[0].y))
    {
    }

    double GetArea() const { return m_Area; }

    void GetWeights(double x, double y, double (&weights)[3]) const
    {
        const ScreenVertex* p = m_Places;
        weights[1] = ((x - p[0].x) * (p[2].y - p[0].y) - (p[2].x - p[0].x) * (y - p[0].y)) / m_Area;
        weights[2] = ((p[1].x - p[0].x) * (y - p[0].y) - (x - p[0].x) * (p[1].y - p[0].y)) / m_Area;
        weights[0] = 1 - weights[1] - weights[2];
    }

    double GetDepth(double x, double y) const
    {
        double weights[3];
        GetWeights(x, y, weights);
        return weights[0] * m_Places[0].z + weights[1] * m_Places[1].z + weights[2] * m_Places[2].z;
    }

    void Fill(Invocation& invocation, float x, float y) const override
    {
        double weights[3];
        GetWeights(x, y, weights);
        invocation.position = {x, y, 0, 0};
        Mix(invocation, m_Vertices, m_Places, weights, 3);
    }

private:
    const ShadedVertex* const* const m_Vertices;
    const ScreenVertex* const m_Places;
    const double m_Area; // twice, positive when the vertices go clockwise
};

/// Takes the place on the line that is nearest to the pixel.
class LineInterpolator final : public VertexInterpolator
{
public:
    LineInterpolator(const VaryingLinks& links, const ShadedVertex& first, const ShadedVertex* const* vertices,
                     const ScreenVertex* places)
        : VertexInterpolator(links, first), m_Vertices(vertices), m_Places(places)
    {
    }

    double GetPart(double x, double y) const
    {
        const double dx = m_Places[1].x - m_Places[0].x;
        const double dy = m_Places[1].y - m_Places[0].y;
        const double length = dx * dx + dy * dy;
        return length ? std::clamp(((x - m_Places[0].x) * dx + (y - m_Places[0].y) * dy) / length, 0.0, 1.0) : 0;
    }

    void Fill(Invocation& invocation, float x, float y) const override
    {
        const double part = GetPart(x, y);
        const double weights[] = {1 - part, part};
        invocation.position = {x, y, 0, 0};
        Mix(invocation, m_Vertices, m_Places, weights, 2);
    }

private:
    const ShadedVertex* const* const m_Vertices;
    const ScreenVertex* const m_Places;
};

/// One vertex for all pixels of a square, which learn where in it they are.
class PointInterpolator final : public VertexInterpolator
{
public:
    PointInterpolator(const VaryingLinks& links, const ShadedVertex& vertex, const ScreenVertex& place)
        : VertexInterpolator(links, vertex), m_Vertex(vertex), m_Place(place)
    {
    }

    void Fill(Invocation& invocation, float x, float y) const override
    {
        const ShadedVertex* vertex = &m_Vertex;
        const double weight = 1;
        invocation.position = {x, y, 0, 0};
        invocation.pointCoord = {float((x - m_Place.x) / m_Vertex.pointSize + 0.5),
                                 float((y - m_Place.y) / m_Vertex.pointSize + 0.5)};
        Mix(invocation, &vertex, &m_Place, &weight, 1);
    }

private:
    const ShadedVertex& m_Vertex;
    const ScreenVertex& m_Place;
};

} // namespace Host::Gpu
