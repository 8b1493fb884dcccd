#include "Runtime/BaseClasses/ObjectDispatcher.h"

#include "Runtime/BaseClasses/ChangeTracking/DispatchSystem.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Player/PlayerLoop/PlayerLoopSystems.h"
#include "Runtime/Threads/CurrentThread.h"
#include "Runtime/Threads/Mutex.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>
#include <memory>

namespace ObjectDispatcher
{
namespace
{
constexpr size_t kMaximumSystems = 32;
constexpr size_t kMaximumTrackedTypes = 127;

struct Dispatcher
{
    uint64_t frame = 0;
    dynamic_array<std::unique_ptr<DispatchSystem>> systems;
    core::hash_map<ScriptingClassPtr, std::unique_ptr<TrackedType>> types;

    Mutex pendingDestroysMutex; // guards pendingDestroys alone
    dynamic_array<DispatchSystem*> pendingDestroys;
};
Dispatcher* s_Dispatcher;
void CreateDispatcher(void*)
{
    s_Dispatcher = new Dispatcher;
}
void DestroyDispatcher(void*)
{
    delete s_Dispatcher;
    s_Dispatcher = nullptr;
}
const InitializeCleanupRecord s_DispatcherRecord(&CreateDispatcher, &DestroyDispatcher, 2);

DispatchSystem s_FailedSystem; // stands for all that could not be made

TrackedType* FindTrackedType(ScriptingClassPtr scriptClass)
{
    const auto found = s_Dispatcher->types.find(scriptClass);
    return found != s_Dispatcher->types.end() ? found->second.get() : nullptr;
}

/// Returns null when nobody follows the object.
TrackedTypeRecord* FindRecord(const Object& object)
{
    TrackedType* type = FindTrackedType(GetScriptingClassOfObject(object));
    return type && type->typeTrackingCount != 0 ? &type->record : nullptr;
}
} // namespace

// --- What the engine tells ---

void ObjectCreated(Object* object)
{
    if (TrackedTypeRecord* record = FindRecord(*object))
        record->InstanceAdded(object->GetInstanceID());
}

TrackedTypeRecord::InstanceKinds GetInstanceKind(const Object& object)
{
    return object.IsPersistent() ? TrackedTypeRecord::kPersistent : TrackedTypeRecord::kNotPersistent;
}

void ObjectDestroyed(Object* object)
{
    if (TrackedTypeRecord* record = FindRecord(*object))
        record->InstanceDestroyed(object->GetInstanceID(), GetInstanceKind(*object));
}

static void RecordChange(const Object& object)
{
    if (TrackedTypeRecord* record = FindRecord(object))
        record->InstanceChanged(object.GetInstanceID());
}

static void RecordChangeWithComponents(const GameObject& gameObject)
{
    RecordChange(gameObject);
    for (const Component& component : gameObject.GetComponents())
        RecordChange(component);
}

void ObjectChanged(Object* object)
{
    const GameObject* gameObject = dynamic_object_cast<GameObject>(object);
    if (!gameObject)
        return RecordChange(*object);
    const Transform* transform = gameObject->GetTransform();
    if (!transform || !transform->HasHierarchy()) // it is being put together
        return RecordChangeWithComponents(*gameObject);

    const auto [hierarchy, slot] = transform->GetTransformAccessUnsynced();
    hierarchy->ForEachInSubtree(slot,
                                [hierarchy = hierarchy](uint32_t each)
                                {
                                    const Transform& descendant = *hierarchy->transformPointers[each];
                                    if (const GameObject* owner = descendant.GetGameObjectPtr())
                                        RecordChangeWithComponents(*owner);
                                });
}

// --- Being there only while somebody follows ---

static void TrimTrackedTypes(int32_t)
{
    for (auto& [scriptClass, type] : s_Dispatcher->types)
        type->record.Trim();
}

/// A system that never asks would keep its changes forever.
static void CheckDispatchHistory()
{
    for (const std::unique_ptr<DispatchSystem>& system : s_Dispatcher->systems)
        for (size_t i = system->types.size(); i-- != 0;)
        {
            const TypeTracking& tracking = system->types[i];
            if (!tracking.tracksInstances ||
                s_Dispatcher->frame - tracking.lastCollectedFrame <= uint64_t(system->maxDispatchHistoryFramesCount))
                continue;
            LogWarning("ObjectDispatcher hasn't collected changes for type %s for more than %d frames. The Type "
                       "tracking will be disabled. Use 'maxDispatchHistoryFramesCount' to increase maximum number of "
                       "frames of the dispatch history.This might also happen if you forgot to dispose "
                       "ObjectDispatcher or forgot to disable the Type tracking.",
                       scripting_class_get_name(tracking.type->scriptClass), system->maxDispatchHistoryFramesCount);
            DisableTypeTracking(system.get(), tracking.type->scriptClass);
        }
}

static void ProcessPendingDestroys()
{
    dynamic_array<DispatchSystem*> systems;
    {
        Mutex::AutoLock lock(s_Dispatcher->pendingDestroysMutex);
        std::swap(systems, s_Dispatcher->pendingDestroys);
    }
    for (DispatchSystem* system : systems)
        DestroyDispatchSystemHandle(system);
}

static void ObjectDispatcherPostLateUpdate()
{
    CheckDispatchHistory();
    ProcessPendingDestroys();
    ++s_Dispatcher->frame;
}

static void Deactivate();

static void Activate()
{
    GlobalCallbacks::Get().sceneUnloaded.Register(&TrimTrackedTypes);
    GlobalCallbacks::Get().objectsTeardown.Register(&Deactivate);
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_ObjectDispatcherPostLateUpdate, &ObjectDispatcherPostLateUpdate);
    s_ObjectDispatcherActive = 1;
}

