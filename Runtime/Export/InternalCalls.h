#pragma once

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingException.h"
#include "Runtime/Mono/ScriptingWrappers.h"

#include <functional>
#include <span>
#include <type_traits>

// How scripts call the engine. A call is bound to the name of the script method, and written in the engine's own types:
//
//     static const CoreInternalCalls s_Calls(
//         []
//         {
//             BindInternalCall<&Behaviour::SetEnabled>("QuarnEngine.Behaviour::set_enabled");
//             BindInternalCall("QuarnEngine.Object::SetName",
//                              [](Object& self, const core::string& name) { self.SetName(name.c_str()); });
//         });
//
// | the function takes                     | the script passes                                                      |
// |----------------------------------------|------------------------------------------------------------------------|
// | Component& (any class under Object)    | its wrapper. Null, or a destroyed object: a NullReferenceException      |
// | Component*                             | its wrapper. Null, or a destroyed object: null                         |
// | NativeReceiver<T>                      | an object that holds a T of the engine. None: an ArgumentNullException  |
// | core::string, string_ref, const char*  | a string; null is empty                                                |
// | const core::string*                    | a string; null stays null                                              |
// | std::span<const Keyframe>              | an array of plain structs or numbers; null has no data                 |
// | const Vector3f&, Vector3f&, float&     | the address of a variable of its own                                   |
// | numbers, enumerations, ScriptingXxxPtr | the same                                                               |
//
// Objects and texts that the function returns become wrappers and strings; a struct goes where one more argument, the
// last, points. A call that can fail takes a ScriptingExceptionPtr* behind its arguments and stores the exception
// there: it is raised once everything else has been let go.

/// The receiver of a class whose script objects hold the address of something that is no Object.
template <class T>
struct NativeReceiver
{
    T* operator->() const { return native; }
    T& operator*() const { return *native; }

    T* native;
};

/// A source file's share of the core module's internal calls.
class CoreInternalCalls
{
public:
    explicit CoreInternalCalls(void (*bind)());
    CoreInternalCalls(const CoreInternalCalls&) = delete;

    /// Once, when the scripting runtime starts.
    static void BindAll();

private:
    void (*m_Bind)();
    const CoreInternalCalls* m_Next;
};

namespace InternalCallDetail
{
template <class T, class... Others>
concept AnyOf = (std::is_same_v<std::remove_cv_t<T>, Others> || ...);

/// A class that is only declared where its pointer is passed does not compile: it could be either.
template <class T>
concept ObjectClass =
    !AnyOf<T, TrenoxArray, TrenoxClass, TrenoxField, TrenoxMethod, TrenoxObject, TrenoxString, TrenoxType> &&
    std::is_base_of_v<Object, std::remove_cv_t<T>>;

template <class T>
concept Text = AnyOf<T, core::string, core::string_ref>;

struct Unchecked
{
    template <class Managed>
    static ScriptingExceptionPtr Check(const Managed&)
    {
        return nullptr;
    }
};

/// How an argument arrives, what is wrong with it, and what the function gets.
template <class T>
struct Argument : Unchecked
{
    using Managed = T;
    static T Get(T value) { return value; }
};

template <>
struct Argument<bool> : Unchecked
{
    using Managed = uint8_t; // any bit counts
    static bool Get(uint8_t value) { return value != 0; }
};

template <class T>
struct Argument<T&> : Unchecked
{
    using Managed = T*;
    static T& Get(T* variable) { return *variable; }
};

template <class T>
struct Argument<std::span<T>> : Unchecked
{
    using Managed = ScriptingArrayPtr;
    static std::span<T> Get(ScriptingArrayPtr array)
    {
        return array ? std::span<T>(GetScriptingArrayElements<T>(array), GetScriptingArrayLength(array))
                     : std::span<T>();
    }
};

template <ObjectClass T>
struct Argument<T*> : Unchecked
{
    using Managed = ScriptingObjectPtr;
    static T* Get(ScriptingObjectPtr wrapper) { return static_cast<T*>(GetCachedPtrFromScriptingWrapper(wrapper)); }
};

template <ObjectClass T>
struct Argument<T&>
{
    using Managed = ScriptingObjectPtr;
    static ScriptingExceptionPtr Check(ScriptingObjectPtr wrapper)
    {
        return GetCachedPtrFromScriptingWrapper(wrapper) ? nullptr : CreateNullReferenceException();
    }
    static T& Get(ScriptingObjectPtr wrapper) { return *Argument<T*>::Get(wrapper); }
};

template <class T>
struct Argument<NativeReceiver<T>>
{
    using Managed = ScriptingObjectPtr;
    static ScriptingExceptionPtr Check(ScriptingObjectPtr holder)
    {
        return Get(holder).native ? nullptr : CreateArgumentNullException("_quarn_self");
    }
    static NativeReceiver<T> Get(ScriptingObjectPtr holder)
    {
        return {holder ? GetScriptingObjectData<T*>(holder) : nullptr};
    }
};

template <Text T>
struct Argument<T> : Unchecked
{
    using Managed = ScriptingStringPtr;
    static core::string Get(ScriptingStringPtr string) { return ScriptingStringToCppString(string); }
};
template <Text T>
struct Argument<const T&> : Argument<T>
{
};

/// Lives as long as the call.
struct PassedText
{
    operator const char*() const { return text.c_str(); }
    operator const core::string*() const { return isNull ? nullptr : &text; }

