#pragma once

#include "Host/ScriptingRuntime/Object.h"

#include <algorithm>
#include <functional>
#include <string>
#include <tuple>
#include <utility>

namespace Scripting
{

/// Tells the arguments and the result of a callable.
template <class F>
struct Signature : Signature<decltype(&F::operator())>
{
};
template <class R, class... A>
struct Signature<R (*)(A...)>
{
    using Result = R;
    using Arguments = std::tuple<A...>;
};
template <class R, class... A>
struct Signature<R (*)(A...) noexcept> : Signature<R (*)(A...)>
{
};
template <class R, class C, class... A>
struct Signature<R (C::*)(A...)> : Signature<R (*)(A...)>
{
};
template <class R, class C, class... A>
struct Signature<R (C::*)(A...) const> : Signature<R (*)(A...)>
{
};
template <class R, class C, class... A>
struct Signature<R (C::*)(A...) noexcept> : Signature<R (*)(A...)>
{
};
template <class R, class C, class... A>
struct Signature<R (C::*)(A...) const noexcept> : Signature<R (*)(A...)>
{
};

/// Takes an argument as the player passes it: the address of a value, or a reference itself.
template <class A>
A ReadArgument(void* argument)
{
    using Plain = std::remove_cv_t<std::remove_reference_t<A>>;
    if constexpr (std::is_same_v<Plain, std::string>)
        return argument ? static_cast<System::String*>(argument)->Utf8() : std::string();
    else if constexpr (std::is_lvalue_reference_v<A>)
        return *static_cast<Plain*>(argument);
    else if constexpr (std::is_pointer_v<Plain> && !std::is_same_v<Plain, void*>)
        return static_cast<Plain>(static_cast<TrenoxObject*>(argument));
    else
        return *static_cast<Plain*>(argument);
}

template <class F, class Receiver, class Result, class... A>
void InvokeFunction(const TrenoxMethod& method, void* receiver, void** arguments, void* result)
{
    F& function = *static_cast<F*>(method.function);
    auto call = [&]<size_t... I>(std::index_sequence<I...>)->Result
    {
        if constexpr (std::is_void_v<Receiver>)
            return std::invoke(function, ReadArgument<A>(arguments[I])...);
        else if constexpr (std::is_base_of_v<TrenoxObject, Receiver>)
            return std::invoke(function, static_cast<Receiver*>(static_cast<TrenoxObject*>(receiver)),
                               ReadArgument<A>(arguments[I])...);
        else
            return std::invoke(function, static_cast<Receiver*>(receiver), ReadArgument<A>(arguments[I])...);
    };
    if constexpr (std::is_void_v<Result>)
        call(std::index_sequence_for<A...>());
    else if constexpr (std::is_same_v<Result, std::string>)
        *static_cast<TrenoxObject**>(result) = System::String::New(call(std::index_sequence_for<A...>()));
    else if constexpr (std::is_pointer_v<Result> && !std::is_same_v<Result, void*>)
        *static_cast<TrenoxObject**>(result) = call(std::index_sequence_for<A...>());
    else
        *static_cast<Result*>(result) = call(std::index_sequence_for<A...>());
}

/// Declares a class to the player. Write it once, at namespace scope, after the C++ type:
///
///     static const auto s_Lamp = Class<Lamp, MonoBehaviour>("Game.Lamp")
///                                    .Field("interval", &Lamp::interval)
///                                    .Method("Blink", &Lamp::Blink);
///
/// T is an object type, a struct or an enumeration. With `void` the class has no C++ type: the runtime lays out its
/// fields, and its methods are lambdas that take the receiver first:
///
///     Class<void, MonoBehaviour>("Game.Counter")
///         .Field<int>("count")
///         .Method("Add", [](Object* self, int step) { return Member<int>(self, "count") += step; });
///
/// The name is "Namespace.Class"; a nested class is "Namespace.Outer/Inner". The parent may be an interface.
template <class T, class Parent = void>
class Class
{
    static constexpr bool kIsObject = std::is_base_of_v<TrenoxObject, T> || std::is_void_v<T>;

public:
    /// Without an assembly, the class belongs to that of the scripts.
    explicit Class(std::string_view name, const char* assembly = nullptr) : m_Class(*new TrenoxClass)
    {
        m_Attributes = &m_Class.attributes;
        if constexpr (!std::is_void_v<Parent>)
            m_Class.parentGetter = &TypeOf<Parent>;
        else if constexpr (std::is_enum_v<T>)
            m_Class.parentGetter = &TypeOf<System::Enum>;
        else if constexpr (!kIsObject)
            m_Class.parentGetter = &TypeOf<System::ValueType>;
        else if constexpr (!std::is_same_v<T, TrenoxObject>)
            m_Class.parentGetter = &TypeOf<TrenoxObject>;

        if constexpr (!std::is_void_v<T>)
        {
            s_ClassOf<T> = &m_Class;
            if constexpr (!kIsObject)
            {
                m_Class.isValueType = true;
                m_Class.isEnum = std::is_enum_v<T>;
                m_Class.instanceSize = kObjectHeaderSize + sizeof(T);
                m_Class.flags |= kClassSealed;
                if constexpr (std::is_enum_v<T>)
                    m_Class.elementGetter = &TypeOf<std::underlying_type_t<T>>;
            }
            else
            {
                static_assert(std::is_void_v<Parent> || std::is_void_v<T> || std::is_base_of_v<Parent, T>,
                              "the parent is not a base of the class");
                m_Class.instanceSize = sizeof(T);
                if constexpr (std::is_abstract_v<T>)
                    m_Class.flags |= kClassAbstract;
                else if constexpr (std::is_default_constructible_v<T>)
                    m_Class.construct = [](TrenoxObject* object) { new (object) T; };
                if constexpr (!std::is_trivially_destructible_v<T>)
                    m_Class.finalize = [](TrenoxObject* object) { static_cast<T*>(object)->~T(); };
                m_Class.constructAtBirth = false;
                if constexpr (requires(Class declaration) { Parent::DeclareMessages(declaration); })
                    m_Class.declareMessages = [](TrenoxClass& declared)
                    {
                        Class declaration(declared);
                        Parent::DeclareMessages(declaration);
                    };
            }
        }
        AddClass(&m_Class, name, assembly);
    }

