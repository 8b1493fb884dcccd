#include "Tests/Support/Physics2DSystem.h"

#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Physics2DModule.h"
#include "Modules/Physics2D/Physics2DSettings.h"
#include "Runtime/Player/TimeManager.h"

void StartPhysics2D()
{
    InitializePhysics2DModule();
    auto* settings = MakeObject<Physics2DSettings>();
    settings->Reset();
    SetManagerPtrInContext(kPhysics2DSettings, settings);
    settings->AwakeFromLoad(kAwakeDefault);
}

void StopPhysics2D()
{
    CleanupPhysics2DModule();
}

Physics2DSystem::Physics2DSystem()
{
    StartPhysics2D();
}

Physics2DSystem::~Physics2DSystem()
{
    DestroyAllObjects();
    StopPhysics2D();
}

void Physics2DSystem::Step(int count)
{
    Physics2DManager& manager = *GetPhysics2DManager();
    for (int i = 0; i < count; ++i)
        manager.Simulate(*manager.GetPhysicsScene(manager.GetDefaultPhysicsScene()), 0.02F);
}

void Physics2DSystem::RunPhysicsFrame()
{
    GetTimeManager().Update(0);
    while (GetTimeManager().StepFixedTime())
        Step();
    Physics2DManager& manager = *GetPhysics2DManager();
    manager.InterpolatePoses(*manager.GetPhysicsScene(manager.GetDefaultPhysicsScene()));
}
