/*
 * Gives the player a C interface to the script runtime. trenox_init() comes first, as it starts
 * the collector and sets up the classes that the other functions rest on; trenox_shutdown() runs
 * the finalizers at the end. Queries read straight from the records of images, classes, fields and
 * methods. Methods of scripts are called through trenox_runtime_invoke(), where an exception lands
 * in the caller's slot or, without a slot, goes on as a C++ exception. Blocks and texts for the
 * caller come from one set of memory callbacks, s_Memory.
 */
#include "Host/ScriptingRuntime/Exports.h"
#include "Host/ScriptingRuntime/Class.h"
#include "Host/ScriptingRuntime/Collector.h"
#include "Host/ScriptingRuntime/Exception.h"
#include "Host/ScriptingRuntime/ExternalCall.h"
#include "Host/ScriptingRuntime/Faults.h"
#include "Host/ScriptingRuntime/InternalCall.h"
#include "Host/ScriptingRuntime/System.h"
#include "Host/ScriptingRuntime/Thread.h"

#include <cstdlib>
#include <cstring>

using namespace Scripting;

// The functions of TRENOX_API that the player calls, in its order. Exceptions of scripts may pass through all of them.

namespace
{

// The C library serves until the player sets its own callbacks. aligned_alloc() takes the
// alignment first and the callback takes the size first, so a lambda swaps them.
TrenoxMemoryCallbacks s_Memory = {
    malloc,  [](size_t size, size_t alignment) { return aligned_alloc(alignment, size); }, free, free, calloc,
    realloc, [](void* block, size_t size, size_t) { return realloc(block, size); }};

// Only its address matters: it is the handle that trenox_domain_get() gives out, and nothing is
// stored in it.
struct
{
} s_Domain; // there is only one

// Returns a copy that ends in a zero and comes from the callbacks that trenox_free() uses, or null
// if they have no memory. "Lamp" takes five bytes: copy() returns 4, which is where the zero goes.
char* NewText(std::string_view text)
{
    auto* copy = static_cast<char*>(s_Memory.allocate(text.size() + 1));
    if (copy)
        copy[text.copy(copy, text.size())] = 0;
    return copy;
}

/// Steps through a vector of pointers. The iterator is the place after the element returned last.
template <class T>
T* Next(const std::vector<T*>& list, void** iterator)
{
    // A null iterator starts at the first element. With three elements, three calls return one
    // each and the fourth returns null, as does any later one. The iterator is a bare address into
    // the vector, so the list must not grow between the calls.
    T* const* place = *iterator ? static_cast<T* const*>(*iterator) : list.data();
    if (place == list.data() + list.size())
        return nullptr;
    *iterator = const_cast<T**>(place + 1);
    return *place;
}

std::string NameOf(const TrenoxType* type)
{
    return type->klass->FullName() + (type->byReference ? "&" : "");
}

// No attributes are told as null, which the trenox_custom_attrs functions below accept. Otherwise
// the caller gets the record itself, not a copy.
TrenoxAttributes* NotEmpty(const TrenoxAttributes& attributes)
{
    return attributes.list.empty() ? nullptr : const_cast<TrenoxAttributes*>(&attributes);
}

/// Runs the function and keeps what it throws in the slot. Without a slot the exception goes on to the caller.
template <class F>
auto Catch(TrenoxObject** exception, F function) -> decltype(function())
{
    // Nothing is caught here, so the exception passes through the exported function to whoever
    // called it.
    if (!exception)
        return function();
    try
    {
        return function();
    }
    catch (...)
    {
        *exception = CurrentException();
    }
    // After an exception the result is an empty value, such as a null pointer. The slot is written
    // only in that case, so a caller that tests it must clear it before the call.
    return decltype(function())();
}

} // namespace

// --- Set-up and internal calls ---

int trenox_init(const char*)
{
    // The fault handlers come last: they answer a fault with a script exception, and to make one
    // takes the collector and the classes.
    Collector::Start();
    AttachMainThread();
    ResolveClasses();
    AddMissingClasses();
    ThrowOnFaults();
    return 1;
}

void trenox_shutdown()
{
    // Threads of scripts are shut out before the finalizers run, so that they do not use the
    // engine while it is given back.
    EngineVisit::CloseEngineForGood();
    Collector::FinalizeAll(); // they give back what the player holds for scripts
}

