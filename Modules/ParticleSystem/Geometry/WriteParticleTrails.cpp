/*
 * Turns the trails and ribbons of a particle system into line strip geometry. ParticleTrailSize
 * first counts how many vertices and indices may be needed; GenerateTrailGeometry then fills
 * buffers of that size through a TrailWriter. The writer collects the points of one strip at a
 * time, works out a width and a colour for each point, and has BuildLineStrip put the result
 * behind the strips before it. Counting and writing must agree on the points of a strip, since a
 * strip that no longer fits is left out. Indices left over at the end are set to zero.
 */
#include "Modules/ParticleSystem/Geometry/ParticleSystemGeometryJob.h"
#include "Modules/ParticleSystem/Geometry/ParticleTrailGeometry.h"
#include "Modules/ParticleSystem/MinMaxCurveEvaluator.h"
#include "Modules/ParticleSystem/ParticleSeedRandom.h"
#include "Runtime/Graphics/Lines/LineParameters.h"
#include "Runtime/Graphics/Lines/LineStripBuilder.h"
#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

/// The number of ribbons that join the particles of a system. Each ribbon joins every so manieth particle.
static size_t GetRibbonCount(const TrailModule& trail, size_t particleCount)
{
    // A negative setting counts as 0, and no ribbon is left without a particle: a setting of 8
    // with 5 particles gives 5.
    return std::min(size_t(std::max(trail.ribbonCount, 0)), particleCount);
}

ParticleTrailSize::ParticleTrailSize(const ParticleSystemGeometryJob& geometry)
{
    const TrailModule& trail = geometry.GetModules().trail;
    const ParticleBuffer& particles = geometry.GetParticles();
    if (!trail.enabled)
        return;
    LineParameters look(kMemTempAlloc);
    look.generateLightingData = trail.generateLightingData;
    const auto add = [&](size_t pointCount)
    {
        // A strip needs two points, so shorter ones add nothing to the counts. The size is still
        // taken for at least 2 points, which yields the vertex stride even if no strip is long
        // enough.
        const LineStripSize size(look, std::max<size_t>(pointCount, 2), false);
        vertexStride = size.vertexStride;
        vertexCount += pointCount < 2 ? 0 : size.vertexCount;
        indexCount += pointCount < 2 ? 0 : size.indexCount;
    };
    const size_t count = particles.GetCount();
    if (trail.mode == TrailModule::Mode::kPerParticle)
    {
        // One point more than is stored, as WriteTrails starts each trail at the particle itself.
        for (size_t i = 0; i < count && particles.hasTrails; ++i)
            add(particles.trails.Get(i).count + 1);
        return;
    }
    const size_t ribbonCount = GetRibbonCount(trail, count);
    // Particles are dealt out in turn, so the first ribbons may be one longer: 5 particles in 2
    // ribbons give 3 and 2.
    for (size_t i = 0; i < ribbonCount; ++i)
        add(DivideUp(count - i, ribbonCount) + (trail.attachRibbonsToTransform ? 1 : 0));
    // With the transform attached, one ribbon of 4 particles is counted as 5 points. If each
    // particle has another parent, it becomes 4 strips of 2 points, 8 in all.
    if (trail.splitSubEmitterRibbons) // into at most twice as much
    {
        vertexCount *= 2;
        indexCount *= 2;
    }
}

namespace
{
// Keeps the write position in both buffers, and scratch arrays that are reused from strip to
// strip. WriteTrails and WriteRibbons fill m_Points, and WriteStrip derives widths and colours
// from them.
class TrailWriter
{
public:
    TrailWriter(const ParticleSystemGeometryJob& geometry, const ParticleTrailSize& size, void* vertices, void* indices,
                uint32_t indexSize);

    void WriteTrails();
    void WriteRibbons();
    void ClearRest();

private:
    /// How a particle colours and widens its ribbon.
    struct Source
    {
        float width;
        ColorRGBA32 color;
        uint32_t seed;
    };
    Source GetSource(size_t particle) const;
    float GetWidth(size_t particle) const;
    /// Writes a strip through the points.
    void WriteStrip(const Source& source);

    const ParticleSystemGeometryJob& m_Geometry;
    const ParticleBuffer& m_Particles;
    const TrailModule& m_Trail;
    const ParticleTrailSize& m_Size;
    uint8_t* const m_Vertices;
    uint8_t* const m_Indices;
    const uint32_t m_IndexSize;
    uint64_t m_VertexCount = 0;
    uint64_t m_IndexCount = 0;

