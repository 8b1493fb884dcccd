#include "Runtime/Mono/Serialization/ClassCommandSet.h"

#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Mono/MonoScriptManager.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/Serialization/TransferCommand.h"
#include "Runtime/Serialize/ConcurrentValueCache.h"
#include "Runtime/Threads/CurrentThread.h"
#include "Runtime/Threads/Mutex.h"

#include <memory>

namespace
{
ConcurrentValueCache<ScriptingClassPtr, const ClassCommandSet*> s_Cache(kMemSerialization);
Mutex s_BuildLock;                                      // one thread at a time makes a set
dynamic_array<std::unique_ptr<ClassCommandSet>> s_Sets; // what the cache points to
std::atomic<uint32_t> s_Generation{1};

void ClearCommandSetCache()
{
    Mutex::AutoLock lock(s_BuildLock);
    ++s_Generation;
    s_Cache.Clear();
    s_Sets.clear_dealloc();
}

InitializeCleanupRecord s_Record([](void*) { RegisterScriptingClassCacheCallbacks([] {}, &ClearCommandSetCache); },
                                 [](void*) { ClearCommandSetCache(); }, -999);

void Report(const TransferCommandProblems& problems)
{
    for (const core::string& error : problems.errors)
        LogError("%s", error.c_str());
    if (problems.depthWarning.empty())
        return;
    const MonoScript* script =
        CurrentThread::IsMainThread() ? GetMonoScriptManager().FindMonoScriptForClass(problems.classTooDeep) : nullptr;
    LogWarningObject(Object::PointerToID(script), "%s", problems.depthWarning.c_str());
}
} // namespace

const ClassCommandSet& GetClassCommandSet(ScriptingClassPtr scriptClass)
{
    if (const auto known = s_Cache.Find(scriptClass))
        return **known;

    TransferCommandProblems problems;
    const ClassCommandSet* set;
    {
        Mutex::AutoLock lock(s_BuildLock);
        if (const auto known = s_Cache.Find(scriptClass)) // another thread was quicker
            return **known;
        s_Sets.push_back(std::make_unique<ClassCommandSet>());
        BuildClassCommandSet(scriptClass, *s_Sets.back(), problems);
        set = s_Cache.FindOrInsert(scriptClass, s_Sets.back().get());
    }
    Report(problems);
    return *set;
}

const ClassCommandSet& CachedClassCommandSet::Get(ScriptingClassPtr scriptClass)
{
    const uint32_t generation = s_Generation.load(std::memory_order_relaxed);
    if (m_Generation.load(std::memory_order_acquire) == generation)
        return *m_Set.load(std::memory_order_relaxed);
    const ClassCommandSet& set = GetClassCommandSet(scriptClass);
    m_Set.store(&set, std::memory_order_relaxed);
    m_Generation.store(generation, std::memory_order_release);
    return set;
}
