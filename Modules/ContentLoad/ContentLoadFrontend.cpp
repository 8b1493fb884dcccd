#include "Modules/ContentLoad/ContentLoadFrontend.h"

#include "Modules/ContentLoad/ContentFileLoader.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/LazyStaticObject.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/GraphicsUploads.h"
#include "Runtime/Player/PlayerSceneManager.h"
#include "Runtime/Player/UnusedAssets.h"
#include "Runtime/Profiler/ProfilerMarker.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Serialize/PersistentManager.h"
#include "Runtime/Threads/Semaphore.h"
#include "Runtime/Transform/Transform.h"

#include <algorithm>

namespace
{
LazyStaticObject<ContentLoadFrontend> s_Frontend(kMemManager, "Managers", "ContentLoadFrontend");
Semaphore s_FileRead; // not a member: the last job may still signal it while the frontend goes

ProfilerMarker s_IntegrateUpdate("ContentLoadFrontend.IntegrateUpdate", kProfilerLoading);
ProfilerMarker s_IntegrateTimeSliced("ContentLoad.IntegrateTimeSliced", kProfilerLoading);
ProfilerMarker s_AwakeFromLoad("ContentLoad.AwakeFromLoad", kProfilerLoading);
ProfilerMarker s_Integrate("ContentLoad.Integrate", kProfilerLoading);
ProfilerMarker s_WaitForCompletion("ContentLoad.WaitForCompletion", kProfilerLoading);

constexpr uint32_t kBlockCount = 16;
constexpr uint32_t kBlockSize = 2 << 20;

bool IsFileRead(const ContentFileRecord& record)
{
    return IsFenceDone(record.loaded);
}

/// May be called from any thread, since nobody else knows the record and its objects any more.
void FreeContentFileRecord(void* userData)
{
    auto* record = static_cast<ContentFileRecord*>(userData);
    for (Object* object : record->objects)
        if (object)
            DeleteUnregisteredObject(object);
    JobFence unloaded = record->unloaded;
    DeleteWithLabel(record, kMemSerialization);
    CompleteManualJobFence(unloaded);
}
} // namespace

ContentLoadFrontend& GetContentLoadFrontend()
{
    return s_Frontend.Get();
}

ContentLoadFrontend::ContentLoadFrontend()
{
    GetGCRootCallbacks().Register(&CollectObjectIDs, this);
    GlobalCallbacks::Get().sceneUnloaded.Register(&OnSceneUnloaded, this);
    SetSceneUnloadCheck(&CanUnloadScene, this);
}

/// The objects have gone with all others.
ContentLoadFrontend::~ContentLoadFrontend()
{
    GetGCRootCallbacks().Unregister(&CollectObjectIDs, this);
    GlobalCallbacks::Get().sceneUnloaded.Unregister(&OnSceneUnloaded, this);
    SetSceneUnloadCheck(nullptr, nullptr);
    for (const auto& [id, record] : m_Records)
        DeleteWithLabel(record, kMemSerialization);
    for (ContentFileRecord* record : m_UnloadQueue)
        DeleteWithLabel(record, kMemSerialization);
}

// --- Records ---

ContentFileRecord* ContentLoadFrontend::FindRecord(uint64_t id) const
{
    const auto found = m_Records.find(id);
    return found != m_Records.end() ? found->second : nullptr;
}

dynamic_array<uint64_t> ContentLoadFrontend::List(uint64_t contentNamespace, bool scenes) const
{
    dynamic_array<uint64_t> ids;
    for (const auto& [id, record] : m_Records)
        if (record->contentNamespace == contentNamespace && scenes == (record->scene != nullptr))
            ids.push_back(id);
    return ids;
}

ContentLoadingStatus ContentLoadFrontend::GetLoadingStatus(uint64_t id) const
{
    const ContentFileRecord* record = FindRecord(id);
    return record ? record->status.load() : kContentFailed;
}

int32_t ContentLoadFrontend::GetObject(uint64_t id, int64_t pathID) const
{
    const ContentFileRecord* record = FindRecord(id);
    if (!record || !IsFileRead(*record))
        return 0;
    const auto found = record->indexByPathID.find(pathID);
    const bool isThere = found != record->indexByPathID.end() && record->objects[found->second];
    return isThere ? record->GetInstanceID(found->second) : 0;
}

