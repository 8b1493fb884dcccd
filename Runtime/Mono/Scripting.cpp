#include "Runtime/Mono/Scripting.h"

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/InitializeCleanupRecord.h"
#include "Runtime/Core/UTF16String.h"
#include "Runtime/Core/UnicodeConversion.h"
#include "Runtime/Mono/ScriptingException.h"

#include <string>
#include <unordered_set>

namespace
{
dynamic_array<InternalCallHook> s_InternalCallHooks;

InitializeCleanupRecord s_Record(
    nullptr, [](void*) { s_InternalCallHooks.clear_dealloc(); }, 1);
} // namespace

core::string ScriptingStringToCppString(ScriptingStringPtr string)
{
    core::string text(kMemTempAlloc);
    if (!string)
        return text;
    const auto* units = reinterpret_cast<const uint16_t*>(scripting_string_chars(string));
    const size_t count = scripting_string_length(string);
    constexpr size_t kShort = 500;
    if (count > kShort)
    {
        core::ConvertUTF16ToUTF8String(units, count, text);
        return text;
    }
    char bytes[3 * kShort]; // so that the string needs no more memory than it fills
    size_t byteCount;
    core::ConvertUTF16ToUTF8(units, count, bytes, &byteCount);
    text.assign(bytes, byteCount);
    return text;
}

ScriptingStringPtr scripting_string_new(core::string_ref text)
{
    return scripting_string_new_len(text.data() ? text.data() : "", uint32_t(text.size()));
}

UTF16String BorrowScriptingString(ScriptingStringPtr string)
{
    UTF16String text;
    if (string)
        text.Borrow(reinterpret_cast<const uint16_t*>(scripting_string_chars(string)), scripting_string_length(string));
    return text;
}

ScriptingStringPtr ToScriptingString(const UTF16String& text)
{
    if (text.GetLength() == 0)
        return nullptr;
    core::string utf8(kMemTempAlloc);
    core::ConvertUTF16ToUTF8String(text.GetText(), text.GetLength(), utf8);
    return scripting_string_new(utf8);
}

ScriptingArrayPtr scripting_array_new(ScriptingClassPtr elementClass, size_t count)
{
    return trenox_array_new(elementClass, count);
}

ScriptingArrayPtr CreateScriptingObjectArray(const ScriptingObjectPtr* objects, uint32_t count,
                                             ScriptingClassPtr elementClass)
{
    const ScriptingArrayPtr array = scripting_array_new(elementClass, count);
    for (uint32_t i = 0; i < count; ++i)
        SetScriptingArrayElement(array, i, objects[i]);
    return array;
}

ScriptingObjectPtr scripting_class_get_object(ScriptingClassPtr scriptClass)
{
    const ScriptingTypePtr type = scriptClass ? scripting_class_get_type(scriptClass) : nullptr;
    return type ? trenox_type_get_object(type) : nullptr;
}

ScriptingClassPtr scripting_class_from_system_type(ScriptingObjectPtr typeObject)
{
    return typeObject ? trenox_class_from_system_type(typeObject) : nullptr;
}

core::string GetScriptingTypeAssemblyQualifiedName(ScriptingTypePtr type)
{
    char* text = trenox_type_get_assembly_qualified_name(type);
    core::string name(text, kMemTempAlloc);
    trenox_free(text);
    return name;
}

void RunScriptingDefaultConstructor(ScriptingObjectPtr object)
{
    if (!object)
        return;
    ScriptingObjectPtr exception = nullptr;
    trenox_runtime_object_init_exception(object, &exception);
    if (exception)
        LogScriptingException(exception, 0);
}

ScriptingObjectPtr CreateScriptingObjectConstructed(ScriptingClassPtr scriptClass)
{
    const ScriptingObjectPtr object = scripting_object_new(scriptClass);
    RunScriptingDefaultConstructor(object);
    return object;
}

void AddInternalCall(const char* name, void (*function)(), uint64_t numbers)
{
    // Hooks and the runtime may keep its address, also when the engine's memory is gone.
    static std::unordered_set<std::string>& s_Names = *new std::unordered_set<std::string>;
    const char* const kept = s_Names.emplace(name).first->c_str();
    for (const InternalCallHook hook : s_InternalCallHooks)
        hook(kept, function, numbers);
    trenox_add_internal_call(kept, function);
}

void scripting_add_internal_call_hook(InternalCallHook hook)
{
    s_InternalCallHooks.push_back(hook);
}
