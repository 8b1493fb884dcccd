#pragma once

#include "Host/ScriptingRuntime/TrenoxApi.h"

#include <atomic>
#include <cstddef>
#include <functional>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

/// The runtime's records of classes, fields, methods and types. Scripts declare classes through Class<T> (Class.h);
/// these records are what a declaration leaves behind and what the exported functions answer from.
///
/// Records live as long as the process. ResolveClasses() completes them, which every lookup by name calls first. They
/// aren't changed after that.

namespace Scripting
{

enum ElementType : uint8_t // the element types of ECMA-335
{
    kElementVoid = 0x01,
    kElementBoolean = 0x02,
    kElementChar = 0x03,
    kElementInt8 = 0x04,
    kElementUInt8 = 0x05,
    kElementInt16 = 0x06,
    kElementUInt16 = 0x07,
    kElementInt32 = 0x08,
    kElementUInt32 = 0x09,
    kElementInt64 = 0x0a,
    kElementUInt64 = 0x0b,
    kElementFloat = 0x0c,
    kElementDouble = 0x0d,
    kElementString = 0x0e,
    kElementValueType = 0x11,
    kElementClass = 0x12,
    kElementArray = 0x14,
    kElementGenericInstance = 0x15,
    kElementNativeInt = 0x18,
    kElementObject = 0x1c,
    kElementVectorArray = 0x1d,
};

enum ClassFlags : uint32_t // the type attributes of ECMA-335
{
    kClassPublic = 0x1,
    kClassNestedPublic = 0x2,
    kClassInterface = 0x20,
    kClassAbstract = 0x80,
    kClassSealed = 0x100,
    kClassSerializable = 0x2000,
};

enum MemberFlags : uint32_t // the field and method attributes of ECMA-335, as far as both share them
{
    kPrivate = 0x1,
    kProtected = 0x4,
    kPublic = 0x6,
    kAccessMask = 0x7,
    kStatic = 0x10,
    kReadOnly = 0x20,      ///< for fields
    kVirtual = 0x40,       ///< for methods
    kNotSerialized = 0x80, ///< for fields
    kAbstract = 0x400,     ///< for methods
};

constexpr size_t kObjectHeaderSize = 16;
constexpr size_t kArrayHeaderSize = 32;

/// Returns a type once all classes are known. A declaration may name classes that are declared elsewhere.
using TypeGetter = const TrenoxType* (*)();

/// Runs a method: arguments as in trenox_runtime_invoke; the result, a value or a reference, goes to `result`.
using Invoker = void (*)(const TrenoxMethod& method, void* receiver, void** arguments, void* result);

struct AttributeRecord
{
    TypeGetter type;
    std::function<TrenoxObject*()> make;
};

} // namespace Scripting

struct TrenoxAttributes
{
    std::vector<Scripting::AttributeRecord> list;

    bool Has(const TrenoxClass* attributeClass) const;
};

struct TrenoxType
{
    TrenoxClass* klass = nullptr;
    Scripting::ElementType code = Scripting::kElementClass;
    bool byReference = false;
    std::atomic<TrenoxObject*> object = nullptr; ///< its System.Type, made on first use
};

struct TrenoxField
{
    const char* name;
    const TrenoxType* type;
    TrenoxClass* klass;
    size_t offset; ///< from the start of the object, with its header. For a static field, this is its address.
    uint32_t flags;
    Scripting::TypeGetter typeGetter;
    TrenoxAttributes attributes;

    bool IsStatic() const { return flags & Scripting::kStatic; }
};
static_assert(offsetof(TrenoxField, offset) == 24, "the player reads this word itself");

struct TrenoxMethod
{
    const char* name;
    TrenoxClass* klass;
    const TrenoxType* result;
    std::vector<const TrenoxType*> parameters;
    uint32_t flags;
    Scripting::Invoker invoke; ///< null for a method without a body, which does nothing and returns null
    void* function;            ///< what `invoke` runs

    Scripting::TypeGetter resultGetter;
    std::vector<Scripting::TypeGetter> parameterGetters;
    TrenoxAttributes attributes;

    bool IsStatic() const { return flags & Scripting::kStatic; }
};

struct TrenoxClass
{
    void* userData = nullptr; ///< belongs to the player

    const char* name = "";
    const char* nameSpace = "";
    TrenoxImage* image = nullptr;
    TrenoxClass* parent = nullptr;
    TrenoxClass* declaring = nullptr;
    TrenoxClass* element = nullptr; ///< the class of an array's elements, or of the numbers behind an enumeration
    uint32_t flags = Scripting::kClassPublic;
    uint32_t rank = 0;
    uint32_t instanceSize = 0; ///< with the header
    bool isValueType = false;
    bool isEnum = false;
    bool isGeneric = false;       ///< an open generic class, which has no instances
    bool isInflated = false;      ///< a generic class with its arguments
    bool hasReferences = false;   ///< some field, own or inherited, holds a reference
    bool constructAtBirth = true; ///< see `construct`