dynamic_array<int32_t> ContentLoadFrontend::GetObjects(uint64_t id) const
{
    dynamic_array<int32_t> instanceIDs;
    const ContentFileRecord* record = FindRecord(id);
    if (record && IsFileRead(*record))
        for (size_t i = 0; i < record->objects.size(); ++i)
            instanceIDs.push_back(record->GetInstanceID(i));
    return instanceIDs;
}

/// Collects the IDs of a file's objects, which stay as long as the file does.
void ContentLoadFrontend::CollectObjectIDs(void* self, dynamic_array<int32_t>& instanceIDs)
{
    const auto collect = [&](const ContentFileRecord& record)
    {
        if (IsFileRead(record))
            for (size_t i = 0; i < record.objects.size(); ++i)
                instanceIDs.push_back(record.GetInstanceID(i));
    };
    const auto& frontend = *static_cast<const ContentLoadFrontend*>(self);
    for (const auto& [id, record] : frontend.m_Records)
        collect(*record);
    for (const ContentFileRecord* record : frontend.m_UnloadQueue)
        collect(*record);
}

// --- Loading ---

bool ContentLoadFrontend::ResolveDependencies(std::span<const uint64_t> ids,
                                              dynamic_array<ContentFileRecord*>& dependencies,
                                              ScriptingExceptionPtr* exception) const
{
    for (size_t i = 0; i < ids.size(); ++i)
    {
        ContentFileRecord* record = FindRecord(ids[i]);
        if (record && record->scene)
            record = nullptr; // its objects go with the scene, even if others refer to them
        if (ids[i] == 0)
            *exception = CreateArgumentException("Uninitialized ContentFile dependency passed at index %d.", int(i));
        else if (!record && ids[i] != kNoDependency)
            *exception = CreateArgumentException("A dependency was unavailable. ID: %d", int(ids[i]));
        if (*exception)
            return false;
        dependencies.push_back(record);
    }
    return true;
}

/// Returns null, with an exception, when a dependency is not there.
ContentLoadFrontend::Request ContentLoadFrontend::CreateRequest(uint64_t contentNamespace, core::string_ref path,
                                                                std::span<const uint64_t> dependencies,
                                                                const JobFence& dependency,
                                                                ScriptingExceptionPtr* exception)
{
    dynamic_array<ContentFileRecord*> records;
    if (!ResolveDependencies(dependencies, records, exception))
        return nullptr;
    for (ContentFileRecord* record : records)
        if (record)
            ++record->referenceCount;

    auto* record = NewWithLabel<ContentFileRecord>(kMemSerialization);
    record->id = m_NextID++;
    record->contentNamespace = contentNamespace;
    record->path = path;
    std::replace(record->path.begin(), record->path.end(), '\\', '/');
    record->dependencies = std::move(records);
    m_Records[record->id] = record;

    Request request = std::make_shared<ContentLoadRequest>(*record);
    request->dependency = dependency;
    return request;
}

void ContentLoadFrontend::StartLoading(const Request& request)
{
    if (!m_BlockReader)
        m_BlockReader.emplace(kBlockCount, kBlockSize);
    m_IntegrateQueue.push_back(request);
    request->loader = std::make_unique<ContentFileLoader>(
        *request, *m_BlockReader, [](void*) { s_FileRead.Signal(); }, nullptr);
    request->loader->Start();
}

uint64_t ContentLoadFrontend::LoadContentFileAsync(uint64_t contentNamespace, core::string_ref path,
                                                   std::span<const uint64_t> dependencies, const JobFence& dependency,
                                                   ScriptingExceptionPtr* exception)
{
    const Request request = CreateRequest(contentNamespace, path, dependencies, dependency, exception);
    if (!request)
        return 0;
    StartLoading(request);
    return request->record.id;
}

// --- Integration ---

void ContentLoadFrontend::SetLoadingPriority(int32_t priority)
{
    constexpr double kBudgets[] = {2, 4, 10, 4, 50};
    m_LoadingPriority = priority;
    m_BudgetMilliseconds = uint32_t(priority) < std::size(kBudgets) ? kBudgets[priority] : 4;
}

