/*
 * Connects the script classes Cache and Caching to the CachingManager and its caches. Scripts hold
 * no pointers, only handles, which are looked up anew in each call that takes one; a handle that
 * finds no cache mostly becomes a script exception. Three static objects take the functions that
 * do the binding: one for calls on a single cache, one for the list of caches, and one for calls
 * on all caches or on the one that is written to. A function that sets an exception still returns,
 * with a default value or none.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/Files/BundleCache/CachingManager.h"
#include "Runtime/Mono/CoreScriptingClasses.h"

namespace
{
/// Scripts hold a cache by its handle.
struct CacheHandle
{
    // Must stay a value that no cache has as its handle, since a default CacheHandle is what
    // functions return beside an exception.
    int32_t value = -1; ///< of no cache

    CacheHandle() = default;
    // Not explicit on purpose of use: functions below that return a CacheHandle can return a
    // pointer from the manager directly, and a null pointer arrives in the script as -1.
    CacheHandle(const Cache* cache) : value(cache ? int32_t(cache->GetHandle()) : -1) {}
};

// Null when no cache has this handle, so callers test the result. As a cache's number is never
// given to another one, an old handle cannot reach a newer cache.
Cache* FindCache(CacheHandle handle)
{
    return GetCachingManager().GetCacheByHandle(handle.value);
}

// The manager must have a cache for writing when this is called. The reference is fetched for each
// call and not kept, because scripts may choose another cache in between.
Cache& GetCurrentCache()
{
    return *GetCachingManager().GetCurrentCacheForWriting();
}

// --- One cache ---

/// The function answers with a value, for a cache that is there.
template <class... Parameters, class Answer>
void BindCacheCall(const char* name, Answer)
{
    using Result = std::invoke_result_t<Answer, Cache&, Parameters...>;
    // Only the type of the answer is used: the inner lambda makes a new one with Answer() and so
    // captures nothing itself. The functions passed in must therefore have no captures either.
    // Parameters are written out by the caller, while Answer is deduced; BindCacheCall<int32_t>
    // yields a function that takes the handle, one int32_t and the place for the exception.
    BindInternalCall(name,
                     [](int32_t handle, Parameters... parameters, ScriptingExceptionPtr* exception) -> Result
                     {
                         if (Cache* cache = GetCachingManager().GetCacheByHandle(handle))
                             return Answer()(*cache, parameters...);
                         *exception = CreateInvalidOperationException("Cache is invalid.");
                         // False, 0 or an empty path, according to the answer's type. For a
                         // setter, whose Result is void, this is still a valid expression.
                         return Result();
                     });
}

// Nothing refers to this object by name; it exists so that its constructor receives the function
// with the bindings. The same holds for the two other objects of this type below.
const CoreInternalCalls s_CacheCalls(
    []
    {
        // Bound without BindCacheCall, because a handle of no cache is a proper question here and
        // gets the answer false, not an exception.
        BindInternalCall("QuarnEngine.Cache::Cache_IsValid",
                         [](int32_t handle) { return GetCachingManager().GetCacheByHandle(handle) != nullptr; });
        // Also takes any handle. RemoveCache below relies on the same lookup giving a negative
        // index when there is no such cache.
        BindInternalCall("QuarnEngine.Cache::Cache_GetIndex",
                         [](int32_t handle) { return GetCachingManager().GetCacheIndex(handle); });
        BindCacheCall("QuarnEngine.Cache::Cache_IsReady", [](Cache& cache) { return cache.IsReady(); });
        BindCacheCall("QuarnEngine.Cache::Cache_IsReadonly", [](Cache& cache) { return cache.IsReadOnly(); });
        BindCacheCall("QuarnEngine.Cache::Cache_GetPath", [](Cache& cache) { return cache.GetPath(); });
        // Answers with what the cache may still take, and not with Cache::GetSpaceFree, which also
        // regards the disk.
        BindCacheCall("QuarnEngine.Cache::Cache_GetSpaceFree", [](Cache& cache) { return cache.GetAllowanceLeft(); });
        BindCacheCall("QuarnEngine.Cache::Cache_GetCachingDiskSpaceUsed",
                      [](Cache& cache) { return cache.GetUsedBytes(); });
        BindCacheCall("QuarnEngine.Cache::Cache_GetMaximumDiskSpaceAvailable",
                      [](Cache& cache) { return cache.GetMaximumAvailableDiskSpace(); });
        BindCacheCall<int64_t>("QuarnEngine.Cache::Cache_SetMaximumDiskSpaceAvailable",
                               [](Cache& cache, int64_t bytes) { cache.SetMaximumAvailableDiskSpace(bytes); });
        BindCacheCall("QuarnEngine.Cache::Cache_GetExpirationDelay",
                      [](Cache& cache) { return cache.GetExpirationDelay(); });
        BindCacheCall<int32_t>("QuarnEngine.Cache::Cache_SetExpirationDelay",
                               [](Cache& cache, int32_t seconds) { cache.SetExpirationDelay(seconds); });
        BindCacheCall("QuarnEngine.Cache::Cache_ClearCache", [](Cache& cache) { return cache.ClearCache(); });
        // The overload with an expiration needs a name of its own, as calls are bound by name. It
        // answers true even when some versions stay.
        BindCacheCall<int32_t>("QuarnEngine.Cache::Cache_ClearCache_Expiration",
                               [](Cache& cache, int32_t expiration) { return cache.ClearCache(expiration); });
    });

// --- The list of caches ---

CacheHandle GetCacheAt(int32_t index, ScriptingExceptionPtr* exception)
{
    const CachingManager& manager = GetCachingManager();
    // With two caches, 0 and 1 are valid; with none, every index raises the exception.
    if (index >= 0 && index < manager.GetCacheCount())
        return manager.GetCacheAt(index);
    *exception = CreateIndexOutOfRangeException("Invalid input cache index %d", index);
    return {};
}

// Only an empty path is an error. When the manager finds no cache for another path, the script
// gets the handle -1 without an exception, and can test it with Cache_IsValid.
CacheHandle GetCacheByPath(const core::string& path, ScriptingExceptionPtr* exception)
{
    if (!path.empty())
        return GetCachingManager().GetCacheByPath(path);
    *exception = CreateArgumentException("Invalid empty input cache path.");
    return {};
}

// The index is looked up at the time of the call, since moving or removing caches can shift it.
// False without an exception is the manager's own refusal; false with one means that the handle
// was of no cache.
bool RemoveCache(const CacheHandle& handle, ScriptingExceptionPtr* exception)
{
    const int32_t index = GetCachingManager().GetCacheIndex(handle.value);
    if (index >= 0)
        return GetCachingManager().RemoveCache(index);
    *exception = CreateInvalidOperationException("Input cache is invalid.");
    return false;
}

// The direction is a template argument, so each instance is a plain function of its own that can
// be bound by its address. The source is tested first: when both handles are invalid, the
// exception names src. The list is touched only when both caches were found.
template <void (CachingManager::*kMove)(Cache*, Cache*)>
void MoveCache(const CacheHandle& source, const CacheHandle& destination, ScriptingExceptionPtr* exception)
{
    Cache *moved = FindCache(source), *other = FindCache(destination);
    if (!moved)
        *exception = CreateArgumentException("Cache src is invalid.");
    else if (!other)
        *exception = CreateArgumentException("Cache dst is invalid.");
    else
        (GetCachingManager().*kMove)(moved, other);
}

// A read-only cache is refused here, before the manager is asked, so after either exception the
// earlier choice still stands.
void SetCurrentCacheForWriting(const CacheHandle& handle, ScriptingExceptionPtr* exception)
{
    Cache* cache = FindCache(handle);
    if (!cache)
        *exception = CreateInvalidOperationException("The input cache is invalid.");
    else if (cache->IsReadOnly())
        *exception = CreateInvalidOperationException("The input cache '%s' is readonly.", cache->GetPath().c_str());
    else
        GetCachingManager().SetCurrentCacheForWriting(cache);
}

CacheHandle AddCache(const core::string& path, bool isReadOnly)
{
    CachingManager& manager = GetCachingManager();
    // The manager returns a number, which is looked up again to learn whether a cache has it. If
    // none does, the script gets -1, and no exception is raised.
    return CacheHandle(manager.GetCacheByHandle(manager.AddCache(path, isReadOnly)));
}

const CoreInternalCalls s_ListCalls(
    []
    {
        BindInternalCall("QuarnEngine.Caching::get_cacheCount", [] { return GetCachingManager().GetCacheCount(); });
        BindInternalCall<&AddCache>("QuarnEngine.Caching::AddCache_Injected");
        BindInternalCall<&GetCacheAt>("QuarnEngine.Caching::GetCacheAt_Injected");
        BindInternalCall<&GetCacheByPath>("QuarnEngine.Caching::GetCacheByPath_Injected");
        BindInternalCall<&RemoveCache>("QuarnEngine.Caching::RemoveCache_Injected");
        BindInternalCall<&MoveCache<&CachingManager::MoveCacheBefore>>("QuarnEngine.Caching::MoveCacheBefore_Injected");
        BindInternalCall<&MoveCache<&CachingManager::MoveCacheAfter>>("QuarnEngine.Caching::MoveCacheAfter_Injected");
        // The pointer is wrapped in a CacheHandle explicitly, because a lambda without a stated
        // return type would otherwise return the pointer itself.
        BindInternalCall("QuarnEngine.Caching::get_defaultCache_Injected",
                         [] { return CacheHandle(GetCachingManager().GetDefaultCache()); });
        BindInternalCall("QuarnEngine.Caching::get_currentCacheForWriting_Injected",
                         [] { return CacheHandle(&GetCurrentCache()); });
        BindInternalCall<&SetCurrentCacheForWriting>("QuarnEngine.Caching::set_currentCacheForWriting_Injected");
    });

// --- All caches, and the one that is written to ---

ScriptingArrayPtr GetCachedVersions(const core::string& name)
{
    // The local array keeps the hashes alive until the script array has been made from their
    // address and count.
    const dynamic_array<Hash128> hashes = GetCachingManager().GetCachedVersions(name);
    return StructArrayToScripting(hashes.data(), hashes.size(), GetCoreScriptingClasses().Hash128);
}

// The first calls here go to the manager and are not tied to one cache; those from
// get_spaceOccupied on concern the current cache alone.
const CoreInternalCalls s_CachingCalls(
    []
    {
        BindInternalCall("QuarnEngine.Caching::get_compressionEnabled",
                         [] { return GetCachingManager().IsCompressionEnabled(); });
        BindInternalCall("QuarnEngine.Caching::set_compressionEnabled",
                         [](bool isEnabled) { GetCachingManager().SetCompressionEnabled(isEnabled); });
        BindInternalCall("QuarnEngine.Caching::get_ready", [] { return GetCachingManager().IsReady(); });
        BindInternalCall("QuarnEngine.Caching::ClearCache", [] { return GetCachingManager().ClearCache(); });
        BindInternalCall("QuarnEngine.Caching::ClearCache_Int",
                         [](int32_t expiration) { return GetCachingManager().ClearCache(expiration); });
        BindInternalCall("QuarnEngine.Caching::ClearCachedVersionInternal_Injected",
                         [](const core::string& name, const Hash128& hash)
                         { return GetCachingManager().ClearCachedVersion(name, hash); });
        BindInternalCall("QuarnEngine.Caching::ClearCachedVersions_Injected",
                         [](const core::string& name, const Hash128& hash, bool keepInputVersion)
                         { return GetCachingManager().ClearCachedVersions(name, hash, keepInputVersion); });
        BindInternalCall<&GetCachedVersions>("QuarnEngine.Caching::GetCachedVersions");
        BindInternalCall("QuarnEngine.Caching::IsVersionCached_Injected",
                         [](const core::string& url, const core::string& name, const Hash128& hash)
                         { return GetCachingManager().IsVersionCached(url, name, hash); });
        BindInternalCall("QuarnEngine.Caching::MarkAsUsed_Injected",
                         [](const core::string& url, const core::string& name, const Hash128& hash)
                         { return GetCachingManager().MarkAsUsed(url, name, hash); });

        // After a script sets another cache for writing, this call and those below answer for that
        // one. Limits and delays belong to each cache, so setting them here leaves the values of
        // the other caches alone.
        BindInternalCall("QuarnEngine.Caching::get_spaceOccupied", [] { return GetCurrentCache().GetUsedBytes(); });
        // The same measure as Cache_GetSpaceFree above, so both give scripts one answer for the
        // same cache.
        BindInternalCall("QuarnEngine.Caching::get_spaceFree", [] { return GetCurrentCache().GetAllowanceLeft(); });
        BindInternalCall("QuarnEngine.Caching::get_maximumAvailableDiskSpace",
                         [] { return GetCurrentCache().GetMaximumAvailableDiskSpace(); });
        BindInternalCall("QuarnEngine.Caching::set_maximumAvailableDiskSpace",
                         [](int64_t bytes) { GetCurrentCache().SetMaximumAvailableDiskSpace(bytes); });
        BindInternalCall("QuarnEngine.Caching::get_expirationDelay",
                         [] { return GetCurrentCache().GetExpirationDelay(); });
        BindInternalCall("QuarnEngine.Caching::set_expirationDelay",
                         [](int32_t seconds) { GetCurrentCache().SetExpirationDelay(seconds); });
    });
} // namespace
