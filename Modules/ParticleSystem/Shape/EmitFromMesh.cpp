/*
 * Starts particles on the vertices, edges or triangles of a mesh or sprite source. MeshPlacer
 * finds four points at a time according to the placement mode, and EmitFromMesh turns them into
 * positions, directions, texture coordinates and colour factors for the group. The source has to
 * be filled and deformed before the placer reads points from it. The module's emittedCount links
 * one emission to the next, so that a walk over the vertices goes on where it ended.
 */
#include "Modules/ParticleSystem/MinMaxGradient.h"
#include "Modules/ParticleSystem/Shape/ShapeEmitter.h"
#include "Runtime/Math/ColorLanes.h"

#include <algorithm>

namespace
{
/// Four places on the source, for the particles of a group.
class MeshPlacer
{
public:
    // The way has length 1, so m_Way yields fractions of the whole source, as Find expects them,
    // and the phases need no conversion.
    explicit MeshPlacer(ShapeEmitter& emitter)
        : m_Emitter(emitter)
        , m_Module(emitter.module)
        , m_Source(emitter.module.source)
        , m_Way(m_Spawn, {1, m_Module.meshSpawnPhase.current, m_Module.meshSpawnPhase.previous}, m_Module.random,
                emitter.timing, emitter.count)
    {
    }

    void operator()(size_t i, ShapeSource::Point (&points)[4])
    {
        switch (m_Module.placementMode)
        {
        case ShapeModule::Placement::kVertex:
            return m_Spawn.mode == MultiModeParameter::Mode::kRandom ? PickMeshVertices(points)
                                                                     : WalkVertices(i, points);
        case ShapeModule::Placement::kEdge:
            return PickMeshEdgePoints(i, points);
        case ShapeModule::Placement::kTriangle:
            return PickMeshTrianglePoints(points);
        }
    }

private:
    static MultiModeParameter GetSpawn(const ShapeModule& module)
    {
        // Works on a copy, so the module keeps its own mode. An even spread is treated as
        // ping-pong here: vertices are walked to and fro, and edges follow the moving phase.
        MultiModeParameter spawn = module.meshSpawn;
        if (spawn.mode == MultiModeParameter::Mode::kEvenSpread)
            spawn.mode = MultiModeParameter::Mode::kPingPong;
        return spawn;
    }

    void PickMeshVertices(ShapeSource::Point (&points)[4])
    {
        // Picks a primitive first and then one of its corners, so a vertex that six triangles
        // share comes up six times as often as one that belongs to a single triangle.
        const UInt4 primitives = m_Module.random.Next() % m_Source.GetPrimitiveCount();
        const UInt4 corners = m_Module.random.Next() % m_Source.GetCornerCount();
        for (int lane = 0; lane < 4; ++lane)
            points[lane] = m_Source.GetCorner(primitives[lane], corners[lane]);
    }

    /// Takes one vertex after the other. The next call goes on from there.
    void WalkVertices(size_t i, ShapeSource::Point (&points)[4])
    {
        // The result is dropped, but the draw still moves the random sequence on, and what later
        // draws give depends on that.
        m_Emitter.Draw();
        const uint32_t count = m_Source.GetVertexCount();
        for (uint32_t lane = 0; lane < 4; ++lane)
        {
            const uint32_t number = m_Module.emittedCount + uint32_t(i) + lane;
            // Ping-pong counts through twice the vertices and mirrors the second half. With 3
            // vertices, the numbers 0 to 5 give 0, 1, 2, 2, 1, 0, so both ends come twice in a
            // row; a loop gives 0, 1, 2, 0, 1, 2.
            const uint32_t place = number % (2 * count);
            const bool isLoop = m_Spawn.mode == MultiModeParameter::Mode::kLoop;
            points[lane] = m_Source.GetVertex(isLoop ? number % count : std::min(place, 2 * count - 1 - place));
        }
    }

