#include "Host/Gpu/Raster/Rasterizer.h"

#include "Host/Gpu/Raster/PixelStage.h"

#include <algorithm>
#include <cmath>
#include <memory>

namespace Host::Gpu
{
namespace
{
/// A vertex on the target: pixels to the right and down, and a depth.
struct ScreenVertex
{
    double x;
    double y;
    double z;
    double inverseW;
};

/// Of each pixel or sample, in steps of a 256th pixel. Whole numbers leave no gap between neighbours.
struct SubpixelPoint
{
    int64_t x;
    int64_t y;
};
constexpr int64_t kSubpixels = 256;

/// Where samples lie in their pixel, in 16ths.
constexpr uint8_t kSamplePositions[][kMaxSamples][2] = {
    {{8, 8}},
    {{12, 12}, {4, 4}},
    {{6, 2}, {14, 6}, {2, 10}, {10, 14}},
    {{9, 5}, {7, 11}, {13, 9}, {5, 3}, {3, 13}, {1, 7}, {11, 15}, {15, 1}},
};
SubpixelPoint GetSamplePlace(uint32_t sampleCount, uint32_t sample)
{
    const auto& positions = kSamplePositions[sampleCount == 1 ? 0 : sampleCount == 2 ? 1 : sampleCount == 4 ? 2 : 3];
    return {positions[sample][0] * kSubpixels / 16, positions[sample][1] * kSubpixels / 16};
}

/// Mixes vertices by their weights at a place.
class VertexInterpolator : public Interpolator
{
public:
    VertexInterpolator(const CompiledFunction* fragment, const std::vector<uint8_t>& links)
        : m_Fragment(fragment), m_Links(links)
    {
    }

protected:
    /// The weights are those on the screen. Flat values come from the first vertex.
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
        for (size_t k = 0; k < m_Links.size(); ++k)
        {
            const uint8_t from = m_Links[k];
            if (m_Fragment->varyings[k].isFlat)
            {
                invocation.varyings[k] = vertices[0]->varyings[from];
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

    const CompiledFunction* const m_Fragment;
    const std::vector<uint8_t>& m_Links; // for each varying of the fragment function, which of the vertex function's
};

/// The scissor rectangle, and no more than the target.
struct Bounds
{
    int64_t left;
    int64_t top;
    int64_t right;
    int64_t bottom;
};

class TriangleInterpolator final : public VertexInterpolator
{
public:
    TriangleInterpolator(const VertexInterpolator& base, const ShadedVertex* const* vertices,
                         const ScreenVertex* places)
        : VertexInterpolator(base)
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

class LineInterpolator final : public VertexInterpolator
{
public:
    LineInterpolator(const VertexInterpolator& base, const ShadedVertex* const* vertices, const ScreenVertex* places)
        : VertexInterpolator(base), m_Vertices(vertices), m_Places(places)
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

class PointInterpolator final : public VertexInterpolator
{
public:
    PointInterpolator(const VertexInterpolator& base, const ShadedVertex& vertex, const ScreenVertex& place)
        : VertexInterpolator(base), m_Vertex(vertex), m_Place(place)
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

/// What one draw needs from its first to its last primitive.
class Primitives
{
public:
    explicit Primitives(GpuState& gpu)
        : m_Gpu(gpu)
        , m_Links(LinkVaryings(gpu.renderPipeline->GetDescriptor()))
        , m_Base(GetFragmentFunction(gpu.renderPipeline->GetDescriptor()), m_Links)
        , m_Bounds{int64_t(gpu.scissor.x), int64_t(gpu.scissor.y), int64_t(gpu.scissor.x + gpu.scissor.width),
                   int64_t(gpu.scissor.y + gpu.scissor.height)}
    {
    }

    void DrawPoint(const ShadedVertex& vertex);
    void DrawLine(const ShadedVertex& a, const ShadedVertex& b);
    void DrawTriangle(const ShadedVertex& a, const ShadedVertex& b, const ShadedVertex& c);

private:
    struct Base final : VertexInterpolator
    {
        using VertexInterpolator::VertexInterpolator;
        void Fill(Invocation&, float, float) const override {}
    };

    static const CompiledFunction* GetFragmentFunction(const RenderPipelineDescriptor& pipeline)
    {
        const Ref<Function>& function = pipeline.fragmentFunction;
        return function ? &static_cast<const SoftwareFunction&>(*function).compiled : nullptr;
    }
    static std::vector<uint8_t> LinkVaryings(const RenderPipelineDescriptor& pipeline);

    PixelStage& GetPixels(uint32_t layer);
    ScreenVertex Project(const Float4& position) const;
    /// What is before the eye's plane, behind the far one, or so far aside that numbers would overflow goes.
    std::vector<ShadedVertex> Clip(std::vector<ShadedVertex> polygon, bool isClosed) const;
    void FillTriangle(const ShadedVertex* const (&vertices)[3]);
    void FillLine(const ShadedVertex* const (&vertices)[2], bool isFrontFacing);
    double GetDepthBias(const TriangleInterpolator& triangle, const ScreenVertex (&places)[3]) const;
    float FinishDepth(double depth) const
    {
        const Viewport& viewport = m_Gpu.viewport;
        return float(
            std::clamp(depth, std::min(viewport.znear, viewport.zfar), std::max(viewport.znear, viewport.zfar)));
    }

    GpuState& m_Gpu;
    const std::vector<uint8_t> m_Links;
    const Base m_Base;
    const Bounds m_Bounds;
    std::vector<std::unique_ptr<PixelStage>> m_Pixels; // by layer, made when first drawn into
};

std::vector<uint8_t> Primitives::LinkVaryings(const RenderPipelineDescriptor& pipeline)
{
    std::vector<uint8_t> links;
    const auto& from = static_cast<const SoftwareFunction&>(*pipeline.vertexFunction).compiled.varyings;
    if (const CompiledFunction* fragment = GetFragmentFunction(pipeline))
        for (const Varying& varying : fragment->varyings)
        {
            const auto isSame = [&](const Varying& other) { return std::string_view(other.name) == varying.name; };
            links.push_back(std::ranges::find_if(from, isSame) - from.begin());
        }
    return links;
}

PixelStage& Primitives::GetPixels(uint32_t layer)
{
    layer = std::min(layer, std::max(m_Gpu.pass->renderTargetArrayLength, 1u) - 1);
    if (m_Pixels.size() <= layer)
        m_Pixels.resize(layer + 1);
    if (!m_Pixels[layer])
        m_Pixels[layer] = std::make_unique<PixelStage>(m_Gpu, layer);
    return *m_Pixels[layer];
}

ScreenVertex Primitives::Project(const Float4& position) const
{
    const Viewport& v = m_Gpu.viewport;
    const double w = position[3];
    return {v.originX + (position[0] / w + 1) / 2 * v.width, v.originY + (1 - position[1] / w) / 2 * v.height,
            v.znear + position[2] / w * (v.zfar - v.znear), 1 / w};
}

ShadedVertex Mix(const ShadedVertex& a, const ShadedVertex& b, float part)
{
    ShadedVertex mixed = a; // also what is flat
    for (int i = 0; i < 4; ++i)
        mixed.position[i] += (b.position[i] - a.position[i]) * part;
    for (size_t k = 0; k < mixed.varyings.size(); ++k)
        for (int i = 0; i < 4; ++i)
            mixed.varyings[k][i] += (b.varyings[k][i] - a.varyings[k][i]) * part;
    return mixed;
}

std::vector<ShadedVertex> Primitives::Clip(std::vector<ShadedVertex> polygon, bool isClosed) const
{
    constexpr float kAside = 100; // times the viewport
    constexpr float kNearest = 1e-6f;
    using Distance = float (*)(const Float4&);
    constexpr Distance kPlanes[] = {
        [](const Float4& p) { return p[3] - kNearest; },      [](const Float4& p) { return kAside * p[3] - p[0]; },
        [](const Float4& p) { return kAside * p[3] + p[0]; }, [](const Float4& p) { return kAside * p[3] - p[1]; },
        [](const Float4& p) { return kAside * p[3] + p[1]; }, [](const Float4& p) { return p[2]; },
        [](const Float4& p) { return p[3] - p[2]; },
    };
    const size_t planeCount = std::size(kPlanes) - (m_Gpu.depthClipMode == DepthClipMode::Clamp ? 2 : 0);
    for (size_t plane = 0; plane < planeCount && !polygon.empty(); ++plane)
    {
        const auto distance = [&](const ShadedVertex& vertex) { return kPlanes[plane](vertex.position); };
        const auto isInside = [&](const ShadedVertex& vertex) { return distance(vertex) >= 0; };
        if (std::ranges::all_of(polygon, isInside))
            continue;
        std::vector<ShadedVertex> inside;
        for (size_t i = 0; i < polygon.size(); ++i)
        {
            const ShadedVertex& a = polygon[i];
            const ShadedVertex& b = polygon[(i + 1) % polygon.size()];
            if (isInside(a))
                inside.push_back(a);
            if (isInside(a) != isInside(b) && (isClosed || i == 0))
                inside.push_back(Mix(a, b, distance(a) / (distance(a) - distance(b))));
        }
        polygon = std::move(inside);
    }
    return polygon;
}

void Primitives::DrawTriangle(const ShadedVertex& a, const ShadedVertex& b, const ShadedVertex& c)
{
    const std::vector<ShadedVertex> polygon = Clip({a, b, c}, true);
    for (size_t i = 2; i < polygon.size(); ++i)
        FillTriangle({&polygon[0], &polygon[i - 1], &polygon[i]});
}

double Primitives::GetDepthBias(const TriangleInterpolator& triangle, const ScreenVertex (&places)[3]) const
{
    if (!m_Gpu.depthBias && !m_Gpu.depthSlopeScale)
        return 0;
    double here[3];
    double right[3];
    double below[3];
    triangle.GetWeights(places[0].x, places[0].y, here);
    triangle.GetWeights(places[0].x + 1, places[0].y, right);
    triangle.GetWeights(places[0].x, places[0].y + 1, below);
    double slopeX = 0;
    double slopeY = 0;
    double largest = 0;
    for (int i = 0; i < 3; ++i)
    {
        slopeX += (right[i] - here[i]) * places[i].z;
        slopeY += (below[i] - here[i]) * places[i].z;
        largest = std::max(largest, std::abs(places[i].z));
    }
    // One step of the depth's format: floats have smaller ones near zero.
    const double step = m_Gpu.renderPipeline->GetDescriptor().depthAttachmentPixelFormat == PixelFormat::Depth16Unorm
                            ? 1 / 65535.0
                            : std::ldexp(1.0, largest > 0 ? std::ilogb(largest) - 23 : -149);
    const double bias = m_Gpu.depthBias * step + m_Gpu.depthSlopeScale * std::max(std::abs(slopeX), std::abs(slopeY));
    const double limit = m_Gpu.depthBiasClamp;
    return limit > 0 ? std::min(bias, limit) : limit < 0 ? std::max(bias, limit) : bias;
}

void Primitives::FillTriangle(const ShadedVertex* const (&vertices)[3])
{
    const ScreenVertex places[] = {Project(vertices[0]->position), Project(vertices[1]->position),
                                   Project(vertices[2]->position)};
    const TriangleInterpolator interpolator(m_Base, vertices, places);
    const bool isClockwise = interpolator.GetArea() > 0;
    const bool isFrontFacing = isClockwise == (m_Gpu.frontFacingWinding == Winding::Clockwise);
    if (interpolator.GetArea() == 0 || m_Gpu.cullMode == (isFrontFacing ? CullMode::Front : CullMode::Back))
        return;
    if (m_Gpu.fillMode == TriangleFillMode::Lines)
    {
        for (int i = 0; i < 3; ++i)
            FillLine({vertices[i], vertices[(i + 1) % 3]}, isFrontFacing);
        return;
    }

    // Clockwise from here on, so that the inside is to the right of each edge.
    SubpixelPoint corners[3];
    for (int i = 0; i < 3; ++i)
    {
        const ScreenVertex& place = places[isClockwise ? i : 2 - i];
        corners[i] = {std::llround(place.x * kSubpixels), std::llround(place.y * kSubpixels)};
    }
    const auto [left, right] = std::minmax({corners[0].x, corners[1].x, corners[2].x});
    const auto [top, bottom] = std::minmax({corners[0].y, corners[1].y, corners[2].y});
    /// A sample on an edge belongs to the triangle to its right, or below it.
    const auto covers = [&](const SubpixelPoint& p)
    {
        for (int i = 0; i < 3; ++i)
        {
            const SubpixelPoint& a = corners[i];
            const SubpixelPoint& b = corners[(i + 1) % 3];
            const int64_t side = (b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x);
            if (side < 0 || (side == 0 && !(b.y < a.y || (b.y == a.y && b.x > a.x))))
                return false;
        }
        return true;
    };

    PixelStage& pixels = GetPixels(vertices[0]->layer);
    const uint32_t samples = pixels.GetSampleCount();
    const double bias = GetDepthBias(interpolator, places);
    for (int64_t y = std::max(top / kSubpixels, m_Bounds.top); y < std::min(bottom / kSubpixels + 1, m_Bounds.bottom);
         ++y)
        for (int64_t x = std::max(left / kSubpixels, m_Bounds.left);
             x < std::min(right / kSubpixels + 1, m_Bounds.right); ++x)
        {
            Fragment fragment = {uint32_t(x), uint32_t(y), 0, {}};
            for (uint32_t i = 0; i < samples; ++i)
            {
                const SubpixelPoint inPixel = GetSamplePlace(samples, i);
                if (!covers({x * kSubpixels + inPixel.x, y * kSubpixels + inPixel.y}))
                    continue;
                double weights[3];
                interpolator.GetWeights(x + double(inPixel.x) / kSubpixels, y + double(inPixel.y) / kSubpixels,
                                        weights);
                fragment.coverage |= 1u << i;
                fragment.depths[i] =
                    FinishDepth(weights[0] * places[0].z + weights[1] * places[1].z + weights[2] * places[2].z + bias);
            }
            if (fragment.coverage)
                pixels.Draw(fragment, interpolator, isFrontFacing);
        }
}

void Primitives::DrawLine(const ShadedVertex& a, const ShadedVertex& b)
{
    const std::vector<ShadedVertex> line = Clip({a, b}, false);
    if (line.size() == 2)
        FillLine({&line[0], &line[1]}, true);
}

/// One pixel for each step along the longer axis. The last one is the next line's.
void Primitives::FillLine(const ShadedVertex* const (&vertices)[2], bool isFrontFacing)
{
    const ScreenVertex places[] = {Project(vertices[0]->position), Project(vertices[1]->position)};
    const LineInterpolator interpolator(m_Base, vertices, places);
    PixelStage& pixels = GetPixels(vertices[0]->layer);
    const double dx = places[1].x - places[0].x;
    const double dy = places[1].y - places[0].y;
    const bool isFlat = std::abs(dx) >= std::abs(dy);
    const double length = isFlat ? dx : dy;
    const double begin = isFlat ? places[0].x : places[0].y;
    const int64_t low = isFlat ? m_Bounds.left : m_Bounds.top;
    const int64_t high = isFlat ? m_Bounds.right : m_Bounds.bottom;
    // The pixels whose middle lies between the ends.
    const int64_t first = std::max<int64_t>(std::ceil(std::min(begin, begin + length) - 0.5), low);
    const int64_t last = std::min<int64_t>(std::ceil(std::max(begin, begin + length) - 0.5), high);
    for (int64_t step = first; step < last; ++step)
    {
        const double part = (step + 0.5 - begin) / length;
        const auto other = int64_t(std::floor(isFlat ? places[0].y + dy * part : places[0].x + dx * part));
        const int64_t x = isFlat ? step : other;
        const int64_t y = isFlat ? other : step;
        if (x < m_Bounds.left || x >= m_Bounds.right || y < m_Bounds.top || y >= m_Bounds.bottom)
            continue;
        Fragment fragment = {uint32_t(x), uint32_t(y), (1u << pixels.GetSampleCount()) - 1, {}};
        fragment.depths.fill(FinishDepth(places[0].z + (places[1].z - places[0].z) * part));
        pixels.Draw(fragment, interpolator, isFrontFacing);
    }
}

void Primitives::DrawPoint(const ShadedVertex& vertex)
{
    if (Clip({vertex}, false).empty())
        return;
    const ScreenVertex place = Project(vertex.position);
    const PointInterpolator interpolator(m_Base, vertex, place);
    PixelStage& pixels = GetPixels(vertex.layer);
    const double half = std::clamp(vertex.pointSize, 1.0f, 511.0f) / 2;
    const auto first = [](double edge, int64_t bound) { return std::max<int64_t>(std::ceil(edge - 0.5), bound); };
    const auto end = [](double edge, int64_t bound) { return std::min<int64_t>(std::ceil(edge - 0.5), bound); };
    for (int64_t y = first(place.y - half, m_Bounds.top); y < end(place.y + half, m_Bounds.bottom); ++y)
        for (int64_t x = first(place.x - half, m_Bounds.left); x < end(place.x + half, m_Bounds.right); ++x)
        {
            Fragment fragment = {uint32_t(x), uint32_t(y), (1u << pixels.GetSampleCount()) - 1, {}};
            fragment.depths.fill(FinishDepth(place.z));
            pixels.Draw(fragment, interpolator, true);
        }
}
} // namespace

void Draw(GpuState& gpu, const DrawCall& call)
{
    VertexStage vertices(gpu, call);
    Primitives primitives(gpu);
    const bool isDrawn = gpu.renderPipeline->GetDescriptor().isRasterizationEnabled;
    for (uint32_t instance = 0; instance < call.instances; ++instance)
    {
        vertices.BeginInstance(instance);
        for (uint32_t i = 0; i < call.count; ++i)
        {
            const ShadedVertex& vertex = vertices.Get(i);
            const bool isOdd = i & 1;
            if (!isDrawn)
                continue;
            switch (call.type)
            {
            case PrimitiveType::Point:
                primitives.DrawPoint(vertex);
                break;
            case PrimitiveType::Line:
                if (isOdd)
                    primitives.DrawLine(vertices.Get(i - 1), vertex);
                break;
            case PrimitiveType::LineStrip:
                if (i)
                    primitives.DrawLine(vertices.Get(i - 1), vertex);
                break;
            case PrimitiveType::Triangle:
                if (i % 3 == 2)
                    primitives.DrawTriangle(vertices.Get(i - 2), vertices.Get(i - 1), vertex);
                break;
            case PrimitiveType::TriangleStrip: // every other one goes round the other way
                if (i >= 2)
                    primitives.DrawTriangle(vertices.Get(i - 2), isOdd ? vertex : vertices.Get(i - 1),
                                            isOdd ? vertices.Get(i - 1) : vertex);
                break;
            }
        }
    }
}
} // namespace Host::Gpu
