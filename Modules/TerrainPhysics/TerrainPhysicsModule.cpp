#include "Modules/TerrainPhysics/TerrainPhysicsModule.h"

#include "Modules/Terrain/TerrainData.h"
#include "Modules/TerrainPhysics/TerrainCollider.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Math/Ray.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"
#include "Runtime/Modules/PhysicsQueryInterface.h"
#include "Runtime/Modules/TerrainPhysicsModuleInterface.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Serialize/AllowNameConversion.h"

namespace
{
class TerrainPhysicsModule final : public TerrainPhysicsModuleInterface
{
    Component* AddTerrainCollider(GameObject& gameObject, const TerrainData* data) override
    {
        auto* collider = static_cast<TerrainCollider*>(gameObject.AddComponentInternal(
            &TerrainCollider::GetClassType(),
            scripting_class_from_name("QuarnEngine.dll", "QuarnEngine", "TerrainCollider")));
        if (collider && data)
            collider->SetTerrainData(data);
        return collider;
    }
    void TerrainDataAwoke(GameObject& gameObject) override
    {
        auto* collider = gameObject.GetComponent<TerrainCollider>();
        if (collider && !collider->GetShape())
            collider->AwakeFromLoad(kAwakeDefault);
    }
};

void BindTerrainColliderCalls()
{
    using C = TerrainCollider;
    BindProperty<&C::GetTerrainData, &C::SetTerrainData>("QuarnEngine.TerrainCollider", "terrainData");
    BindInternalCall("QuarnEngine.TerrainCollider::Raycast_Injected",
                     [](C& self, const Ray& ray, bool includesHoles, bool& hasHit, float distance)
                     {
                         RaycastHit hit = {};
                         hasHit = self.Raycast(ray, includesHoles, distance, hit);
                         return hit;
                     });
}
} // namespace

void InitializeTerrainPhysicsModule()
{
    RegisterAllowNameConversion("TerrainCollider", "m_CreateTreeColliders", "m_EnableTreeColliders");
    static TerrainPhysicsModule module;
    SetTerrainPhysicsModuleInterface(&module);
}

void CleanupTerrainPhysicsModule()
{
    SetTerrainPhysicsModuleInterface(nullptr);
}

void RegisterModule_TerrainPhysics()
{
    static Module module{.registerInternalCalls = &BindTerrainColliderCalls,
                         .initialize = &InitializeTerrainPhysicsModule,
                         .cleanup = &CleanupTerrainPhysicsModule};
    ModuleCallbacks::Get().AddModule(module);
}
