// How the persistent manager turns stored objects into living ones.

#include "Runtime/BaseClasses/GameManager.h"
#include "Runtime/BaseClasses/ManagerContext.h"
#include "Runtime/Core/HashSet.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/ManagedHostAttribute.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Mono/ScriptingWrappers.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Serialize/AwakeFromLoadQueue.h"
#include "Runtime/Serialize/FileBlockCacheReader.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Serialize/ReferenceResolver.h"

#include <algorithm>
#include <optional>

namespace
{
using Sample = ProfilerMarker::AutoSample;
ProfilerMarker s_ReadObject("Loading.ReadObject", kProfilerLoading);
ProfilerMarker s_AwakeThreaded("AwakeFromLoad Threaded", kProfilerLoading);
ProfilerMarker s_LoadRemaining("Loading.LoadRemainingPreallocatedObjects", kProfilerLoading);
ProfilerMarker s_LoadObjectsThreaded("Loading.LoadObjectsThreaded", kProfilerLoading);
ProfilerMarker s_LoadFileThreaded("LoadFileThreaded", kProfilerLoading);
ProfilerMarker s_LoadObjectsOfFile("LoadFileThreaded_LoadObjects", kProfilerLoading);
ProfilerMarker s_LoadFileCompletely("Loading.LoadFileCompletely", kProfilerLoading);
ProfilerMarker s_LockManager("Loading.LockPersistentManager", kProfilerLoading);
ProfilerMarker s_Integrate("IntegrateAllThreadedObjects", kProfilerLoading);
ProfilerMarker s_TakeOne("Loading.RegisterAndAwakeAssetsTimeSliced", kProfilerLoading);
ProfilerMarker s_Stalled("Loading.LoadFromActivationQueue stalled [wait for loading operation to finish]",
                         kProfilerLoading);

/// Tools look for them by name, and must find them. They have no samples.
[[maybe_unused]] ProfilerMarker s_FurtherMarkers[] = {{"Loading.MakeObjectPersistent", kProfilerLoading},
                                                      {"Loading.IDRemapping", kProfilerLoading},
                                                      {"Loading.WriteFile", kProfilerLoading},
                                                      {"Loading.FindInThreadedActivationQueue", kProfilerLoading},
                                                      {"LoadObjectsThreaded", kProfilerLoading}};

/// The game relies on its one manager of a class. A second one, which only a damaged file brings, would take its place.
bool IsGlobalManagerInPlace(const NativeTypeRecord& type)
{
    if (type.IsDerivedFrom(GlobalGameManager::GetClassType()))
        for (int32_t slot = 0; slot < kGlobalManagerCount; ++slot)
            if (GetManagerType(ManagerSlot(slot)) == &type && HasManagerInContext(ManagerSlot(slot)))
                return true;
    return false;
}

/// Sets a value for as long as it lives.
template <class T>
class AutoRestore
{
public:
    AutoRestore(T& variable, T value) : m_Variable(variable), m_Previous(variable) { variable = value; }
    AutoRestore(const AutoRestore&) = delete;
    ~AutoRestore() { m_Variable = m_Previous; }

private:
    T& m_Variable;
    T m_Previous;
};
} // namespace

/// A stored object that is still to be read. Files are read from front to back.
struct PersistentManager::PendingObject
{
    SerializedObjectIdentifier identifier;
    int32_t instanceID; // 0: no more

    bool operator<(const PendingObject& other) const { return identifier < other.identifier; }
};

/// The objects that the main thread reads between two objects of a loading thread. Only these are integrated then: the
/// rest of the queue is half read.
struct PersistentManager::Interlude
{
    core::hash_set<int32_t> instanceIDs{kMemTempAlloc};
    bool needsOthers = false; ///< it needs objects that a loading thread is reading
};

void LoadProgress::Advance()
{
    current = std::min(current + 1, total);
    if (progress)
        __atomic_store_n(reinterpret_cast<uint32_t*>(progress),
                         std::bit_cast<uint32_t>(total == 0 ? 1.0F : current * scale / total), __ATOMIC_RELAXED);
}

