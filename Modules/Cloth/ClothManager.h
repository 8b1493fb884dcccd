#pragma once

#include "Modules/Cloth/SimulatedCloth.h"
#include "Modules/Cloth/Solver/ClothSolver.h"
#include "Runtime/Jobs/JobFence.h"
#include "Runtime/Math/XorshiftRandom.h"

/// Simulates all cloths, once for each frame that is rendered: by the fixed steps that have gone by since the last one.
/// Jobs do the work while the main thread goes on with the frame:
///
///     each fixed step        AccumulateTime
///     after LateUpdate       BeginUpdate: takes over changes; schedules skinning, simulation, reading back
///     before the cameras     FinishUpdate: waits for them, and hands the vertices over
///
/// There while the physics runs. Main thread only.
class ClothManager
{
public:
    ClothManager();
    ClothManager(const ClothManager&) = delete;
    ~ClothManager();

    SimulatedCloth& Add(Cloth& cloth);
    void Remove(SimulatedCloth& cloth);
    /// Finds a cloth by the number that its renderer has.
    SimulatedCloth& GetBySlot(int32_t slot) const { return *m_Cloths[slot]; }

    void AccumulateTime(float time);
    void BeginUpdate();
    void FinishUpdate();
    /// Call this before you change anything that the jobs read, or read anything that they write.
    void WaitForJobs() { SyncFence(m_Fence); }

    ClothSolver& GetSolver() { return m_Solver; }
    void SetGravity(const Vector3f& gravity) { m_Gravity = gravity; }

private:
    void ScheduleJobs();

    dynamic_array<SimulatedCloth*> m_Cloths{kMemPhysics}; // by slot. Null: the slot is free.
    dynamic_array<SimulatedCloth*> m_Seen{kMemPhysics};   // cloths that are simulated in this frame
    ClothSolver m_Solver;
    Vector3f m_Gravity = Vector3f::kZero;
    XorshiftRandom m_Random;
    float m_Time = 0; // the time that is not simulated yet
    float m_SimulatedTime = 0;
    JobFence m_Fence; // that of the frame's last job
};

/// Returns null without physics.
ClothManager* GetClothManager();
void CreateClothManager();
void DestroyClothManager();
