#include "Modules/Physics2D/Physics2DModule.h"

#include "Modules/Physics2D/Physics2DCalls.h"
#include "Modules/Physics2D/Physics2DManager.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

static constexpr ComponentRequirement kRequirements[] = {
    {"Rigidbody2D", "Transform"}, {"Collider2D", "Transform"}, {"CompositeCollider2D", "Rigidbody2D"},
    {"Joint2D", "Rigidbody2D"},   {"Effector2D", "Transform"}, {"ConstantForce2D", "Rigidbody2D"},
};

void InitializePhysics2DModule()
{
    SetPhysics2DModuleInterface(NewWithLabel<Physics2DManager>(kMemPhysics2D));
}

void CleanupPhysics2DModule()
{
    Physics2DManager* manager = GetPhysics2DManager();
    if (!manager)
        return;
    SetPhysics2DModuleInterface(nullptr);
    DeleteWithLabel(manager, kMemPhysics2D);
}

void RegisterModule_Physics2D()
{
    static Module module{.registerInternalCalls = &RegisterPhysics2DCalls,
                         .initialize = &InitializePhysics2DModule,
                         .cleanup = &CleanupPhysics2DModule,
                         .requirements = kRequirements};
    ModuleCallbacks::Get().AddModule(module);
}
