#include "Modules/Cloth/Cloth.h"
#include "Modules/Cloth/SimulatedCloth.h"
#include "Runtime/Graphics/Mesh/Skinning/SkinMeshInfo.h"
#include "Runtime/Math/IsFinite.h"
#include "Runtime/Math/MinMaxAABB.h"

#include <algorithm>
#include <cmath>
#include <utility>

// How cloth follows its bones, and vertices follow the cloth. Jobs do this, one for each cloth, before and after it is
// simulated. Where several vertices are one particle, the last one counts.

void SimulatedCloth::FindVertices(const SkinMeshInfo& info)
{
    m_VertexPositions = {info.outputVertices, size_t(uint32_t(info.stride))};
    m_VertexNormals = {};
    if (info.hasNormals)
        m_VertexNormals = {info.outputVertices + sizeof(Vector3f), size_t(uint32_t(info.stride))};
}

void SimulatedCloth::Skin()
{
    DeformSkinnedMesh(*m_Skin);
    FindVertices(*m_Skin);
    ReleaseSkinMeshInfo(std::exchange(m_Skin, nullptr));
    FeedConstraints();
}

static Float4 MakeSphere(const Vector3f& center, float radius)
{
    return Float4{center.x, center.y, center.z, std::max(radius, 0.0F)};
}

/// Tells the particles how far they may go from their vertices, and how near the spheres behind them.
void SimulatedCloth::FeedConstraints()
{
    constexpr float kFree = ClothConstrainCoefficients::kFree;
    const float scale = (std::abs(m_RootScale.x) + std::abs(m_RootScale.y) + std::abs(m_RootScale.z)) / 3;
    const uint32_t particleCount = m_Simulation->GetParticleCount();
    const std::span<Float4> motion = m_Simulation->motion.Edit(particleCount);
    const std::span<Float4> separation = m_Simulation->separation.Edit(particleCount);
    bool areHeld = false, haveBackstops = false;
    for (size_t vertex = 0; vertex < m_Mesh.particles.size(); ++vertex)
    {
        const uint32_t particle = m_Mesh.particles[vertex];
        const ClothConstrainCoefficients coefficients = GetCoefficients(particle);
        const Vector3f& place = m_VertexPositions[vertex];
        const float distance = coefficients.maxDistance;
        const float radius = distance < kFree ? std::min(distance * scale, kFree) : kFree;
        motion[particle] = MakeSphere(place, radius);
        areHeld |= radius < kFree;

        const float depth = coefficients.collisionSphereDistance, backstop = std::min(distance, m_MeshSize);
        separation[particle] = MakeSphere(place, 0);
        if (!m_VertexNormals || !(depth + backstop < kFree))
            continue;
        const Vector3f normal = NormalizeSafe(m_Mesh.TurnToFront(vertex, m_VertexNormals[vertex]));
        separation[particle] = MakeSphere(place - normal * ((depth + backstop) * scale), backstop * scale);
        haveBackstops = true;
    }

    if (m_MustReset)
        m_Simulation->PlaceParticles(motion);
    if (m_MustReset || m_HasJumped)
        m_Simulation->TeleportFrame(m_RootPosition, m_RootRotation);
    else
        m_Simulation->MoveFrame(m_EndPosition, m_EndRotation);
    m_MustReset = m_HasJumped = false;
    if (!areHeld)
        m_Simulation->motion.Clear();
    if (!haveBackstops)
        m_Simulation->separation.Clear();
}

/// Keeps a particle as near as it must be to its place on the bones. These may have moved since the last simulation.
static Vector3f KeepInside(const Vector3f& place, Float4 sphere)
{
    const Vector3f center(sphere[0], sphere[1], sphere[2]), way = place - center;
    const float distance = Magnitude(way);
    return distance > sphere[3] ? center + way * (sphere[3] / distance) : place;
}

void SimulatedCloth::ReadBack()
{
    const std::span<const Float4> particles = m_Simulation->GetParticles();
    const auto isLost = [](Float4 particle) { return !IsFinite(Vector3f(particle[0], particle[1], particle[2])); };
    if (std::any_of(particles.begin(), particles.end(), isLost))
    {
        m_MustReset = true; // the bones bring it back
        return;
    }
    const bool areHeld = !m_Simulation->motion.IsEmpty();
    MinMaxAABB bounds;
    for (size_t vertex = 0; vertex < m_Mesh.particles.size(); ++vertex)
    {
        const uint32_t index = m_Mesh.particles[vertex];
        Vector3f simulated(particles[index][0], particles[index][1], particles[index][2]);
        if (areHeld)
            simulated = KeepInside(simulated, m_Simulation->motion[index]);
        Vector3f& place = m_VertexPositions[vertex];
        place = m_Fade.isActive ? Lerp(place, simulated, m_Fade.weight) : simulated;
        m_Mesh.positions[index] = place;
        bounds.Encapsulate(place);
    }
    m_Mesh.CalculateNormals(IsMirrored());
    if (m_VertexNormals)
        for (size_t vertex = 0; vertex < m_Mesh.particles.size(); ++vertex)
            m_VertexNormals[vertex] = m_Mesh.TurnToFront(vertex, m_Mesh.normals[m_Mesh.particles[vertex]]);

    // In the root's space, where renderers have them.
    const AABB box = bounds.ToAABB();
    const Vector3f &s = m_RootScale, &c = box.m_Center, &e = box.m_Extent;
    const Vector3f center(c.x / s.x, c.y / s.y, c.z / s.z);
    const Vector3f extent(e.x / std::abs(s.x), e.y / std::abs(s.y), e.z / std::abs(s.z));
    if (IsFinite(center) && IsFinite(extent))
        m_LocalBounds = AABB(center, extent);
}
