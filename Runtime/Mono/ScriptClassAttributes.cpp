/*
 * Reads engine attributes from script classes. Required components and the class that disallows
 * multiples are gathered over the class and its parents, and kept in two maps with the class as
 * key. The execution order is read from the class alone on each call and touches no map. The maps
 * have no lock, so whatever uses or clears them has to stay on one thread.
 */
#include "Runtime/Mono/ScriptClassAttributes.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/HashMap.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingAttributeScanner.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Profiler/ProfilerMarker.h"

namespace
{
struct Caches
{
    core::hash_map<ScriptingClassPtr, dynamic_array<ScriptingClassPtr>> requiredComponents;
    core::hash_map<ScriptingClassPtr, ScriptingClassPtr> disallowingClasses;
};

// Both statics are set up on the first call only, so the clearing function is registered once. The
// comma expression exists to give that registration a value to store.
Caches& GetCaches()
{
    static Caches s_Caches;
    [[maybe_unused]] static const bool s_IsCleared =
        (RegisterScriptingClassCacheCallbacks(&ClearScriptAttributeCaches, &ClearScriptAttributeCaches), true);
    return s_Caches;
}

ScriptingAttributeFilter FilterForClasses(ScriptingClassPtr attributeClass)
{
    return ScriptingAttributeFilter(ScriptingAttributeFilter::kClasses, attributeClass);
}
} // namespace

void GetRequiredComponents(ScriptingClassPtr scriptClass, dynamic_array<ScriptingClassPtr>& required)
{
    static ProfilerMarker s_Marker("Scripting.GetRequiredComponents", kProfilerScripts);
    ProfilerMarker::AutoSample sample(s_Marker);

    auto& cache = GetCaches().requiredComponents;
    if (const auto cached = cache.find(scriptClass); cached != cache.end())
    {
        required = cached->second;
        return;
    }

    required.clear();
    const ScriptingClassPtr attributeClass = GetCoreScriptingClasses().RequireComponent;
    const ScriptingAttributeFilter filter = FilterForClasses(attributeClass);
    // One attribute can name up to three classes, each in a field of its own; fields that are null
    // are skipped below.
    const ScriptingFieldAccessor types[] = {
        {attributeClass, "m_Type0"}, {attributeClass, "m_Type1"}, {attributeClass, "m_Type2"}};
    // Goes from the class to its root, so its own requirements come before inherited ones. Nothing
    // here removes repeats: a class named on both parent and child is added twice.
    for (ScriptingClassPtr scanned = scriptClass; scanned; scanned = scripting_class_get_parent(scanned))
    {
        ScriptingAttributeScanner scanner(scanned, filter);
        while (ScriptingAttributeList* found = scanner.Next())
            for (uint32_t i = 0; i < found->Count(); ++i)
                for (const ScriptingFieldAccessor& type : types)
                    if (const ScriptingObjectPtr value = type.GetObject(*found, i))
                        required.push_back(scripting_class_from_system_type(value));
    }
    // An empty result is kept too, so a class without the attribute isn't scanned again.
    cache.insert(scriptClass, required);
}

ScriptingClassPtr GetParentTypeDisallowingMultipleInclusion(ScriptingClassPtr scriptClass)
{
    static ProfilerMarker s_Marker("Scripting.GetParentTypeDisallowingMultipleInclusion", kProfilerScripts);
    ProfilerMarker::AutoSample sample(s_Marker);

    // Puts in null before the scan, which then writes to the same entry. Null thus also stands for
    // "scanned, none found", and a null class is never scanned.
    const auto [entry, isNew] = GetCaches().disallowingClasses.try_emplace(scriptClass, nullptr);
    if (isNew && scriptClass)
    {
        const ScriptingAttributeFilter filter = FilterForClasses(GetCoreScriptingClasses().DisallowMultipleComponent);
        // Doesn't stop at the first hit, because the most distant one counts. If Goblin derives
        // from Enemy and Enemy from Actor, and Goblin and Actor carry the attribute, Actor
        // overwrites Goblin.
        for (ScriptingClassPtr scanned = scriptClass; scanned; scanned = scripting_class_get_parent(scanned))
            if (ScriptingAttributeScanner(scanned, filter).Next())
                entry->second = scanned;
    }
    return entry->second;
}

int32_t GetDefaultExecutionOrder(ScriptingClassPtr scriptClass)
{
    static ProfilerMarker s_Marker("Scripting.GetDefaultExecutionOrder", kProfilerScripts);
    ProfilerMarker::AutoSample sample(s_Marker);

    const ScriptingClassPtr attributeClass = GetCoreScriptingClasses().DefaultExecutionOrder;
    // No walk over the parents here, unlike above.
    ScriptingAttributeScanner scanner(scriptClass, FilterForClasses(attributeClass));
    ScriptingAttributeList* found = scanner.Next();
    return found ? ScriptingFieldAccessor(attributeClass, "m_Order").GetInt(*found, 0) : 0;
}

void ClearScriptAttributeCaches()
{
    GetCaches() = {};
}