void ContentLoadFrontend::Update()
{
    UnloadQueuedScenes();
    IntegrateUpdate(m_BudgetMilliseconds, nullptr);
    const dynamic_array<Request> scenes = std::exchange(m_ScenesToFinish, {});
    for (const Request& scene : scenes)
        FinishSceneIntegration(*scene);
}

/// Unloads and integrates in the order of the calls: a file that is still being read holds up all later ones. Scripts
/// that awake may come back here, to wait for something.
void ContentLoadFrontend::IntegrateUpdate(double milliseconds, const Condition* isReached)
{
    ProfilerMarker::AutoSample sample(s_IntegrateUpdate);
    const double end = GetTimeSinceStartup() + milliseconds / 1000;
    while (GetTimeSinceStartup() < end && !(isReached && (*isReached)()))
    {
        if (!m_UnloadQueue.empty() && m_UnloadQueue.front()->status != kContentInProgress)
        {
            ContentFileRecord* record = m_UnloadQueue.front();
            m_UnloadQueue.erase(m_UnloadQueue.begin());
            UnloadContentFileObjects(*record);
            if (isReached)
                FreeContentFileRecord(record); // perhaps it is this that somebody waits for
            else
                ScheduleJob(&FreeContentFileRecord, record);
            continue;
        }
        if (m_IntegrateQueue.empty())
            return;
        const Request request = m_IntegrateQueue.front();
        if (!request->isRead.load(std::memory_order_acquire) || !IntegrateTimeSliced(*request, end))
            return;
        if (!m_IntegrateQueue.empty() && m_IntegrateQueue.front() == request)
        {
            m_IntegrateQueue.erase(m_IntegrateQueue.begin());
            FinishIntegration(request);
        }
    }
}

/// Returns true when the file has no more objects to integrate.
bool ContentLoadFrontend::IntegrateTimeSliced(ContentLoadRequest& request, double end)
{
    ProfilerMarker::AutoSample sample(s_IntegrateTimeSliced);
    request.loader.reset();
    while (request.integratedCount < request.objects.size())
    {
        if (request.integratedCount < request.uploads.size() &&
            IsUploadPending(request.uploads[request.integratedCount]))
            return false;
        if (request.success)
            IntegrateNext(request);
        else if (Object* object = request.objects[request.integratedCount++])
        {
            object->MainThreadCleanup();
            object->SetCachedScriptingObject(nullptr);
            DeleteUnregisteredObject(object);
        }
        if (GetTimeSinceStartup() >= end)
            break;
    }
    return request.integratedCount == request.objects.size();
}

void ContentLoadFrontend::IntegrateNext(ContentLoadRequest& request)
{
    ProfilerMarker::AutoSample sample(s_AwakeFromLoad);
    if (request.objects[request.integratedCount]->Is<Transform>())
        return IntegrateTransforms(request);
    Object& object = *request.objects[request.integratedCount++];
    {
        ObjectRegistryLock lock(ObjectRegistryLock::kWrite);
        object.RegisterLoadedObject();
    }
    AwakeObjectFromLoad(object, kAwakeFromFile);
}

/// Integrates the transforms. All of them must be there, and fit together, before the first one builds a hierarchy.
void ContentLoadFrontend::IntegrateTransforms(ContentLoadRequest& request)
{
    AwakeFromLoadQueue transforms;
    while (request.integratedCount < request.objects.size() &&
           request.objects[request.integratedCount]->Is<Transform>())
        transforms.Add(*request.objects[request.integratedCount++]);
    transforms.RegisterLoadedObjects();
    transforms.PersistentManagerAwakeFromLoad();
}

