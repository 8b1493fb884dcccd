/*
 * Copies strings, object references and instance IDs between managed arrays and the engine's own
 * arrays, and resizes a script's list in place. Functions that fill an engine array append to it,
 * while InstanceIDsToExistingScriptingArray overwrites the managed array it is given. The
 * GetScriptingClassOf specializations tie C++ element types to script classes, so that templates
 * can create arrays of the right kind.
 */
#include "Runtime/Export/ScriptingArrays.h"

#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Math/SphericalHarmonicsL2.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector3f.h"
#include "Runtime/Math/Vector4f.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/ScriptingClassLookup.h"
#include "Runtime/Mono/ScriptingWrappers.h"

#include <algorithm>

ScriptingArrayPtr StringArrayToScripting(const dynamic_array<core::string>& strings)
{
    const ScriptingArrayPtr array = scripting_array_new(GetCommonScriptingClasses().string, strings.size());
    for (uint32_t i = 0; i < strings.size(); ++i)
        SetScriptingArrayElement(array, i, reinterpret_cast<ScriptingObjectPtr>(scripting_string_new(strings[i])));
    return array;
}

void ScriptingStringArrayToStrings(dynamic_array<core::string>& strings, ScriptingArrayPtr array)
{
    const uint32_t count = GetScriptingArrayLength(array);
    // Makes room for the strings already there as well as the new ones, since this function
    // appends.
    strings.reserve(strings.size() + count);
    for (uint32_t i = 0; i < count; ++i)
        strings.push_back(ScriptingStringToCppString(GetScriptingArrayElements<ScriptingStringPtr>(array)[i]));
}

void ScriptingObjectArrayToInstanceIDs(dynamic_array<int32_t>& instanceIDs, ScriptingArrayPtr array)
{
    const uint32_t count = GetScriptingArrayLength(array);
    instanceIDs.reserve(instanceIDs.size() + count);
    // Every element adds exactly one ID, so element i ends up i places after the old end, even
    // when others before it are null.
    for (uint32_t i = 0; i < count; ++i)
        instanceIDs.push_back(GetInstanceIDFromScriptingWrapper(GetScriptingArrayElement(array, i)));
}

void InstanceIDsToExistingScriptingArray(ScriptingArrayPtr array, const dynamic_array<int32_t>& instanceIDs)
{
    const uint32_t length = GetScriptingArrayLength(array);
    // With 3 IDs and a length of 5, elements 0 to 2 are set and 3 and 4 become null. With 5 IDs
    // and a length of 3, the last two IDs are dropped.
    const uint32_t count = std::min(length, uint32_t(instanceIDs.size()));
    for (uint32_t i = 0; i < count; ++i)
        SetScriptingArrayElement(array, i, ScriptingWrapperForInstanceID(instanceIDs[i]));
    for (uint32_t i = count; i < length; ++i)
        SetScriptingArrayElement(array, i, nullptr);
}

// Defines one specialization for each type. The class is looked up on each call, not stored when
// the program starts.
#define ENGINE_SCRIPTING_CLASS_OF(type, scriptClass)                                                                   \
    template <>                                                                                                        \
    ScriptingClassPtr GetScriptingClassOf<type>()                                                                      \
    {                                                                                                                  \
        return scriptClass;                                                                                            \
    }
ENGINE_SCRIPTING_CLASS_OF(bool, GetCommonScriptingClasses().boolean)
ENGINE_SCRIPTING_CLASS_OF(uint8_t, GetCommonScriptingClasses().byte)
ENGINE_SCRIPTING_CLASS_OF(uint16_t, GetCommonScriptingClasses().uint16)
ENGINE_SCRIPTING_CLASS_OF(int32_t, GetCommonScriptingClasses().int32)
ENGINE_SCRIPTING_CLASS_OF(uint32_t, GetCommonScriptingClasses().uint32)
ENGINE_SCRIPTING_CLASS_OF(float, GetCommonScriptingClasses().single)
ENGINE_SCRIPTING_CLASS_OF(Vector2f, GetCoreScriptingClasses().Vector2)
ENGINE_SCRIPTING_CLASS_OF(Vector3f, GetCoreScriptingClasses().Vector3)
ENGINE_SCRIPTING_CLASS_OF(Vector4f, GetCoreScriptingClasses().Vector4)
ENGINE_SCRIPTING_CLASS_OF(Matrix4x4f, GetCoreScriptingClasses().Matrix4x4)
ENGINE_SCRIPTING_CLASS_OF(Rectf, GetCoreScriptingClasses().Rect)
ENGINE_SCRIPTING_CLASS_OF(ColorRGBAf, GetCoreScriptingClasses().Color)
ENGINE_SCRIPTING_CLASS_OF(ColorRGBA32, GetCoreScriptingClasses().Color32)
ENGINE_SCRIPTING_CLASS_OF(SphericalHarmonicsL2, GetCoreScriptingClasses().SphericalHarmonicsL2)
#undef ENGINE_SCRIPTING_CLASS_OF

ScriptingArrayPtr ResizeScriptingList(ScriptingObjectPtr list, uint32_t count)
{
    // This is a view of the list's own fields, not a copy, so the writes below change the script's
    // list directly. ScriptingListData must match the managed layout.
    ScriptingListData& data = GetScriptingObjectData<ScriptingListData>(list);
    const ScriptingClassPtr arrayClass = scripting_object_get_class(reinterpret_cast<ScriptingObjectPtr>(data.items));
    // Growing past the array's length makes a new array of exactly count elements. The old
    // elements are not carried over, as the caller fills the list anew.
    if (scripting_array_length(data.items) < count)
    {
        const ScriptingClassPtr elementClass =
            scripting_type_get_class_or_element_class(scripting_class_get_type(arrayClass));
        // The reference goes through StoreScriptingReference instead of a plain assignment, so
        // that the collector can learn of the new array.
        StoreScriptingReference(&data.items, scripting_array_new(elementClass, count));
    }
    else if (count < uint32_t(data.size))
    {
        // Null references are zeros, too, and hide nothing from the collector.
        const size_t elementSize = scripting_array_element_size(arrayClass);
        memset(GetScriptingArrayElements<char>(data.items) + count * elementSize, 0,
               (uint32_t(data.size) - count) * elementSize);
    }
    data.size = int32_t(count);
    // Changes even when the count stays the same. Managed list enumerators compare this number to
    // notice that the list was modified during a loop.
    ++data.version;
    return data.items;
}
