#include "Host/Gpu/Raster/Rasterizer.h"

#include "Host/Gpu/Raster/Interpolators.h"
#include "Host/Gpu/Raster/PatchStage.h"
#include "Host/Gpu/Raster/RowThreads.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <memory>

namespace Host::Gpu
{
namespace
{
/// The place of a pixel or a sample, in steps of a 256th pixel. Whole numbers leave no gap between neighbouring
/// triangles.
struct SubpixelPoint
{
    int64_t x;
    int64_t y;
};
constexpr int64_t kSubpixels = 256;

/// The places of the samples in their pixel, in 16ths.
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

/// The scissor rectangle, and no more than the target.
struct Bounds
{
    int64_t left;
    int64_t top;
    int64_t right;
    int64_t bottom;
};

/// The outline of a triangle. Each sample belongs to one of the triangles that meet there.
class TriangleEdges
{
public:
    TriangleEdges(const ScreenVertex (&places)[3], bool isClockwise)
    {
        for (int i = 0; i < 3; ++i)
        {
            const ScreenVertex& place = places[isClockwise ? i : 2 - i]; // the inside is to the right of each edge
            m_Corners[i] = {std::llround(place.x * kSubpixels), std::llround(place.y * kSubpixels)};
        }
    }

    /// A sample on an edge is the triangle's to its right, or the one below.
    bool Covers(const SubpixelPoint& p) const
    {
        for (int i = 0; i < 3; ++i)
        {
            const SubpixelPoint& a = m_Corners[i];
            const SubpixelPoint& b = m_Corners[(i + 1) % 3];
            const int64_t side = (b.x - a.x) * (p.y - a.y) - (b.y - a.y) * (p.x - a.x);
            if (side < 0 || (side == 0 && !(b.y < a.y || (b.y == a.y && b.x > a.x))))
                return false;
        }
        return true;
    }

    /// The pixels that it may reach.
    Bounds GetPixels(const Bounds& within) const
    {
        const auto [left, right] = std::minmax({m_Corners[0].x, m_Corners[1].x, m_Corners[2].x});
        const auto [top, bottom] = std::minmax({m_Corners[0].y, m_Corners[1].y, m_Corners[2].y});
        return {std::max(left / kSubpixels, within.left), std::max(top / kSubpixels, within.top),
                std::min(right / kSubpixels + 1, within.right), std::min(bottom / kSubpixels + 1, within.bottom)};
    }

private:
    SubpixelPoint m_Corners[3];
};

/// The state of a draw from its first to its last primitive.
class Primitives
{
public:
    explicit Primitives(GpuState& gpu)
        : m_Gpu(gpu), m_Links(LinkVaryings(gpu.renderPipeline->GetDescriptor())), m_Bounds(FindBounds(gpu))
    {
    }

    void DrawPoint(const ShadedVertex& vertex);
    void DrawLine(const ShadedVertex& a, const ShadedVertex& b);
    void DrawTriangle(const ShadedVertex& a, const ShadedVertex& b, const ShadedVertex& c);

private:
    static Bounds FindBounds(const GpuState& gpu);
    static VaryingLinks LinkVaryings(const RenderPipelineDescriptor& pipeline);

    uint32_t ClampLayer(uint32_t layer) const
    {
        return std::min(layer, std::max(m_Gpu.pass->renderTargetArrayLength, 1u) - 1);
    }
    PixelStage& GetPixels(uint32_t layer);
    ScreenVertex Project(const Float4& position) const;
    /// Cuts off what is before the eye's plane, behind the far one, or so far aside that numbers would overflow.
    std::vector<ShadedVertex> Clip(std::vector<ShadedVertex> polygon, bool isClosed) const;
    void FillTriangle(const ShadedVertex* const (&vertices)[3], const ShadedVertex& first);
    /// Calls the function for each row, on several threads when there are many pixels.
    template <class Function>
    void DrawRows(const Bounds& bounds, uint32_t layer, const Function& drawRow);
    void FillLine(const ShadedVertex* const (&vertices)[2], const ShadedVertex& first, bool isFrontFacing);
    double GetDepthBias(const TriangleInterpolator& triangle, const ScreenVertex (&places)[3]) const;
    float FinishDepth(double depth) const
    {
        const Viewport& viewport = m_Gpu.viewport;
        return float(
            std::clamp(depth, std::min(viewport.znear, viewport.zfar), std::max(viewport.znear, viewport.zfar)));
    }

