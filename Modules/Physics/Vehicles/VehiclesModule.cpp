#include "Modules/Physics/Vehicles/VehiclesModule.h"

#include "Modules/Physics/PhysicsSDK.h"
#include "Modules/Physics/PhysicsSceneTable.h"
#include "Modules/Physics/Vehicles/VehicleSceneData.h"
#include "Modules/Physics/Vehicles/WheelCollider.h"
#include "Modules/Physics/VehiclesModuleInterface.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

#include <map>

namespace
{
class VehiclesModule final : public VehiclesModuleInterface
{
public:
    uint32_t AddVehicle(uint32_t physicsScene, PxVehicleWheels& vehicle, uint32_t resultCount,
                        PxWheelQueryResult* results) override
    {
        VehicleSceneData& scene =
            m_Scenes.try_emplace(physicsScene, *GetPhysicsSceneRecord(physicsScene)).first->second;
        return scene.Add(vehicle, resultCount, results);
    }
    void RemoveVehicle(uint32_t physicsScene, PxVehicleWheels&, uint32_t index) override
    {
        const auto scene = m_Scenes.find(physicsScene);
        scene->second.Remove(index);
        if (scene->second.IsEmpty())
            m_Scenes.erase(scene);
    }
    bool HasVehicles(uint32_t physicsScene) const override { return m_Scenes.contains(physicsScene); }
    void MarkVehicleDirty(uint32_t physicsScene, uint32_t index) override
    {
        m_Scenes.find(physicsScene)->second.MarkDirty(index);
    }
    void UpdateVehicles(uint32_t physicsScene, float step) override
    {
        if (const auto scene = m_Scenes.find(physicsScene); scene != m_Scenes.end())
            scene->second.Update(step);
    }
    /// Its game object may have moved to another scene already.
    void OnColliderRemoved(const Collider& collider) override
    {
        for (auto& [handle, scene] : m_Scenes)
            scene.ForgetGround(collider);
    }
    void UpdateSprungMasses(Rigidbody& body) override { WheelCollider::UpdateSprungMasses(body); }
    Collider* GetWheelCollider(const PxVehicleWheels& vehicle, uint32_t wheel) const override
    {
        return static_cast<WheelCollider*>(vehicle.mWheelsDynData.getUserData(wheel));
    }

    bool InitVehicleSDK() override { return PxInitVehicleSDK(*GetPhysicsSDK(), nullptr); }
    void CloseVehicleSDK() override
    {
        m_Scenes.clear();
        PxCloseVehicleSDK(nullptr);
    }

private:
    std::map<uint32_t, VehicleSceneData> m_Scenes; // those with vehicles, by handle
};
} // namespace

void InitializeVehiclesModule()
{
    static VehiclesModule module;
    SetVehiclesModuleInterface(&module);
    if (GetPhysicsSDK())
        module.InitVehicleSDK();
}

void CleanupVehiclesModule()
{
    SetVehiclesModuleInterface(nullptr);
}

void RegisterModule_Vehicles()
{
    static Module module{.registerInternalCalls = &RegisterVehiclesInternalCalls,
                         .initialize = &InitializeVehiclesModule,
                         .cleanup = &CleanupVehiclesModule};
    ModuleCallbacks::Get().AddModule(module);
}