    core::string text;
    bool isNull;
};
template <class T>
requires AnyOf<T, const char*, const core::string*>
struct Argument<T> : Unchecked
{
    using Managed = ScriptingStringPtr;
    static PassedText Get(ScriptingStringPtr string) { return {ScriptingStringToCppString(string), !string}; }
};

template <class T>
T ToScript(T value)
{
    return value;
}
template <ObjectClass T>
ScriptingObjectPtr ToScript(T* object)
{
    return GetOrCreateScriptingWrapper(const_cast<std::remove_cv_t<T>*>(object));
}
inline ScriptingStringPtr ToScript(const char* text)
{
    return text ? scripting_string_new(text) : nullptr;
}
inline ScriptingStringPtr ToScript(const core::string& text)
{
    return scripting_string_new(text);
}
inline ScriptingStringPtr ToScript(core::string_ref text)
{
    return scripting_string_new(text);
}

template <class T>
concept Struct = std::is_class_v<std::remove_cvref_t<T>> && !Text<std::remove_cvref_t<T>>;

/// Checks and converts the arguments, calls the function, and raises what went wrong when nothing is left to let go.
/// `take` gets the call, for its result.
template <class Function, bool kCanFail, class... A, class Take>
void Call(Take take, typename Argument<A>::Managed... arguments)
{
    ScriptingExceptionPtr exception = nullptr;
    if (!(false || ... || (exception = Argument<A>::Check(arguments))))
        take(
            [&]() -> decltype(auto)
            {
                if constexpr (kCanFail)
                    return Function()(Argument<A>::Get(arguments)..., &exception);
                else
                    return Function()(Argument<A>::Get(arguments)...);
            });
    if (exception) [[unlikely]]
        scripting_raise_exception(exception);
}

/// The native function that the scripting runtime calls.
template <class Function, bool kCanFail, class Result, class... A>
struct Entry
{
    static auto Run(typename Argument<A>::Managed... arguments)
    {
        decltype(ToScript(std::declval<Result>())) result = {};
        Call<Function, kCanFail, A...>([&](auto call) { result = ToScript(call()); }, arguments...);
        return result;
    }
};
template <class Function, bool kCanFail, class... A>
struct Entry<Function, kCanFail, void, A...>
{
    static void Run(typename Argument<A>::Managed... arguments)
    {
        Call<Function, kCanFail, A...>([](auto call) { call(); }, arguments...);
    }
};
template <class Function, bool kCanFail, Struct Result, class... A>
struct Entry<Function, kCanFail, Result, A...>
{
    static void Run(typename Argument<A>::Managed... arguments, std::remove_cvref_t<Result>* result)
    {
        Call<Function, kCanFail, A...>([&](auto call) { *result = call(); }, arguments...);
    }
};

/// Takes the exception slot, if there is one, off the end of the parameters.
template <class Function, class Result, class Taken, class... Left>
struct EntryFor;
template <class Function, class Result, class... A>
struct EntryFor<Function, Result, void(A...)> : Entry<Function, false, Result, A...>
{
};
template <class Function, class Result, class... A>
struct EntryFor<Function, Result, void(A...), ScriptingExceptionPtr*> : Entry<Function, true, Result, A...>
{
};
template <class Function, class Result, class... A, class Next, class... Left>
struct EntryFor<Function, Result, void(A...), Next, Left...> : EntryFor<Function, Result, void(A..., Next), Left...>
{
};

template <class Function, class Result, class... A>
void Bind(const char* name, Result (*)(A...))
{
    scripting_add_internal_call(name, &EntryFor<Function, Result, void(), A...>::Run);
}

template <class Result, class Lambda, class... A>
auto SignatureOfLambda(Result (Lambda::*)(A...) const) -> Result (*)(A...);

template <class Result, class... A>
auto SignatureOf(Result (*)(A...)) -> Result (*)(A...);
template <class Result, class Class, class... A>
auto SignatureOf(Result (Class::*)(A...)) -> Result (*)(Class&, A...);
template <class Result, class Class, class... A>
auto SignatureOf(Result (Class::*)(A...) const) -> Result (*)(Class&, A...);

template <auto kFunction>
struct NamedFunction
{
    template <class... A>
    decltype(auto) operator()(A&&... arguments) const
    {
        return std::invoke(kFunction, std::forward<A>(arguments)...);
    }
};
} // namespace InternalCallDetail

/// The lambda captures nothing.
template <class Lambda>
void BindInternalCall(const char* name, Lambda)
{
    using namespace InternalCallDetail;
    Bind<Lambda>(name, decltype(SignatureOfLambda(&Lambda::operator())){});
}

/// A function, or a member function of the receiver.
template <auto kFunction>
void BindInternalCall(const char* name)
{
    using namespace InternalCallDetail;
    Bind<NamedFunction<kFunction>>(name, decltype(SignatureOf(kFunction)){});
}
