#include "Runtime/BaseClasses/Object.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/BaseClasses/EventManager.h"
#include "Runtime/BaseClasses/InstanceIDSet.h"
#include "Runtime/BaseClasses/ObjectDispatcher.h"
#include "Runtime/BaseClasses/ObjectTable.h"
#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Serialize/ReferenceResolver.h"
#include "Runtime/Threads/CurrentThread.h"
#include "Runtime/Threads/ReadWriteLock.h"

#include <algorithm>
#include <atomic>

namespace
{
/// Tools look for it by name, and must find it. It has no samples.
[[maybe_unused]] ProfilerMarker s_FindObjectsOfType("FindObjectsOfType", kProfilerOther);

constexpr uint32_t kUnsetTypeIndex = 0x7FF;

/// Every registered object.
///
/// The main thread reads the two tables without a lock, since it alone changes them, holding the lock for writing.
/// What other threads register waits in `registeredElsewhere` until the main thread looks.
struct ObjectRegistry
{
    ObjectTable byID;
    InstanceIDSet byType[kMaximumRuntimeTypes];

    std::atomic<bool> hasRegisteredElsewhere{false};
    core::hash_map<int32_t, Object*> registeredElsewhere{kMemBaseObject};

    core::hash_map<int32_t, uint32_t> executionRestrictions{kMemBaseObject};
};

ObjectRegistry* s_Registry;

ReadWriteLock s_RegistryLock;
thread_local bool s_IsReader; // this thread holds that side of the lock
thread_local bool s_IsWriter;

/// Instance IDs of the run are negative and even; those of stored objects are positive. After a thousand million they
/// start over: they are the last bits of this count.
constexpr int32_t kInstanceIDStep = -2;
std::atomic<int64_t> s_LastInstanceID{-10};

ObjectLookupHook s_LookupHook;
void* s_LookupHookUserData;

uint32_t s_ExecutionRestrictions;

void Enter(Object* object)
{
    Assert(!s_Registry->byID.Find(object->GetInstanceID()), "an instance ID stands for one object");
    s_Registry->byID.Set(object->GetInstanceID(), object);
    s_Registry->byType[object->GetRuntimeTypeIndex()].Insert(object->GetInstanceID());
}

void TellDispatcher(Object* newObject)
{
    if (s_ObjectDispatcherActive)
        ObjectDispatcher::ObjectCreated(newObject);
}

/// Main thread: takes in what other threads have registered since.
void CatchUp()
{
    AssertMainThread();
    if (!s_Registry->hasRegisteredElsewhere.load(std::memory_order_acquire))
        return;
    core::hash_map<int32_t, Object*> arrived;
    {
        ObjectRegistryLock lock(ObjectRegistryLock::kWrite);
        for (const auto& [instanceID, object] : s_Registry->registeredElsewhere)
            Enter(object);
        std::swap(arrived, s_Registry->registeredElsewhere);
        s_Registry->hasRegisteredElsewhere.store(false, std::memory_order_relaxed);
    }
    for (const auto& [instanceID, object] : arrived)
        TellDispatcher(object);
}

Object* FindRegisteredElsewhere(int32_t instanceID)
{
    if (CurrentThread::IsMainThread())
    {
        CatchUp();
        return s_Registry->byID.Find(instanceID);
    }
    const auto waiting = s_Registry->registeredElsewhere.find(instanceID);
    return waiting != s_Registry->registeredElsewhere.end() ? waiting->second : nullptr;
}

template <class Visit>
void ForEachIDOfType(const NativeTypeRecord& type, Visit visit)
{
    CatchUp();
    for (uint32_t i = 0; i < type.descendantCount; ++i)
        s_Registry->byType[type.runtimeTypeIndex + i].ForEach(visit);
}
} // namespace

Object::Object(MemLabelId label, ObjectCreationMode)
    : m_Flags(uint32_t(label.identifier) | (kUnsetTypeIndex << kTypeIndexShift))
{
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Winvalid-offsetof" // scripts count on it: see GetInstanceIDOffset
    static_assert(offsetof(Object, m_InstanceID) == GetInstanceIDOffset());
#pragma GCC diagnostic pop
}

void Object::SetHideFlags(uint32_t hideFlags)
{
    m_Flags = (m_Flags & ~(kHideFlagsMask << kHideFlagsShift)) | ((hideFlags & kHideFlagsMask) << kHideFlagsShift);
}

