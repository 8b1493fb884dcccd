#include "Modules/Physics/PhysicsSceneTable.h"

#include "Modules/Physics/PhysicsManager.h"
#include "Modules/Physics/PhysicsSceneRecord.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Transform/Transform.h"

namespace
{
dynamic_array<PhysicsSceneRecord*> s_Scenes(kMemPhysics); // by ascending handles: there are few
uint32_t s_DefaultScene = kNoPhysicsScene;
uint32_t s_NextHandle = 0; // the default scene gets 0, which scenes of the game take for granted

const PhysicsSettings& GetPresentSettings()
{
    static const PhysicsSettings s_Defaults;
    const PhysicsManager* manager = GetPhysicsManagerPtr();
    return manager ? manager->GetSettings() : s_Defaults;
}

void Release(PhysicsSceneRecord* scene)
{
    erase(s_Scenes, scene);
    DeleteWithLabel(scene, kMemPhysics);
}
} // namespace

uint32_t CreatePhysicsScene()
{
    SyncBatchQueries();
    const uint32_t handle = s_NextHandle++;
    s_Scenes.push_back(NewWithLabel<PhysicsSceneRecord>(kMemPhysics, handle));
    s_Scenes.back()->CreatePxScene(GetPresentSettings());
    return handle;
}

void ReleasePhysicsScene(uint32_t handle)
{
    PhysicsSceneRecord* scene = GetPhysicsSceneRecord(handle);
    if (!scene || handle == s_DefaultScene)
        return;
    SyncBatchQueries();
    scene->isUnwanted = true;
    if (!scene->IsSimulating())
        Release(scene);
}

uint32_t GetDefaultPhysicsScene()
{
    return s_DefaultScene;
}

PhysicsSceneRecord* GetPhysicsSceneRecord(uint32_t handle)
{
    for (PhysicsSceneRecord* scene : s_Scenes)
        if (scene->GetHandle() == handle)
            return scene;
    return nullptr;
}

uint32_t GetPhysicsSceneOfGameObject(const GameObject& gameObject)
{
    const Transform* transform = gameObject.GetTransform();
    const RuntimeScene* scene = transform ? transform->GetScene() : nullptr;
    return scene ? scene->GetPhysicsScene() : s_DefaultScene;
}

PhysicsSceneRecord* GetPhysicsSceneForGameObject(const GameObject& gameObject)
{
    return GetPhysicsSceneRecord(GetPhysicsSceneOfGameObject(gameObject));
}

uint32_t GetPhysicsSceneOfScene(int32_t sceneHandle)
{
    const RuntimeScene* scene = GetSceneManager().GetSceneByHandle(sceneHandle);
    return scene ? scene->GetPhysicsScene() : kNoPhysicsScene;
}

bool IsPhysicsSceneEmpty(uint32_t handle)
{
    const PhysicsSceneRecord* scene = GetPhysicsSceneRecord(handle);
    return !scene || scene->IsEmpty();
}

dynamic_array<PhysicsSceneRecord*> GetPhysicsScenes()
{
    return dynamic_array<PhysicsSceneRecord*>(s_Scenes, kMemTempAlloc);
}

void RecreateEmptyPhysicsScenes()
{
    RecreateEmptyPhysicsScenes(GetPresentSettings());
}

void RecreateEmptyPhysicsScenes(const PhysicsSettings& settings)
{
    SyncBatchQueries();
    for (PhysicsSceneRecord* scene : s_Scenes)
    {
        if (!scene->IsEmpty())
            continue;
        scene->Release();
        scene->CreatePxScene(settings);
    }
}

void CreateDefaultPhysicsScene()
{
    s_DefaultScene = CreatePhysicsScene();
}

void ReleaseAllPhysicsScenes()
{
    SyncBatchQueries();
    while (!s_Scenes.empty())
        Release(s_Scenes.back());
    s_Scenes.clear_dealloc();
    s_DefaultScene = kNoPhysicsScene;
    s_NextHandle = 0;
}