    void PickMeshEdgePoints(size_t i, ShapeSource::Point (&points)[4])
    {
        Float4 fractions;
        if (m_Spawn.mode == MultiModeParameter::Mode::kRandom)
        {
            fractions = m_Emitter.Draw();
            // Snaps down to a multiple of the spread: with 0.25, a fraction of 0.6 becomes 0.5.
            if (m_Spawn.spread > 0)
                fractions = Floor(fractions / m_Spawn.spread) * m_Spawn.spread;
        }
        else
            fractions = m_Way(i);
        for (int lane = 0; lane < 4; ++lane)
        {
            float rest;
            const uint32_t primitive = m_Source.Find(fractions[lane], rest);
            const auto limit = [](float x) { return std::clamp(x, 0.0F, 1.0F); };
            const float way = m_Source.GetCornerCount() == 3 ? rest * 3 : rest; // around the triangle
            const float second = limit(way - 1), third = limit(way - 2);
            // The three numbers are corner weights that add up to 1. Around a triangle, way 0
            // gives (1, 0, 0), 1.5 gives (0, 0.5, 0.5) and 2.5 gives (0.5, 0, 0.5), back towards
            // the first corner. On a primitive that is a line, way ends at 1 and the third weight
            // stays 0.
            points[lane] = m_Source.GetPoint(primitive, {limit(1 - way) + third, limit(way) - second, second - third});
        }
    }

    void PickMeshTrianglePoints(ShapeSource::Point (&points)[4])
    {
        const Float4 fractions = m_Emitter.Draw();
        Float4 first = m_Emitter.Draw(), second = m_Emitter.Draw();
        // Two draws make a point in a square, half of which lies outside the triangle. Mirroring
        // that half keeps the spread even and the weights from going below 0: (0.8, 0.7) becomes
        // (0.2, 0.3), with 0.5 for the third corner.
        const Int4 isOutside = first + second > 1;
        first = isOutside ? 1 - first : first;
        second = isOutside ? 1 - second : second;
        for (int lane = 0; lane < 4; ++lane)
        {
            float rest;
            const uint32_t primitive = m_Source.Find(fractions[lane], rest);
            points[lane] = m_Source.GetPoint(primitive, {first[lane], second[lane], 1 - first[lane] - second[lane]});
        }
    }

    ShapeEmitter& m_Emitter;
    ShapeModule& m_Module;
    const ShapeSource& m_Source;
    // Has to stay declared after m_Module and before m_Way, since members are initialised in this
    // order: GetSpawn reads the module, and m_Way is built from the result.
    const MultiModeParameter m_Spawn = GetSpawn(m_Module);
    MultiModeEvaluator m_Way;
};
} // namespace

void ShapeEmitter::EmitFromMesh()
{
    if (module.source.IsEmpty())
        return;
    module.source.Deform();
    MeshPlacer place(*this);
    ForEachGroup(
        [&](size_t i, ShapeGroup& group)
        {
            // Keeps a coordinate of 1 at the far edge of the texture. The wrap below takes off the
            // whole part, which would turn 1 into 0, whereas 0.9999 stays.
            constexpr float kWithinTexture = 0.9999F;
            ShapeSource::Point points[4];
            place(i, points);
            ColorRGBA32 colors[4];
            for (int lane = 0; lane < 4; ++lane)
            {
                const ShapeSource::Point& point = points[lane];
                const Vector3f position = point.position + point.normal * module.meshNormalOffset;
                for (const auto& [target, value] :
                     {std::pair(&group.position, &position), std::pair(&group.direction, &point.normal)})
                {
                    target->x[lane] = value->x;
                    target->y[lane] = value->y;
                    target->z[lane] = value->z;
                }
                group.u[lane] = point.uv.x * kWithinTexture;
                group.v[lane] = point.uv.y * kWithinTexture;
                colors[lane] = point.color;
            }
            group.u -= Floor(group.u);
            group.v -= Floor(group.v);
            Tint(m_First + i, colors);
        });
    module.emittedCount += uint32_t(count);
    // Runs after the groups, since the tint from the source can bring a particle's alpha, the top
    // byte, down to 0.
    for (size_t i = m_First; i < m_Particles.GetCount(); ++i)
        if (m_Particles.color[i] >> 24 == 0) // nobody would see them
            m_Particles.agePercent[i] = ParticleBuffer::kDeadAge;
}

void ShapeEmitter::Tint(size_t first, const ColorRGBA32 (&factors)[4])
{
    ColorRGBA32 colors[4];
    // Four colours are read and written back even if fewer particles are left, so the colour array
    // needs room up to the end of the last group.
    __builtin_memcpy(colors, &m_Particles.color[first], sizeof(colors));
    MultiplyColors4(factors, colors);
    __builtin_memcpy(&m_Particles.color[first], colors, sizeof(colors));
}