void Object::SetIsPersistent(bool persistent)
{
    m_Flags = persistent ? m_Flags | kPersistentBit : m_Flags & ~kPersistentBit;
}

void Object::SetRuntimeTypeIndexFromType()
{
    // Once an object is made, other threads may ask for its class.
    if (GetRuntimeTypeIndex() == GetType().runtimeTypeIndex)
        return;
    m_Flags = (m_Flags & ((1u << kTypeIndexShift) - 1)) | (GetType().runtimeTypeIndex << kTypeIndexShift);
}

void Object::SetCachedScriptingObject(ScriptingObjectPtr wrapper)
{
    if (wrapper)
    {
        m_ScriptingHandle.AcquireStrong(wrapper);
    }
    else if (m_ScriptingHandle.HasHandle())
    {
        if (const ScriptingObjectPtr current = m_ScriptingHandle.Resolve())
            SetCachedPtrOnScriptingWrapper(current, nullptr); // scripts now see the object as destroyed
        m_ScriptingHandle.ReleaseAndClear();
    }
}

void Object::AddEvent(EventCallback callback, void* userData)
{
    m_Events = EventManager::AddEvent(callback, userData, m_Events);
}

void Object::RemoveEvent(EventCallback callback, void* userData)
{
    m_Events = EventManager::RemoveEvent(m_Events, callback, userData);
}

bool Object::HasEvent(EventCallback callback, void* userData) const
{
    return EventManager::HasEvent(m_Events, callback, userData);
}

void Object::InvokeEvent(int32_t event)
{
    EventManager::InvokeEvent(m_Events, this, event);
}

// --- The registry ---

void Object::InitializeRegistry()
{
    s_Registry = NewWithLabel<ObjectRegistry>(kMemBaseObject);

    NativeTypeRecord description;
    description.className = kClassName;
    description.moduleName = "Core";
    description.persistentTypeID = kPersistentTypeID;
    description.instanceSize = sizeof(Object);
    description.isAbstract = true;
    TypeRegistry::RegisterType(description, s_ClassType);
}

void Object::CleanupRegistry()
{
    DeleteWithLabel(s_Registry, kMemBaseObject);
    s_Registry = nullptr;
}

int32_t Object::AllocateNextInstanceID()
{
    return AllocateInstanceIDs(1);
}

int32_t Object::AllocateInstanceIDs(uint32_t count)
{
    const int64_t step = int64_t(kInstanceIDStep) * count;
    const auto lowest = int32_t(uint32_t(s_LastInstanceID.fetch_add(step) + step) | 0x80000000);
    const bool beginAnew = lowest - step + kInstanceIDStep >= 0; // the IDs begin anew in the middle of this group
    return beginAnew ? AllocateInstanceIDs(count) : lowest;
}

/// Once the IDs have begun again, an older object may still have this one.
static bool IsInUse(int32_t instanceID)
{
    return s_LastInstanceID.load(std::memory_order_relaxed) < INT32_MIN && Object::FindLoaded(instanceID);
}

void Object::EnterRegistry()
{
    Assert(s_IsWriter, "who registers an object holds the registry for writing");
    if (!CurrentThread::IsMainThread())
    {
        s_Registry->registeredElsewhere[m_InstanceID] = this;
        s_Registry->hasRegisteredElsewhere.store(true, std::memory_order_release);
        return;
    }
    Enter(this);
    TellDispatcher(this);
}

void Object::AllocateAndAssignInstanceIDNoLock()
{
    do
        m_InstanceID = AllocateNextInstanceID();
    while (IsInUse(m_InstanceID));
    SetRuntimeTypeIndexFromType();
    EnterRegistry();
}

void Object::AllocateAndAssignInstanceID()
{
    ObjectRegistryLock lock(ObjectRegistryLock::kWrite);
    AllocateAndAssignInstanceIDNoLock();
}

void Object::RegisterWithExistingInstanceID()
{
    ObjectRegistryLock lock(ObjectRegistryLock::kWrite);
    EnterRegistry();
}

void Object::RegisterLoadedObject()
{
    SetRuntimeTypeIndexFromType();
    EnterRegistry();
}

