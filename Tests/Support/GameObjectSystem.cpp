#include "Tests/Support/GameObjectSystem.h"

#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/MessageHandler.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/GameCode/AddComponent.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Transform/Transform.h"

#include <stdexcept>

GameObjectSystem::GameObjectSystem()
{
    GetMessageHandler().Initialize();
    TypeRegistry::CallInitializeClass();
    GetMessageHandler().ResolveCallbacks();
    SetManagerPtrInContext(kTimeManager, MakeObject<TimeManager>());
    SetManagerPtrInContext(kDelayedCallManager, MakeObject<DelayedCallManager>());
}

GameObjectSystem::~GameObjectSystem()
{
    DestroyAllObjects();
    TypeRegistry::CallCleanupClass();
    GetMessageHandler().Cleanup();
}

bool GameObjectSystem::LoadScene(const char* file)
{
    LoadProgress progress;
    if (!GetPersistentManager()->LoadFileCompletelyThreaded(file, nullptr, nullptr, kPreallocateInstanceIDs, progress))
        return false;
    AwakeFromLoadQueue queue;
    GetPersistentManager()->ExtractAwakeFromLoadQueue(queue);
    queue.RegisterLoadedObjects();
    queue.PersistentManagerAwakeFromLoad();
    return true;
}

GameObject& GameObjectSystem::FindGameObject(const std::string& name)
{
    for (GameObject* gameObject : FindAllObjectsInOrder<GameObject>())
        if (gameObject->GetName() == name)
            return *gameObject;
    throw std::runtime_error("There is no game object " + name);
}

GameObject& GameObjectSystem::MakeGameObject(const char* name, const Vector3f& position)
{
    GameObject& gameObject = *CreateActiveGameObjectWithComponents(name, {"Transform"});
    gameObject.GetTransform()->SetPosition(position);
    return gameObject;
}

Component& GameObjectSystem::AddComponentOfType(GameObject& gameObject, const NativeTypeRecord& type)
{
    core::string error;
    Component* component = gameObject.AddComponentInternal(&type, nullptr, &error);
    if (!component)
        throw std::runtime_error(error.c_str());
    return *component;
}