// The player makes these calls during set-up, but no setting of theirs has a meaning here.
void trenox_set_config_dir(const char*) {}
void trenox_set_data_dir(const char*) {}
void trenox_set_commandline_arguments(int, const char* const[], const char*) {}
void trenox_set_config(const char*) {}

void trenox_set_memory_callbacks(TrenoxMemoryCallbacks* callbacks)
{
    // The table is copied, so the caller's need not last. It should be set before any block is
    // given out, because trenox_free() uses the callbacks of the moment, not those that allocated
    // the block.
    s_Memory = *callbacks;
}

TrenoxImage* trenox_get_corlib()
{
    return GetCoreLibrary();
}

void trenox_add_internal_call(const char* name, TrenoxInternalCall method)
{
    AddInternalCall(name, method);
}

TrenoxInternalCall trenox_resolve_icall(const char* name)
{
    return FindInternalCall(name);
}

void* trenox_alloc(size_t size)
{
    return s_Memory.allocate(size);
}

void trenox_free(void* block)
{
    s_Memory.free(block);
}

// --- Arrays ---

TrenoxClass* trenox_array_class_get(TrenoxClass* elementClass, uint32_t rank)
{
    return GetArrayClass(elementClass, rank);
}

uint32_t trenox_array_length(TrenoxArray* array)
{
    return array->Length();
}

TrenoxArray* trenox_array_new(TrenoxClass* elementClass, uintptr_t length)
{
    return NewArray(GetArrayClass(elementClass, 1), length);
}

TrenoxArray* trenox_array_new_full(TrenoxClass* arrayClass, uintptr_t* lengths, uintptr_t*)
{
    // The lengths are passed on as they are, and the last parameter is ignored.
    return NewArray(arrayClass, lengths);
}

int trenox_array_element_size(const TrenoxClass* arrayClass)
{
    // This wants the class of the array and looks at its element.
    // trenox_class_array_element_size() wants the class of the element itself.
    return arrayClass->element->SizeAsElement();
}

// --- Assemblies, domains, images ---

TrenoxDomain* trenox_domain_get()
{
    return reinterpret_cast<TrenoxDomain*>(&s_Domain);
}

const TrenoxAssembly* trenox_domain_assembly_open(TrenoxDomain*, const char* name)
{
    // All classes of the engine's main assembly live in its modules.
    TrenoxImage* image = name == std::string_view("QuarnEngine.dll") ? FindOrAddImage(name) : FindImage(name);
    // The assembly is a part of its image, so it lives as long as that, and its image pointer
    // leads back. An unknown name gives null.
    return image ? &image->assembly : nullptr;
}

TrenoxImage* trenox_assembly_get_image(const TrenoxAssembly* assembly)
{
    return assembly->image;
}

size_t trenox_image_get_class_count(const TrenoxImage* image)
{
    return image->classes.size();
}

TrenoxClass* trenox_image_get_class(const TrenoxImage* image, size_t index)
{
    // An index past the end gives null, so a caller may also count up until nothing comes.
    return index < image->classes.size() ? image->classes[index] : nullptr;
}

// --- Classes ---

const TrenoxType* trenox_class_enum_basetype(TrenoxClass* klass)
{
    // The element of an enum's class is its underlying integer type. Other classes give null, even
    // if they have an element, as arrays do.
    return klass->isEnum ? &klass->element->type : nullptr;
}

bool trenox_class_is_generic(const TrenoxClass* klass)
{
    return klass->isGeneric;
}

bool trenox_class_is_inflated(const TrenoxClass* klass)
{
    return klass->isInflated;
}

bool trenox_class_is_subclass_of(TrenoxClass* klass, TrenoxClass* parent, bool checkInterfaces)
{
    return klass && parent && klass->DerivesFrom(parent, checkInterfaces);
}

bool trenox_class_has_parent(TrenoxClass* klass, TrenoxClass* parent)
{
    // Unlike trenox_class_is_subclass_of(), this never counts interfaces as parents.
    return klass && parent && klass->DerivesFrom(parent, false);
}

TrenoxClass* trenox_class_from_name(const TrenoxImage* image, const char* nameSpace, const char* name)
{
    return FindClass(image, nameSpace, name);
}

TrenoxClass* trenox_class_from_system_type(TrenoxObject* typeObject)
{
    // The cast is not checked: the object must be a System.Type and not null.
    return static_cast<System::Type*>(typeObject)->type->klass;
}