/// Systems may still be there when the engine ends, but they hear nothing more.
static void Deactivate()
{
    if (!s_ObjectDispatcherActive)
        return;
    GlobalCallbacks::Get().sceneUnloaded.Unregister(&TrimTrackedTypes);
    GlobalCallbacks::Get().objectsTeardown.Unregister(&Deactivate);
    SetPlayerLoopStep(PlayerLoopSystem::PostLateUpdate_ObjectDispatcherPostLateUpdate, nullptr);
    s_ObjectDispatcherActive = 0;

    for (auto& [scriptClass, type] : s_Dispatcher->types)
        type->record = {};
    for (const std::unique_ptr<DispatchSystem>& system : s_Dispatcher->systems)
        for (TypeTracking& tracking : system->types)
        {
            tracking.position = {};
            tracking.lastCollectedFrame = s_Dispatcher->frame;
            for (const TransformChangeSystemHandle handle : tracking.transformSystems)
                if (handle != -1)
                    TransformChangeDispatch::Get().ClearChanges(1ull << handle);
        }
}

// --- Dispatch systems ---

bool IsValidSystem(const DispatchSystem* system)
{
    const bool isValid = std::ranges::any_of(s_Dispatcher->systems, [&](const std::unique_ptr<DispatchSystem>& each)
                                             { return each.get() == system; });
    if (!isValid)
        LogError("The ObjectDispatcher is invalid or has been disposed.");
    return isValid;
}

DispatchSystem* CreateDispatchSystemHandle()
{
    if (s_Dispatcher->systems.empty() && !s_ObjectDispatcherActive)
        Activate();
    if (s_Dispatcher->systems.size() == kMaximumSystems)
    {
        LogError("Maximum number of dispatch systems reached.");
        return &s_FailedSystem;
    }
    return s_Dispatcher->systems.emplace_back(std::make_unique<DispatchSystem>()).get();
}

void DestroyDispatchSystemHandle(DispatchSystem* system)
{
    if (system == &s_FailedSystem)
        return;
    if (!CurrentThread::IsMainThread())
    {
        Mutex::AutoLock lock(s_Dispatcher->pendingDestroysMutex);
        s_Dispatcher->pendingDestroys.push_back(system);
        return;
    }
    if (!IsValidSystem(system))
        return;
    while (!system->types.empty())
    {
        const ScriptingClassPtr scriptClass = system->types.back().type->scriptClass;
        for (int32_t trackingType = 0; trackingType < kTransformTrackingTypeCount; ++trackingType)
            DisableTransformTracking(system, scriptClass, trackingType);
        DisableTypeTracking(system, scriptClass);
    }
    erase_if(s_Dispatcher->systems, [&](const std::unique_ptr<DispatchSystem>& each) { return each.get() == system; });
    if (s_Dispatcher->systems.empty())
        Deactivate();
}

int32_t GetMaxDispatchHistoryFramesCount(const DispatchSystem* system)
{
    return IsValidSystem(system) ? system->maxDispatchHistoryFramesCount : 0;
}

void SetMaxDispatchHistoryFramesCount(DispatchSystem* system, int32_t count)
{
    if (IsValidSystem(system))
        system->maxDispatchHistoryFramesCount = std::max(count, 1);
}

// --- What a system tracks ---

TypeTracking* DispatchSystem::Find(ScriptingClassPtr scriptClass)
{
    const auto found =
        std::ranges::find(types, scriptClass, [](const TypeTracking& each) { return each.type->scriptClass; });
    return found != types.end() ? found : nullptr;
}

bool IsTypeTracked(ScriptingClassPtr scriptClass)
{
    return FindTrackedType(scriptClass) != nullptr;
}

static bool HasRoomForType()
{
    if (s_Dispatcher->types.size() < kMaximumTrackedTypes)
        return true;
    LogError("Maximum number of tracked types reached.");
    return false;
}

static TypeTracking& GetOrAddTracking(DispatchSystem& system, ScriptingClassPtr scriptClass)
{
    if (TypeTracking* tracking = system.Find(scriptClass))
        return *tracking;
    std::unique_ptr<TrackedType>& type = s_Dispatcher->types[scriptClass];
    if (!type)
        type = std::make_unique<TrackedType>(scriptClass);
    return system.types.emplace_back(type.get());
}

