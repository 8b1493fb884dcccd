/*
 * Resolves a dotted path of field names to a type and a byte offset within a script object, then
 * writes floats straight to that place. The path is resolved once; each later write needs only the
 * binding.
 */
#include "Runtime/Director/ScriptFieldBinding.h"

#include "Runtime/Core/StringSplit.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingClassLookup.h"

#include <cmath>

// Compared with what scripting_type_get_type returns, so the numbers must be those of the
// scripting runtime.
enum ScriptFieldType : int32_t
{
    kBooleanField = 2,
    kFloatField = 12,
    kDoubleField = 13
};

/// Searches the class and its base classes, except for those of the engine.
static ScriptingFieldPtr FindField(ScriptingClassPtr scriptClass, core::string_ref name)
{
    const CoreScriptingClasses& classes = GetCoreScriptingClasses();
    while (scriptClass && scriptClass != classes.PlayableBehaviour && scriptClass != classes.ScriptableObject)
    {
        // Starts the fields of each class afresh. Derived classes come first, so their field wins
        // over a base class's of the same name.
        void* iterator = nullptr;
        while (const ScriptingFieldPtr field = scripting_class_get_fields(scriptClass, &iterator))
            if (name == scripting_field_get_name(field) && !IsStaticScriptingField(field))
                return field;
        scriptClass = scripting_class_get_parent(scriptClass);
    }
    return nullptr;
}

bool ResolveScriptFieldPath(core::string_ref path, ScriptingObjectPtr object, ScriptFieldBinding& binding)
{
    dynamic_array<core::string_ref> names(kMemTempAlloc);
    core::SplitToRefs(path, '.', names);
    ScriptingClassPtr scriptClass = scripting_object_get_class(object);
    ScriptingTypePtr type = nullptr;
    size_t offset = 0;
    for (const core::string_ref name : names)
    {
        if (type)
        {
            if (!scripting_class_is_valuetype(scriptClass))
                return false;                     // lies elsewhere
            // With a header of 16 bytes, a struct at 24 and its field at 20 give 24 - 16 + 20 =
            // 28.
            offset -= kScriptingObjectHeaderSize; // which only boxed structs have
        }
        const ScriptingFieldPtr field = FindField(scriptClass, name);
        if (!field)
            return false;
        offset += scripting_field_get_offset(field);
        type = scripting_field_get_type(field);
        scriptClass = scripting_class_from_type(type);
    }
    if (!type)
        return false;
    // The binding is filled in even if the type is refused, so use it only after true.
    binding = {scripting_type_get_type(type), int32_t(offset)};
    return binding.type == kBooleanField || binding.type == kFloatField || binding.type == kDoubleField;
}

void WriteScriptFieldValue(const ScriptFieldBinding& binding, ScriptingObjectPtr object, float value)
{
    // The offset includes the object's header. The object must be of the class that the path was
    // resolved for, or derived from it; nothing is checked here.
    void* place = reinterpret_cast<char*>(object) + binding.offset;
    if (binding.type == kFloatField)
        *static_cast<float*>(place) = value;
    else if (binding.type == kDoubleField)
        *static_cast<double*>(place) = value;
    else if (binding.type == kBooleanField)
        *static_cast<uint8_t*>(place) = std::abs(value) > 0.001F;
}
