#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Player/InitializeEngine.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Transform/Transform.h"

namespace
{
/// Of those that are in memory. Each may take others along.
template <class Visit>
void ForEachObject(const NativeTypeRecord& type, Visit visit)
{
    dynamic_array<int32_t> instanceIDs(kMemTempAlloc);
    Object::FindAllDerivedObjectIDs(type, instanceIDs, false);
    for (const int32_t instanceID : instanceIDs)
        if (Object* object = Object::FindLoaded(instanceID))
            visit(*object);
}

void DestroyRootGameObjects(bool evenThoseThatSurviveScenes)
{
    ForEachObject(GameObject::GetClassType(),
                  [=](Object& object)
                  {
                      const Transform* transform = static_cast<GameObject&>(object).GetTransform();
                      const bool isRoot = transform ? !transform->GetParent() : !evenThoseThatSurviveScenes;
                      const bool isMeant = evenThoseThatSurviveScenes || !object.HasHideFlag(kHideFlagSurvivesScenes);
                      if (isRoot && isMeant && !object.IsPersistent())
                          DestroyObjectImmediate(&object);
                  });
}

template <class Test>
void DestroyObjects(Test test)
{
    ForEachObject(Object::GetClassType(),
                  [&](Object& object)
                  {
                      if (test(object))
                          DeleteObjectNoLock(&object);
                  });
}

/// All but the player settings, which others may ask to the last.
void DestroyManagers()
{
    for (int32_t slot = kManagerCount - 1; slot > kPlayerSettings; --slot)
    {
        Object* manager = GetManagerFromContext(ManagerSlot(slot));
        if (!manager)
            continue;
        GetPersistentManager()->MakeObjectUnpersistent(manager->GetInstanceID(), kForgetObject);
        DeleteObjectNoLock(manager);
        SetManagerPtrInContext(ManagerSlot(slot), nullptr);
    }
}
} // namespace

void CleanupAllObjects()
{
    GlobalCallbacks& callbacks = GlobalCallbacks::Get();
    callbacks.objectsTeardown.Invoke();
    DestroyRootGameObjects(false);
    DestroyRootGameObjects(true);
    // Provisional: script components that are left must part with their scripts here, in execution order.
    {
        ObjectRegistryLock lock(ObjectRegistryLock::kWrite);
        DestroyObjects([](const Object& object)
                       { return !object.Is<GameManager>() && !object.HasHideFlag(kHideFlagSurvivesScenes); });
        callbacks.sceneObjectsDestroyed.Invoke();
        DestroyObjects([](const Object& object) { return !object.Is<GameManager>(); });
        DestroyManagers();
        DestroyObjects([](const Object&) { return true; });
    }
    callbacks.allObjectsDestroyed.Invoke();
}
