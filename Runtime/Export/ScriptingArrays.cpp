#include "Runtime/Export/ScriptingArrays.h"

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
    strings.reserve(strings.size() + count);
    for (uint32_t i = 0; i < count; ++i)
        strings.push_back(ScriptingStringToCppString(GetScriptingArrayElements<ScriptingStringPtr>(array)[i]));
}

void ScriptingObjectArrayToInstanceIDs(dynamic_array<int32_t>& instanceIDs, ScriptingArrayPtr array)
{
    const uint32_t count = GetScriptingArrayLength(array);
    instanceIDs.reserve(instanceIDs.size() + count);
    for (uint32_t i = 0; i < count; ++i)
        instanceIDs.push_back(GetInstanceIDFromScriptingWrapper(GetScriptingArrayElement(array, i)));
}

void InstanceIDsToExistingScriptingArray(ScriptingArrayPtr array, const dynamic_array<int32_t>& instanceIDs)
{
    const uint32_t length = GetScriptingArrayLength(array);
    const uint32_t count = std::min(length, uint32_t(instanceIDs.size()));
    for (uint32_t i = 0; i < count; ++i)
        SetScriptingArrayElement(array, i, ScriptingWrapperForInstanceID(instanceIDs[i]));
    for (uint32_t i = count; i < length; ++i)
        SetScriptingArrayElement(array, i, nullptr);
}

ScriptingArrayPtr ResizeScriptingList(ScriptingObjectPtr list, uint32_t count)
{
    ScriptingListData& data = GetScriptingObjectData<ScriptingListData>(list);
    if (scripting_array_length(data.items) < count)
    {
        const ScriptingClassPtr arrayClass =
            scripting_object_get_class(reinterpret_cast<ScriptingObjectPtr>(data.items));
        const ScriptingClassPtr elementClass =
            scripting_type_get_class_or_element_class(scripting_class_get_type(arrayClass));
        StoreScriptingReference(&data.items, scripting_array_new(elementClass, count));
    }
    else
    {
        for (uint32_t i = count; i < uint32_t(data.size); ++i)
            SetScriptingArrayElement(data.items, i, nullptr);
    }
    data.size = int32_t(count);
    ++data.version;
    return data.items;
}
