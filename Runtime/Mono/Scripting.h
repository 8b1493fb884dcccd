#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Mono/ScriptingTypes.h"
#include "Runtime/Mono/TrenoxFunctions.h"

class Object;
class UTF16String;

// The small operations by which all engine code touches scripts. Nobody else calls the runtime's own functions, whose
// names begin with trenox_. The calling thread must be attached to the runtime: see ScriptingRuntime.h.

// --- What the runtime does as it is: the same arguments, the same result ---

#define ENGINE_SCRIPTING_FORWARD(suffix) inline auto& scripting_##suffix = trenox_##suffix;

ENGINE_SCRIPTING_FORWARD(method_get_from_reflection)
ENGINE_SCRIPTING_FORWARD(method_get_param_count)
ENGINE_SCRIPTING_FORWARD(method_get_class)
ENGINE_SCRIPTING_FORWARD(method_get_param)
ENGINE_SCRIPTING_FORWARD(method_get_name)
ENGINE_SCRIPTING_FORWARD(method_get_object)
ENGINE_SCRIPTING_FORWARD(method_has_attribute)
ENGINE_SCRIPTING_FORWARD(method_get_return_type)
ENGINE_SCRIPTING_FORWARD(method_is_instance)
ENGINE_SCRIPTING_FORWARD(method_is_generic)
ENGINE_SCRIPTING_FORWARD(method_is_inflated)

ENGINE_SCRIPTING_FORWARD(class_is_valuetype)
ENGINE_SCRIPTING_FORWARD(class_is_blittable)
ENGINE_SCRIPTING_FORWARD(class_instance_size)
ENGINE_SCRIPTING_FORWARD(class_get_type)
ENGINE_SCRIPTING_FORWARD(class_get_parent)
ENGINE_SCRIPTING_FORWARD(class_get_declaring_type)
ENGINE_SCRIPTING_FORWARD(class_get_nested_types)
ENGINE_SCRIPTING_FORWARD(class_is_enum)
ENGINE_SCRIPTING_FORWARD(class_get_name)
ENGINE_SCRIPTING_FORWARD(class_get_namespace)
ENGINE_SCRIPTING_FORWARD(class_has_parent)
ENGINE_SCRIPTING_FORWARD(class_get_rank)
ENGINE_SCRIPTING_FORWARD(class_get_methods)
ENGINE_SCRIPTING_FORWARD(class_get_fields)
ENGINE_SCRIPTING_FORWARD(class_get_assemblyname)
ENGINE_SCRIPTING_FORWARD(class_get_flags)
ENGINE_SCRIPTING_FORWARD(class_get_field_from_name)
ENGINE_SCRIPTING_FORWARD(class_enum_basetype)
ENGINE_SCRIPTING_FORWARD(class_is_abstract)
ENGINE_SCRIPTING_FORWARD(class_is_interface)
ENGINE_SCRIPTING_FORWARD(class_is_generic)
ENGINE_SCRIPTING_FORWARD(class_is_inflated)
ENGINE_SCRIPTING_FORWARD(class_array_element_size)
ENGINE_SCRIPTING_FORWARD(class_from_type)
ENGINE_SCRIPTING_FORWARD(class_has_attribute)
ENGINE_SCRIPTING_FORWARD(class_get_image)
ENGINE_SCRIPTING_FORWARD(class_set_userdata)

ENGINE_SCRIPTING_FORWARD(object_unbox)
ENGINE_SCRIPTING_FORWARD(object_get_class)
ENGINE_SCRIPTING_FORWARD(object_get_virtual_method)
ENGINE_SCRIPTING_FORWARD(object_new) ///< zeroed; no constructor runs

ENGINE_SCRIPTING_FORWARD(field_get_name)
ENGINE_SCRIPTING_FORWARD(field_get_flags)
ENGINE_SCRIPTING_FORWARD(field_get_parent)
ENGINE_SCRIPTING_FORWARD(field_get_offset)
ENGINE_SCRIPTING_FORWARD(field_get_type)
ENGINE_SCRIPTING_FORWARD(field_get_value)
ENGINE_SCRIPTING_FORWARD(field_has_attribute)

ENGINE_SCRIPTING_FORWARD(type_is_byref)
ENGINE_SCRIPTING_FORWARD(type_get_type)
ENGINE_SCRIPTING_FORWARD(type_get_class_or_element_class)
ENGINE_SCRIPTING_FORWARD(type_get_name)

