#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"

#include <algorithm>

namespace
{
/// Numbers, characters, truth values and addresses.
bool IsPlainValue(ScriptingTypePtr type)
{
    constexpr int kBoolean = 2, kDouble = 13, kPointer = 15, kNativeInt = 24;
    const int code = scripting_type_get_type(type);
    return (code >= kBoolean && code <= kDouble) || code == kPointer || code == kNativeInt;
}

dynamic_array<ScriptingTypePtr> GetInstanceFieldTypes(ScriptingClassPtr scriptClass)
{
    dynamic_array<ScriptingFieldPtr> fields(kMemTempAlloc);
    scripting_class_get_fields_list(scriptClass, fields);
    dynamic_array<ScriptingTypePtr> types(kMemTempAlloc);
    for (const ScriptingFieldPtr field : fields)
        if (!IsStaticScriptingField(field))
            types.push_back(scripting_field_get_type(field));
    return types;
}
} // namespace

bool IsUnmanagedScriptingType(ScriptingTypePtr type)
{
    if (IsPlainValue(type))
        return true;
    const ScriptingClassPtr scriptClass = scripting_type_get_class_or_element_class(type);
    if (!scripting_class_is_valuetype(scriptClass))
        return false;
    return scripting_class_is_blittable(scriptClass) ||
           std::ranges::all_of(GetInstanceFieldTypes(scriptClass), &IsUnmanagedScriptingType);
}

int32_t GetScriptingTypeFlags(ScriptingTypePtr type)
{
    if (IsPlainValue(type))
        return 0;
    const ScriptingClassPtr scriptClass = scripting_type_get_class_or_element_class(type);
    if (!scripting_class_is_valuetype(scriptClass))
        return kHoldsReferences;
    const ScriptingClassPtr container = GetCoreScriptingClasses().NativeContainerAttribute;
    if (container && scripting_class_has_attribute(scriptClass, container))
        return kHoldsNativeContainers;
    int32_t flags = 0;
    for (const ScriptingTypePtr field : GetInstanceFieldTypes(scriptClass))
        flags |= GetScriptingTypeFlags(field);
    return flags;
}
