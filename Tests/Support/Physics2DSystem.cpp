#include "Tests/Support/Physics2DSystem.h"

#include "Modules/Physics2D/Physics2DManager.h"
#include "Modules/Physics2D/Physics2DModule.h"
#include "Modules/Physics2D/Physics2DSettings.h"

Physics2DSystem::Physics2DSystem()
{
    InitializePhysics2DModule();
    auto* settings = MakeObject<Physics2DSettings>();
    settings->Reset();
    SetManagerPtrInContext(kPhysics2DSettings, settings);
    settings->AwakeFromLoad(kAwakeDefault);
}

Physics2DSystem::~Physics2DSystem()
{
    DestroyAllObjects();
    CleanupPhysics2DModule();
}

void Physics2DSystem::Step(int count)
{
    Physics2DManager& manager = *GetPhysics2DManager();
    for (int i = 0; i < count; ++i)
        manager.Simulate(*manager.GetPhysicsScene(manager.GetDefaultPhysicsScene()), 0.02F);
}