TrenoxField* trenox_class_get_fields(TrenoxClass* klass, void** iterator)
{
    return Next(klass->fields, iterator);
}

TrenoxClass* trenox_class_get_nested_types(TrenoxClass* klass, void** iterator)
{
    return Next(klass->nested, iterator);
}

TrenoxField* trenox_class_get_field_from_name(TrenoxClass* klass, const char* name)
{
    return FindField(klass, name);
}

const TrenoxMethod* trenox_class_get_methods(TrenoxClass* klass, void** iterator)
{
    return Next(klass->methods, iterator);
}

const TrenoxMethod* trenox_class_get_method_from_name(TrenoxClass* klass, const char* name, int parameterCount)
{
    return FindMethod(klass, name, parameterCount);
}

const char* trenox_class_get_name(TrenoxClass* klass)
{
    return klass->name;
}

const char* trenox_class_get_namespace(TrenoxClass* klass)
{
    return klass->nameSpace;
}

TrenoxClass* trenox_class_get_parent(TrenoxClass* klass)
{
    return klass->parent;
}

TrenoxClass* trenox_class_get_declaring_type(TrenoxClass* klass)
{
    return klass->declaring;
}

int32_t trenox_class_instance_size(TrenoxClass* klass)
{
    return klass->instanceSize;
}

bool trenox_class_is_valuetype(const TrenoxClass* klass)
{
    return klass->isValueType;
}

bool trenox_class_is_blittable(const TrenoxClass* klass)
{
    // Booleans and characters change their form on the way to native code.
    if (!klass->isValueType || klass->hasReferences || klass->type.code == kElementBoolean ||
        klass->type.code == kElementChar)
        return false;
    for (const TrenoxField* field : klass->fields)
    {
        // Static fields do not lie in the value and are skipped. Nested values are checked in
        // turn: a struct of two floats passes, but one that holds a struct with a Boolean fails.
        if (!field->IsStatic() && !trenox_class_is_blittable(field->type->klass))
            return false;
    }
    return true;
}

int trenox_class_get_flags(const TrenoxClass* klass)
{
    return klass->flags;
}

bool trenox_class_is_abstract(const TrenoxClass* klass)
{
    return klass->flags & kClassAbstract;
}

bool trenox_class_is_interface(const TrenoxClass* klass)
{
    return klass->IsInterface();
}

int trenox_class_array_element_size(const TrenoxClass* klass)
{
    return klass->SizeAsElement();
}

TrenoxClass* trenox_class_from_type(const TrenoxType* type)
{
    return type->klass;
}

const TrenoxType* trenox_class_get_type(TrenoxClass* klass)
{
    return &klass->type;
}

bool trenox_class_has_attribute(TrenoxClass* klass, TrenoxClass* attributeClass)
{
    return klass->attributes.Has(attributeClass);
}

bool trenox_class_is_enum(const TrenoxClass* klass)
{
    return klass->isEnum;
}

const TrenoxImage* trenox_class_get_image(TrenoxClass* klass)
{
    return klass->image;
}

const char* trenox_class_get_assemblyname(const TrenoxClass* klass)
{
    // The text belongs to the image. The caller must not free it, unlike the names that the
    // trenox_type functions return.
    return klass->image->nameWithoutExtension.c_str();
}

int trenox_class_get_rank(const TrenoxClass* klass)
{
    return klass->rank;
}

void trenox_class_set_userdata(TrenoxClass* klass, void* userData)
{
    klass->userData = userData;
}

int trenox_class_get_userdata_offset()
{
    // With the offset the player can read the pointer that trenox_class_set_userdata() stores
    // straight from the class, without a call.
    return offsetof(TrenoxClass, userData);
}

// --- Exceptions ---

void trenox_raise_exception(TrenoxObject* exception)
{
    // This does not return: it throws a C++ exception through the player's frames. A null becomes
    // a NullReferenceException.
    Throw(static_cast<System::Exception*>(exception));
}