    TrenoxType type{this}; // others refer to it before the class is resolved
    TrenoxType byReferenceType{this, Scripting::kElementClass, true};

    std::vector<TrenoxClass*> interfaces;
    TrenoxClass* baseInterface = nullptr; ///< the interface that is a base of the C++ type
    std::vector<TrenoxClass*> nested;
    std::vector<TrenoxField*> fields;
    std::vector<TrenoxMethod*> methods;
    TrenoxAttributes attributes;

    /// Runs the C++ constructor over zeroed memory. Classes without a C++ type have their parent's.
    /// The player makes objects without running their constructor, which it may ask for later. A class whose
    /// constructor does nothing has it run at birth all the same, so that virtual functions work.
    void (*construct)(TrenoxObject*) = nullptr;
    void (*finalize)(TrenoxObject*) = nullptr;                       ///< null when there is nothing to clean up
    const std::function<void(TrenoxObject*)>* constructor = nullptr; ///< for classes without a C++ type

    Scripting::TypeGetter parentGetter = nullptr;
    Scripting::TypeGetter elementGetter = nullptr;
    std::vector<Scripting::TypeGetter> interfaceGetters;
    void (*declareMessages)(TrenoxClass&) = nullptr; ///< adds what the declaration may leave out
    const char* assembly = nullptr;                  ///< null for that of the scripts
    enum State : uint8_t
    {
        kDeclared,
        kLayingOut,
        kComplete
    } state = kDeclared;

    std::atomic<TrenoxClass*> arrays[4] = {}; ///< array classes of this element class, by rank - 1

    /// The method that stands for an inherited one in this class. It is noted when somebody asks for it. Entries are
    /// only added.
    struct Implementation
    {
        const TrenoxMethod* method;
        const TrenoxMethod* implementation;
        const Implementation* next;
    };
    std::atomic<const Implementation*> implementations = nullptr;

    /// Returns true for the class itself, its ancestors and, if asked, the interfaces of all of them.
    bool DerivesFrom(const TrenoxClass* ancestor, bool interfaces = true) const;
    uint32_t DataSize() const { return instanceSize - Scripting::kObjectHeaderSize; }
    uint32_t SizeAsElement() const { return isValueType ? DataSize() : sizeof(void*); }
    bool IsInterface() const { return flags & Scripting::kClassInterface; }

    /// Returns a name such as "Namespace.Outer+Inner", as texts for people and assembly-qualified names have it.
    std::string FullName() const;
};

struct TrenoxAssembly
{
    TrenoxImage* image;
};

struct TrenoxImage
{
    std::string name; ///< "QuarnEngine.CoreModule.dll"
    std::string nameWithoutExtension;
    std::vector<TrenoxClass*> classes; ///< in the order of their declaration, nested ones included
    TrenoxAssembly assembly;
};

namespace Scripting
{

/// Adds a declared class. Its record may still be filled until the next ResolveClasses().
void AddClass(TrenoxClass* klass, std::string_view name, const char* assembly);

/// Completes every class declared so far: images, parents, types of members, layouts.
void ResolveClasses();

/// Finds an image by its name, with or without ".dll". Returns null if no class was declared for it and it was never
/// added.
TrenoxImage* FindImage(std::string_view name);
TrenoxImage* FindOrAddImage(std::string_view name);
std::vector<TrenoxImage*> GetImages();
TrenoxImage* GetCoreLibrary();

/// Finds a class, unless it is nested. Nested classes are found through their declaring class.
TrenoxClass* FindClass(const TrenoxImage* image, std::string_view nameSpace, std::string_view name);

/// Finds a class by its name in declarations, such as "Namespace.Outer/Inner".
TrenoxClass* FindClassByPath(const TrenoxImage* image, std::string_view path);

/// Returns null for a rank that no array can have.
TrenoxClass* GetArrayClass(TrenoxClass* element, uint32_t rank);

/// Returns null if the class and its ancestors have no such member. A count of -1 takes any number of parameters.
TrenoxField* FindField(TrenoxClass* klass, std::string_view name);
const TrenoxMethod* FindMethod(const TrenoxClass* klass, std::string_view name, int parameterCount = -1);

/// Returns the method that runs if `method` is called on an object of the class, or null if it has none.
const TrenoxMethod* FindImplementation(TrenoxClass* klass, const TrenoxMethod* method);

/// Returns a copy that lives as long as the process.
const char* KeepText(std::string_view text);

[[noreturn]] void FailUndeclared(const char* typeName);

/// The class that stands for a C++ type, set by its declaration.
template <class T>
inline std::atomic<TrenoxClass*> s_ClassOf = nullptr;

} // namespace Scripting