ENGINE_SCRIPTING_FORWARD(array_class_get)
ENGINE_SCRIPTING_FORWARD(array_element_size)
ENGINE_SCRIPTING_FORWARD(array_length) ///< of an array that is there; see GetScriptingArrayLength

ENGINE_SCRIPTING_FORWARD(get_corlib)
ENGINE_SCRIPTING_FORWARD(image_get_class_count)
ENGINE_SCRIPTING_FORWARD(image_get_class)
ENGINE_SCRIPTING_FORWARD(domain_get)

ENGINE_SCRIPTING_FORWARD(custom_attrs_has_attr)
ENGINE_SCRIPTING_FORWARD(custom_attrs_get_attr)
ENGINE_SCRIPTING_FORWARD(custom_attrs_construct)
ENGINE_SCRIPTING_FORWARD(custom_attrs_from_method)
ENGINE_SCRIPTING_FORWARD(custom_attrs_from_class)
ENGINE_SCRIPTING_FORWARD(custom_attrs_free)

ENGINE_SCRIPTING_FORWARD(string_chars)
ENGINE_SCRIPTING_FORWARD(string_length)
ENGINE_SCRIPTING_FORWARD(string_new_len)

ENGINE_SCRIPTING_FORWARD(gc_collect)
ENGINE_SCRIPTING_FORWARD(gc_get_used_size)
ENGINE_SCRIPTING_FORWARD(gc_get_heap_size)
ENGINE_SCRIPTING_FORWARD(gc_collect_a_little)
ENGINE_SCRIPTING_FORWARD(gc_start_incremental_collection)
ENGINE_SCRIPTING_FORWARD(gc_set_mode)
ENGINE_SCRIPTING_FORWARD(gc_is_incremental)
ENGINE_SCRIPTING_FORWARD(gc_set_max_time_slice_ns)
ENGINE_SCRIPTING_FORWARD(gc_get_max_time_slice_ns)

ENGINE_SCRIPTING_FORWARD(quarn_liveness_allocate_struct)
ENGINE_SCRIPTING_FORWARD(quarn_liveness_calculation_from_root)
ENGINE_SCRIPTING_FORWARD(quarn_liveness_calculation_from_statics)
ENGINE_SCRIPTING_FORWARD(quarn_liveness_finalize)
ENGINE_SCRIPTING_FORWARD(quarn_liveness_free_struct)

ENGINE_SCRIPTING_FORWARD(thread_attach)
ENGINE_SCRIPTING_FORWARD(thread_detach)
#undef ENGINE_SCRIPTING_FORWARD

inline auto& scripting_image_class_from_name = trenox_class_from_name;
inline auto& scripting_stop_gc_world = trenox_stop_gc_world;
inline auto& scripting_start_gc_world = trenox_start_gc_world;

inline bool IsScriptingThreadAttached()
{
    return trenox_thread_current && trenox_thread_current() != nullptr;
}

/// Stores a reference in the memory of a script object or array, so that the collector sees it.
inline void StoreScriptingReference(void* slot, void* reference)
{
    trenox_gc_wbarrier_set_field(nullptr, static_cast<void**>(slot), reference);
}

// --- What lies where in script objects ---

constexpr size_t kScriptingObjectHeaderSize = 16; ///< then the fields, or a boxed value
constexpr size_t kScriptingArrayHeaderSize = 32;  ///< then the elements

/// The data of an object, as one of the fields at its start or as a boxed value.
template <class T>
T& GetScriptingObjectData(ScriptingObjectPtr object)
{
    return *reinterpret_cast<T*>(reinterpret_cast<char*>(object) + kScriptingObjectHeaderSize);
}

/// The native object that a wrapper stands for. Null when it has been destroyed, or the wrapper is null.
inline Object* GetCachedPtrFromScriptingWrapper(ScriptingObjectPtr wrapper)
{
    return wrapper ? GetScriptingObjectData<Object*>(wrapper) : nullptr;
}
inline void SetCachedPtrOnScriptingWrapper(ScriptingObjectPtr wrapper, Object* object)
{
    GetScriptingObjectData<Object*>(wrapper) = object;
}

/// Whether the field belongs to the class, and not to each object.
inline bool IsStaticScriptingField(ScriptingFieldPtr field)
{
    constexpr uint32_t kStatic = 0x10;
    return scripting_field_get_flags(field) & kStatic;
}
/// Where the field lies in its object, read without a call.
inline size_t GetScriptingFieldOffsetDirect(ScriptingFieldPtr field)
{
    return *reinterpret_cast<size_t*>(reinterpret_cast<char*>(field) + 24);
}

