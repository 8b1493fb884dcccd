#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"
#include "Runtime/Mono/Scripting.h"

#include <cstring>

// Arrays on their way between scripts and the engine. Arrays of numbers and plain structs need no conversion on the
// way in: an internal call takes them as a std::span.

ScriptingArrayPtr StringArrayToScripting(const dynamic_array<core::string>& strings);

/// Appends the strings. A null array has none; null strings are empty.
void ScriptingStringArrayToStrings(dynamic_array<core::string>& strings, ScriptingArrayPtr array);

/// Appends 0 for null and for destroyed objects.
void ScriptingObjectArrayToInstanceIDs(dynamic_array<int32_t>& instanceIDs, ScriptingArrayPtr array);

/// Objects that don't fit are left out. The rest of a longer array becomes null.
void InstanceIDsToExistingScriptingArray(ScriptingArrayPtr array, const dynamic_array<int32_t>& instanceIDs);

/// The elements have the layout that the script class has.
template <class T>
ScriptingArrayPtr StructArrayToScripting(const T* elements, size_t count, ScriptingClassPtr elementClass)
{
    const ScriptingArrayPtr array = scripting_array_new(elementClass, count);
    if (count)
        memcpy(GetScriptingArrayElements<T>(array), elements, count * sizeof(T));
    return array;
}

/// The script class that arrays of T have as their element class, for numbers and the structs of the core module. To
/// return arrays of another struct, define it beside the calls:
///
///     template <>
///     ScriptingClassPtr GetScriptingClassOf<RaycastHit>() { return GetPhysicsScriptingClasses().RaycastHit; }
template <class T>
ScriptingClassPtr GetScriptingClassOf();

/// The fields of a script's list.
struct ScriptingListData
{
    ScriptingArrayPtr items; ///< never null
    int32_t size;
    int32_t version;
};
/// Gives a script's list this many elements, and returns the array that holds them, for the caller to fill. The array
/// is a new one only when the old one is too short.
ScriptingArrayPtr ResizeScriptingList(ScriptingObjectPtr list, uint32_t count);
