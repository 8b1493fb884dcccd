/*
 * Creates, finds and deletes the records that describe script job types. Create fills a record,
 * starts a background job that analyses its struct and puts it in a registry; EnsureReady waits
 * for that job and, once per record, asks for compiled versions of its functions. Requests and
 * answers carry a key instead of a pointer, and the registry is searched for it under the lock, so
 * an answer for a deleted record finds nothing. When the scripting runtime stops, new records are
 * refused, the jobs are completed and the registry is emptied.
 */
#include "Runtime/Jobs/ScriptJobs/JobReflectionData.h"

#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Jobs/JobQueue.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/KrallCompilerService.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Mono/ScriptingRuntime.h"
#include "Runtime/Threads/ReadWriteSpinLock.h"

namespace
{
ReadWriteSpinLock s_RegistryLock;
dynamic_array<JobReflectionData*> s_Registry(kMemNativeArray);
std::atomic<bool> s_ScriptsAreGoing{false};
// Starts at 3, so records get the keys 3, 6, 9 and so on, and 0 belongs to none. Keys are not used
// again after a release, so a late answer cannot hit a newer record.
std::atomic<uint64_t> s_NextKey{JobReflectionData::kEntryPointCount};

void OnScriptsLoaded()
{
    // Has to come before the call below, because Create returns null while the flag is set.
    s_ScriptsAreGoing = false;
    // Scripts dispose of arrays by a job of the core module.
    if (const ScriptingMethodPtr method =
            GetCoreScriptingClasses().NativeArrayDisposeJob_RegisterNativeArrayDisposeJobReflectionData)
        ScriptingInvocation(method).Invoke();
}

void OnScriptsGoing()
{
    // Set before the release, so that Create turns away later callers while the records are being
    // deleted.
    s_ScriptsAreGoing = true;
    JobReflectionData::ReleaseAll();
}

InitializeCleanupRecord s_FollowScripts(
    [](void*)
    {
        GlobalCallbacks::Get().scriptsLoaded.Register(&OnScriptsLoaded);
        GlobalCallbacks::Get().scriptingRuntimeStopping.Register(&OnScriptsGoing);
    },
    [](void*)
    {
        GlobalCallbacks::Get().scriptsLoaded.Unregister(&OnScriptsLoaded);
        GlobalCallbacks::Get().scriptingRuntimeStopping.Unregister(&OnScriptsGoing);
    });
} // namespace

JobReflectionData* JobReflectionData::Create(ScriptingClassPtr wrapperJobClass, ScriptingClassPtr userJobClass,
                                             const ScriptingObjectPtr (&delegates)[kEntryPointCount])
{
    if (s_ScriptsAreGoing)
    {
        LogError("Cannot create job reflection data during domain unloading");
        return nullptr;
    }
    JobReflectionData* data = NewWithLabel<JobReflectionData>(kMemNativeArray);
    for (int i = 0; i < kEntryPointCount; ++i)
        if (delegates[i])
        {
            // The strong handle keeps the garbage collector from taking the delegate while native
            // code still needs it.
            data->m_EntryPoints[i].delegate.AcquireStrong(delegates[i]);
            data->m_EntryPoints[i].invoke =
                FindScriptingMethodByName(scripting_object_get_class(delegates[i]), "Invoke");
        }
    data->m_Key = s_NextKey.fetch_add(kEntryPointCount);
    data->m_ExecutionMode = KrallCompilerService::GetCurrentExecutionMode();
    data->m_WrapperJobClass = wrapperJobClass;
    data->m_UserJobClass = userJobClass;
    // Scheduled only after the classes are set, because the job reads them and may start at once
    // on another thread.
    data->m_Analysis = ScheduleJob(&JobReflectionData::AnalyseJob, data);

    ReadWriteSpinLock::AutoWriteLock lock(s_RegistryLock);
    return s_Registry.emplace_back(data);
}

JobReflectionData::~JobReflectionData()
{
    // The analysis job writes into this record, so it must have ended before the memory goes.
    WaitForFence(m_Analysis);
    for (EntryPoint& entryPoint : m_EntryPoints)
        entryPoint.delegate.Release();
}

void JobReflectionData::AnalyseJob(void* userData)
{
    // The job may run on a thread that the scripting runtime does not know yet, and the analysis
    // calls into that runtime.
    ScopedThreadAttach attach;
    JobReflectionData& data = *static_cast<JobReflectionData*>(userData);
    AnalyseJobStruct(data.m_WrapperJobClass, scripting_class_get_name(data.m_UserJobClass), data.m_Layout);
}

void JobReflectionData::EnsureReady()
{
    WaitForFence(m_Analysis);
    // The exchange lets one caller through, however many threads arrive together. The others
    // return at once, so a compiled function may still be null after EnsureReady.
    if (m_HasRequestedCompiled.exchange(true))
        return;
    if (CurrentThread::IsMainThread() || !GetBackgroundJobQueue())
        RequestCompiledEntryPoints();
    else // the compiler belongs to the main thread; by then the record may be gone
        GetBackgroundJobQueue()->ScheduleTask(&JobReflectionData::RequestCompiledEntryPointsTask,
                                              reinterpret_cast<void*>(m_Key));
}

void JobReflectionData::RequestCompiledEntryPointsTask(void* key)
{
    JobReflectionData* data;
    {
        ReadWriteSpinLock::AutoReadLock lock(s_RegistryLock);
        data = FindByKey(reinterpret_cast<uint64_t>(key));
    }
    if (data)
        data->RequestCompiledEntryPoints();
}

void JobReflectionData::RequestCompiledEntryPoints()
{
    for (int i = 0; i < kEntryPointCount; ++i)
        if (const ScriptingObjectPtr delegate = m_EntryPoints[i].delegate.Resolve())
            KrallCompilerService::CompileAsync(delegate, m_Key + i, &JobReflectionData::OnCompiledEntryPointReady);
}

void JobReflectionData::OnCompiledEntryPointReady(uint64_t key, uint32_t status, void* function)
{
    if (status != KrallCompilerService::kCompiled)
        return;
    // With three entry points, key 8 gives index 2, and 8 - 2 = 6 is the key of the record.
    const int index = key % kEntryPointCount;
    ReadWriteSpinLock::AutoReadLock lock(s_RegistryLock); // the scripts may be going
    if (JobReflectionData* data = FindByKey(key - index))
        data->m_EntryPoints[index].compiled = function;
}

/// The caller holds the registry.
JobReflectionData* JobReflectionData::FindByKey(uint64_t key)
{
    // Matches only a record's own key; a caller that has the key of an entry point must take off
    // the index first.
    for (JobReflectionData* data : s_Registry)
        if (data->m_Key == key)
            return data;
    return nullptr;
}

void JobReflectionData::ReleaseAll()
{
    if (!s_Registry.empty())
    {
        // Batched jobs have to be started first, or the wait below could miss them or wait for
        // jobs that nobody runs.
        GetJobQueueOrStandIn().KickBatchedJobs();
        GetJobQueueOrStandIn().CompleteAllJobs(); // no job may run script code any more
    }
    ReadWriteSpinLock::AutoWriteLock lock(s_RegistryLock);
    // Each destructor may wait for its analysis while the lock is held. That works because the
    // analysis never takes this lock, and it must stay so.
    for (JobReflectionData* data : s_Registry)
        DeleteWithLabel(data, kMemNativeArray);
    s_Registry.clear_dealloc();
}
