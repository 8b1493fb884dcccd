#pragma once

#include <cstddef>
#include <cstdint>

/// The functions through which a player drives a scripting runtime library.
///
/// TRENOX_API lists them once, in the order of the player's function table. Either side expands it:
///
///     #define DECLARE(result, name, parameters) result(*name) parameters = nullptr;   // the player's pointers
///     #define DECLARE(result, name, parameters) result name parameters;               // the library's exports
///     TRENOX_API(DECLARE)
///
/// What both sides may rely on beyond the signatures:
/// - An object starts with a 16-byte header. A boxed value, and the native pointer of a wrapper, follow it.
/// - An array keeps its elements from byte 32 on. Its length and element size come from functions.
/// - A list holds its item array at 16, its size at 24 and its version at 28.
/// - A field record holds the field's offset in the word at byte 24. Offsets count the header, in value types too.
/// - Objects never move.
/// - Texts returned as `char*` belong to the caller, who releases them with trenox_free. `const char*` ones do not.

struct TrenoxArray;
struct TrenoxAssembly;
struct TrenoxAttributes; ///< the attributes of one class, method or field
struct TrenoxClass;
struct TrenoxDomain;
struct TrenoxEvent;
struct TrenoxField;
struct TrenoxImage;
struct TrenoxMethod;
struct TrenoxObject;
struct TrenoxProperty;
struct TrenoxString;
struct TrenoxThread;
struct TrenoxType;

/// A native function that scripts call by name. Its real type is hidden.
using TrenoxInternalCall = void (*)();

/// The functions from which the runtime takes its native memory.
struct TrenoxMemoryCallbacks
{
    void* (*allocate)(size_t size);
    void* (*allocateAligned)(size_t size, size_t alignment);
    void (*free)(void* block);
    void (*freeAligned)(void* block);
    void* (*allocateZeroed)(size_t count, size_t size);
    void* (*reallocate)(void* block, size_t size);
    void* (*reallocateAligned)(void* block, size_t size, size_t alignment);
};

/// Receives live objects of the asked class, a batch at a time.
using TrenoxLivenessCallback = void (*)(TrenoxObject** objects, int count, void* userData);

/// Gives memory for a liveness calculation. A null block allocates, and size 0 frees. The alignment is 16.
using TrenoxLivenessReallocate = void* (*)(void* block, size_t size, void* userData);

/// One frame of script calls, for the stack walking functions.
struct TrenoxStackFrame
{
    const TrenoxMethod* method;
};

using TrenoxFrameCallback = void (*)(const TrenoxStackFrame* frame, void* userData);

