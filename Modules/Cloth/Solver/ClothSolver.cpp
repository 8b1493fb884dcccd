#include "Modules/Cloth/Solver/ClothSolver.h"

void ClothSolver::Remove(ClothSimulation& cloth)
{
    erase(m_Cloths, &cloth);
}

namespace
{
/// The particles of all cloths that others may touch, in the world.
struct CollidingParticles
{
    struct Cloth
    {
        size_t first = 0, end = 0; // of its particles
        MinMaxAABB bounds;
        bool meetsOthers = false;
    };

    /// Collects them. `distance` is how far they stay from each other.
    CollidingParticles(const dynamic_array<ClothSimulation*>& simulations, float distance)
        : cloths(simulations.size(), kMemTempAlloc)
    {
        const Vector3f margin = Vector3f::kOne * (distance / 2);
        dynamic_array<Float4> ofCloth(kMemTempAlloc);
        for (size_t i = 0; i < cloths.size(); ++i)
        {
            Cloth& cloth = cloths[i];
            cloth.first = places.size();
            simulations[i]->GetCollidingParticles(ofCloth);
            for (const Float4 local : ofCloth)
            {
                const Float4 place = simulations[i]->ToWorld(local);
                places.push_back(place);
                owners.push_back(uint32_t(i));
                cloth.bounds.Encapsulate(Vector3f(place[0], place[1], place[2]));
            }
            cloth.end = places.size();
            cloth.bounds.m_Min -= margin;
            cloth.bounds.m_Max += margin;
        }
    }

    /// Whether two cloths are near enough to touch. Those that are get their particles back in the end.
    bool AreNear(size_t i, size_t j)
    {
        const bool areNear = IntersectMinMaxAABB(cloths[i].bounds, cloths[j].bounds);
        cloths[i].meetsOthers |= areNear;
        cloths[j].meetsOthers |= areNear;
        return areNear;
    }

    void GiveBack(const dynamic_array<ClothSimulation*>& simulations)
    {
        for (size_t i = 0; i < cloths.size(); ++i)
        {
            if (!cloths[i].meetsOthers)
                continue;
            const std::span<Float4> ofCloth(places.data() + cloths[i].first, places.data() + cloths[i].end);
            for (Float4& place : ofCloth)
                place = simulations[i]->FromWorld(place);
            simulations[i]->MoveCollidingParticles(ofCloth);
            simulations[i]->WakeUp();
        }
    }

    dynamic_array<Float4> places{kMemTempAlloc};
    dynamic_array<uint32_t> owners{kMemTempAlloc}; ///< the number of each particle's cloth
    dynamic_array<Cloth> cloths;
};
} // namespace

void ClothSolver::CollideCloths()
{
    const size_t count = m_Cloths.size();
    if (!(interCollisionDistance > 0 && interCollisionStiffness > 0) || count < 2)
        return;
    dynamic_array<bool> mayCollide(count * count, false, kMemTempAlloc);
    const auto choosePairs = [&](auto isChosen)
    {
        bool hasAny = false;
        for (size_t i = 0; i < count; ++i)
            for (size_t j = i + 1; j < count; ++j)
            {
                const bool collide = isChosen(i, j);
                mayCollide[i * count + j] = mayCollide[j * count + i] = collide;
                hasAny |= collide;
            }
        return hasAny;
    };
    if (!choosePairs([&](size_t i, size_t j) { return m_Filter(*m_Cloths[i], *m_Cloths[j]); }))
        return;
    CollidingParticles particles(m_Cloths, interCollisionDistance);
    if (!choosePairs([&](size_t i, size_t j) { return mayCollide[i * count + j] && particles.AreNear(i, j); }))
        return;
    const auto mayPush = [&](uint32_t a, uint32_t b)
    { return mayCollide[particles.owners[a] * count + particles.owners[b]]; };
    m_NearPairs.PushApart(particles.places, interCollisionDistance, interCollisionStiffness, mayPush);
    particles.GiveBack(m_Cloths);
}