TrenoxObject* trenox_exception_from_name_msg(const TrenoxImage* image, const char* nameSpace, const char* name,
                                             const char* message)
{
    TrenoxClass* klass = image ? FindClass(image, nameSpace, name) : nullptr;
    // A class that is unknown, or that is no exception, is replaced by System.Exception. The cast
    // below relies on this.
    if (!klass || !klass->DerivesFrom(ClassOf<System::Exception>()))
        klass = ClassOf<System::Exception>();
    auto* exception = static_cast<System::Exception*>(NewObject(klass));
    Construct(exception);
    // The message is set after the constructor has run, so that it wins over one that the
    // constructor sets. A null gives an empty message.
    exception->message = System::String::New(message ? message : "");
    return exception;
}

TrenoxObject* trenox_get_exception_argument_null(const char* argument)
{
    return New<System::ArgumentNullException>(argument);
}

// No native addresses are kept with an exception. The count is zero and the pointers are null, so
// the caller finds nothing to read or to free.
void trenox_native_stack_trace(const TrenoxObject*, uintptr_t** addresses, int* count, char** imageUuid,
                               char** imageName)
{
    *addresses = nullptr;
    *count = 0;
    *imageUuid = *imageName = nullptr;
}

// --- Fields ---

int trenox_field_get_flags(TrenoxField* field)
{
    return field->flags;
}

const char* trenox_field_get_name(TrenoxField* field)
{
    return field->name;
}

TrenoxClass* trenox_field_get_parent(TrenoxField* field)
{
    return field->klass;
}

size_t trenox_field_get_offset(TrenoxField* field)
{
    return field->offset;
}

const TrenoxType* trenox_field_get_type(TrenoxField* field)
{
    return field->type;
}

void trenox_field_get_value(TrenoxObject* object, TrenoxField* field, void* value)
{
    // The offset of a static field is its full address, so it is added to null and the object is
    // not looked at. For other fields it counts from the start of the object, header included.
    char* owner = field->IsStatic() ? nullptr : reinterpret_cast<char*>(object);
    // The buffer must have room for the field as it would lie in an array: the whole value for a
    // value type, a pointer for a reference.
    memcpy(value, owner + field->offset, field->type->klass->SizeAsElement());
}

bool trenox_field_has_attribute(TrenoxField* field, TrenoxClass* attributeClass)
{
    return field->attributes.Has(attributeClass);
}

// --- Collector ---

void trenox_gc_collect(int)
{
    Collector::Collect();
}

// Collections are not split into steps, so nothing is done here, and zero says that no work is
// left.
int32_t trenox_gc_collect_a_little()
{
    return 0;
}

void trenox_gc_start_incremental_collection() {}

void trenox_gc_set_mode(int mode)
{
    Collector::SetMode(mode);
}

// Three milliseconds. The value is only kept for the player to read back, as no collection here is
// incremental.
static int64_t s_TimeSlice = 3'000'000;

int64_t trenox_gc_get_max_time_slice_ns()
{
    return s_TimeSlice;
}

void trenox_gc_set_max_time_slice_ns(int64_t nanoseconds)
{
    s_TimeSlice = nanoseconds;
}

bool trenox_gc_is_incremental()
{
    return false;
}

int64_t trenox_gc_get_used_size()
{
    return Collector::GetUsedSize();
}

int64_t trenox_gc_get_heap_size()
{
    return Collector::GetHeapSize();
}

// The plain store is the whole barrier, and the object that owns the field is not needed for it.
void trenox_gc_wbarrier_set_field(TrenoxObject*, void** field, void* value)
{
    *field = value;
}

void trenox_stop_gc_world()
{
    Collector::StopWorld();
}

void trenox_start_gc_world()
{
    Collector::StartWorld();
}

// The flag makes no difference: the handle is the same either way. It keeps the object alive until
// trenox_gchandle_free().
uint32_t trenox_gchandle_new(TrenoxObject* object, bool)
{
    return Collector::NewHandle(object);
}

uint32_t trenox_gchandle_new_weakref(TrenoxObject* object, bool trackResurrection)
{
    return Collector::NewWeakHandle(object, trackResurrection);
}

TrenoxObject* trenox_gchandle_get_target(uint32_t handle)
{
    // Zero stands for no handle. It gives null here and is ignored when freed, so callers need not
    // test for it.
    return handle ? Collector::GetTarget(handle) : nullptr;
}

void trenox_gchandle_free(uint32_t handle)
{
    if (handle)
        Collector::FreeHandle(handle);
}

// --- Methods ---

const TrenoxType* trenox_method_get_return_type(const TrenoxMethod* method)
{
    return method->result;
}