// clang-format off
#define TRENOX_API(X) \
    /* Set-up and internal calls. Everything but trenox_shutdown may come before trenox_init. */ \
    X(int, trenox_init, (const char* domainName)) /* 0 when the runtime cannot start */ \
    X(int, trenox_init_utf16, (const char16_t* domainName)) \
    X(void, trenox_shutdown, ()) \
    X(void, trenox_set_config_dir, (const char* path)) \
    X(void, trenox_set_data_dir, (const char* path)) \
    X(void, trenox_set_temp_dir, (const char* path)) \
    X(void, trenox_set_commandline_arguments, (int argc, const char* const argv[], const char* baseFolder)) \
    X(void, trenox_set_commandline_arguments_utf16, (int argc, const char16_t* const argv[], const char* baseFolder)) \
    X(void, trenox_set_config_utf16, (const char16_t* executablePath)) \
    X(void, trenox_set_config, (const char* executablePath)) \
    X(void, trenox_set_memory_callbacks, (TrenoxMemoryCallbacks* callbacks)) /* copied */ \
    X(TrenoxImage*, trenox_get_corlib, ()) \
    X(void, trenox_add_internal_call, (const char* name, TrenoxInternalCall method)) \
    X(TrenoxInternalCall, trenox_resolve_icall, (const char* name)) \
    /* Native memory */ \
    X(void*, trenox_alloc, (size_t size)) \
    X(void, trenox_free, (void* block)) \
    /* Arrays */ \
    X(TrenoxClass*, trenox_array_class_get, (TrenoxClass* elementClass, uint32_t rank)) \
    X(uint32_t, trenox_array_length, (TrenoxArray* array)) \
    X(uint32_t, trenox_array_get_byte_length, (TrenoxArray* array)) \
    X(TrenoxArray*, trenox_array_new, (TrenoxClass* elementClass, uintptr_t length)) \
    X(TrenoxArray*, trenox_array_new_specific, (TrenoxClass* arrayClass, uintptr_t length)) \
    X(TrenoxArray*, trenox_array_new_full, (TrenoxClass* arrayClass, uintptr_t* lengths, uintptr_t* lowerBounds)) \
    X(TrenoxClass*, trenox_bounded_array_class_get, (TrenoxClass* elementClass, uint32_t rank, bool bounded)) \
    X(int, trenox_array_element_size, (const TrenoxClass* arrayClass)) \
    /* Assemblies */ \
    X(TrenoxImage*, trenox_assembly_get_image, (const TrenoxAssembly* assembly)) \
    /* Classes. Iterators start as null; the null result ends them. */ \
    X(void, trenox_class_for_each, (void (*function)(TrenoxClass* klass, void* userData), void* userData)) \
    X(const TrenoxType*, trenox_class_enum_basetype, (TrenoxClass* klass)) \
    X(bool, trenox_class_is_inited, (const TrenoxClass* klass)) \
    X(bool, trenox_class_is_generic, (const TrenoxClass* klass)) \
    X(bool, trenox_class_is_inflated, (const TrenoxClass* klass)) \
    X(bool, trenox_class_is_assignable_from, (TrenoxClass* klass, TrenoxClass* from)) \
    X(bool, trenox_class_is_subclass_of, (TrenoxClass* klass, TrenoxClass* parent, bool checkInterfaces)) \
    X(bool, trenox_class_has_parent, (TrenoxClass* klass, TrenoxClass* parent)) /* true for the class itself */ \
    X(TrenoxClass*, trenox_class_from_trenox_type, (const TrenoxType* type)) \
    X(TrenoxClass*, trenox_class_from_name, (const TrenoxImage* image, const char* nameSpace, const char* name)) \
    X(TrenoxClass*, trenox_class_from_system_type, (TrenoxObject* typeObject)) \
    X(TrenoxClass*, trenox_class_get_element_class, (TrenoxClass* klass)) \
    X(const TrenoxEvent*, trenox_class_get_events, (TrenoxClass* klass, void** iterator)) \
    X(TrenoxField*, trenox_class_get_fields, (TrenoxClass* klass, void** iterator)) \
    X(TrenoxClass*, trenox_class_get_nested_types, (TrenoxClass* klass, void** iterator)) \
    X(TrenoxClass*, trenox_class_get_interfaces, (TrenoxClass* klass, void** iterator)) \
    X(const TrenoxProperty*, trenox_class_get_properties, (TrenoxClass* klass, void** iterator)) \
    X(const TrenoxProperty*, trenox_class_get_property_from_name, (TrenoxClass* klass, const char* name)) \
    X(TrenoxField*, trenox_class_get_field_from_name, (TrenoxClass* klass, const char* name)) \
    X(const TrenoxMethod*, trenox_class_get_methods, (TrenoxClass* klass, void** iterator)) \
    X(const TrenoxMethod*, trenox_class_get_method_from_name, (TrenoxClass* klass, const char* name, int parameterCount)) \
    X(const char*, trenox_class_get_name, (TrenoxClass* klass)) \
    X(void, trenox_type_get_name_chunked, (const TrenoxType* type, void (*report)(void* data, void* userData), void* userData)) \
    X(const char*, trenox_class_get_namespace, (TrenoxClass* klass)) \
    X(TrenoxClass*, trenox_class_get_parent, (TrenoxClass* klass)) \
    X(TrenoxClass*, trenox_class_get_declaring_type, (TrenoxClass* klass)) \
    X(int32_t, trenox_class_instance_size, (TrenoxClass* klass)) /* with the header, for value types too */ \
    X(size_t, trenox_class_num_fields, (const TrenoxClass* klass)) \
    X(bool, trenox_class_is_valuetype, (const TrenoxClass* klass)) \
    X(int32_t, trenox_class_value_size, (TrenoxClass* klass, uint32_t* alignment)) \
    X(bool, trenox_class_is_blittable, (const TrenoxClass* klass)) \
    X(int, trenox_class_get_flags, (const TrenoxClass* klass)) \
    X(bool, trenox_class_is_abstract, (const TrenoxClass* klass)) \
    X(bool, trenox_class_is_interface, (const TrenoxClass* klass)) \
    X(int, trenox_class_array_element_size, (const TrenoxClass* klass)) \
    X(TrenoxClass*, trenox_class_from_type, (const TrenoxType* type)) \
    X(const TrenoxType*, trenox_class_get_type, (TrenoxClass* klass)) \
    X(uint32_t, trenox_class_get_type_token, (TrenoxClass* klass)) \
    X(bool, trenox_class_has_attribute, (TrenoxClass* klass, TrenoxClass* attributeClass)) \
    X(bool, trenox_class_has_references, (TrenoxClass* klass)) \
    X(bool, trenox_class_is_enum, (const TrenoxClass* klass)) \
    X(const TrenoxImage*, trenox_class_get_image, (TrenoxClass* klass)) \
    X(const char*, trenox_class_get_assemblyname, (const TrenoxClass* klass)) /* without ".dll" */ \
    X(int, trenox_class_get_rank, (const TrenoxClass* klass)) \
    X(uint32_t, trenox_class_get_data_size, (const TrenoxClass* klass)) \
    X(void*, trenox_class_get_static_field_data, (const TrenoxClass* klass)) \
    X(size_t, trenox_class_get_bitmap_size, (const TrenoxClass* klass)) \
    X(void, trenox_class_get_bitmap, (TrenoxClass* klass, size_t* bitmap)) \
    /* Statistics */ \
    X(bool, trenox_stats_dump_to_file, (const char* path)) \
    X(uint64_t, trenox_stats_get_value, (int statistic)) \
    /* Domains */ \
    X(TrenoxDomain*, trenox_domain_get, ()) \
    X(const TrenoxAssembly*, trenox_domain_assembly_open, (TrenoxDomain* domain, const char* name)) \
    X(const TrenoxAssembly**, trenox_domain_get_assemblies, (const TrenoxDomain* domain, size_t* count)) \
    /* Exceptions */ \
    X(void, trenox_raise_exception, (TrenoxObject* exception)) /* unwinds; does not return */ \
    X(TrenoxObject*, trenox_exception_from_name_msg, (const TrenoxImage* image, const char* nameSpace, const char* name, const char* message)) \
    X(TrenoxObject*, trenox_get_exception_argument_null, (const char* argument)) \
    X(void, trenox_format_exception, (const TrenoxObject* exception, char* message, int size)) \
    X(void, trenox_format_stack_trace, (const TrenoxObject* exception, char* output, int size)) \
    X(void, trenox_unhandled_exception, (TrenoxObject* exception)) \
    X(void, trenox_native_stack_trace, (const TrenoxObject* exception, uintptr_t** addresses, int* count, char** imageUuid, char** imageName)) \
    /* Fields. Values are copied; a reference field's value is the reference. */ \
    X(int, trenox_field_get_flags, (TrenoxField* field)) \
    X(const char*, trenox_field_get_name, (TrenoxField* field)) \
    X(TrenoxClass*, trenox_field_get_parent, (TrenoxField* field)) \
    X(size_t, trenox_field_get_offset, (TrenoxField* field)) \
    X(const TrenoxType*, trenox_field_get_type, (TrenoxField* field)) \
    X(void, trenox_field_get_value, (TrenoxObject* object, TrenoxField* field, void* value)) \
    X(TrenoxObject*, trenox_field_get_value_object, (TrenoxField* field, TrenoxObject* object)) /* boxed */ \
    X(bool, trenox_field_has_attribute, (TrenoxField* field, TrenoxClass* attributeClass)) \
    X(void, trenox_field_set_value, (TrenoxObject* object, TrenoxField* field, void* value)) \
    X(void, trenox_field_static_get_value, (TrenoxField* field, void* value)) \
    X(void, trenox_field_static_set_value, (TrenoxField* field, void* value)) \
    X(void, trenox_field_set_value_object, (TrenoxObject* object, TrenoxField* field, TrenoxObject* value)) \
    X(bool, trenox_field_is_literal, (TrenoxField* field)) \
    /* Collector. Mode 0 holds it off. */ \
    X(void, trenox_gc_collect, (int maxGeneration)) \
    X(int32_t, trenox_gc_collect_a_little, ()) /* 0 when nothing is left to do */ \
    X(void, trenox_gc_start_incremental_collection, ()) \
    X(void, trenox_gc_disable, ()) \
    X(void, trenox_gc_enable, ()) \
    X(bool, trenox_gc_is_disabled, ()) \
    X(void, trenox_gc_set_mode, (int mode)) \
    X(int64_t, trenox_gc_get_max_time_slice_ns, ()) \
    X(void, trenox_gc_set_max_time_slice_ns, (int64_t nanoseconds)) \
    X(bool, trenox_gc_is_incremental, ()) \
    X(int64_t, trenox_gc_get_used_size, ()) \
    X(int64_t, trenox_gc_get_heap_size, ()) \
    X(void, trenox_gc_wbarrier_set_field, (TrenoxObject* owner, void** field, void* value)) /* the owner may be null */ \
    X(bool, trenox_gc_has_strict_wbarriers, ()) \
    X(void, trenox_gc_set_external_allocation_tracker, (void (*tracker)(void* block, size_t size, int kind))) \
    X(void, trenox_gc_set_external_wbarrier_tracker, (void (*tracker)(void** field))) \
    X(void, trenox_gc_foreach_heap, (void (*function)(void* data, void* userData), void* userData)) \
    /* Stops the other attached threads, whatever locks they hold: malloc's may be one. Allocate no objects till the start. */ \
    X(void, trenox_stop_gc_world, ()) \
    X(void, trenox_start_gc_world, ()) \
    X(void*, trenox_gc_alloc_fixed, (size_t size)) \
    X(void, trenox_gc_free_fixed, (void* block)) \
    /* Handles that keep an object (strong) or watch it (weak). 0 is no handle. */ \
    X(uint32_t, trenox_gchandle_new, (TrenoxObject* object, bool pinned)) \
    X(uint32_t, trenox_gchandle_new_weakref, (TrenoxObject* object, bool trackResurrection)) \
    X(TrenoxObject*, trenox_gchandle_get_target, (uint32_t handle)) \
    X(void, trenox_gchandle_free, (uint32_t handle)) \
    X(void, trenox_gchandle_foreach_get_target, (void (*function)(void* object, void* userData), void* userData)) \
    /* Object layout */ \
    X(uint32_t, trenox_object_header_size, ()) \
    X(uint32_t, trenox_array_object_header_size, ()) \
    X(uint32_t, trenox_offset_of_array_length_in_array_object_header, ()) \
    X(uint32_t, trenox_offset_of_array_bounds_in_array_object_header, ()) \
    X(uint32_t, trenox_allocation_granularity, ()) \
    /* Liveness: which objects of a class can be reached. With the world stopped; a state belongs to one thread. */ \
    X(void*, trenox_quarn_liveness_allocate_struct, (TrenoxClass* filter, uint32_t expectedCount, TrenoxLivenessCallback callback, void* userData, TrenoxLivenessReallocate reallocate)) \
    X(void, trenox_quarn_liveness_calculation_from_root, (TrenoxObject* root, void* state)) \
    X(void, trenox_quarn_liveness_calculation_from_statics, (void* state)) \
    X(void, trenox_quarn_liveness_finalize, (void* state)) \
    X(void, trenox_quarn_liveness_free_struct, (void* state)) \
    /* Methods */ \
    X(const TrenoxType*, trenox_method_get_return_type, (const TrenoxMethod* method)) \
    X(TrenoxClass*, trenox_method_get_declaring_type, (const TrenoxMethod* method)) \
    X(const char*, trenox_method_get_name, (const TrenoxMethod* method)) \
    X(const TrenoxMethod*, trenox_method_get_from_reflection, (const TrenoxObject* methodObject)) \
    X(TrenoxObject*, trenox_method_get_object, (const TrenoxMethod* method, TrenoxClass* reflectedClass)) \
    X(bool, trenox_method_is_generic, (const TrenoxMethod* method)) \
    X(bool, trenox_method_is_inflated, (const TrenoxMethod* method)) \
    X(bool, trenox_method_is_instance, (const TrenoxMethod* method)) \
    X(uint32_t, trenox_method_get_param_count, (const TrenoxMethod* method)) \
    X(const TrenoxType*, trenox_method_get_param, (const TrenoxMethod* method, uint32_t index)) /* null past the end */ \
    X(TrenoxClass*, trenox_method_get_class, (const TrenoxMethod* method)) \
    X(bool, trenox_method_has_attribute, (const TrenoxMethod* method, TrenoxClass* attributeClass)) \
    X(uint32_t, trenox_method_get_flags, (const TrenoxMethod* method, uint32_t* implementationFlags)) \
    X(uint32_t, trenox_method_get_token, (const TrenoxMethod* method)) \
    X(const char*, trenox_method_get_param_name, (const TrenoxMethod* method, uint32_t index)) \
    /* Properties */ \
    X(uint32_t, trenox_property_get_flags, (TrenoxProperty* property)) \
    X(const TrenoxMethod*, trenox_property_get_get_method, (TrenoxProperty* property)) \
    X(const TrenoxMethod*, trenox_property_get_set_method, (TrenoxProperty* property)) \
    X(const char*, trenox_property_get_name, (TrenoxProperty* property)) \
    X(TrenoxClass*, trenox_property_get_parent, (TrenoxProperty* property)) \
    /* Objects */ \
    X(TrenoxClass*, trenox_object_get_class, (TrenoxObject* object)) \
    X(uint32_t, trenox_object_get_size, (TrenoxObject* object)) \
    X(const TrenoxMethod*, trenox_object_get_virtual_method, (TrenoxObject* object, const TrenoxMethod* method)) /* null when it has none */ \
    X(TrenoxObject*, trenox_object_new, (const TrenoxClass* klass)) /* zeroed; no constructor runs */ \
    X(void*, trenox_object_unbox, (TrenoxObject* object)) \
    X(TrenoxObject*, trenox_value_box, (TrenoxClass* klass, void* value)) \
    /* Monitors. Times in milliseconds. */ \
    X(void, trenox_monitor_enter, (TrenoxObject* object)) \
    X(bool, trenox_monitor_try_enter, (TrenoxObject* object, uint32_t timeout)) \
    X(void, trenox_monitor_exit, (TrenoxObject* object)) \
    X(void, trenox_monitor_pulse, (TrenoxObject* object)) \
    X(void, trenox_monitor_pulse_all, (TrenoxObject* object)) \
    X(void, trenox_monitor_wait, (TrenoxObject* object)) \
    X(bool, trenox_monitor_try_wait, (TrenoxObject* object, uint32_t timeout)) \
    /* Calls. An argument is the address of a value, a reference itself, or the address of an out parameter's slot. \
       The receiver of a value type's method is its data. Results are boxed. A thrown exception ends in the slot. */ \
    X(TrenoxObject*, trenox_runtime_invoke, (const TrenoxMethod* method, void* receiver, void** arguments, TrenoxObject** exception)) \
    X(TrenoxObject*, trenox_runtime_invoke_convert_args, (const TrenoxMethod* method, void* receiver, void** arguments, int count, TrenoxObject** exception)) \
    X(void, trenox_runtime_class_init, (TrenoxClass* klass)) \
    X(void, trenox_runtime_object_init, (TrenoxObject* object)) \
    X(void, trenox_runtime_object_init_exception, (TrenoxObject* object, TrenoxObject** exception)) \
    X(void, trenox_runtime_unhandled_exception_policy_set, (int policy)) \
    /* Strings */ \
    X(int32_t, trenox_string_length, (TrenoxString* string)) /* UTF-16 units */ \
    X(char16_t*, trenox_string_chars, (TrenoxString* string)) \
    X(TrenoxString*, trenox_string_new, (const char* utf8)) \
    X(TrenoxString*, trenox_string_new_len, (const char* utf8, uint32_t length)) \
    X(TrenoxString*, trenox_string_new_utf16, (const char16_t* text, int32_t length)) \
    X(TrenoxString*, trenox_string_new_wrapper, (const char* utf8)) \
    X(TrenoxString*, trenox_string_intern, (TrenoxString* string)) \
    X(TrenoxString*, trenox_string_is_interned, (TrenoxString* string)) \
    /* Threads. Only an attached thread may touch objects. */ \
    X(TrenoxThread*, trenox_thread_current, ()) /* null on a thread that nobody attached */ \
    X(TrenoxThread*, trenox_thread_attach, (TrenoxDomain* domain)) \
    X(void, trenox_thread_detach, (TrenoxThread* thread)) \
    X(TrenoxThread**, trenox_thread_get_all_attached_threads, (size_t* count)) \
    X(bool, trenox_is_vm_thread, (TrenoxThread* thread)) \
    /* Stack frames of script calls, the outermost first. Depth 0 is the outermost. */ \
    X(void, trenox_current_thread_walk_frame_stack, (TrenoxFrameCallback callback, void* userData)) \
    X(void, trenox_thread_walk_frame_stack, (TrenoxThread* thread, TrenoxFrameCallback callback, void* userData)) \
    X(bool, trenox_current_thread_get_top_frame, (TrenoxStackFrame* frame)) \
    X(bool, trenox_thread_get_top_frame, (TrenoxThread* thread, TrenoxStackFrame* frame)) \
    X(bool, trenox_current_thread_get_frame_at, (int32_t depth, TrenoxStackFrame* frame)) \
    X(bool, trenox_thread_get_frame_at, (TrenoxThread* thread, int32_t depth, TrenoxStackFrame* frame)) \
    X(int32_t, trenox_current_thread_get_stack_depth, ()) \
    X(int32_t, trenox_thread_get_stack_depth, (TrenoxThread* thread)) \
    X(void, trenox_override_stack_backtrace, (size_t (*backtrace)(void** frames, size_t capacity))) \
    /* Types */ \
    X(TrenoxObject*, trenox_type_get_object, (const TrenoxType* type)) \
    X(int, trenox_type_get_type, (const TrenoxType* type)) /* an ECMA-335 element type */ \
    X(TrenoxClass*, trenox_type_get_class_or_element_class, (const TrenoxType* type)) \
    X(char*, trenox_type_get_name, (const TrenoxType* type)) \
    X(bool, trenox_type_is_byref, (const TrenoxType* type)) \
    X(uint32_t, trenox_type_get_attrs, (const TrenoxType* type)) \
    X(bool, trenox_type_equals, (const TrenoxType* type, const TrenoxType* other)) \
    X(char*, trenox_type_get_assembly_qualified_name, (const TrenoxType* type)) \
    X(char*, trenox_type_get_reflection_name, (const TrenoxType* type)) \
    X(bool, trenox_type_is_static, (const TrenoxType* type)) \
    X(bool, trenox_type_is_pointer_type, (const TrenoxType* type)) \
    /* Images */ \
    X(const TrenoxAssembly*, trenox_image_get_assembly, (const TrenoxImage* image)) \
    X(const char*, trenox_image_get_name, (const TrenoxImage* image)) \
    X(const char*, trenox_image_get_filename, (const TrenoxImage* image)) \
    X(const TrenoxMethod*, trenox_image_get_entry_point, (const TrenoxImage* image)) \
    X(size_t, trenox_image_get_class_count, (const TrenoxImage* image)) \
    X(TrenoxClass*, trenox_image_get_class, (const TrenoxImage* image, size_t index)) \
    /* Memory snapshots */ \
    X(void*, trenox_capture_memory_snapshot, ()) \
    X(void, trenox_free_captured_memory_snapshot, (void* snapshot)) \
    /* Plug-ins and log */ \
    X(void, trenox_set_find_plugin_callback, (const char* (*findPlugin)(const char* name))) \
    X(void, trenox_register_log_callback, (void (*log)(const char* text))) \
    /* Debugger */ \
    X(void, trenox_debugger_set_agent_options, (const char* options)) \
    X(bool, trenox_is_debugger_attached, ()) \
    X(void, trenox_register_debugger_agent_transport, (void* transport)) \
    X(bool, trenox_debug_get_method_info, (const TrenoxMethod* method, void* info)) \
    /* TLS for scripts */ \
    X(void, trenox_quarn_install_quarntls_interface, (const void* interfaceTable, uintptr_t, uintptr_t)) \
    /* Attributes. Null stands for none, here and as an argument. */ \
    X(TrenoxAttributes*, trenox_custom_attrs_from_class, (TrenoxClass* klass)) \
    X(TrenoxAttributes*, trenox_custom_attrs_from_method, (const TrenoxMethod* method)) \
    X(TrenoxAttributes*, trenox_custom_attrs_from_field, (const TrenoxField* field)) \
    X(TrenoxObject*, trenox_custom_attrs_get_attr, (TrenoxAttributes* attributes, TrenoxClass* attributeClass)) \
    X(bool, trenox_custom_attrs_has_attr, (TrenoxAttributes* attributes, TrenoxClass* attributeClass)) \
    X(TrenoxArray*, trenox_custom_attrs_construct, (TrenoxAttributes* attributes, TrenoxObject** exception)) \
    X(void, trenox_custom_attrs_free, (TrenoxAttributes* attributes)) \
    /* One word of the player's in every class record, read and written at this offset */ \
    X(void, trenox_class_set_userdata, (TrenoxClass* klass, void* userData)) \
    X(int, trenox_class_get_userdata_offset, ()) \
    /* Hooks of other platforms */ \
    X(void, trenox_set_default_thread_affinity, (int64_t affinityMask)) \
    X(void, trenox_quarn_set_android_network_up_state_func, (uint8_t (*isNetworkUp)(const char* interfaceName)))
// clang-format on
