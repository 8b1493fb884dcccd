#include "Runtime/GameCode/ObjectDestruction.h"

#include "Runtime/BaseClasses/ComponentRelations.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GameCode/BatchDelete.h"
#include "Runtime/GameCode/ComponentBeingDestroyed.h"
#include "Runtime/GameCode/ComponentInUse.h"
#include "Runtime/GameCode/DelayedCallManager.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Logging/Console.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Modules/AssetBundleModuleInterface.h"
#include "Runtime/Mono/MonoBehaviour.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/RuntimeScene.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Transform/RectTransform.h"

#include <algorithm>

// --- What may be destroyed ---

static bool IsAssetBundle(const Object& object)
{
    AssetBundleModuleInterface* module = GetAssetBundleModuleInterface();
    return module && module->IsAssetBundle(object.GetType());
}

static constexpr char kDestroyedTwice[] =
    "Destroying object multiple times. Don't use DestroyImmediate on the same object in OnDisable or OnDestroy.";

/// Returns null when nothing speaks against it.
static const char* FindReasonAgainstDestroying(const GameObject& gameObject)
{
    if ((GetExecutionRestrictions() & kNoDestruction) || ComponentInUse::IsAnyInUse(gameObject))
        return "Destroying GameObjects immediately is not permitted during physics trigger/contact, animation event "
               "callbacks, rendering callbacks or OnValidate. You must use Destroy instead.";
    if (gameObject.IsDestroying())
        return kDestroyedTwice;
    if (gameObject.IsActivating())
        return "Cannot destroy GameObject while it is being activated or deactivated.";
    const Transform* transform = gameObject.GetTransform();
    const Transform* parent = transform ? transform->GetParent() : nullptr;
    if (parent && parent->GetGameObjectPtr() && parent->GetGameObject().IsActivatingChildren())
        return "Cannot destroy GameObject while it's parent is being activated or deactivated.";
    return nullptr;
}

static const char* FindReasonAgainstDestroying(Component& component)
{
    if ((GetExecutionRestrictions() & kNoDestruction) || ComponentInUse::IsInUse(component))
        return "Destroying components immediately is not permitted during physics trigger/contact, animation event "
               "callbacks, rendering callbacks or OnValidate. You must use Destroy instead.";
    if (component.GetGameObject().IsDestroying())
        return kDestroyedTwice;
    return component.GetGameObject().IsActivating()
               ? "Cannot destroy Component while GameObject is being activated or deactivated."
               : nullptr;
}

static bool CanDestroyGameObject(const GameObject& gameObject)
{
    const char* reason = FindReasonAgainstDestroying(gameObject);
    if (reason)
        LogErrorObject(reason == kDestroyedTwice ? 0 : gameObject.GetInstanceID(), "%s", reason);
    return !reason;
}

static bool CanDestroyComponent(Component& component, bool skipRemovalCheck)
{
    const MonoBehaviour* script = dynamic_object_cast<MonoBehaviour>(&component);
    const GameObject* gameObject = component.GetGameObjectPtr();
    const char* reason = script && script->IsDestroying() ? kDestroyedTwice
                         : gameObject                     ? FindReasonAgainstDestroying(component)
                                                          : nullptr;
    if (reason)
    {
        const Object& concerned =
            gameObject && gameObject->IsActivating() ? static_cast<const Object&>(*gameObject) : component;
        LogErrorObject(reason == kDestroyedTwice ? 0 : concerned.GetInstanceID(), "%s", reason);
        return false;
    }
    if (!gameObject)
        return true;

    const bool isTransform = component.Is<Transform>();
    core::string error(kMemTempAlloc);
    if (!skipRemovalCheck && !CanRemoveComponent(component, isTransform ? &Transform::GetClassType() : nullptr, error))
    {
        LogErrorObject(component.GetInstanceID(), "%s", error.c_str());
        return false;
    }
    if (!isTransform)
        return true;
    const char* className = component.GetType().className;
    LogErrorObject(component.GetInstanceID(),
                   "Can't destroy %s component of '%s'. If you want to destroy the game object, please call 'Destroy' "
                   "on the game object instead. Destroying the %s component is not allowed.",
                   className, gameObject->GetName(), className);
    return false;
}

