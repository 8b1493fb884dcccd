/*
 * Creates and destroys the module's three long-lived objects and registers the functions that do
 * so, together with the script calls. The module interface is set while the objects exist and is
 * null before and after, which callers such as the Animator check.
 */
#include "Modules/Animation/AnimationModule.h"

#include "Modules/Animation/AnimationCalls.h"
#include "Modules/Animation/Binding/AnimationServices.h"
#include "Modules/Animation/Constraints/ConstraintManager.h"
#include "Modules/Animation/Legacy/AnimationManager.h"
#include "Modules/Animation/Playables/StateMachineBehaviours.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

static AnimationServices* s_Services;
static AnimationManager* s_Manager;
static ConstraintManager* s_ConstraintManager;

void InitializeAnimationModule()
{
    s_Services = NewWithLabel<AnimationServices>(kMemAnimation);
    s_Manager = NewWithLabel<AnimationManager>(kMemAnimation);
    s_ConstraintManager = NewWithLabel<ConstraintManager>(kMemAnimation);
    // Published only when all three objects exist, so nobody reaches the services while the
    // managers are missing.
    SetAnimationModuleInterface(s_Services);
    StartStateMachineBehaviours();
}

void CleanupAnimationModule()
{
    // The reverse of the start: behaviours and interface go before the objects.
    StopStateMachineBehaviours();
    SetAnimationModuleInterface(nullptr);
    // The exchange empties the pointer before the destructor runs.
    DeleteWithLabel(std::exchange(s_ConstraintManager, nullptr), kMemAnimation);
    DeleteWithLabel(std::exchange(s_Manager, nullptr), kMemAnimation);
    DeleteWithLabel(std::exchange(s_Services, nullptr), kMemAnimation);
}

void RegisterModule_Animation()
{
    static Module module{.registerInternalCalls = &RegisterAnimationCalls,
                         .initialize = &InitializeAnimationModule,
                         .cleanup = &CleanupAnimationModule};
    ModuleCallbacks::Get().AddModule(module);
}