Object* Object::Produce(const NativeTypeRecord& requested, const NativeTypeRecord& type, int32_t instanceID,
                        MemLabelId label, ObjectCreationMode mode)
{
    Object* object = type.factory && type.IsDerivedFrom(requested) ? type.factory(label, mode) : nullptr;
    if (!object)
        return nullptr;

    if (instanceID == 0)
    {
        if (mode == kCreateObjectLocked)
            object->AllocateAndAssignInstanceIDNoLock();
        else
            object->AllocateAndAssignInstanceID();
        return object;
    }
    object->m_InstanceID = instanceID;
    object->SetRuntimeTypeIndexFromType();
    if (mode == kCreateObjectLocked)
        object->RegisterLoadedObject();
    else if (mode == kCreateObjectDefault)
        object->RegisterWithExistingInstanceID();
    return object;
}

Object* Object::FindLoaded(int32_t instanceID)
{
    Assert(CurrentThread::IsMainThread() || s_IsReader || s_IsWriter, "who looks for an object holds the registry");
    if (Object* object = s_Registry->byID.Find(instanceID))
        return object;
    return s_Registry->hasRegisteredElsewhere.load(std::memory_order_acquire) ? FindRegisteredElsewhere(instanceID)
                                                                              : nullptr;
}

Object* Object::IDToPointer(int32_t instanceID)
{
    if (instanceID == 0)
        return nullptr;
    if (Object* object = FindLoaded(instanceID))
        return object;
    if (instanceID < 0)
        return nullptr;
    if (s_LookupHook)
        if (Object* object = s_LookupHook(instanceID, s_LookupHookUserData))
            return object;
    PersistentManager* persistentManager = GetPersistentManager();
    return persistentManager ? persistentManager->ReadObject(instanceID) : nullptr;
}

/// Searches the objects of the file that this thread is reading, and those that it refers to.
static Object* FindForReading(int32_t instanceID)
{
    ReferenceResolver* resolver = ReferenceResolver::Current();
    return resolver ? resolver->FindObject(instanceID) : nullptr;
}

Object* Object::IDToPointerThreadSafe(int32_t instanceID)
{
    if (instanceID == 0)
        return nullptr;
    if (Object* object = FindForReading(instanceID))
        return object;
    const auto findRegistered = [instanceID]
    {
        ObjectRegistryLock lock(ObjectRegistryLock::kRead);
        return FindLoaded(instanceID);
    };
    if (Object* object = findRegistered())
        return object;
    PersistentManager* persistentManager = GetPersistentManager();
    if (Object* object = persistentManager ? persistentManager->FindInThreadedActivationQueue(instanceID) : nullptr)
        return object;
    return findRegistered(); // it may have left the queue meanwhile
}

Object* Object::IDToPointerForRead(int32_t instanceID, bool threaded)
{
    if (Object* object = FindForReading(instanceID))
        return object;
    if (!threaded)
        return IDToPointer(instanceID);
    return instanceID != 0 ? GetPersistentManager()->PreallocateObjectThreaded(instanceID) : nullptr;
}

void Object::FindObjectsOfType(const NativeTypeRecord& type, dynamic_array<Object*>& objects, bool sorted)
{
    ForEachIDOfType(type, [&](int32_t instanceID) { objects.push_back(s_Registry->byID.Find(instanceID)); });
    if (sorted)
        std::sort(objects.begin(), objects.end(),
                  [](const Object* a, const Object* b) { return a->GetInstanceID() < b->GetInstanceID(); });
}

void Object::FindAllDerivedObjectIDs(const NativeTypeRecord& type, dynamic_array<int32_t>& instanceIDs, bool sorted)
{
    ForEachIDOfType(type, [&](int32_t instanceID) { instanceIDs.push_back(instanceID); });
    if (sorted)
        std::sort(instanceIDs.begin(), instanceIDs.end());
}

void Object::FindAllDerivedObjectIDs(std::initializer_list<const NativeTypeRecord*> types,
                                     dynamic_array<int32_t>& instanceIDs)
{
    CatchUp();
    for (uint32_t i = 0; i < kMaximumRuntimeTypes; ++i)
        if (std::ranges::any_of(types, [&](const NativeTypeRecord* type)
                                { return i - type->runtimeTypeIndex < type->descendantCount; }))
            s_Registry->byType[i].ForEach([&](int32_t instanceID) { instanceIDs.push_back(instanceID); });
}

size_t Object::CountObjectsOfType(const NativeTypeRecord& type)
{
    CatchUp();
    size_t count = 0;
    for (uint32_t i = 0; i < type.descendantCount; ++i)
        count += s_Registry->byType[type.runtimeTypeIndex + i].GetSize();
    return count;
}

