#include "Modules/Cloth/Solver/ClothSolver.h"

void ClothSolver::Remove(ClothSimulation& cloth)
{
    erase(m_Cloths, &cloth);
}

void ClothSolver::CollideCloths()
{
    const size_t count = m_Cloths.size();
    if (!(interCollisionDistance > 0 && interCollisionStiffness > 0) || count < 2)
        return;
    dynamic_array<bool> mayCollide(count * count, false, kMemTempAlloc);
    const auto forEachPair = [&](auto function)
    {
        bool hasAny = false;
        for (size_t i = 0; i < count; ++i)
            for (size_t j = i + 1; j < count; ++j)
                hasAny |= mayCollide[i * count + j] = mayCollide[j * count + i] = function(i, j);
        return hasAny;
    };
    if (!forEachPair([&](size_t i, size_t j) { return m_Filter(*m_Cloths[i], *m_Cloths[j]); }))
        return;

    struct Group
    {
        size_t first = 0, end = 0; // of its particles
        MinMaxAABB bounds;
        bool meetsOthers = false;
    };
    dynamic_array<Float4> particles(kMemTempAlloc), ofCloth(kMemTempAlloc);
    dynamic_array<uint32_t> owners(kMemTempAlloc);
    dynamic_array<Group> groups(count, kMemTempAlloc);
    for (size_t i = 0; i < count; ++i)
    {
        groups[i].first = particles.size();
        m_Cloths[i]->GetCollidingParticles(ofCloth);
        for (const Float4 particle : ofCloth)
        {
            particles.push_back(m_Cloths[i]->ToWorld(particle));
            owners.push_back(uint32_t(i));
            groups[i].bounds.Encapsulate(Vector3f(particles.back()[0], particles.back()[1], particles.back()[2]));
        }
        groups[i].end = particles.size();
        const Vector3f margin = Vector3f::kOne * (interCollisionDistance / 2);
        groups[i].bounds.m_Min -= margin;
        groups[i].bounds.m_Max += margin;
    }
    const auto areNear = [&](size_t i, size_t j)
    {
        const bool areNear = mayCollide[i * count + j] && IntersectMinMaxAABB(groups[i].bounds, groups[j].bounds);
        groups[i].meetsOthers |= areNear;
        groups[j].meetsOthers |= areNear;
        return areNear;
    };
    if (!forEachPair(areNear))
        return;

    m_NearPairs.PushApart(particles, interCollisionDistance, interCollisionStiffness,
                          [&](uint32_t a, uint32_t b) { return mayCollide[owners[a] * count + owners[b]]; });
    for (size_t i = 0; i < count; ++i)
    {
        const Group& group = groups[i];
        if (!group.meetsOthers)
            continue;
        for (size_t particle = group.first; particle < group.end; ++particle)
            particles[particle] = m_Cloths[i]->FromWorld(particles[particle]);
        m_Cloths[i]->MoveCollidingParticles({particles.data() + group.first, group.end - group.first});
        m_Cloths[i]->WakeUp();
    }
}