// --- Strings ---

/// UTF-8; empty for null.
core::string ScriptingStringToCppString(ScriptingStringPtr string);
ScriptingStringPtr scripting_string_new(core::string_ref text);

/// A look at the string's own characters, good for one call.
UTF16String BorrowScriptingString(ScriptingStringPtr string);
/// Returns null for empty text.
ScriptingStringPtr ToScriptingString(const UTF16String& text);

// --- Arrays ---

ScriptingArrayPtr scripting_array_new(ScriptingClassPtr elementClass, size_t count);
/// Returns 0 for null.
inline uint32_t GetScriptingArrayLength(ScriptingArrayPtr array)
{
    return array ? scripting_array_length(array) : 0;
}
/// The elements of an array, one after another. Write references with SetScriptingArrayElement alone.
template <class T>
T* GetScriptingArrayElements(ScriptingArrayPtr array)
{
    return reinterpret_cast<T*>(reinterpret_cast<char*>(array) + kScriptingArrayHeaderSize);
}
/// Changes the length of an array that is lent again and again. It keeps its memory, and can't become longer than it
/// was made.
inline void SetScriptingArrayLength(ScriptingArrayPtr array, size_t length)
{
    GetScriptingArrayElements<uint64_t>(array)[-1] = length;
}
inline ScriptingObjectPtr GetScriptingArrayElement(ScriptingArrayPtr array, uint32_t index)
{
    return GetScriptingArrayElements<ScriptingObjectPtr>(array)[index];
}
inline void SetScriptingArrayElement(ScriptingArrayPtr array, uint32_t index, ScriptingObjectPtr object)
{
    StoreScriptingReference(GetScriptingArrayElements<ScriptingObjectPtr>(array) + index, object);
}
ScriptingArrayPtr CreateScriptingObjectArray(const ScriptingObjectPtr* objects, uint32_t count,
                                             ScriptingClassPtr elementClass);

// --- Classes and objects ---

inline bool scripting_class_is_subclass_of(ScriptingClassPtr scriptClass, ScriptingClassPtr parent)
{
    return trenox_class_is_subclass_of(scriptClass, parent, true);
}
/// The type object by which scripts name the class; null when there is none.
ScriptingObjectPtr scripting_class_get_object(ScriptingClassPtr scriptClass);
ScriptingClassPtr scripting_class_from_system_type(ScriptingObjectPtr typeObject);
/// The size without the header.
inline size_t GetScriptingValueSize(ScriptingClassPtr valueClass)
{
    return scripting_class_instance_size(valueClass) - kScriptingObjectHeaderSize;
}
core::string GetScriptingTypeAssemblyQualifiedName(ScriptingTypePtr type);

/// Runs the constructor without parameters. An exception goes to the log.
void RunScriptingDefaultConstructor(ScriptingObjectPtr object);
ScriptingObjectPtr CreateScriptingObjectConstructed(ScriptingClassPtr scriptClass);

// --- Calls from scripts into the engine ---

/// The native function that scripts reach under a name such as "QuarnEngine.Transform::get_position_Injected". Its
/// parameters are those of the script method, the receiver first. It must let script exceptions through: no `noexcept`,
/// and nothing that needs a destructor across scripting_raise_exception.
template <class Function>
void scripting_add_internal_call(const char* name, Function* function);
void AddInternalCall(const char* name, void (*function)(), uint64_t numbers);

/// Is told of every internal call before the runtime is, with what GetPassedNumbers says of it.
using InternalCallHook = void (*)(const char* name, void (*function)(), uint64_t numbers);
void scripting_add_internal_call_hook(InternalCallHook hook);

template <class T>
inline constexpr uint64_t kPassedNumber = 0;
template <>
inline constexpr uint64_t kPassedNumber<float> = 1;
template <>
inline constexpr uint64_t kPassedNumber<double> = 2;

/// The floats and doubles that a function returns, in the lowest two bits, and takes, in those above: the last
/// parameter comes first. Processors pass them otherwise than all else, so scripts must know of each.
template <class Result, class... A>
constexpr uint64_t GetPassedNumbers(Result (*)(A...))
{
    uint64_t numbers = 0;
    ((numbers = numbers << 2 | kPassedNumber<A>), ...);
    return numbers << 2 | kPassedNumber<Result>;
}

template <class Function>
void scripting_add_internal_call(const char* name, Function* function)
{
    AddInternalCall(name, reinterpret_cast<void (*)()>(function), GetPassedNumbers(function));
}