    template <class Interface>
    Class& Implements()
    {
        m_Class.interfaceGetters.push_back(&TypeOf<Interface>);
        return *this;
    }

    /// Declares a field. Public fields are stored with the scene, unless they are kNotSerialized.
    template <class Owner, class F>
    Class& Field(const char* name, F Owner::*field, uint32_t flags = kPublic)
    {
        static_assert(std::is_base_of_v<Owner, T>);
        static_assert(!std::is_same_v<F, std::string>, "a text that is stored is a String*");
        static_assert(std::is_trivially_destructible_v<F>,
                      "fields hold no memory of their own: take a List* or Array*");
        alignas(T) static char s_Place[sizeof(T)]; // never constructed, as only the distance counts
        T* object = reinterpret_cast<T*>(s_Place);
        size_t offset = reinterpret_cast<char*>(&(object->*field)) - s_Place;
        AddField(name, &TypeOf<F>, offset + (kIsObject ? 0 : kObjectHeaderSize), flags);
        return *this;
    }

    /// Declares a field of a class without a C++ type.
    template <class F>
    Class& Field(const char* name, uint32_t flags = kPublic)
    {
        static_assert(std::is_void_v<T>);
        AddField(name, &TypeOf<F>, 0, flags);
        return *this;
    }

    template <class F>
    Class& StaticField(const char* name, F* variable, uint32_t flags = kPublic)
    {
        AddField(name, &TypeOf<F>, reinterpret_cast<size_t>(variable), flags | kStatic);
        return *this;
    }

    /// Declares a method: a member function, or a lambda that takes the receiver first.
    template <class F>
    Class& Method(const char* name, F function, uint32_t flags = kPublic | kVirtual)
    {
        using Arguments = typename Signature<F>::Arguments;
        if constexpr (std::is_member_function_pointer_v<F>)
        {
            AddMethod<T>(name, function, flags, static_cast<Arguments*>(nullptr));
        }
        else
        {
            [&]<class Receiver, class... A>(std::tuple<Receiver*, A...>*) {
                AddMethod<Receiver>(name, function, flags, static_cast<std::tuple<A...>*>(nullptr));
            }(static_cast<Arguments*>(nullptr));
        }
        return *this;
    }

    /// Declares a method that the player calls by itself. Parents use this in DeclareMessages().
    template <class F>
    void MethodUnlessDeclared(std::string_view name, F function)
    {
        if (std::ranges::none_of(m_Class.methods, [&](const TrenoxMethod* method) { return name == method->name; }))
            Method(name.data(), function);
    }

