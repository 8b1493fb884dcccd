/*
 * Maps the type names in stored data to classes that exist now. FindClassWithRedirection first
 * looks for the name among those that moved classes once had, then finds the class by its name and
 * follows the chain of obsolete redirections from there. The table of moved names is built at the
 * first request, and the ends of obsolete chains are cached as they are found. Clear drops both,
 * so that the next request builds them anew.
 */
#include "Runtime/Mono/Serialization/ManagedTypeRedirection.h"

#include "Runtime/Core/HashMap.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/MonoManager.h"
#include "Runtime/Mono/MonoScript.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingInvocation.h"
#include "Runtime/Serialize/ConcurrentValueCache.h"
#include "Runtime/Threads/Mutex.h"

#include <memory>

namespace
{
/// The redirections that the attributes of all classes ask for.
struct Redirections
{
    core::hash_map<core::string, ScriptingClassPtr> movedClasses; // by the names they had
    ScriptingClassPtr obsoleteAttribute;
};

// Scripts are asked for names while no lock is held: they may be waiting for another thread that reads objects.
Mutex s_Lock; // guards s_Redirections
// Shared ownership lets a lookup go on with its table while Clear on another thread resets this
// pointer.
std::shared_ptr<const Redirections> s_Redirections;
ConcurrentValueCache<ScriptingClassPtr, ScriptingClassPtr> s_Successors(kMemSerialization); // of obsolete classes

void Clear()
{
    Mutex::AutoLock lock(s_Lock);
    s_Redirections = nullptr;
    s_Successors.Clear();
}

InitializeCleanupRecord s_Record([](void*) { RegisterScriptingClassCacheCallbacks([] {}, &Clear); },
                                 [](void*) { Clear(); }, -1001);

/// Asks a helper of the script side where a class was or has gone. Names that it does not give stay as they are.
bool AskForNames(ScriptingMethodPtr helper, ScriptingClassPtr scriptClass, ManagedTypeName& name)
{
    // Callers treat a missing helper like a class that has no redirection.
    if (!helper)
        return false;
    ScriptingStringPtr assembly = nullptr, nameSpace = nullptr, className = nullptr;
    ScriptingInvocation invocation(helper);
    invocation.AddObject(scripting_class_get_object(scriptClass));
    invocation.AddOutArgument(&assembly);
    invocation.AddOutArgument(&nameSpace);
    invocation.AddOutArgument(&className);
    if (!invocation.InvokeBoolean())
        return false;
    // Each part is replaced on its own. For Foo in A.dll, an attribute that gives just the
    // namespace Old leads to A.dll, Old, Foo, since AddMovedClasses starts from the present name.
    if (assembly)
        name.assemblyName = ScriptingStringToCppString(assembly);
    if (nameSpace)
        name.nameSpace = ScriptingStringToCppString(nameSpace);
    if (className)
        name.className = ScriptingStringToCppString(className);
    return true;
}

void AddMovedClasses(ScriptingImagePtr image, ScriptingClassPtr movedFromAttribute, Redirections& redirections)
{
    const size_t count = scripting_image_get_class_count(image);
    for (size_t i = 0; i < count; ++i)
    {
        const ScriptingClassPtr scriptClass = scripting_image_get_class(image, i);
        if (!scripting_class_has_attribute(scriptClass, movedFromAttribute))
            continue;
        ManagedTypeName name = GetManagedTypeName(scriptClass);
        if (AskForNames(GetCoreScriptingClasses().APIUpdaterRuntimeHelpers_GetMovedFromAttributeDataForType,
                        scriptClass, name))
            redirections.movedClasses.insert_or_assign(FormatManagedTypeName(name), scriptClass);
    }
}

std::shared_ptr<const Redirections> GetRedirections()
{
    {
        Mutex::AutoLock lock(s_Lock);
        if (s_Redirections)
            return s_Redirections;
    }
    const auto made = std::make_shared<Redirections>();
    made->obsoleteAttribute = scripting_image_class_from_name(scripting_get_corlib(), "System", "ObsoleteAttribute");
    const ScriptingClassPtr movedFromAttribute =
        FindScriptingClass("QuarnEngine.dll", "QuarnEngine.Scripting.APIUpdating", "MovedFromAttribute");
    // If the attribute class is not found, no assembly is walked and the table stays empty.
    // Assemblies without an image are passed over.
    for (int32_t i = 0; movedFromAttribute && i < GetAssemblyCount(); ++i)
        if (const ScriptingImagePtr image = GetMonoManager()->GetAssemblyImage(i))
            AddMovedClasses(image, movedFromAttribute, *made);

    Mutex::AutoLock lock(s_Lock);
    // Two threads may have built a table at the same time. The first to get here publishes its
    // own, and the later one drops its table and takes the one already there.
    if (!s_Redirections)
        s_Redirections = made;
    return s_Redirections;
}

ScriptingClassPtr FindClass(const ManagedTypeName& name)
{
    return FindScriptingClass(name.assemblyName.c_str(), name.nameSpace.c_str(), name.className.c_str());
}

/// The class that has come in the place of an obsolete one; the class itself when it still serves.
ScriptingClassPtr FollowObsoleteRedirection(ScriptingClassPtr scriptClass, ScriptingClassPtr obsoleteAttribute,
                                            dynamic_array<ScriptingClassPtr>& visited)
{
    if (!scriptClass || !obsoleteAttribute || !scripting_class_has_attribute(scriptClass, obsoleteAttribute))
        return scriptClass;
    // The cache holds the end of a chain, not its next link, so a hit needs no further steps.
    if (const auto known = s_Successors.Find(scriptClass))
        return *known;

    ManagedTypeName name;
    ScriptingClassPtr successor = scriptClass;
    if (AskForNames(GetCoreScriptingClasses().APIUpdaterRuntimeHelpers_GetObsoleteTypeRedirection, scriptClass, name))
        successor = FindClass(name);
    if (successor != scriptClass)
    {
        // The starting class is not in `visited`. For A to B to A, the call for B adds A, and the
        // second call for A finds B already listed, logs and returns A. The outer calls then hand
        // A to the cache for both classes.
        if (contains(visited, successor))
        {
            LogError("[Obsolete] attribute redirection chain contains a loop with already visited type: %s",
                     scripting_class_get_name(successor));
            return scriptClass;
        }
        visited.push_back(successor);
        successor = FollowObsoleteRedirection(successor, obsoleteAttribute, visited);
    }
    // Reached once the recursion is done: with A to B to C, first B and then A are cached with C.
    // A named successor that cannot be found makes the result null, not the obsolete class.
    return s_Successors.FindOrInsert(scriptClass, successor);
}
} // namespace

ManagedTypeName GetManagedTypeName(ScriptingClassPtr scriptClass)
{
    ManagedTypeName name;
    name.assemblyName = scripting_class_get_assemblyname(scriptClass);
    name.nameSpace = GetOutermostNamespace(scriptClass);
    name.className = GetNestedScriptClassName(scriptClass);
    return name;
}

ScriptingClassPtr FindClassWithRedirection(const ManagedTypeName& name)
{
    const std::shared_ptr<const Redirections> redirections = GetRedirections();
    // An old name wins over a class that bears it today, and a class found this way is returned
    // without following its own obsolete attribute. The check for an empty table spares formatting
    // the key.
    if (!redirections->movedClasses.empty())
        if (const auto moved = redirections->movedClasses.find(FormatManagedTypeName(name));
            moved != redirections->movedClasses.end())
            return moved->second;
    dynamic_array<ScriptingClassPtr> visited(kMemTempAlloc);
    return FollowObsoleteRedirection(FindClass(name), redirections->obsoleteAttribute, visited);
}