void PersistentManager::SetScriptingObjectHook(ScriptingObjectHook hook, void* userData)
{
    LoadingTurn::AutoLock turn(m_Turn);
    m_ScriptingObjectHook = hook;
    m_ScriptingObjectHookUserData = userData;
}

// --- On a loading thread ---

Object* PersistentManager::ProduceObject(SerializedFile& file, const SerializedObjectIdentifier& identifier,
                                         int32_t instanceID)
{
    const NativeTypeRecord* type = file.GetTypeOfObject(identifier.pathID);
    if (!type)
    {
        LogError("Could not produce class with NULL type.");
        return nullptr;
    }
    Object* object = IsGlobalManagerInPlace(*type) ? nullptr
                                                   : Object::Produce(Object::GetClassType(), *type, instanceID,
                                                                     kMemSerialization, kCreateObjectFromLoadThread);
    if (!object)
    {
        LogError("Could not produce class with ID %d.", type->persistentTypeID);
        return nullptr;
    }

    const LocalSerializedObjectIdentifier script = file.GetScriptOfObject(identifier.pathID);
    const ManagedHostAttribute* host = script.pathID != 0 ? ManagedHostAttribute::Of(*type) : nullptr;
    int32_t scriptID = 0;
    if (host)
    {
        scriptID = LocalSerializedObjectIdentifierToInstanceID(script, identifier.serializedFileIndex);
        // A damaged file may name anything: another script component, which would want its own script first, and so on.
        const NativeTypeRecord* typeOfScript = GetSerializedType(scriptID);
        if (typeOfScript && !typeOfScript->IsDerivedFrom(MonoScript::GetClassType()))
            scriptID = 0;
        // The script must be there whole: it knows the class of the script object that is filled next.
        if (scriptID != 0 && !Object::IDToPointerThreadSafe(scriptID))
            ReadObjectThreaded(scriptID);
    }
    const ScriptingObjectPtr existing =
        m_ScriptingObjectHook ? m_ScriptingObjectHook(*object, scriptID, m_ScriptingObjectHookUserData) : nullptr;
    if (host)
        host->setScript(*object, scriptID, existing);
    else if (existing)
        AttachManagedWrapper(existing, object);
    return object;
}

/// Whether an object that is needed in an interlude is left to others. The interlude then notes that it needs them.
bool PersistentManager::IsOfOthers(int32_t instanceID)
{
    if (!m_Interlude || m_Interlude->instanceIDs.contains(instanceID))
        return false;
    m_Interlude->needsOthers = true;
    return true;
}

Object* PersistentManager::ProduceOrFindInActivationQueue(SerializedFile& file,
                                                          const SerializedObjectIdentifier& identifier,
                                                          int32_t instanceID, bool startReading)
{
    Mutex::AutoLock lock(m_IntegrationMutex);
    const auto waiting = m_ThreadedObjectActivationQueue.find(instanceID);
    const bool isWaiting = waiting != m_ThreadedObjectActivationQueue.end();
    if ((isWaiting || identifier.serializedFileIndex == m_SceneFile) && IsOfOthers(instanceID))
        return nullptr;
    if (isWaiting)
    {
        waiting->second.readStarted |= startReading;
        return waiting->second.object;
    }
    Object* object = ProduceObject(file, identifier, instanceID);
    if (!object)
        return nullptr;
    m_ThreadedObjectActivationQueue.insert(instanceID, ThreadedObjectActivation{object, startReading, false});
    if (m_Interlude)
        m_Interlude->instanceIDs.insert(instanceID);
    return object;
}