    GpuState& m_Gpu;
    const VaryingLinks m_Links;
    const Bounds m_Bounds;
    std::vector<std::unique_ptr<PixelStage>> m_Pixels; // by layer, made when first drawn into
};

/// Nothing is drawn beside the viewport, whatever the scissors leave.
Bounds Primitives::FindBounds(const GpuState& gpu)
{
    const Viewport& v = gpu.viewport;
    const auto& scissor = gpu.scissor;
    const auto first = [](double edge) { return int64_t(std::ceil(edge - 0.5)); };
    return {std::max<int64_t>(scissor.x, first(v.originX)), std::max<int64_t>(scissor.y, first(v.originY)),
            std::min<int64_t>(scissor.x + scissor.width, first(v.originX + v.width)),
            std::min<int64_t>(scissor.y + scissor.height, first(v.originY + v.height))};
}

VaryingLinks Primitives::LinkVaryings(const RenderPipelineDescriptor& pipeline)
{
    VaryingLinks links = {};
    if (!pipeline.fragmentFunction)
        return links;
    const auto& from = static_cast<const SoftwareFunction&>(*pipeline.vertexFunction).compiled.varyings;
    links.varyings = &static_cast<const SoftwareFunction&>(*pipeline.fragmentFunction).compiled.varyings;
    for (const Varying& varying : *links.varyings)
    {
        const auto isSame = [&](const Varying& other) { return std::string_view(other.name) == varying.name; };
        links.sources.push_back(std::ranges::find_if(from, isSame) - from.begin());
    }
    return links;
}

PixelStage& Primitives::GetPixels(uint32_t layer)
{
    layer = ClampLayer(layer);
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
    ShadedVertex mixed = a;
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
    constexpr float kNearest = 1e-6F;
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
        FillTriangle({&polygon[0], &polygon[i - 1], &polygon[i]}, a);
}

double Primitives::GetDepthBias(const TriangleInterpolator& triangle, const ScreenVertex (&places)[3]) const
{
    if (!m_Gpu.depthBias && !m_Gpu.depthSlopeScale)
        return 0;
    const ScreenVertex& at = places[0];
    const double slopeX = std::abs(triangle.GetDepth(at.x + 1, at.y) - at.z);
    const double slopeY = std::abs(triangle.GetDepth(at.x, at.y + 1) - at.z);
    const double largest = std::max({std::abs(at.z), std::abs(places[1].z), std::abs(places[2].z)});
    // One step of the depth's format: floats have smaller ones near zero.
    const double step = m_Gpu.renderPipeline->GetDescriptor().depthAttachmentPixelFormat == PixelFormat::Depth16Unorm
                            ? 1 / 65535.0
                            : std::ldexp(1.0, largest > 0 ? std::ilogb(largest) - 23 : -149);
    const double bias = m_Gpu.depthBias * step + m_Gpu.depthSlopeScale * std::max(slopeX, slopeY);
    const double limit = m_Gpu.depthBiasClamp;
    return limit > 0 ? std::min(bias, limit) : limit < 0 ? std::max(bias, limit) : bias;
}

void Primitives::FillTriangle(const ShadedVertex* const (&vertices)[3], const ShadedVertex& first)
{
    const ScreenVertex places[] = {Project(vertices[0]->position), Project(vertices[1]->position),
                                   Project(vertices[2]->position)};
    const TriangleInterpolator interpolator(m_Links, first, vertices, places);
    const bool isClockwise = interpolator.GetArea() > 0;
    const bool isFrontFacing = isClockwise == (m_Gpu.frontFacingWinding == Winding::Clockwise);
    if (interpolator.GetArea() == 0 || m_Gpu.cullMode == (isFrontFacing ? CullMode::Front : CullMode::Back))
        return;
    if (m_Gpu.fillMode == TriangleFillMode::Lines)
    {
        for (int i = 0; i < 3; ++i)
            FillLine({vertices[i], vertices[(i + 1) % 3]}, first, isFrontFacing);
        return;
    }

    const TriangleEdges edges(places, isClockwise);
    const Bounds bounds = edges.GetPixels(m_Bounds);
    const uint32_t samples = m_Gpu.renderPipeline->GetDescriptor().sampleCount;
    const double bias = GetDepthBias(interpolator, places);
    DrawRows(bounds, first.layer,
             [&](PixelStage& pixels, int64_t y)
             {
                 for (int64_t x = bounds.left; x < bounds.right; ++x)
                 {
                     Fragment fragment = {uint32_t(x), uint32_t(y), 0, {}};
                     for (uint32_t i = 0; i < samples; ++i)
                     {
                         const SubpixelPoint inPixel = GetSamplePlace(samples, i);
                         const SubpixelPoint place = {x * kSubpixels + inPixel.x, y * kSubpixels + inPixel.y};
                         if (!edges.Covers(place))
                             continue;
                         fragment.coverage |= 1u << i;
                         fragment.depths[i] = FinishDepth(
                             bias + interpolator.GetDepth(double(place.x) / kSubpixels, double(place.y) / kSubpixels));
                     }
                     if (fragment.coverage)
                         pixels.Draw(fragment, interpolator, isFrontFacing);
                 }
             });
}

template <class Function>
void Primitives::DrawRows(const Bounds& bounds, uint32_t layer, const Function& drawRow)
{
    constexpr int64_t kWorthThreads = 1 << 16; // pixels
    if ((bounds.bottom - bounds.top) * (bounds.right - bounds.left) < kWorthThreads)
    {
        for (int64_t y = bounds.top; y < bounds.bottom; ++y)
            drawRow(GetPixels(layer), y);
        return;
    }
    std::atomic<int64_t> next = bounds.top;
    RowThreads::Get().Run(
        [&]
        {
            int64_t y = next++;
            if (y >= bounds.bottom)
                return;
            for (PixelStage pixels(m_Gpu, ClampLayer(layer)); y < bounds.bottom; y = next++)
                drawRow(pixels, y);
        });
}

void Primitives::DrawLine(const ShadedVertex& a, const ShadedVertex& b)
{
    const std::vector<ShadedVertex> line = Clip({a, b}, false);
    if (line.size() == 2)
        FillLine({&line[0], &line[1]}, a, true);
}

/// One pixel for each step along the longer axis. The last one is the next line's.
void Primitives::FillLine(const ShadedVertex* const (&vertices)[2], const ShadedVertex& first, bool isFrontFacing)
{
    const ScreenVertex places[] = {Project(vertices[0]->position), Project(vertices[1]->position)};
    const LineInterpolator interpolator(m_Links, first, vertices, places);
    PixelStage& pixels = GetPixels(first.layer);
    const double dx = places[1].x - places[0].x;
    const double dy = places[1].y - places[0].y;
    const bool isFlat = std::abs(dx) >= std::abs(dy);
    const double length = isFlat ? dx : dy;
    const double begin = isFlat ? places[0].x : places[0].y;
    const int64_t low = isFlat ? m_Bounds.left : m_Bounds.top;
    const int64_t high = isFlat ? m_Bounds.right : m_Bounds.bottom;
    // The pixels whose middle lies between the ends.
    const int64_t from = std::max<int64_t>(std::ceil(std::min(begin, begin + length) - 0.5), low);
    const int64_t to = std::min<int64_t>(std::ceil(std::max(begin, begin + length) - 0.5), high);
    for (int64_t step = from; step < to; ++step)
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
    const PointInterpolator interpolator(m_Links, vertex, place);
    PixelStage& pixels = GetPixels(vertex.layer);
    const double half = std::clamp(vertex.pointSize, 1.0F, 511.0F) / 2;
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

static bool CheckBuffers(const GpuState& gpu)
{
    const RenderPipelineDescriptor& pipeline = gpu.renderPipeline->GetDescriptor();
    const auto check = [&](const Ref<Function>& function, Stage stage)
    {
        return !function ||
               static_cast<const SoftwareFunction&>(*function).compiled.CheckBuffers(gpu.bindings[size_t(stage)]);
    };
    return check(pipeline.vertexFunction, Stage::Vertex) && check(pipeline.fragmentFunction, Stage::Fragment);
}

void Draw(GpuState& gpu, const DrawCall& call)
{
    if (!CheckBuffers(gpu))
        return;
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

void DrawPatches(GpuState& gpu, const PatchCall& call)
{
    if (!CheckBuffers(gpu))
        return;
    PatchStage patches(gpu, call);
    Primitives primitives(gpu);
    for (uint32_t instance = 0; instance < call.instances; ++instance)
        for (uint32_t patch = 0; patch < call.count; ++patch)
        {
            const PatchStage::ShadedPatch shaded = patches.Shade(patch, instance);
            for (const auto& [a, b, c] : shaded.triangles)
                primitives.DrawTriangle(shaded.vertices[a], shaded.vertices[b], shaded.vertices[c]);
        }
}
} // namespace Host::Gpu