void ContentLoadFrontend::FinishIntegration(const Request& request)
{
    ProfilerMarker::AutoSample sample(s_Integrate);
    ContentFileRecord& record = request->record;
    if (request->usesPersistentManager)
        GetPersistentManager()->IntegrateAllThreadedObjects();
    if (!record.scene)
    {
        record.status = request->success ? kContentCompleted : kContentFailed;
    }
    else if (!request->success)
    {
        record.sceneStatus = kSceneFileFailed;
        LogError("Scene load %s failed", record.path.c_str());
    }
    else
    {
        record.sceneStatus = kSceneFileWaitingToIntegrate;
        m_WaitingScenes[record.id] = request;
        ScriptingExceptionPtr exception = nullptr; // there is none: the scene waits
        if (request->autoIntegrate)
            IntegrateSceneAtEndOfFrame(record.id, &exception);
    }
}

// --- Unloading ---

JobFence ContentLoadFrontend::UnloadContentFile(uint64_t id, ScriptingExceptionPtr* exception)
{
    ContentFileRecord* record = FindRecord(id);
    if (!record || record->scene)
        return {};
    if (record->referenceCount != 0)
    {
        *exception =
            CreateInvalidOperationException("Cannot unload ContentFile because another ContentFile is referencing it");
        return {};
    }
    m_Records.erase(id);
    m_UnloadQueue.push_back(record);
    for (ContentFileRecord* dependency : record->dependencies)
        if (dependency)
            --dependency->referenceCount;
    return record->unloaded = CreateManualJobFence();
}

/// Takes the objects out of the engine. What is left of them belongs to the record alone.
void ContentLoadFrontend::UnloadContentFileObjects(ContentFileRecord& record)
{
    for (size_t i = 0; i < record.objects.size(); ++i)
    {
        Object*& object = record.objects[i];
        if (!object)
            continue;
        if (Object::FindLoaded(record.GetInstanceID(i)) == object)
        {
            UnregisterObject(object);
            continue;
        }
        LogError("Deletion of Content File owned object detected! InstanceID '%d' incorrectly unloaded by an external "
                 "system: GC, Delete, UnloadAsset, etc.",
                 record.GetInstanceID(i));
        object = nullptr;
    }
}

// --- Waiting ---

bool ContentLoadFrontend::WaitForLoadCompletion(uint64_t id, int32_t timeout)
{
    return WaitForCompletion(
        [=, this]
        {
            const ContentFileRecord* record = FindRecord(id);
            return !record || record->status != kContentInProgress || record->sceneStatus != kSceneFileInProgress;
        },
        timeout);
}

bool ContentLoadFrontend::WaitForJobCompletion(const JobFence& job, int32_t timeout)
{
    return WaitForCompletion([&] { return IsFenceDone(job); }, timeout);
}

bool ContentLoadFrontend::WaitForCompletion(const Condition& isReached, int32_t timeout)
{
    constexpr double kSecondsBetweenTicks = 0.016;

    ProfilerMarker::AutoSample sample(s_WaitForCompletion);
    const double start = GetTimeSinceStartup();
    double lastTick = start;
    while (!isReached())
    {
        IntegrateUpdate(2, &isReached);
        UploadToGraphicsDevice(1000);
        if (isReached())
            break;
        if (BackgroundJobQueue* queue = GetBackgroundJobQueue())
            queue->ExecuteMainThreadTasks();

        const double now = GetTimeSinceStartup();
        if (now - lastTick < kSecondsBetweenTicks)
        {
            s_FileRead.WaitForSignal(1);
        }
        else
        {
            GlobalCallbacks::Get().loadingInProgress.Invoke(true);
            lastTick = now;
        }
        if (timeout > 0 && now - start > timeout / 1000.0)
            break;
    }
    return isReached();
}

void ContentLoadFrontend::FinishAll()
{
    while (!m_IntegrateQueue.empty())
    {
        const Request request = m_IntegrateQueue.front();
        WaitForCompletion([&] { return m_IntegrateQueue.empty() || m_IntegrateQueue.front() != request; }, 0);
    }
    for (const auto& [id, request] : std::exchange(m_WaitingScenes, {}))
    {
        request->record.sceneStatus = kSceneFileIntegrateNextFrame;
        m_ScenesToFinish.push_back(request);
    }
    Update();
    // Scripts that awoke may have begun to load more, which goes now: jobs must be through with it.
    for (const Request& request : m_IntegrateQueue)
        while (!request->isRead.load(std::memory_order_acquire))
            s_FileRead.WaitForSignal(1);
}