/// The caller has the turn. What the object refers to is found relative to its file.
void PersistentManager::ReadIntoObject(SerializedFile& file, const SerializedObjectIdentifier& identifier,
                                       bool isPersistent, Object& object)
{
    AutoRestore reading(s_ReadingFile, identifier.serializedFileIndex);
    ReferenceResolver::Scope ownReferences(nullptr); // somebody else may be reading a file that refers to this one
    file.ReadObject(identifier.pathID, true, isPersistent, object);
    Sample sample(s_AwakeThreaded);
    object.AwakeFromLoadThreaded();
}

Object* PersistentManager::ReadAndActivateObjectThreaded(int32_t instanceID,
                                                         const SerializedObjectIdentifier& identifier,
                                                         bool isPersistent)
{
    LoadingTurn::AutoLock turn(m_Turn);
    SerializedFile* file = GetSerializedFileIfObjectAvailable(identifier);
    Object* object = file ? ProduceOrFindInActivationQueue(*file, identifier, instanceID, true) : nullptr;
    if (!object)
        return nullptr;
    ReadIntoObject(*file, identifier, isPersistent, *object);

    Mutex::AutoLock integrationLock(m_IntegrationMutex);
    m_ThreadedObjectActivationQueue[instanceID].completed = true;
    return object;
}

/// Returns null when it is to be read. The caller has the turn: nobody else can begin to read it before he does.
Object* PersistentManager::FindLoadedOrReading(int32_t instanceID)
{
    Mutex::AutoLock integrationLock(m_IntegrationMutex); // under which the main thread takes objects over
    const auto waiting = m_ThreadedObjectActivationQueue.find(instanceID);
    if (waiting != m_ThreadedObjectActivationQueue.end())
    {
        if (!waiting->second.readStarted)
            return nullptr;
        IsOfOthers(instanceID);
        return waiting->second.object;
    }
    ObjectRegistryLock registryLock(ObjectRegistryLock::kRead);
    return Object::FindLoaded(instanceID);
}

Object* PersistentManager::ReadObjectThreaded(int32_t instanceID)
{
    LoadingTurn::AutoLock turn(m_Turn);
    if (Object* object = FindLoadedOrReading(instanceID))
        return object;
    SerializedObjectIdentifier identifier;
    return InstanceIDToSerializedObjectIdentifier(instanceID, identifier)
               ? ReadAndActivateObjectThreaded(instanceID, identifier, true)
               : nullptr;
}

Object* PersistentManager::PreallocateObjectThreaded(int32_t instanceID)
{
    LoadingTurn::AutoLock turn(m_Turn);
    Mutex::AutoLock integrationLock(m_IntegrationMutex);
    const auto waiting = m_ThreadedObjectActivationQueue.find(instanceID);
    if (waiting != m_ThreadedObjectActivationQueue.end())
    {
        IsOfOthers(instanceID);
        return waiting->second.object;
    }
    {
        ObjectRegistryLock registryLock(ObjectRegistryLock::kRead);
        if (Object* object = Object::FindLoaded(instanceID))
            return object;
    }

    SerializedObjectIdentifier identifier;
    if (!InstanceIDToSerializedObjectIdentifier(instanceID, identifier))
        return nullptr;
    SerializedFile* file = GetSerializedFileIfObjectAvailable(identifier);
    return file ? ProduceOrFindInActivationQueue(*file, identifier, instanceID, false) : nullptr;
}

Object* PersistentManager::FindInThreadedActivationQueue(int32_t instanceID)
{
    Mutex::AutoLock lock(m_IntegrationMutex);
    const auto waiting = m_ThreadedObjectActivationQueue.find(instanceID);
    return waiting != m_ThreadedObjectActivationQueue.end() && waiting->second.completed ? waiting->second.object
                                                                                         : nullptr;
}