static bool CanDestroyObjectImmediate(Object& object, bool skipRemovalCheck)
{
    if (const GameObject* gameObject = dynamic_object_cast<GameObject>(&object))
        return CanDestroyGameObject(*gameObject);
    if (Component* component = dynamic_object_cast<Component>(&object))
        return CanDestroyComponent(*component, skipRemovalCheck);
    if (!IsAssetBundle(object))
        return true;
    LogErrorObject(object.GetInstanceID(), "Destroying AssetBundle directly is not permitted.\nUse "
                                           "AssetBundle.UnloadBundle to destroy an AssetBundle.");
    return false;
}

bool CheckDestroyAllowedNow(const Object& object)
{
    if (!object.HasHideFlag(kHideFlagIsResetting) && !object.Is<GameManager>()) // scripts find the managers, too
        return true;
    LogErrorObject(object.GetInstanceID(), "Destroying object \"%s\" is not allowed at this time.", object.GetName());
    return false;
}

core::string ComponentDisplayName(const Component& component)
{
    const MonoBehaviour* script = dynamic_object_cast<MonoBehaviour>(const_cast<Component*>(&component));
    return script ? script->GetScriptClassName() + " (Script)" : core::string(component.GetType().className);
}

static bool AreOfSameKind(Component& a, Component& b)
{
    const MonoBehaviour* script = dynamic_object_cast<MonoBehaviour>(&a);
    const MonoBehaviour* otherScript = dynamic_object_cast<MonoBehaviour>(&b);
    if (script && otherScript)
        return script->GetScriptClass() == otherScript->GetScriptClass();
    return &a.GetType() == &b.GetType();
}

bool CanRemoveComponent(const Component& component, const NativeTypeRecord* replacement, core::string& error)
{
    error.clear();
    const GameObject* gameObject = component.GetGameObjectPtr();
    const int32_t index = gameObject ? gameObject->GetComponentIndex(&component) : -1;
    if (index < 0)
        return false;
    if (&component.GetType() == &Transform::GetClassType())
    {
        error = core::Format("Can't destroy Transform component of '%s'. If you want to destroy the game object, "
                             "please call 'Destroy' on the game object instead. Destroying the transform component is "
                             "not allowed.",
                             gameObject->GetName());
        return false;
    }

    Component& removed = gameObject->GetComponentPtrAtIndex(index);
    core::string dependents(kMemTempAlloc);
    uint32_t sameKind = 0;
    for (Component& other : gameObject->GetComponents())
    {
        sameKind += AreOfSameKind(removed, other);
        const bool dependsOnRemoved = std::ranges::any_of(
            GetRequiredComponents(other.GetType()), [&](const NativeTypeRecord* required)
            { return removed.IsDerivedFrom(*required) && !(replacement && replacement->IsDerivedFrom(*required)); });
        if (dependsOnRemoved)
            dependents += (dependents.empty() ? "" : ", ") + core::string(other.GetType().className);
    }
    if (dependents.empty() || sameKind > 1)
        return true;
    error = core::Format("Can't remove %s because %s depends on it", ComponentDisplayName(component).c_str(),
                         dependents.c_str());
    return false;
}

// --- Destroying ---

void DestroyObjectImmediate(Object* object, bool skipRemovalCheck)
{
    if (object && CanDestroyObjectImmediate(*object, skipRemovalCheck))
        DestroyObjectHighLevel(object);
}

void DestroyObjectDelayed(Object* object, float seconds)
{
    const auto destroy = [](Object* due, void*) -> int32_t
    {
        DestroyObjectImmediate(due);
        return 0;
    };
    GetDelayedCallManager().CallDelayed(destroy, Object::PointerToID(object), nullptr, nullptr,
                                        kRunFixedFrameRate | kRunDynamicFrameRate | kRunOnClearAll, seconds);
}

