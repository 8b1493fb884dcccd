/*
 * Holds what belongs to one scene: its root transforms, its physics worlds and its level managers.
 * The roots form a list through a node inside each Transform, and that node and the transform's
 * m_Scene have to change together. Level managers are kept as instance IDs: SetupLevelManagers
 * fills them after a load, ApplyLevelManagersToContext makes them the current ones, and
 * DestroyLevelManagers empties them again.
 */
#include "Runtime/Player/RuntimeScene.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/PathName.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/Modules/PhysicsModuleInterface.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"
#include "Runtime/Transform/Transform.h"

static uint32_t CreatePhysicsScene(PhysicsSceneInterface* physics)
{
    // Without the physics module the handle is 0, the same as in a scene that never asked for a
    // world.
    return physics ? physics->CreatePhysicsScene() : 0;
}

static void ReleasePhysicsScene(PhysicsSceneInterface* physics, uint32_t handle)
{
    // The default world does not belong to a single scene, so it must survive this one.
    if (physics && handle != RuntimeScene::kNoPhysicsScene && handle != physics->GetDefaultPhysicsScene())
        physics->ReleasePhysicsScene(handle);
}

RuntimeScene::RuntimeScene(MemLabelId label, core::string_ref path, core::string_ref sharedAssetsPath, const GUID& guid,
                           int32_t buildIndex)
    : m_MemLabel(label)
    , m_Handle(Object::AllocateNextInstanceID())
    , m_SharedAssetsPath(sharedAssetsPath)
    , m_BuildIndex(buildIndex)
{
    SetPathAndGUID(path, guid);
}

RuntimeScene::~RuntimeScene()
{
    // Transforms may outlive the scene; without this their m_Scene would point to freed memory.
    DetachAllRoots();
    ReleasePhysicsScene(GetPhysicsModuleInterface(), m_PhysicsScene);
    ReleasePhysicsScene(GetPhysics2DModuleInterface(), m_PhysicsScene2D);
}

void RuntimeScene::Release()
{
    // fetch_sub returns the count before the subtraction, so 1 means that this was the last
    // reference. The memory order makes what other threads wrote before their release visible to
    // the one that deletes. The scene must not be touched after this call.
    if (m_RefCount.fetch_sub(1, std::memory_order_acq_rel) == 1)
        DeleteWithLabel(this, m_MemLabel);
}

void RuntimeScene::SetPathAndGUID(core::string_ref path, const GUID& guid)
{
    m_Path = path;
    // "Levels/Cave.scene" gives the name "Cave".
    m_Name = DeletePathNameExtension(GetLastPathNameComponent(path));
    m_GUID = guid;
}

void RuntimeScene::CreateLocalPhysicsScenes(uint32_t localPhysicsScenes)
{
    // The values are bits: 3 makes both worlds, 0 makes none. The handles are overwritten, so this
    // is for a scene that has no worlds of its own yet.
    if (localPhysicsScenes & kLocalPhysics2D)
        m_PhysicsScene2D = CreatePhysicsScene(GetPhysics2DModuleInterface());
    if (localPhysicsScenes & kLocalPhysics3D)
        m_PhysicsScene = CreatePhysicsScene(GetPhysicsModuleInterface());
}

// --- Roots ---

void RuntimeScene::AttachRootTransform(Transform& transform)
{
    // A transform has one node and can be in one list only; to move it, detach it first.
    if (transform.m_Scene)
        return;
    m_Roots.PushBack(transform.m_RootNode);
    transform.m_Scene = this;
}

void RuntimeScene::ReplaceRootTransform(Transform& replaced, Transform& replacement)
{
    // The replaced node marks the place, so it has to be in the list until the new one is in: A B
    // C becomes A B X C and then A X C.
    m_Roots.InsertAfter(replacement.m_RootNode, replaced.m_RootNode);
    replacement.m_Scene = this;
    DetachTransformFromScene(replaced);
}

void DetachTransformFromScene(Transform& transform)
{
    transform.m_RootNode.Unlink();
    transform.m_Scene = nullptr;
}

void RuntimeScene::DetachAllRoots()
{
    // Each detach takes the first node out, so the loop ends, and no iterator is left on an
    // unlinked node.
    while (!m_Roots.IsEmpty())
        DetachTransformFromScene(*m_Roots.GetFirst());
}