void PersistentManager::LoadRemainingPreallocatedObjects()
{
    Sample sample(s_LoadRemaining);
    LoadingTurn::AutoLock turn(m_Turn);
    while (true)
    {
        dynamic_array<PendingObject> pending(kMemTempAlloc);
        {
            Mutex::AutoLock integrationLock(m_IntegrationMutex);
            const auto append = [&](int32_t instanceID, const ThreadedObjectActivation& waiting)
            {
                if (!waiting.readStarted)
                    pending.push_back({{}, instanceID});
            };
            if (m_Interlude)
                for (const int32_t instanceID : m_Interlude->instanceIDs)
                    append(instanceID, m_ThreadedObjectActivationQueue.find(instanceID)->second);
            else
                for (const auto& [instanceID, waiting] : m_ThreadedObjectActivationQueue)
                    append(instanceID, waiting);
        }
        if (pending.empty())
            return;

        for (PendingObject& object : pending)
            InstanceIDToSerializedObjectIdentifier(object.instanceID, object.identifier);
        std::sort(pending.begin(), pending.end());
        for (const PendingObject& object : pending)
            if (!FindLoadedOrReading(object.instanceID) && // it may have come as the script of another
                !ReadAndActivateObjectThreaded(object.instanceID, object.identifier, true))
            {
                // The object's file is gone: it keeps the values that it was made with.
                Mutex::AutoLock integrationLock(m_IntegrationMutex);
                m_ThreadedObjectActivationQueue[object.instanceID].readStarted = true;
            }
    }
}

/// Sets to 0 what is in memory, or waits to be.
void PersistentManager::FilterAlreadyLoadedInstanceIDs(int32_t* instanceIDs, size_t count)
{
    {
        Mutex::AutoLock lock(m_IntegrationMutex);
        for (size_t i = 0; i < count; ++i)
        {
            const auto waiting = m_ThreadedObjectActivationQueue.find(instanceIDs[i]);
            if (waiting != m_ThreadedObjectActivationQueue.end() && waiting->second.readStarted)
                instanceIDs[i] = 0;
        }
    }
    ObjectRegistryLock lock(ObjectRegistryLock::kRead);
    FilterLoadedInstanceIDs(instanceIDs, count);
}

void PersistentManager::ReadObjects(dynamic_array<PendingObject>& objects, bool isPersistent, LoadProgress& progress)
{
    for (PendingObject& object : objects)
    {
        m_Turn.LetMainThreadIn();
        if (isPersistent) // the main thread may have read it, or it was needed as the script of another
            FilterAlreadyLoadedInstanceIDs(&object.instanceID, 1);
        progress.Advance();
        Object* loaded = object.instanceID
                             ? ReadAndActivateObjectThreaded(object.instanceID, object.identifier, isPersistent)
                             : nullptr;
        for (const LoadProgress::Listener& listener : progress.listeners)
            if (loaded)
                listener.callback(*loaded, listener.userData);
    }
    LoadRemainingPreallocatedObjects();
}

void PersistentManager::LoadObjectsThreaded(const int32_t* instanceIDs, size_t count, LoadProgress& progress,
                                            bool sorted, bool loadReferencedObjects)
{
    if (count == 0)
        return;
    Sample sample(s_LoadObjectsThreaded);
    LoadingTurn::AutoLock turn(m_Turn);
    AutoRestore referenced(m_LoadReferencedObjects, m_LoadReferencedObjects || loadReferencedObjects);

    dynamic_array<int32_t> wanted(instanceIDs, instanceIDs + count, kMemTempAlloc);
    FilterAlreadyLoadedInstanceIDs(wanted.data(), wanted.size());
    dynamic_array<PendingObject> pending(kMemTempAlloc);
    for (const int32_t instanceID : wanted)
    {
        PendingObject object = {{}, instanceID};
        if (!InstanceIDToSerializedObjectIdentifier(instanceID, object.identifier))
            object.instanceID = 0;
        pending.push_back(object);
    }
    if (sorted)
        std::sort(pending.begin(), pending.end());

    ReadObjects(pending, true, progress);
}

