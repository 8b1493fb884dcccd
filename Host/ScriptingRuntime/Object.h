#pragma once

#include "Host/ScriptingRuntime/Metadata.h"

#include <initializer_list>
#include <new>
#include <string>
#include <string_view>
#include <typeinfo>
#include <utility>

/// The base of everything that the collector manages: `System::Object` to scripts.
///
/// Objects come from `New<T>(...)`, are held by plain pointers and go away by themselves. Derived classes may have
/// virtual functions. Fields without an initialiser start at zero.
struct TrenoxObject
{
    TrenoxObject() {} // leaves everything as the allocation has set it
    TrenoxObject(const TrenoxObject&) = delete;
    TrenoxObject& operator=(const TrenoxObject&) = delete;

    static void* operator new(size_t) = delete;
    static void* operator new(size_t, void* place) noexcept { return place; }

    /// Returns the class's name, unless a derived class has something better.
    virtual TrenoxString* ToString();

    TrenoxClass* GetClass() const { return m_Class; }

private:
    friend struct ObjectHeader;
    TrenoxClass* m_Class;
};
static_assert(sizeof(TrenoxObject) == Scripting::kObjectHeaderSize);

/// UTF-16 text that never changes: `System::String` to scripts.
struct TrenoxString : TrenoxObject
{
    int32_t Length() const { return m_Length; }
    const char16_t* Characters() const { return m_Characters; }
    std::u16string_view View() const { return {m_Characters, size_t(m_Length)}; }
    std::string Utf8() const;
    TrenoxString* ToString() override { return this; }

    static TrenoxString* New(std::string_view utf8);
    static TrenoxString* New(std::u16string_view text);

private:
    static TrenoxString* NewOfLength(size_t length);

    int32_t m_Length;
    char16_t m_Characters[1]; // with a terminator behind the last one
};

/// The head of all arrays. Their elements begin at byte 32.
struct TrenoxArray : TrenoxObject
{
    uintptr_t Length() const { return m_Length; }
    void* Data() { return this + 1; }

protected:
    friend struct ObjectHeader;
    uintptr_t* m_Bounds; // the lengths of all ranks, if there are several
    uintptr_t m_Length;
};
static_assert(sizeof(TrenoxArray) == Scripting::kArrayHeaderSize);

namespace System
{
using Object = ::TrenoxObject;
using String = ::TrenoxString;

struct ValueType // the parent of all structs, and of
{
};
struct Enum // the parent of all enumerations
{
};

template <class T>
struct Array;
template <class T>
struct List;
} // namespace System

namespace Scripting
{

template <class T>
struct ElementOf
{
};
template <class T>
struct ElementOf<System::Array<T>>
{
    using ArrayElement = T;
};
template <class T>
struct ElementOf<System::List<T>>
{
    using ListElement = T;
};
template <class T>
concept ArrayType = requires
{
    typename ElementOf<T>::ArrayElement;
};
template <class T>
concept ListType = requires
{
    typename ElementOf<T>::ListElement;
};

template <class T>
TrenoxClass* GetListClass();

/// The class of a C++ type: `ClassOf<Lamp>()`, `ClassOf<int>()`, `ClassOf<Array<float>>()`. A pointer to an object
/// counts as the object's class.
template <class T>
TrenoxClass* ClassOf()
{
    if constexpr (std::is_pointer_v<T> && !std::is_same_v<T, void*>)
    {
        return ClassOf<std::remove_cv_t<std::remove_pointer_t<T>>>();
    }
    else
    {
        if (TrenoxClass* known = s_ClassOf<T>.load(std::memory_order_acquire)) [[likely]]
            return known;
        if constexpr (ArrayType<T>)
            return s_ClassOf<T> = GetArrayClass(ClassOf<typename ElementOf<T>::ArrayElement>(), 1);
        else if constexpr (ListType<T>)
            return GetListClass<T>();
        else if constexpr (std::is_enum_v<T>)
            return ClassOf<std::underlying_type_t<T>>(); // an enumeration that isn't declared counts as its number
        else
            FailUndeclared(typeid(T).name());
    }
}

/// Returns the type of a parameter or a result. `T&` is a by-reference type, and a std::string is passed as a
/// System.String.
template <class T>
const TrenoxType* TypeOf()
{
    using Plain = std::remove_cv_t<std::remove_reference_t<T>>;
    if constexpr (std::is_same_v<Plain, std::string>)
        return &ClassOf<System::String>()->type;
    else if constexpr (std::is_lvalue_reference_v<T> && !std::is_const_v<std::remove_reference_t<T>>)
        return &ClassOf<Plain>()->byReferenceType;
    else
        return &ClassOf<Plain>()->type;
}

/// Returns an object of the class, full of zeros. Its constructor runs only if the class says so.
TrenoxObject* NewObject(const TrenoxClass* klass);
TrenoxArray* NewArray(TrenoxClass* arrayClass, uintptr_t length);
TrenoxArray* NewArray(TrenoxClass* arrayClass, const uintptr_t* lengths);

/// Runs the constructors that NewObject() left out.
void Construct(TrenoxObject* object);

/// Returns memory full of zeros, in which the caller constructs an object.
void* AllocateObject(const TrenoxClass* klass);

/// Makes the collector run the object's destructor.
void AddFinalizer(TrenoxObject* object);

TrenoxObject* Box(const TrenoxClass* klass, const void* value);

/// Makes an object. This isn't for classes with a type `MadeByPlayer`: without the player's half, each of their calls
/// would fail.
template <class T, class... Arguments>
T* New(Arguments&&... arguments)
{
    constexpr bool isMadeByPlayer = requires
    {
        typename T::MadeByPlayer;
    };
    static_assert(!isMadeByPlayer, "call GameObject::AddComponent or ScriptableObject::CreateInstance instead");
    void* memory = AllocateObject(ClassOf<T>());
    T* object;
    if constexpr (sizeof...(Arguments) == 0)
        object = new (memory) T; // T() could clear what the allocation has set
    else
        object = new (memory) T(std::forward<Arguments>(arguments)...);
    if constexpr (!std::is_trivially_destructible_v<T>)
        AddFinalizer(object);
    return object;
}

template <class T>
TrenoxObject* Box(const T& value)
{
    return Box(ClassOf<T>(), &value);
}

/// Returns the value in a boxed one, or in any object that starts with it.
template <class T>
T& Unbox(TrenoxObject* object)
{
    return *reinterpret_cast<T*>(reinterpret_cast<char*>(object) + kObjectHeaderSize);
}

/// Returns null unless the object is a T. For interfaces, use `Is`.
template <class T>
T* As(TrenoxObject* object)
{
    return object && object->GetClass()->DerivesFrom(ClassOf<T>()) ? static_cast<T*>(object) : nullptr;
}

template <class T>
bool Is(TrenoxObject* object)
{
    return object && object->GetClass()->DerivesFrom(ClassOf<T>());
}

[[noreturn]] void ThrowIndexOutOfRange();

} // namespace Scripting

