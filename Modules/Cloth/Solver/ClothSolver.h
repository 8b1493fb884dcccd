#pragma once

#include "Modules/Cloth/Solver/ClothSimulation.h"

/// Cloths that are simulated together. Each is a job of its own; afterwards they push each other away:
///
///     solver.Add(flag);
///     ScheduleJobForEach(fence, &SimulateCloth, &work, solver.GetClothCount()); // calls Simulate(index, time)
///     ...
///     solver.CollideCloths();
///
/// Cloths belong to the caller, and stay until they are removed.
class ClothSolver
{
public:
    /// Says whether two cloths may touch.
    using Filter = bool (*)(const ClothSimulation& a, const ClothSimulation& b);
    explicit ClothSolver(Filter filter) : m_Filter(filter) {}

    void Add(ClothSimulation& cloth) { m_Cloths.push_back(&cloth); }
    void Remove(ClothSimulation& cloth);
    uint32_t GetClothCount() const { return uint32_t(m_Cloths.size()); }

    void Simulate(uint32_t cloth, float time) { m_Cloths[cloth]->Simulate(time); }
    void CollideCloths();

    float interCollisionDistance = 0; ///< the distance that particles of different cloths keep
    float interCollisionStiffness = 0;

private:
    Filter m_Filter;
    dynamic_array<ClothSimulation*> m_Cloths{kMemPhysics};
    NearPairs m_NearPairs;
};