const char* trenox_method_get_name(const TrenoxMethod* method)
{
    return method->name;
}

const TrenoxMethod* trenox_method_get_from_reflection(const TrenoxObject* methodObject)
{
    return static_cast<const System::MethodInfo*>(methodObject)->method;
}

TrenoxObject* trenox_method_get_object(const TrenoxMethod* method, TrenoxClass*)
{
    // Each call makes a new object, so two of them for the same method are not the same reference.
    return New<System::MethodInfo>(method);
}

// Methods are never reported as generic or inflated, though classes may be.
bool trenox_method_is_generic(const TrenoxMethod*)
{
    return false;
}

bool trenox_method_is_inflated(const TrenoxMethod*)
{
    return false;
}

bool trenox_method_is_instance(const TrenoxMethod* method)
{
    return !method->IsStatic();
}

uint32_t trenox_method_get_param_count(const TrenoxMethod* method)
{
    return method->parameters.size();
}

const TrenoxType* trenox_method_get_param(const TrenoxMethod* method, uint32_t index)
{
    return index < method->parameters.size() ? method->parameters[index] : nullptr;
}

TrenoxClass* trenox_method_get_class(const TrenoxMethod* method)
{
    return method->klass;
}

bool trenox_method_has_attribute(const TrenoxMethod* method, TrenoxClass* attributeClass)
{
    return method->attributes.Has(attributeClass);
}

// --- Objects ---

TrenoxClass* trenox_object_get_class(TrenoxObject* object)
{
    return object->GetClass();
}

const TrenoxMethod* trenox_object_get_virtual_method(TrenoxObject* object, const TrenoxMethod* method)
{
    // The search starts at the object's own class, so an override is found even if the method
    // given is the one of a base class. A null object or method gives null.
    return object && method ? FindImplementation(object->GetClass(), method) : nullptr;
}

TrenoxObject* trenox_object_new(const TrenoxClass* klass)
{
    // The constructor does not run here. trenox_runtime_object_init_exception() does that as a
    // second step.
    return NewObject(klass);
}

void* trenox_object_unbox(TrenoxObject* object)
{
    // The value lies right behind the object header. This holds only for boxed values, and the
    // pointer is good only as long as the box lives.
    return object + 1;
}

TrenoxObject* trenox_value_box(TrenoxClass* klass, void* value)
{
    return Box(klass, value);
}

// --- Calls ---

TrenoxObject* trenox_runtime_invoke(const TrenoxMethod* method, void* receiver, void** arguments,
                                    TrenoxObject** exception)
{
    // This stands first and so goes last: while the game quits, the engine stays open until the
    // frame is gone and an exception has been turned into an object.
    const EngineVisit::ScriptOfMainThread script;
    CallFrame frame(method);
    return Catch(exception,
                 [=]() -> TrenoxObject*
                 {
                     // The test stands inside Catch(), so that this exception lands in the slot
                     // like one of the script. Static methods do without a receiver.
                     if (!receiver && !method->IsStatic()) [[unlikely]]
                         Throw<System::NullReferenceException>("The method needs an object.");
                     const TrenoxClass* resultClass = method->result->klass;
                     // Void counts as a value type too, but has nothing to box.
                     bool returnsValue = resultClass->isValueType && method->result->code != kElementVoid;
                     TrenoxObject* box = returnsValue ? NewObject(resultClass) : nullptr;
                     TrenoxObject* result = box;
                     // The method writes its result through the last argument. For an int32_t that
                     // is the place behind the header of the new box; for a string it is the
                     // variable result, which takes the pointer. A void method leaves result null.
                     // Without an invoke function nothing is called, and the caller gets the
                     // untouched box or null.
                     if (method->invoke) [[likely]]
                         method->invoke(*method, receiver, arguments, box ? static_cast<void*>(box + 1) : &result);
                     return result;
                 });
}

TrenoxObject* trenox_runtime_invoke_convert_args(const TrenoxMethod* method, void* receiver, void** arguments, int,
                                                 TrenoxObject** exception)
{
    // Nothing is converted in spite of the name: the arguments must already have the form that
    // trenox_runtime_invoke() takes. Their number is ignored.
    return trenox_runtime_invoke(method, receiver, arguments, exception);
}

void trenox_runtime_object_init_exception(TrenoxObject* object, TrenoxObject** exception)
{
    Catch(exception, [=] { Construct(object); });
}

