/*
 * Gives scripts access to the sorting layers of the TagManager. Each call fetches the manager
 * anew, so nothing is kept here between calls.
 */
#include "Runtime/BaseClasses/TagManager.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Export/ScriptingArrays.h"
#include "Runtime/Mono/ScriptingClassLookup.h"

static ScriptingArrayPtr GetSortingLayerIDs()
{
    dynamic_array<uint32_t> ids(kMemTempAlloc);
    GetTagManager().GetSortingLayerIDs(ids);
    // The manager's IDs are unsigned and scripts get them as int32. Both are four bytes wide, so
    // an ID above 2147483647 shows up as a negative number.
    return StructArrayToScripting(ids.data(), ids.size(), GetCommonScriptingClasses().int32);
}

static const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall<&GetSortingLayerIDs>("QuarnEngine.SortingLayer::GetSortingLayerIDsInternal");
        BindInternalCall("QuarnEngine.SortingLayer::GetLayerValueFromID",
                         [](int32_t id) { return GetTagManager().GetSortingLayerIndexFromUniqueID(id); });
        BindInternalCall("QuarnEngine.SortingLayer::GetLayerValueFromName",
                         [](core::string_ref name) { return GetTagManager().GetSortingLayerIndexFromName(name); });
        // An unknown name gives 0, the ID of the default layer, so the result alone doesn't tell
        // the two apart.
        BindInternalCall("QuarnEngine.SortingLayer::NameToID",
                         [](core::string_ref name) { return int32_t(GetTagManager().SortingLayerNameToID(name)); });
        BindInternalCall("QuarnEngine.SortingLayer::IDToName",
                         [](int32_t id) { return GetTagManager().SortingLayerIDToName(id); });
        BindInternalCall("QuarnEngine.SortingLayer::IsValid",
                         [](int32_t id) { return GetTagManager().IsSortingLayerUniqueIDValid(id); });
    });