    // m_Strip points to this, so a width multiplier set here reaches the next BuildLineStrip.
    LineParameters m_Look{kMemTempAlloc};
    LineStrip m_Strip = {};
    dynamic_array<Vector3f> m_Points{kMemTempAlloc};
    dynamic_array<float> m_Widths{kMemTempAlloc};
    dynamic_array<ColorRGBA32> m_PointColors{kMemTempAlloc};
    dynamic_array<ColorRGBA32> m_ParticleColors{kMemTempAlloc}; ///< empty: white
};

TrailWriter::TrailWriter(const ParticleSystemGeometryJob& geometry, const ParticleTrailSize& size, void* vertices,
                         void* indices, uint32_t indexSize)
    : m_Geometry(geometry)
    , m_Particles(geometry.GetParticles())
    , m_Trail(geometry.GetModules().trail)
    , m_Size(size)
    , m_Vertices(static_cast<uint8_t*>(vertices))
    , m_Indices(static_cast<uint8_t*>(indices))
    , m_IndexSize(indexSize)
{
    m_Look.textureMode = LineTextureMode(m_Trail.textureMode);
    m_Look.textureScale = m_Trail.textureScale;
    m_Look.generateLightingData = m_Trail.generateLightingData;
    m_Strip.parameters = &m_Look;
    m_Strip.fromRibbon = geometry.view.fromView;
    m_Strip.isSeenInParallel = geometry.view.isSeenInParallel;
    m_Strip.convertsToLinear = geometry.convertsColors;
    m_Strip.shadowBias = geometry.view.isShadowPass ? -m_Trail.shadowBias : 0;
    if (m_Trail.inheritParticleColor)
    {
        // Rounded up to a multiple of 4, so 5 particles get 8 entries; those past the particle
        // count are not read here.
        m_ParticleColors.resize_uninitialized(RoundUp(m_Particles.GetCount(), 4));
        ComputeRenderColors(geometry.GetModules(), m_Particles, false, m_ParticleColors.data());
    }
}

// Reduces several axes to one width by their geometric mean: a billboard of 4 by 1 counts as 2
// wide. The scale goes in the same way, so (1, 2, 4) doubles the width, and the absolute value
// keeps a mirrored axis from making it negative.
float TrailWriter::GetWidth(size_t particle) const
{
    const Vector3f& scale = m_Geometry.scale;
    const float unit = std::cbrt(std::abs(scale.x * scale.y * scale.z));
    if (!m_Trail.sizeAffectsWidth)
        return unit;
    const ParticleVectors& sizes = m_Particles.GetSizes();
    if (!m_Particles.size3D)
        return unit * sizes.x[particle];
    const float area = sizes.x[particle] * sizes.y[particle];
    return unit * (m_Geometry.look.renderMode == ParticleRenderMode::kMesh ? std::cbrt(area * sizes.z[particle])
                                                                           : std::sqrt(area));
}

TrailWriter::Source TrailWriter::GetSource(size_t particle) const
{
    constexpr uint32_t kColorOffset = 0x591BC05C;
    const uint32_t seed = m_Particles.randomSeed[particle];
    // Percent become a fraction for the gradient, so 25 gives 0.25, and a negative age counts as
    // 0.
    const float age = std::max(m_Particles.agePercent[particle] * 0.01F, 0.0F);
    const ColorRGBA32 color = m_ParticleColors.empty() ? ColorRGBA32(255, 255, 255, 255) : m_ParticleColors[particle];
    const ColorRGBA32 overLifetime = m_Trail.colorOverLifetime.Evaluate(age, ParticleSeedRandom(seed, kColorOffset));
    return {GetWidth(particle), MultiplyRoughly(overLifetime, color), seed};
}

void TrailWriter::WriteStrip(const Source& source)
{
    constexpr uint32_t kWidthOffset = uint32_t(-19123109), kColorOffset = 0x6CF2AC20;
    const size_t count = m_Points.size();
    if (count < 2)
        return;
    const LineStripSize size(m_Look, count, false);
    // A strip is skipped whole if either buffer lacks room for it. The counts then stay as they
    // are, and a later, shorter strip may still fit.
    if (m_VertexCount + size.vertexCount > m_Size.vertexCount || m_IndexCount + size.indexCount > m_Size.indexCount)
        return;

    // The full length has to be known before the loop below can express a point's distance as a
    // fraction of it.
    float total = 0;
    for (size_t i = 1; i < count; ++i)
        total += Magnitude(m_Points[i] - m_Points[i - 1]);
    const bool goesByIndex = m_Trail.textureMode == TrailModule::TextureMode::kDistributePerSegment ||
                             m_Trail.textureMode == TrailModule::TextureMode::kRepeatPerSegment;
    const float widthRandom = ParticleSeedRandom(source.seed, kWidthOffset);
    const float colorRandom = ParticleSeedRandom(source.seed, kColorOffset);
    m_Widths.resize_uninitialized(count);
    m_PointColors.resize_uninitialized(count);
    float distance = 0;
    for (size_t i = 0; i < count; ++i)
    {
        if (i > 0)
            distance += Magnitude(m_Points[i] - m_Points[i - 1]);
        // Runs from 0 at the first point to 1 at the last. Points at distances 0, 1 and 4 get 0,
        // 0.25 and 1 by length, but 0, 0.5 and 1 by index. The minimum absorbs rounding in the
        // sum, and a strip without length stays at 0 instead of dividing by zero.
        const float place = goesByIndex ? float(i) / float(count - 1)
                            : total > 0 ? std::min(distance / total, 1.0F)
                                        : 0;
        m_Widths[i] = m_Trail.widthOverTrail.Evaluate(place, widthRandom);
        m_PointColors[i] = MultiplyRoughly(m_Trail.colorOverTrail.Evaluate(place, colorRandom), source.color);
    }

    // The particle's width is one factor for the whole strip, whereas its colour is already
    // multiplied into each point.
    m_Look.widthMultiplier = source.width;
    m_Strip.points = {m_Points.data(), count};
    m_Strip.widths = m_Widths.data();
    m_Strip.colors = m_PointColors.data();
    // Strips share one vertex buffer, so this one has to know how many vertices lie before it.
    m_Strip.firstVertex = uint32_t(m_VertexCount);
    void* const vertices = m_Vertices + m_VertexCount * m_Size.vertexStride;
    void* const indices = m_Indices + m_IndexCount * m_IndexSize;
    if (m_IndexSize == sizeof(uint16_t))
        BuildLineStrip(m_Strip, vertices, static_cast<uint16_t*>(indices));
    else
        BuildLineStrip(m_Strip, vertices, static_cast<uint32_t*>(indices));
    m_VertexCount += size.vertexCount;
    m_IndexCount += size.indexCount;
}

/// Writes a trail from each particle back to where it has been.
void TrailWriter::WriteTrails()
{
    const Matrix4x4f& localToWorld = m_Geometry.localToWorld;
    // Trail points are stored in world space or in the system's own space, and the matrix has to
    // match.
    m_Strip.toRibbon = m_Trail.worldSpace ? m_Geometry.view.toView : m_Geometry.view.toView * localToWorld;
    const ParticleTrails& trails = m_Particles.trails;
    for (size_t i = 0; i < m_Particles.GetCount(); ++i)
    {
        const uint32_t count = trails.Get(i).count;
        if (count == 0)
            continue;
        const Vector3f position = m_Particles.position.Get(i);
        const bool hasDied = m_Particles.agePercent[i] > 100;
        m_Points.clear();
        // In world space a dead particle's trail starts at its newest stored point, so the head
        // stays where the trail ended.
        m_Points.push_back(!m_Trail.worldSpace ? position
                           : hasDied           ? trails.GetNewest(i).position
                                               : localToWorld.MultiplyPoint3(position));
        // Point 0 is the oldest, so counting down leads from the particle to the tail.
        for (uint32_t k = count; k-- > 0;)
            m_Points.push_back(trails.GetPoint(i, k).position);
        if (count > 1)
        {
            // The end moves on between the last two points.
            const ParticleTrailPoint &oldest = trails.GetPoint(i, 0), &next = trails.GetPoint(i, 1);
            // How long the oldest point has outlived its lifetime. The difference is taken in
            // double and only then narrowed, which keeps small steps exact when the clock is
            // large.
            const auto late =
                float(m_Trail.trailClock - oldest.time - double(m_Trail.GetPointLifetime(m_Particles, i)));
            // Lets the tail shrink smoothly instead of jumping when a point is dropped. With
            // points at times 1 and 1.5, a lifetime of 2 and the clock at 3.2, the oldest is 0.2
            // late, so the end lies 0.4 of the way to the next. Equal times would divide by zero
            // and give 0.
            const float t = next.time > oldest.time ? std::clamp(late / (next.time - oldest.time), 0.0F, 1.0F) : 0;
            m_Points.back() = Lerp(oldest.position, next.position, t);
        }
        m_Strip.distanceOffset = Magnitude(m_Points[1] - m_Points[0]) + trails.Get(i).length;
        WriteStrip(GetSource(i));
    }
}

/// Writes ribbons from particle to particle, beginning with the oldest one.
void TrailWriter::WriteRibbons()
{
    m_Strip.toRibbon = m_Geometry.view.toView * m_Geometry.localToWorld;
    struct Entry
    {
        // The parent fills the upper 32 bits, so particles of one parent end up next to each
        // other, sorted by age among themselves.
        uint64_t key; // who emitted it, then its age
        uint32_t particle;
    };
    const bool splits = m_Trail.splitSubEmitterRibbons && m_Particles.hasTrailSeed;
    const auto getParent = [&](size_t i) { return splits ? m_Particles.trailSeed[i] : 0; };
    dynamic_array<Entry> entries(kMemTempAlloc);
    for (size_t i = 0; i < m_Particles.GetCount(); ++i)
    {
        // Dividing by the inverse lifetime gives a true age, in hundredths of a second if
        // lifetimes are in seconds, so particles of different lifetimes compare correctly. The
        // bits of floats that are not negative sort like the floats themselves, which is why the
        // age is kept from going below 0.
        const float age = std::max(m_Particles.agePercent[i] / m_Particles.invStartLifetime[i], 0.0F);
        entries.push_back({uint64_t(getParent(i)) << 32 | std::bit_cast<uint32_t>(age), uint32_t(i)});
    }
    // Those that are as old keep their order.
    std::stable_sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) { return a.key > b.key; });

    // Ends the current strip, which takes its width, colour and seed from its first and thus
    // oldest particle. Clearing the points marks the start of a new strip for the loop below.
    const auto finish = [&](uint32_t first)
    {
        // The youngest particle comes last, so the emitter is joined on at that end.
        if (m_Trail.attachRibbonsToTransform)
            m_Points.push_back(m_Geometry.emitterPosition);
        WriteStrip(GetSource(first));
        m_Points.clear();
    };
    const size_t ribbonCount = GetRibbonCount(m_Trail, entries.size());
    for (size_t ribbon = 0; ribbon < ribbonCount; ++ribbon)
    {
        uint32_t first = entries[ribbon].particle;
        // Steps by the number of ribbons: with 2 ribbons, the first takes entries 0, 2 and 4, the
        // second 1 and 3.
        for (size_t i = ribbon; i < entries.size(); i += ribbonCount)
        {
            const uint32_t particle = entries[i].particle;
            // A change of parent cuts the ribbon here, before the new particle is added. Without
            // splitting, the parent is 0 throughout and this does not happen.
            if (!m_Points.empty() && getParent(particle) != getParent(first))
                finish(first);
            if (m_Points.empty())
                first = particle;
            m_Points.push_back(m_Particles.position.Get(particle));
        }
        finish(first);
    }
}

// Zeroed indices all name vertex 0 and so span no area, which lets the whole reserved range be
// drawn even if strips were skipped or came out shorter. Unused vertices are left as they are.
void TrailWriter::ClearRest()
{
    memset(m_Indices + m_IndexCount * m_IndexSize, 0, (m_Size.indexCount - m_IndexCount) * m_IndexSize);
}
} // namespace

// The size must have been computed from the same geometry, and the buffers must hold all of it,
// because clearing runs up to the reserved index count. ClearRest has to come last, as it starts
// where the strips end.
void GenerateTrailGeometry(const ParticleSystemGeometryJob& geometry, const ParticleTrailSize& size, void* vertices,
                           void* indices, uint32_t indexSize)
{
    TrailWriter writer(geometry, size, vertices, indices, indexSize);
    if (geometry.GetModules().trail.mode == TrailModule::Mode::kPerParticle)
        writer.WriteTrails();
    else
        writer.WriteRibbons();
    writer.ClearRest();
}