/// Calls `visit` for all descendants, parents first, except for those below one for which it answers false. It may move
/// them about: what is new is visited by the next walk.
template <class Visit>
static void ForEachDescendant(Transform& transform, Visit visit)
{
    struct Place
    {
        Transform* parent;
        uint32_t index;
    };
    dynamic_array<Place> places(kMemTempAlloc); // hierarchies may be deeper than the stack
    places.push_back({&transform, 0});
    while (!places.empty())
    {
        const Place place = places.back();
        Transform* visited = place.parent;
        if (place.index < place.parent->GetChildCount())
        {
            visited = &place.parent->GetChild(place.index);
            if (visit(*visited))
            {
                places.push_back({visited, 0});
                continue;
            }
        }
        else
        {
            places.pop_back();
            if (places.empty())
                return;
        }
        Place& next = places.back();
        if (next.index < next.parent->GetChildCount() && &next.parent->GetChild(next.index) == visited)
            ++next.index;
    }
}

/// A callback of a descendant destroys its ancestor while the descendant is being activated, deactivated or destroyed.
/// It stays, with all below it, as a root of the scene: in the latter case until its own destruction goes on.
static void SaveBusyDescendants(Transform& transform)
{
    ForEachDescendant(transform,
                      [](Transform& descendant)
                      {
                          const GameObject* gameObject = descendant.GetGameObjectPtr();
                          if (!gameObject || !(gameObject->IsActivating() || gameObject->IsDestroying()))
                              return true;
                          if (!gameObject->IsDestroying())
                              LogErrorObject(gameObject->GetInstanceID(),
                                             "Cannot destroy GameObject while it is being activated or deactivated.");
                          descendant.DetachAsSceneRoot();
                          return false;
                      });
}

/// Tells all components. They may add game objects to the hierarchy, which must hear of it too.
static void PrepareHierarchyForDestruction(GameObject& gameObject)
{
    gameObject.WillDestroyGameObject();
    Transform* transform = gameObject.GetTransform();
    for (bool foundNew = transform != nullptr; foundNew;)
    {
        foundNew = false;
        ForEachDescendant(*transform,
                          [&](Transform& descendant)
                          {
                              GameObject* child = descendant.GetGameObjectPtr();
                              if (child && !child->IsDestroying())
                              {
                                  child->WillDestroyGameObject();
                                  foundNew = true;
                              }
                              return true;
                          });
    }
}

static void AddToBatch(Object& object, BatchDelete& batch)
{
    if (object.IsPersistent())
        GetPersistentManager()->MakeObjectUnpersistent(object.GetInstanceID(), kDestroyFromFile);
    batch.Add(&object);
}

/// The deepest first.
static void AddHierarchyToBatch(GameObject& gameObject, BatchDelete& batch)
{
    // Each parent stands before its last child, and that before the first: backwards it is the order that is wanted.
    dynamic_array<Object*> hierarchy(kMemTempAlloc), waiting(kMemTempAlloc);
    waiting.push_back(&gameObject);
    while (!waiting.empty())
    {
        hierarchy.push_back(waiting.back());
        waiting.pop_back();
        const GameObject* parent = dynamic_object_cast<GameObject>(hierarchy.back());
        if (Transform* transform = parent ? parent->GetTransform() : nullptr)
            for (Transform* child : transform->TakeChildrenForDestruction())
                waiting.push_back(child->GetGameObjectPtr() ? static_cast<Object*>(child->GetGameObjectPtr()) : child);
    }
    for (size_t i = hierarchy.size(); i-- > 0;)
    {
        if (const GameObject* parent = dynamic_object_cast<GameObject>(hierarchy[i]))
            for (Component& component : parent->GetComponents())
                AddToBatch(component, batch);
        AddToBatch(*hierarchy[i], batch);
    }
}

static void DestroyGameObject(GameObject& gameObject)
{
    const int32_t instanceID = gameObject.GetInstanceID();
    gameObject.Deactivate(kWillDestroyGameObjectDeactivate);
    if (Object::FindLoaded(instanceID) != &gameObject)
        return;

    Transform* transform = gameObject.GetTransform();
    if (transform)
        SaveBusyDescendants(*transform);
    PrepareHierarchyForDestruction(gameObject);
    if (transform)
    {
        DetachTransformFromScene(*transform);
        transform->RemoveFromParentOnDestroy();
    }
    {
        BatchDelete batch;
        AddHierarchyToBatch(gameObject, batch);
    }
    RectTransform::UpdateReparentedRectTransforms(); // for children that scripts have saved: scripts hear of it
}

