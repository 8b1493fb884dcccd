#include "Tests/Support/PhysicsSystem.h"

#include "Modules/Cloth/ClothModule.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsModule.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/PhysicsSimulation.h"
#include "Modules/Physics/Vehicles/VehiclesModule.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Player/TimeManager.h"

void StartPhysics()
{
    InitializePhysicsModule();
    InitializeVehiclesModule();
    InitializeClothModule();
    auto* manager = MakeObject<PhysicsManager>();
    manager->Reset();
    SetManagerPtrInContext(kPhysicsManager, manager);
    manager->AwakeFromLoad(kAwakeDefault);
}

void StopPhysics()
{
    CleanupPhysicsModule();
    CleanupVehiclesModule();
    CleanupClothModule();
}

PhysicsSystem::PhysicsSystem()
{
    StartPhysics();
}

PhysicsSystem::~PhysicsSystem()
{
    DestroyAllObjects();
    StopPhysics();
}

void PhysicsSystem::Step(int count)
{
    for (int i = 0; i < count; ++i)
        SimulatePhysics(GetDefaultPhysicsScene(), 0.02F);
}

void PhysicsSystem::RunPhysicsFrame(const std::function<void()>& fixedUpdate)
{
    const auto run = [](PlayerLoopSystem system) { g_PlayerLoopStepTable[size_t(system)](); };
    GetTimeManager().Update(0);
    run(PlayerLoopSystem::EarlyUpdate_PhysicsResetInterpolatedTransformPosition);
    while (GetTimeManager().StepFixedTime())
    {
        if (fixedUpdate)
            fixedUpdate();
        run(PlayerLoopSystem::FixedUpdate_PhysicsFixedUpdate);
    }
    run(PlayerLoopSystem::PreUpdate_PhysicsUpdate);
}
