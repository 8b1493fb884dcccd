#include "Modules/Cloth/ClothModule.h"

#include "Modules/Cloth/ClothManager.h"
#include "Modules/Physics/PhysicsSDK.h"
#include "Runtime/Modules/ClothModuleInterface.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

namespace
{
class ClothModule final : public ClothModuleInterface
{
public:
    bool UploadSkinData(int32_t slot) override
    {
        GetClothManager()->WaitForJobs();
        return GetClothManager()->GetBySlot(slot).Upload();
    }
    void UnlinkRenderer(int32_t) override { GetClothManager()->WaitForJobs(); } // cloths look for it each time

    void Initialize() override { CreateClothManager(); }
    void Cleanup() override { DestroyClothManager(); }

    // There are no cloths where PhysX could not start.
    void SetGravity(const Vector3f& gravity) override
    {
        if (ClothManager* manager = GetClothManager())
            manager->SetGravity(gravity);
    }
    float GetInterCollisionDistance() const override { return Get(&ClothSolver::interCollisionDistance); }
    void SetInterCollisionDistance(float distance) override { Set(&ClothSolver::interCollisionDistance, distance); }
    float GetInterCollisionStiffness() const override { return Get(&ClothSolver::interCollisionStiffness); }
    void SetInterCollisionStiffness(float stiffness) override { Set(&ClothSolver::interCollisionStiffness, stiffness); }

private:
    static float Get(float ClothSolver::*setting)
    {
        return GetClothManager() ? GetClothManager()->GetSolver().*setting : 0;
    }
    static void Set(float ClothSolver::*setting, float value)
    {
        if (!GetClothManager())
            return;
        GetClothManager()->WaitForJobs();
        GetClothManager()->GetSolver().*setting = value;
    }
};

constexpr ComponentRequirement kRequirements[] = {{"Cloth", "SkinnedMeshRenderer"}};
} // namespace

void InitializeClothModule()
{
    static ClothModule module;
    SetClothModuleInterface(&module);
    if (GetPhysicsSDK())
        module.Initialize();
}

void CleanupClothModule()
{
    SetClothModuleInterface(nullptr);
}

void RegisterModule_Cloth()
{
    static Module module{.registerInternalCalls = &RegisterClothInternalCalls,
                         .initialize = &InitializeClothModule,
                         .cleanup = &CleanupClothModule,
                         .requirements = kRequirements};
    ModuleCallbacks::Get().AddModule(module);
}
