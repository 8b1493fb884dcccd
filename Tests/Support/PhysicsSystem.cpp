#include "Tests/Support/PhysicsSystem.h"

#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsModule.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/PhysicsSimulation.h"
#include "Modules/Physics/Vehicles/VehiclesModule.h"

PhysicsSystem::PhysicsSystem()
{
    InitializePhysicsModule();
    InitializeVehiclesModule();
    auto* manager = MakeObject<PhysicsManager>();
    manager->Reset();
    SetManagerPtrInContext(kPhysicsManager, manager);
    manager->AwakeFromLoad(kAwakeDefault);
}

PhysicsSystem::~PhysicsSystem()
{
    DestroyAllObjects();
    CleanupPhysicsModule();
    CleanupVehiclesModule();
}

void PhysicsSystem::Step(int count)
{
    for (int i = 0; i < count; ++i)
        SimulatePhysics(GetDefaultPhysicsScene(), 0.02f);
}