/// Gives the objects of a file their instance IDs, in the same order. Returns false when these are to follow from the
/// path IDs, which leave no room.
bool PersistentManager::AssignInstanceIDs(const SerializedFile& file, int32_t fileIndex,
                                          const dynamic_array<int64_t>& pathIDs, bool preallocate,
                                          dynamic_array<int32_t>& instanceIDs)
{
    Mutex::AutoLock lock(m_Mutex);
    int32_t first = 0, last = 0;
    if (preallocate &&
        (!file.HasOnlyPositiveIDs() || !m_Remapper.PreallocateIDs(file.GetHighestID(), fileIndex, first, last)))
        return false;
    instanceIDs.reserve(pathIDs.size());
    for (const int64_t pathID : pathIDs)
        instanceIDs.push_back(m_Remapper.SerializedObjectIdentifierToInstanceID({fileIndex, pathID}));
    return true;
}

bool PersistentManager::LoadFileCompletelyThreaded(core::string_ref path, const dynamic_array<int64_t>* pathIDs,
                                                   dynamic_array<int32_t>* instanceIDs, uint32_t options,
                                                   LoadProgress& progress)
{
    constexpr uint64_t kBlockSize = 1024 * 1024;

    Sample sample(s_LoadFileThreaded);
    LoadingTurn::AutoLock turn(m_Turn);
    AutoRestore referenced(m_LoadReferencedObjects, m_LoadReferencedObjects || (options & kLoadReferencedObjects));
    if (!OpenFile(path))
        return false;
    // Everything is read, front to back: in larger blocks, and ahead.
    auto reader = std::make_unique<FileBlockCacheReader>(kMemTempAlloc, RemapToAbsolutePath(path), kBlockSize, true);
    if (reader->GetFileLength() == 0) // it has gone since it was opened
    {
        LogError("Error loading the file '%s'. File does not exist.", reader->GetPathName().c_str());
        return false;
    }
    const int32_t fileIndex = InsertPathName(path);
    SerializedFile& file = *FindOpenFile(path);

    dynamic_array<int64_t> all(kMemTempAlloc);
    if (!pathIDs)
    {
        GetAllFileIDs(path, all);
        pathIDs = &all;
        progress.total += all.size();
    }

    const bool preallocate = options & kPreallocateInstanceIDs;
    dynamic_array<int32_t> loadedIDs(kMemTempAlloc);
    if (!AssignInstanceIDs(file, fileIndex, *pathIDs, preallocate, loadedIDs))
    {
        LogError("Invalid serialized file. File: \"%s\"", core::string(path).c_str());
        return false;
    }
    if (instanceIDs)
        *instanceIDs = loadedIDs;
    if (!preallocate)
        FilterAlreadyLoadedInstanceIDs(loadedIDs.data(), loadedIDs.size());
    {
        Mutex::AutoLock integrationLock(m_IntegrationMutex);
        m_ThreadedObjectActivationQueue.reserve(m_ThreadedObjectActivationQueue.size() + loadedIDs.size());
    }

    dynamic_array<PendingObject> pending(kMemTempAlloc);
    pending.reserve(loadedIDs.size());
    for (size_t i = 0; i < loadedIDs.size(); ++i)
        pending.push_back({{fileIndex, (*pathIDs)[i]}, loadedIDs[i]});
    AutoRestore sceneFile(m_SceneFile, preallocate ? fileIndex : m_SceneFile);
    std::unique_ptr<CacheReaderBase> previousReader = file.SwapReader(std::move(reader));
    Sample sampleOfObjects(s_LoadObjectsOfFile);
    ReadObjects(pending, !preallocate, progress);
    file.SwapReader(std::move(previousReader));
    if (preallocate)
    {
        Mutex::AutoLock identitiesLock(m_Mutex);
        m_Remapper.ClearPreallocatedIDs();
    }
    return true;
}

// --- Integration ---

void PersistentManager::ExtractAwakeFromLoadQueue(AwakeFromLoadQueue& queue)
{
    Mutex::AutoLock lock(m_IntegrationMutex);
    queue.Reserve(m_ThreadedObjectActivationQueue.size());
    for (const auto& [instanceID, waiting] : m_ThreadedObjectActivationQueue)
        queue.Add(*waiting.object);
    m_ThreadedObjectActivationQueue.clear();
}

