#pragma once

#include <algorithm>
#include <cstdint>

/// How a step of the 2D physics divides its work among jobs. Scripts pass it as it lies in memory.
struct PhysicsJobOptions2D
{
    static const char* GetTypeString() { return "PhysicsJobOptions2D"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(2);
        transfer.Transfer(useMultithreading, "useMultithreading");
        transfer.Transfer(useConsistencySorting, "useConsistencySorting");
        transfer.Align();
        ForEachCount([&](int32_t& count, const char* name) { transfer.Transfer(count, name); });
    }

    void CheckConsistency()
    {
        ForEachCount([](int32_t& count, const char*) { count = std::clamp(count, 1, 1000000); });
    }

    template <class Function>
    void ForEachCount(const Function& function)
    {
        function(m_InterpolationPosesPerJob, "m_InterpolationPosesPerJob");
        function(m_NewContactsPerJob, "m_NewContactsPerJob");
        function(m_CollideContactsPerJob, "m_CollideContactsPerJob");
        function(m_ClearFlagsPerJob, "m_ClearFlagsPerJob");
        function(m_ClearBodyForcesPerJob, "m_ClearBodyForcesPerJob");
        function(m_SyncDiscreteFixturesPerJob, "m_SyncDiscreteFixturesPerJob");
        function(m_SyncContinuousFixturesPerJob, "m_SyncContinuousFixturesPerJob");
        function(m_FindNearestContactsPerJob, "m_FindNearestContactsPerJob");
        function(m_UpdateTriggerContactsPerJob, "m_UpdateTriggerContactsPerJob");
        function(m_IslandSolverCostThreshold, "m_IslandSolverCostThreshold");
        function(m_IslandSolverBodyCostScale, "m_IslandSolverBodyCostScale");
        function(m_IslandSolverContactCostScale, "m_IslandSolverContactCostScale");
        function(m_IslandSolverJointCostScale, "m_IslandSolverJointCostScale");
        function(m_IslandSolverBodiesPerJob, "m_IslandSolverBodiesPerJob");
        function(m_IslandSolverContactsPerJob, "m_IslandSolverContactsPerJob");
    }

    bool useMultithreading = false;
    bool useConsistencySorting = false;

    int32_t m_InterpolationPosesPerJob = 100;
    int32_t m_NewContactsPerJob = 30;
    int32_t m_CollideContactsPerJob = 100;
    int32_t m_ClearFlagsPerJob = 200;
    int32_t m_ClearBodyForcesPerJob = 200;
    int32_t m_SyncDiscreteFixturesPerJob = 50;
    int32_t m_SyncContinuousFixturesPerJob = 50;
    int32_t m_FindNearestContactsPerJob = 100;
    int32_t m_UpdateTriggerContactsPerJob = 100;

    // Islands are solved in batches, of at least this cost each.
    int32_t m_IslandSolverCostThreshold = 100;
    int32_t m_IslandSolverBodyCostScale = 1;
    int32_t m_IslandSolverContactCostScale = 10;
    int32_t m_IslandSolverJointCostScale = 10;
    int32_t m_IslandSolverBodiesPerJob = 50;
    int32_t m_IslandSolverContactsPerJob = 50;
};
static_assert(sizeof(PhysicsJobOptions2D) == 64);