static void DestroyComponent(Component& component)
{
    // Both callbacks may destroy it themselves.
    const int32_t instanceID = component.GetInstanceID();
    const auto isGone = [&] { return Object::FindLoaded(instanceID) != &component; };
    const ComponentBeingDestroyed scope(component);

    if (GameObject* gameObject = component.GetGameObjectPtr(); gameObject && gameObject->IsActive())
        component.Deactivate(kWillDestroyComponentDeactivate);
    if (isGone())
        return;
    component.WillDestroyComponent();
    if (isGone())
        return;

    if (GameObject* gameObject = component.GetGameObjectPtr())
    {
        const int32_t index = gameObject->GetComponentIndex(&component);
        if (index >= 0)
            gameObject->RemoveComponentAtIndex(index);
        else
            LogError("Component Removing internal failure");
    }
    DeleteObjectInternal(&component);
}

void DestroyObjectHighLevel(Object* object)
{
    if (!object)
        return;
    if (GameObject* gameObject = dynamic_object_cast<GameObject>(object))
        DestroyGameObject(*gameObject);
    else if (Component* component = dynamic_object_cast<Component>(object))
        DestroyComponent(*component);
    else if (!IsAssetBundle(*object))
        DeleteObjectInternal(object);
}

// --- Scenes that are replaced ---

/// Roots in the scene that survives, also when a callback has just put them there.
static bool IsKept(const Transform& transform)
{
    return !transform.GetParent() && transform.GetScene() == &GetSceneManager().GetDontDestroyOnLoadScene();
}

static void CollectSceneRootGameObjects(dynamic_array<int32_t>& instanceIDs)
{
    for (GameObject* object : FindAllObjectsInOrder<GameObject>())
    {
        const Transform* transform = object->GetTransform();
        if (!object->IsPersistent() && !object->HasHideFlag(kHideFlagSurvivesScenes) && transform &&
            !transform->GetParent() && !IsKept(*transform))
            instanceIDs.push_back(object->GetInstanceID());
    }
}

/// Objects that callbacks copied or took out of a hierarchy go with its scene. Returns false when nothing went.
static bool DestroyLateRootObjects()
{
    bool hasDestroyed = false;
    dynamic_array<int32_t> late(kMemTempAlloc);
    CollectSceneRootGameObjects(late);
    for (const int32_t root : late)
    {
        GameObject* gameObject = dynamic_object_cast<GameObject>(Object::FindLoaded(root));
        const Transform* transform = gameObject ? gameObject->GetTransform() : nullptr;
        const RuntimeScene* scene = transform ? transform->GetScene() : nullptr;
        if (!scene || scene->GetLoadingState() != kSceneUnloading)
            continue;
        DestroyObjectImmediate(gameObject);
        if (Object::FindLoaded(root))
            DestroyObjectDelayed(gameObject, 0); // busy: one of its callbacks has waited for the new scene
        else
            hasDestroyed = true;
    }
    return hasDestroyed;
}

void DestroySceneRootObjects()
{
    if (GfxDevice* device = GetUncheckedGfxDevice())
        device->SyncRenderJobs(); // they may still read what is destroyed
    const double start = GetTimeSinceStartup();
    GetSceneManager().MarkLoadedScenesAsUnloading();
    dynamic_array<int32_t> roots(kMemTempAlloc);
    CollectSceneRootGameObjects(roots);
    for (const bool withChildren : {false, true}) // callbacks of others may have given them parents
        for (const int32_t root : roots)
        {
            GameObject* gameObject = dynamic_object_cast<GameObject>(Object::FindLoaded(root));
            const Transform* transform = gameObject ? gameObject->GetTransform() : nullptr;
            if (!gameObject || (transform && (IsKept(*transform) || (transform->GetParent() && !withChildren))))
                continue;
            DestroyObjectImmediate(gameObject);
            if (withChildren && Object::FindLoaded(root))
                DestroyObjectDelayed(gameObject, 0); // it is busy: one of its callbacks has waited for the new scene
        }

    constexpr int kMostRounds = 10; // barrels leave fires behind, and these smoke; others copy themselves without end
    for (int round = 0; round < kMostRounds && DestroyLateRootObjects(); ++round)
        ;

    GlobalCallbacks::Get().sceneObjectsUnloaded.Invoke();
    PrintfConsole("UnloadTime: %f ms\n", (GetTimeSinceStartup() - start) * 1000);
}
