#include "Modules/Physics/PhysicsModule.h"

#include "Modules/Physics/PhysicsCalls.h"
#include "Modules/Physics/PhysicsInterfaces.h"
#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/PhysicsSimulation.h"
#include "Modules/Physics/TransformSync.h"
#include "Modules/Physics/VehiclesModuleInterface.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Modules/ClothModuleInterface.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Serialize/AllowNameConversion.h"

namespace
{
constexpr ComponentRequirement kRequirements[] = {
    {"Rigidbody", "Transform"}, {"Collider", "Transform"},         {"ConstantForce", "Rigidbody"},
    {"Joint", "Rigidbody"},     {"ArticulationBody", "Transform"},
};

void RecreateEmptyScenes()
{
    RecreateEmptyPhysicsScenes();
}
} // namespace

void InitializePhysicsModule()
{
    RegisterAllowNameConversion("PhysicsManager", "m_BounceTreshold", "m_BounceThreshold");
    RegisterAllowNameConversion("PhysicsManager", "m_SolverIterationCount", "m_DefaultSolverIterations");
    RegisterAllowNameConversion("PhysicsManager", "m_SolverVelocityIterationCount",
                                "m_DefaultSolverVelocityIterations");
    RegisterAllowNameConversion("PhysicsManager", "m_SolverVelocityIterations", "m_DefaultSolverVelocityIterations");
    if (!InitializePhysicsSDK())
        return;
    InstallPhysicsInterfaces();
    CreateDefaultPhysicsScene();
    if (VehiclesModuleInterface* vehicles = GetVehiclesModuleInterface())
        vehicles->InitVehicleSDK();
    if (ClothModuleInterface* cloth = GetClothModuleInterface())
        cloth->Initialize();
    RegisterTransformSystems();
    SetPhysicsPlayerLoopSteps(true);
    GlobalCallbacks::Get().sceneObjectsUnloaded.Register(&RecreateEmptyScenes);
}

void CleanupPhysicsModule()
{
    if (!GetPhysicsSDK())
        return;
    GlobalCallbacks::Get().sceneObjectsUnloaded.Unregister(&RecreateEmptyScenes);
    SetPhysicsPlayerLoopSteps(false);
    UnregisterTransformSystems();
    RemovePhysicsInterfaces();
    if (VehiclesModuleInterface* vehicles = GetVehiclesModuleInterface())
        vehicles->CloseVehicleSDK();
    if (ClothModuleInterface* cloth = GetClothModuleInterface())
        cloth->Cleanup();
    ReleaseAllPhysicsScenes();
    CleanupPhysicsSDK();
}

void RegisterModule_Physics()
{
    static Module module{.registerInternalCalls = &RegisterPhysicsCalls,
                         .initialize = &InitializePhysicsModule,
                         .cleanup = &CleanupPhysicsModule,
                         .requirements = kRequirements};
    ModuleCallbacks::Get().AddModule(module);
}
