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

    void SetGravity(const Vector3f& gravity) override { GetClothManager()->SetGravity(gravity); }
    float GetInterCollisionDistance() const override { return GetClothManager()->GetSolver().interCollisionDistance; }
    void SetInterCollisionDistance(float distance) override
    {
        GetClothManager()->WaitForJobs();
        GetClothManager()->GetSolver().interCollisionDistance = distance;
    }
    float GetInterCollisionStiffness() const override { return GetClothManager()->GetSolver().interCollisionStiffness; }
    void SetInterCollisionStiffness(float stiffness) override
    {
        GetClothManager()->WaitForJobs();
        GetClothManager()->GetSolver().interCollisionStiffness = stiffness;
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
