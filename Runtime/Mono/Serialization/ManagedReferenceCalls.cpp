/*
 * Binds the script side's managed reference calls to the native functions that do the work. Each
 * call turns the host's wrapper into an instance ID and passes that on, so finding the object and
 * its registry is left to those functions. Nothing here keeps state between calls.
 */
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/Serialization/ManagedReferenceUtility.h"

static ScriptingArrayPtr GetManagedReferenceIds(ScriptingObjectPtr host)
{
    const dynamic_array<RefId> ids = GetManagedReferenceIdsForObject(GetInstanceIDFromScriptingWrapper(host));
    // A host without a registry yields an empty list here. The element class has to match RefId,
    // which is int64_t, because the elements are handed over as plain structs.
    return StructArrayToScripting(ids.data(), ids.size(), GetCommonScriptingClasses().int64);
}

static const CoreInternalCalls s_Calls(
    []
    {
        // The first argument is the wrapper of an engine object, which may not be loaded.
        BindInternalCall("QuarnEngine.Serialization.ManagedReferenceUtility::SetManagedReferenceIdForObjectInternal",
                         [](ScriptingObjectPtr host, ScriptingObjectPtr object, RefId id) {
                             return SetManagedReferenceIdForObject(GetInstanceIDFromScriptingWrapper(host), object, id);
                         });
        BindInternalCall("QuarnEngine.Serialization.ManagedReferenceUtility::GetManagedReferenceIdForObjectInternal",
                         [](ScriptingObjectPtr host, ScriptingObjectPtr object)
                         { return GetManagedReferenceIdForObject(GetInstanceIDFromScriptingWrapper(host), object); });
        BindInternalCall("QuarnEngine.Serialization.ManagedReferenceUtility::GetManagedReferenceInternal",
                         [](ScriptingObjectPtr host, RefId id)
                         { return GetManagedReference(GetInstanceIDFromScriptingWrapper(host), id); });
        BindInternalCall<&GetManagedReferenceIds>(
            "QuarnEngine.Serialization.ManagedReferenceUtility::GetManagedReferenceIdsForObjectInternal");
    });