void PersistentManager::ExtractAwakeFromLoadQueueForIDs(const int32_t* instanceIDs, size_t count,
                                                        AwakeFromLoadQueue& queue)
{
    Mutex::AutoLock lock(m_IntegrationMutex);
    for (size_t i = 0; i < count; ++i)
    {
        const auto waiting = m_ThreadedObjectActivationQueue.find(instanceIDs[i]);
        if (waiting == m_ThreadedObjectActivationQueue.end())
            continue;
        queue.Add(*waiting->second.object);
        m_ThreadedObjectActivationQueue.erase(waiting); // by its ID, the map would shrink again and again
    }
    if (m_ThreadedObjectActivationQueue.empty())
        m_ThreadedObjectActivationQueue.clear_dealloc();
}

/// Loads between two objects of a loading thread's batch. False when that has something of what is needed.
template <class Load>
bool PersistentManager::LoadInInterlude(Load load, AwakeFromLoadQueue& queue)
{
    Interlude interlude;
    AutoRestore current(m_Interlude, &interlude);
    AutoRestore referenced(m_LoadReferencedObjects, false);
    if (!load())
        return !interlude.needsOthers;
    LoadRemainingPreallocatedObjects();
    if (interlude.needsOthers)
        return false;
    dynamic_array<int32_t> instanceIDs(kMemTempAlloc);
    for (const int32_t instanceID : interlude.instanceIDs)
        instanceIDs.push_back(instanceID);
    ExtractAwakeFromLoadQueueForIDs(instanceIDs.data(), instanceIDs.size(), queue);
    return true;
}

static bool LoadNothingMore()
{
    return true;
}

/// Loads, and makes findable what was loaded before another thread could miss it and load it again. Then the turn is
/// given back: an object that awakes may wait for a loading thread. Without success of `load` nothing is integrated.
template <class Load>
void PersistentManager::LoadAndIntegrate(Load load, LoadingTurn::Entry entry)
{
    AwakeFromLoadQueue queue;
    {
        std::optional<Sample> sampleOfLock(std::in_place, s_LockManager);
        std::optional<LoadingTurn::AutoLock> turn(std::in_place, m_Turn, entry);
        if (m_Turn.IsWithinBatch() && !LoadInInterlude(load, queue))
        {
            turn.reset();
            turn.emplace(m_Turn);
        }
        sampleOfLock.reset();
        if (!m_Turn.IsWithinBatch() && load())
        {
            LoadRemainingPreallocatedObjects();
            ExtractAwakeFromLoadQueue(queue);
        }
        if (queue.IsEmpty())
            return;
        queue.RegisterLoadedObjects();
    }
    queue.PersistentManagerAwakeFromLoad();
    LoadAndIntegrate(&LoadNothingMore); // integrates what those that awoke have brought
}

void PersistentManager::IntegrateAllThreadedObjects()
{
    Sample sample(s_Integrate);
    LoadAndIntegrate(&LoadNothingMore, LoadingTurn::kBetweenBatches);
}

/// Takes an object that has been read out of the queue, and makes it findable. The parts of a hierarchy know each other
/// by plain links: `isWhole` tells that no loading thread still reads some of them.
Object* PersistentManager::TakeCompleted(int32_t instanceID, bool isWhole)
{
    Mutex::AutoLock lock(m_IntegrationMutex);
    const auto waiting = m_ThreadedObjectActivationQueue.find(instanceID);
    if (waiting == m_ThreadedObjectActivationQueue.end() || !waiting->second.completed)
        return nullptr;
    Object* object = waiting->second.object;
    if (!isWhole && (object->Is<GameObject>() || object->Is<Component>()))
        return nullptr;
    m_ThreadedObjectActivationQueue.erase(waiting); // by its ID, the map would shrink while a loading thread fills it
    if (m_ThreadedObjectActivationQueue.empty())
        m_ThreadedObjectActivationQueue.clear_dealloc();
    ObjectRegistryLock registryLock(ObjectRegistryLock::kWrite);
    object->RegisterLoadedObject();
    return object;
}