void trenox_runtime_unhandled_exception_policy_set(int) {}

// --- Strings ---

int32_t trenox_string_length(TrenoxString* string)
{
    return string->Length();
}

char16_t* trenox_string_chars(TrenoxString* string)
{
    // These are the string's own characters, not a copy. Writing to them changes the string for
    // everyone who holds it.
    return const_cast<char16_t*>(string->Characters());
}

TrenoxString* trenox_string_new_len(const char* utf8, uint32_t length)
{
    // The length counts bytes of UTF-8, not characters, and the text needs no zero at its end.
    // trenox_string_new_wrapper() does need one.
    return System::String::New(std::string_view(utf8, length));
}

TrenoxString* trenox_string_new_wrapper(const char* utf8)
{
    return System::String::New(utf8);
}

// --- Types ---

TrenoxObject* trenox_type_get_object(const TrenoxType* type)
{
    return System::Type::Get(type);
}

int trenox_type_get_type(const TrenoxType* type)
{
    return type->code;
}

TrenoxClass* trenox_type_get_class_or_element_class(const TrenoxType* type)
{
    // Only arrays have a rank other than zero: Lamp[] gives Lamp, and Lamp gives itself. An enum
    // has an element too, but its rank is zero, so it stays itself.
    return type->klass->rank ? type->klass->element : type->klass;
}

char* trenox_type_get_name(const TrenoxType* type)
{
    // The caller owns the text and gives it back with trenox_free(). A type passed by reference
    // ends in "&", as in "Game.Lamp&".
    return NewText(NameOf(type));
}

bool trenox_type_equals(const TrenoxType* type, const TrenoxType* other)
{
    return type == other; // there is one record of each
}

char* trenox_type_get_assembly_qualified_name(const TrenoxType* type)
{
    return NewText(NameOf(type) + ", " + type->klass->image->nameWithoutExtension +
                   ", Version=0.0.0.0, Culture=neutral, PublicKeyToken=null");
}

bool trenox_type_is_byref(const TrenoxType* type)
{
    return type->byReference;
}

uint32_t trenox_type_get_attrs(const TrenoxType*)
{
    return 0;
}

// --- Attributes ---

TrenoxAttributes* trenox_custom_attrs_from_class(TrenoxClass* klass)
{
    return NotEmpty(klass->attributes);
}

TrenoxAttributes* trenox_custom_attrs_from_method(const TrenoxMethod* method)
{
    return NotEmpty(method->attributes);
}

bool trenox_custom_attrs_has_attr(TrenoxAttributes* attributes, TrenoxClass* attributeClass)
{
    return attributes && attributes->Has(attributeClass);
}

TrenoxObject* trenox_custom_attrs_get_attr(TrenoxAttributes* attributes, TrenoxClass* attributeClass)
{
    if (!attributes)
        return nullptr;
    for (const AttributeRecord& attribute : attributes->list)
    {
        // The first match in the order of the list wins, and only that one is made. Asking for a
        // base class finds attributes of the classes derived from it.
        if (attribute.type()->klass->DerivesFrom(attributeClass))
            return attribute.make();
    }
    return nullptr;
}

TrenoxArray* trenox_custom_attrs_construct(TrenoxAttributes* attributes, TrenoxObject** exception)
{
    return Catch(exception,
                 [=]
                 {
                     // Null attributes give an empty array rather than null, and the loop then
                     // never touches the pointer. If making one of them throws, the slot gets the
                     // exception and the caller gets null instead of a half-filled array.
                     auto* objects = System::Array<System::Object*>::New(attributes ? attributes->list.size() : 0);
                     for (size_t i = 0; i < objects->Length(); ++i)
                         (*objects)[i] = attributes->list[i].make();
                     return static_cast<TrenoxArray*>(objects);
                 });
}

void trenox_custom_attrs_free(TrenoxAttributes*) {} // they belong to the class

// --- Plug-ins, debugger, TLS ---

void trenox_set_find_plugin_callback(const char* (*findPlugin)(const char*))
{
    // This should come before scripts call a plug-in: an ExternalCall keeps the address it has
    // found and does not ask again.
    SetFindPlugin(findPlugin);
}
// These calls are accepted and have no effect.
void trenox_debugger_set_agent_options(const char*) {}
void trenox_quarn_install_quarntls_interface(const void*, uintptr_t, uintptr_t) {}