void NotifyGameObjectSceneChanged(GameObject& gameObject, RuntimeScene* newScene, RuntimeScene* oldScene)
{
    if (newScene != oldScene)
    {
        GlobalCallbacks::Get().gameObjectChangedScene.Invoke(gameObject, oldScene);

        // Its components move into the other physics world when they wake up again.
        const bool changesPhysics =
            !newScene || (oldScene && (newScene->GetPhysicsScene() != oldScene->GetPhysicsScene() ||
                                       newScene->GetPhysicsScene2D() != oldScene->GetPhysicsScene2D()));
        // Coming from no scene does not count as a change of physics, but leaving for none does.
        // An inactive object is left alone.
        if (changesPhysics && gameObject.IsActive())
        {
            gameObject.Deactivate();
            gameObject.Activate();
        }
    }
    // No scene counts as the default mask, so going from none into a scene with that mask sends no
    // callback.
    const auto cullingMask = [](const RuntimeScene* scene)
    { return scene ? scene->GetCullingMask() : RuntimeScene::kDefaultCullingMask; };
    if (cullingMask(newScene) != cullingMask(oldScene))
        GlobalCallbacks::Get().sceneCullingMaskChanged.Invoke(gameObject);
}

// --- Level managers ---

static ManagerSlot GetLevelManagerSlot(int32_t index)
{
    // Level managers come right after the global ones: index 0 is slot kGlobalManagerCount.
    return ManagerSlot(kGlobalManagerCount + index);
}

Object* RuntimeScene::GetLevelManager(ManagerSlot slot) const
{
    // Takes slots of level managers only; a global one would give a negative index.
    return Object::IDToPointer(m_LevelManagers[slot - kGlobalManagerCount]);
}

void RuntimeScene::ApplyLevelManagersToContext() const
{
    for (int32_t i = 0; i < kLevelManagerCount; ++i)
        if (Object* manager = Object::IDToPointer(m_LevelManagers[i]))
            SetManagerPtrInContext(GetLevelManagerSlot(i), manager);
}

void RuntimeScene::SetupLevelManagers(AwakeFromLoadQueue& loadedObjects)
{
    for (int32_t i = 0; i < kLevelManagerCount; ++i)
    {
        // Cleared first, because below 0 means "none found yet".
        m_LevelManagers[i] = 0;
        const NativeTypeRecord* type = GetManagerType(GetLevelManagerSlot(i));
        if (!type)
            continue;

        loadedObjects.ForEachInQueue(AwakeFromLoadQueue::kGameManagerQueue,
                                     [&](Object& manager)
                                     {
                                         // The type has to be the same; a derived one does not
                                         // count.
                                         if (&manager.GetType() != type)
                                             return;
                                         // The first manager found is kept, and further ones are
                                         // only reported.
                                         if (m_LevelManagers[i] != 0)
                                             LogError("Multiple managers are loaded of type: %s", type->className);
                                         else if (manager.Is<LevelGameManager>())
                                             m_LevelManagers[i] = manager.GetInstanceID();
                                     });
        if (m_LevelManagers[i] != 0)
            continue;

        if (Object* manager = Object::Produce(*type, *type, 0, kMemBaseObject, kCreateObjectDefault))
        {
            // Nothing was read from a file for this manager, so Reset sets its values before it
            // awakes.
            manager->Reset();
            manager->AwakeFromLoad(kAwakeDefault);
            manager->SetName(type->className);
            m_LevelManagers[i] = manager->GetInstanceID();
        }
    }
}

void RuntimeScene::DestroyLevelManagers()
{
    for (int32_t& manager : m_LevelManagers)
    {
        DestroyObjectImmediate(Object::FindLoaded(manager));
        // 0 marks an empty slot, so the old ID is not looked up again.
        manager = 0;
    }
}

void RuntimeScene::DestroyLoadedObjects()
{
    // The objects are looked up by ID at this moment, as some may have been destroyed since the
    // load. The list itself keeps its entries.
    for (const int32_t instanceID : m_LoadedObjectIDs)
        DeleteObjectInternal(Object::FindLoaded(instanceID));
}