void UnregisterObject(Object* object)
{
    CatchUp(); // `object` may be among those that other threads have registered
    if (s_ObjectDispatcherActive)
        ObjectDispatcher::ObjectDestroyed(object);

    object->InvokeEvent(kObjectWillBeDestroyed);
    EventManager::ReleaseEventList(object->m_Events);
    object->m_Events = nullptr;

    {
        ObjectRegistryLock lock(ObjectRegistryLock::kWrite);
        s_Registry->byID.Erase(object->GetInstanceID());
        s_Registry->byType[object->GetRuntimeTypeIndex()].Erase(object->GetInstanceID());
    }
    object->MainThreadCleanup();
    object->m_InstanceID = 0;
    object->SetCachedScriptingObject(nullptr);
}

void DeleteUnregisteredObject(Object* object)
{
    const MemLabelId label = object->GetMemoryLabel();
    object->~Object();
    FreeWithLabel(object, label);
}

void DeleteObjectNoLock(Object* object)
{
    if (!object)
        return;
    UnregisterObject(object);
    DeleteUnregisteredObject(object);
}

void DeleteObjectLocked(Object* object)
{
    ObjectRegistryLock lock(ObjectRegistryLock::kWrite);
    DeleteObjectNoLock(object);
}

void DeleteObjectInternal(Object* object)
{
    if (!object)
        return;
    if (object->GetInstanceID() != 0)
    {
        if (object->IsPersistent())
            GetPersistentManager()->MakeObjectUnpersistent(object->GetInstanceID(), kDestroyFromFile);
        UnregisterObject(object);
    }
    DeleteUnregisteredObject(object);
}

void DestroyObjectByInstanceID(int32_t instanceID, bool forget)
{
    if (forget)
        GetPersistentManager()->MakeObjectUnpersistent(instanceID, kForgetObject);
    DeleteObjectLocked(Object::FindLoaded(instanceID));
}

ObjectRegistryLock::ObjectRegistryLock(Side side)
{
    if (s_IsWriter)
        return;
    if (side == kRead)
    {
        if (s_IsReader || CurrentThread::IsMainThread()) // only the main thread changes the registry
            return;
        s_RegistryLock.ReadLock();
        s_IsReader = true;
        m_Held = kReadSide;
        return;
    }
    m_Held = kWriteSide;
    if (s_IsReader)
    {
        LogError("object lock does not support promotion from readlock to writelock");
        // Others may write in between, but never at the same time.
        s_RegistryLock.ReadUnlock();
        s_IsReader = false;
        m_Held = kWriteInsteadOfReadSide;
    }
    s_RegistryLock.WriteLock();
    s_IsWriter = true;
}

ObjectRegistryLock::~ObjectRegistryLock()
{
    if (m_Held == kNothing)
        return;
    if (m_Held == kReadSide)
    {
        s_IsReader = false;
        s_RegistryLock.ReadUnlock();
        return;
    }
    s_IsWriter = false;
    s_RegistryLock.WriteUnlock();
    if (m_Held == kWriteInsteadOfReadSide)
    {
        s_RegistryLock.ReadLock();
        s_IsReader = true;
    }
}

void FilterLoadedInstanceIDs(int32_t* instanceIDs, size_t count)
{
    for (size_t i = 0; i < count; ++i)
        if (Object::FindLoaded(instanceIDs[i]))
            instanceIDs[i] = 0;
}

void SetObjectLookupHook(ObjectLookupHook hook, void* userData)
{
    s_LookupHook = hook;
    s_LookupHookUserData = userData;
}

// --- Execution restrictions ---

uint32_t GetExecutionRestrictions()
{
    return s_ExecutionRestrictions;
}

uint32_t SetExecutionRestrictions(uint32_t restrictions)
{
    return std::exchange(s_ExecutionRestrictions, restrictions);
}

uint32_t GetObjectExecutionRestrictions(int32_t instanceID)
{
    const auto found = s_Registry->executionRestrictions.find(instanceID);
    return found != s_Registry->executionRestrictions.end() ? found->second : 0;
}

uint32_t SetObjectExecutionRestrictions(int32_t instanceID, uint32_t restrictions)
{
    const uint32_t previous = GetObjectExecutionRestrictions(instanceID);
    if (restrictions != 0)
        s_Registry->executionRestrictions[instanceID] = restrictions;
    else
        s_Registry->executionRestrictions.erase(instanceID);
    return previous;
}