namespace System
{

/// An array of numbers, structs or references: `Array<float>`, `Array<GameObject*>`.
template <class T>
struct Array : TrenoxArray
{
    /// All elements are 0, whatever `T` begins with.
    static Array* New(uintptr_t length)
    {
        return static_cast<Array*>(Scripting::NewArray(Scripting::ClassOf<Array>(), length));
    }

    static Array* New(std::initializer_list<T> elements)
    {
        Array* array = New(elements.size());
        std::copy(elements.begin(), elements.end(), array->begin());
        return array;
    }

    T* begin() { return static_cast<T*>(Data()); }
    T* end() { return begin() + m_Length; }

    T& operator[](uintptr_t index)
    {
        if (index >= m_Length) [[unlikely]]
            Scripting::ThrowIndexOutOfRange();
        return begin()[index];
    }
};

/// An array that grows.
template <class T>
struct List : Object
{
    List() : m_Items(Array<T>::New(0)) {}

    int32_t Count() const { return m_Size; }
    T* begin() { return m_Items->begin(); }
    T* end() { return begin() + m_Size; }

    T& operator[](int32_t index)
    {
        if (uint32_t(index) >= uint32_t(m_Size)) [[unlikely]]
            Scripting::ThrowIndexOutOfRange();
        return begin()[index];
    }

    void Add(T item)
    {
        if (uintptr_t(m_Size) == m_Items->Length())
        {
            Array<T>* larger = Array<T>::New(m_Size ? m_Size * 2 : 4);
            std::copy(begin(), end(), larger->begin());
            m_Items = larger;
        }
        m_Items->begin()[m_Size++] = item;
        ++m_Version;
    }

    void RemoveAt(int32_t index)
    {
        std::copy(&(*this)[index] + 1, end(), begin() + index);
        m_Items->begin()[--m_Size] = T();
        ++m_Version;
    }

    void Clear()
    {
        std::fill(begin(), end(), T());
        m_Size = 0;
        ++m_Version;
    }

private:
    template <class L>
    friend TrenoxClass* Scripting::GetListClass();

    Array<T>* m_Items;
    int32_t m_Size;
    int32_t m_Version;
};

} // namespace System

namespace Scripting
{

TrenoxClass* MakeListClass(TrenoxClass* element, void (*construct)(TrenoxObject*));

template <class T>
TrenoxClass* GetListClass()
{
    using Element = typename ElementOf<T>::ListElement;
    static TrenoxClass* const s_Class = MakeListClass(ClassOf<Element>(), [](TrenoxObject* object) { new (object) T; });
    return s_ClassOf<T> = s_Class;
}

} // namespace Scripting