    template <class F>
    Class& StaticMethod(const char* name, F function, uint32_t flags = kPublic)
    {
        using Arguments = typename Signature<F>::Arguments;
        AddMethod<void>(name, function, flags | kStatic, static_cast<Arguments*>(nullptr));
        return *this;
    }

    /// Declares a method that only derived classes implement: `.AbstractMethod<bool()>("MoveNext")`.
    template <class F>
    Class& AbstractMethod(const char* name)
    {
        [&]<class R, class... A>(R (*)(A...)) {
            AddRecord(name, kPublic | kVirtual | kAbstract, nullptr, nullptr, &TypeOf<R>, {&TypeOf<A>...});
        }(static_cast<F*>(nullptr));
        return *this;
    }

    /// Sets the constructor of a class without a C++ type. That of its parent runs first.
    Class& Constructor(std::function<void(TrenoxObject*)> constructor)
    {
        static_assert(std::is_void_v<T>);
        m_Class.constructor = new std::function(std::move(constructor));
        return *this;
    }

    /// Puts an attribute on what was declared last: the class itself, a field or a method. Those that have a type
    /// `ForClasses` are always the class's.
    template <class A, class... Arguments>
    Class& With(Arguments... arguments)
    {
        constexpr bool isForClasses = requires
        {
            typename A::ForClasses;
        };
        TrenoxAttributes& attributes = isForClasses ? m_Class.attributes : *m_Attributes;
        attributes.list.push_back({&TypeOf<A>, [=]() -> TrenoxObject* { return New<A>(arguments...); }});
        return *this;
    }

    Class& Interface()
    {
        m_Class.flags |= kClassInterface | kClassAbstract;
        m_Class.parentGetter = nullptr;
        return *this;
    }

    Class& Abstract()
    {
        m_Class.flags |= kClassAbstract;
        return *this;
    }

    /// Lets fields of other classes hold this class by value.
    Class& Serializable()
    {
        m_Class.flags |= kClassSerializable;
        return *this;
    }

    Class& Generic()
    {
        m_Class.isGeneric = true;
        return *this;
    }

    /// Makes the name stand for an incomplete type, so that other declarations can refer to it.
    template <class Tag>
    Class& StandsFor()
    {
        s_ClassOf<Tag> = &m_Class;
        return *this;
    }

    /// Declares a struct without a C++ type.
    Class& Value(uint32_t size)
    {
        m_Class.isValueType = true;
        m_Class.instanceSize = kObjectHeaderSize + size;
        m_Class.flags |= kClassSealed;
        return *this;
    }

    Class& Element(ElementType code)
    {
        m_Class.type.code = code;
        return *this;
    }

    /// Lets the player make objects of the class without calling its constructor, which is empty. Wrappers of the
    /// player's objects need this.
    Class& ConstructedAtBirth()
    {
        m_Class.constructAtBirth = true;
        return *this;
    }

    operator TrenoxClass*() const { return &m_Class; }

private:
    explicit Class(TrenoxClass& declared) : m_Class(declared), m_Attributes(&declared.attributes) {}

    void AddField(const char* name, TypeGetter type, size_t offset, uint32_t flags)
    {
        m_Class.fields.push_back(new TrenoxField{name, nullptr, &m_Class, offset, flags, type, {}});
        m_Attributes = &m_Class.fields.back()->attributes;
    }

    template <class Receiver, class F, class... A>
    void AddMethod(const char* name, F function, uint32_t flags, std::tuple<A...>*)
    {
        using Result = typename Signature<F>::Result;
        AddRecord(name, flags, &InvokeFunction<F, Receiver, Result, A...>, new F(function), &TypeOf<Result>,
                  {&TypeOf<A>...});
    }

    void AddRecord(const char* name, uint32_t flags, Invoker invoke, void* function, TypeGetter result,
                   std::vector<TypeGetter> parameters)
    {
        m_Class.methods.push_back(
            new TrenoxMethod{name, &m_Class, nullptr, {}, flags, invoke, function, result, std::move(parameters), {}});
        m_Attributes = &m_Class.methods.back()->attributes;
    }

    TrenoxClass& m_Class;
    TrenoxAttributes* m_Attributes; // that of the last declaration
};

/// Returns a field of an object by its name. This is for classes without a C++ type.
template <class F>
F& Member(TrenoxObject* object, std::string_view name)
{
    return *reinterpret_cast<F*>(reinterpret_cast<char*>(object) + FindField(object->GetClass(), name)->offset);
}

} // namespace Scripting