/// Removes the record once nothing of the class is tracked any more.
static void RemoveIfUnused(DispatchSystem& system, TypeTracking& tracking)
{
    const TrackedType& type = *tracking.type;
    if (!tracking.tracksInstances &&
        std::ranges::all_of(tracking.transformSystems, [](TransformChangeSystemHandle handle) { return handle == -1; }))
        system.types.erase(&tracking);
    if (type.typeTrackingCount == 0 && type.transformTrackingCount == 0)
        s_Dispatcher->types.erase(type.scriptClass);
}

void EnableTypeTracking(DispatchSystem* system, ScriptingClassPtr scriptClass, uint32_t trackingMode)
{
    if (!IsValidSystem(system) || !HasRoomForType())
        return;
    TypeTracking& tracking = GetOrAddTracking(*system, scriptClass);
    tracking.instanceKinds = trackingMode;
    if (tracking.tracksInstances)
        return;
    tracking.tracksInstances = true;
    tracking.position = {};
    tracking.lastCollectedFrame = s_Dispatcher->frame;
    ++tracking.type->typeTrackingCount;

    const NativeTypeRecord* nativeType = NativeTypeForScriptingClass(scriptClass);
    if (!nativeType)
        return;
    dynamic_array<Object*> objects(kMemTempAlloc);
    Object::FindObjectsOfType(*nativeType, objects, false);
    for (const Object* object : objects)
        if (GetScriptingClassOfObject(*object) == scriptClass)
        {
            tracking.type->record.InstanceAdded(object->GetInstanceID());
            tracking.type->record.InstanceChanged(object->GetInstanceID()); // others may have had it read already
        }
}

void DisableTypeTracking(DispatchSystem* system, ScriptingClassPtr scriptClass)
{
    TypeTracking* tracking = IsValidSystem(system) ? system->Find(scriptClass) : nullptr;
    if (!tracking || !tracking->tracksInstances)
        return;
    tracking->tracksInstances = false;
    if (--tracking->type->typeTrackingCount == 0)
        tracking->type->record = {};
    RemoveIfUnused(*system, *tracking);
}

void EnableTransformTracking(DispatchSystem* system, ScriptingClassPtr scriptClass, int32_t trackingType)
{
    constexpr uint32_t kInterests[] = {kInterestGlobalTRS, kInterestLocalTRS, kInterestParent};
    if (!IsValidSystem(system))
        return;
    if (trackingType < 0 || trackingType >= kTransformTrackingTypeCount)
    {
        LogError("Unsupported tracking type %d", trackingType);
        return;
    }
    const NativeTypeRecord* nativeType = NativeTypeForScriptingClass(scriptClass);
    if (!nativeType || (!IsTypeTracked(scriptClass) && !HasRoomForType()))
        return;
    TypeTracking& tracking = GetOrAddTracking(*system, scriptClass);
    TransformChangeSystemHandle& handle = tracking.transformSystems[trackingType];
    if (handle != -1)
        return;
    handle = TransformChangeDispatch::Get().RegisterSystemForType("ObjectDispatcher_TransformSystem", *nativeType,
                                                                  kInterests[trackingType]);
    if (handle != -1)
        ++tracking.type->transformTrackingCount;
    else
        RemoveIfUnused(*system, tracking);
}

void DisableTransformTracking(DispatchSystem* system, ScriptingClassPtr scriptClass, int32_t trackingType)
{
    TypeTracking* tracking = IsValidSystem(system) ? system->Find(scriptClass) : nullptr;
    if (!tracking || trackingType < 0 || trackingType >= kTransformTrackingTypeCount ||
        tracking->transformSystems[trackingType] == -1)
        return;
    TransformChangeDispatch::Get().UnregisterSystem(tracking->transformSystems[trackingType]);
    --tracking->type->transformTrackingCount;
    RemoveIfUnused(*system, *tracking);
}

void CollectTypeChanges(TypeTracking& tracking, dynamic_array<int32_t>& changed, dynamic_array<int32_t>& destroyed)
{
    TrackedTypeRecord& record = tracking.type->record;
    record.Read(tracking.position, tracking.instanceKinds, changed, destroyed);
    tracking.lastCollectedFrame = s_Dispatcher->frame;

    TrackedTypeRecord::ReadPosition slowest = tracking.position;
    for (const std::unique_ptr<DispatchSystem>& system : s_Dispatcher->systems)
        if (const TypeTracking* other = system->Find(tracking.type->scriptClass); other && other->tracksInstances)
        {
            slowest.changed = std::min(slowest.changed, other->position.changed);
            slowest.destroyed = std::min(slowest.destroyed, other->position.destroyed);
        }
    record.Forget(slowest);
}
} // namespace ObjectDispatcher