void PersistentManager::LoadFromActivationQueue(int32_t instanceID)
{
    Sample sample(s_TakeOne);
    Object* object = TakeCompleted(instanceID, true);
    m_IntegrationMutex.Unlock();
    if (object && !AwakeObjectFromLoad(*object, kAwakeFromFile))
        DeleteObjectInternal(object); // references to it lead to nothing
}

void PersistentManager::GetLoadingInstanceIDs(dynamic_array<int32_t>& instanceIDs)
{
    AwakeFromLoadQueue queue;
    Mutex::AutoLock lock(m_IntegrationMutex);
    for (const auto& [instanceID, waiting] : m_ThreadedObjectActivationQueue)
        queue.Add(*waiting.object);
    queue.ForEach([&](const Object& object) { instanceIDs.push_back(object.GetInstanceID()); });
}

Object* PersistentManager::ReadObject(int32_t instanceID)
{
    Sample sample(s_ReadObject);
    SerializedObjectIdentifier identifier; // first: the IDs of a scene are known until its objects wait below
    const bool isKnown = InstanceIDToSerializedObjectIdentifier(instanceID, identifier);
    Object* object = TakeCompleted(instanceID, false);
    if (!object && FindInThreadedActivationQueue(instanceID))
    {
        Sample sampleOfWait(s_Stalled);
        LoadingTurn::AutoLock turn(m_Turn);
        object = TakeCompleted(instanceID, true);
    }
    if (object)
    {
        if (AwakeObjectFromLoad(*object, kAwakeFromFile))
            return object;
        DeleteObjectInternal(object);
        return nullptr;
    }
    if (!isKnown) // it is gone: nobody waits for a loading thread to hear that
        return nullptr;
    if (s_ReadingFile != -1)
    {
        LogError("Recursive Serialization is not supported. You can't dereference a PPtr while loading. "
                 "(Constructors of C# classes may not load objects either. See stacktrace.)");
        return nullptr;
    }
    LoadAndIntegrate([&] { return ReadObjectThreaded(instanceID) != nullptr; });
    return Object::FindLoaded(instanceID);
}

void PersistentManager::LoadObjects(const int32_t* instanceIDs, size_t count, bool sorted)
{
    LoadProgress progress;
    LoadAndIntegrate(
        [&]
        {
            LoadObjectsThreaded(instanceIDs, count, progress, sorted, false);
            return true;
        });
}

bool PersistentManager::LoadFileCompletely(core::string_ref path)
{
    Sample sample(s_LoadFileCompletely);
    LoadProgress progress;
    bool success = false;
    LoadAndIntegrate([&] { return success = LoadFileCompletelyThreaded(path, nullptr, nullptr, 0, progress); });
    return success;
}

bool PersistentManager::ReloadFromDisk(Object& object)
{
    const int32_t instanceID = object.GetInstanceID();
    SerializedObjectIdentifier identifier;
    if (!InstanceIDToSerializedObjectIdentifier(instanceID, identifier))
    {
        LogErrorObject(instanceID, "Trying to reload asset from disk that is not stored on disk");
        return false;
    }
    bool isRead = false;
    LoadAndIntegrate(
        [&]
        {
            SerializedFile* file = GetSerializedFileIfObjectAvailable(identifier);
            if (file)
                ReadIntoObject(*file, identifier, true, object);
            return isRead = file != nullptr;
        });
    if (!isRead)
    {
        LogErrorObject(instanceID, "Trying to reload asset but can't find object on disk");
        return false;
    }
    AwakeObjectFromLoad(object, kAwakeFromFile);
    return true;
}
