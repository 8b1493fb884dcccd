#pragma once

#include "Runtime/BaseClasses/Object.h"
#include "Runtime/Export/InternalCallArguments.h"
#include "Runtime/Mono/Scripting.h"
#include "Runtime/Mono/ScriptingException.h"
#include "Runtime/Mono/ScriptingWrappers.h"

#include <functional>

template <class T>
class AnimationCurveTpl;
class Gradient;
class SharedMeshData;
class TransformAccessArray;
template <class T>
class PPtr;

// How scripts call the engine. A call is bound to the name of the script method, and written in the engine's own types:
//
//     static const CoreInternalCalls s_Calls(
//         []
//         {
//             BindProperty<&Light::GetCookie, &Light::SetCookie>("QuarnEngine.Light", "cookie");
//             BindInternalCall<&Light::Reset>("QuarnEngine.Light::Reset");
//             BindInternalCall("QuarnEngine.Light::GetCommandBuffers", [](Light& self, int32_t event) { ... });
//         });
//
// The script class has the other half, through Host/ScriptingRuntime/CallEngine.h:
//
//     Texture* GetCookie() { return CallEngine<"QuarnEngine.Light::get_cookie", Texture*>(this); }
//
// A module binds its calls when `ModuleCallbacks` asks for them. Tests/InternalCalls.txt lists the names that there
// are: if one call of a class is bound, all must be.
//
// | the function takes                     | the script passes                                                      |
// |----------------------------------------|------------------------------------------------------------------------|
// | Component& (any class under Object)    | the receiver. Null, or a destroyed object: a NullReferenceException     |
// | NativeReceiver<T>                      | a receiver that holds a T of the engine. None: an ArgumentNullException |
// | Component*                             | an object. Null, or a destroyed object: null                           |
// | PPtr<Component>                        | the same, for those who keep it                                        |
// | Held<T>                                | an object that holds a T of the engine, or null                        |
// | Required<T, "name">                    | any of these, a text or an array. None: an ArgumentNullException        |
// | core::string, string_ref, const char*  | a string; null is empty                                                |
// | const core::string*                    | a string; null stays null                                              |
// | std::span<const Keyframe>              | an array of plain structs or numbers; null has no data                 |
// | Results<T, "name">, ListResults        | an array or a list to be filled. None: an ArgumentNullException         |
// | const Vector3f&, Vector3f&, float&     | the address of a variable of its own                                   |
// | numbers, enumerations, ScriptingXxxPtr | the same                                                               |
//
// A struct that stands for something of the engine may have `ScriptingExceptionPtr CheckForScript() const`: passed by
// reference, it is checked; by pointer, not. The receiver is checked first, then the arguments in their order.
//
// Objects, PPtrs and texts that the function returns become wrappers and strings, a dynamic_array becomes an array, and
// a curve or a gradient a copy of its own; a struct goes where one more argument, the last, points. A call that can
// fail takes a ScriptingExceptionPtr* behind its arguments and stores the exception there: it is raised once everything
// else has been let go.

/// A source file's share of the core module's internal calls.
class CoreInternalCalls
{
public:
    explicit CoreInternalCalls(void (*bind)());
    CoreInternalCalls(const CoreInternalCalls&) = delete;

    /// Called once, when the scripting runtime starts.
    static void BindAll();

private:
    void (*m_Bind)();
    const CoreInternalCalls* m_Next;
};

/// True for engine objects whose bare address scripts hold. Scripts pass it like the address of a plain struct.
template <class T>
inline constexpr bool kIsHeldByAddress = false;
template <class T>
inline constexpr bool kIsHeldByAddress<const T> = kIsHeldByAddress<T>;
template <>
inline constexpr bool kIsHeldByAddress<SharedMeshData> = true;
template <>
inline constexpr bool kIsHeldByAddress<TransformAccessArray> = true;

namespace InternalCallDetail
{
template <class T, class... Others>
concept AnyOf = (std::is_same_v<std::remove_cv_t<T>, Others> || ...);

/// Where a pointer to a class is passed, the class must be defined: a declaration doesn't tell whether it is an Object.
template <class T>
concept ObjectClass =
    !AnyOf<T, TrenoxArray, TrenoxClass, TrenoxField, TrenoxMethod, TrenoxObject, TrenoxString, TrenoxType> &&
    std::is_base_of_v<Object, std::remove_cv_t<T>>;

template <class T>
concept Text = AnyOf<T, core::string, core::string_ref>;

/// Classes whose values scripts get as objects of their own.
template <class T>
concept CopiedToScripts = AnyOf<T, AnimationCurveTpl<float>, Gradient>;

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
struct Argument<T&>
{
    static_assert(!CopiedToScripts<T>, "scripts hold these in objects: take Held or Required");
    static_assert(std::is_trivially_destructible_v<T> || kIsHeldByAddress<T>,
                  "scripts have no such variable: take what converts it");

    using Managed = T*;
    static ScriptingExceptionPtr Check(const T* variable)
    {
        if constexpr (requires { variable->CheckForScript(); })
            return variable->CheckForScript();
        else
            return nullptr;
    }
    static T& Get(T* variable) { return *variable; }
};

/// A null array gives an empty one.
template <>
struct Argument<const dynamic_array<core::string>&> : Unchecked
{
    using Managed = ScriptingArrayPtr;
    static dynamic_array<core::string> Get(ScriptingArrayPtr array)
    {
        dynamic_array<core::string> texts(kMemTempAlloc);
        if (array)
            ScriptingStringArrayToStrings(texts, array);
        return texts;
    }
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
struct Argument<PPtr<T>> : Unchecked
{
    using Managed = ScriptingObjectPtr;
    static PPtr<T> Get(ScriptingObjectPtr wrapper) { return PPtr<T>(GetInstanceIDFromScriptingWrapper(wrapper)); }
};

template <ObjectClass T>
struct Argument<const PPtr<T>&> : Argument<PPtr<T>>
{
};

template <class T>
struct Argument<Held<T>> : Unchecked
{
    using Managed = ScriptingObjectPtr;
    static Held<T> Get(ScriptingObjectPtr holder) { return {holder ? GetScriptingObjectData<T*>(holder) : nullptr}; }
};

template <class T, ParameterName kName>
struct Argument<Required<T, kName>>
{
    /// Whether T is an Object or something else that a script object holds: the address of either lies at the same
    /// place.
    static constexpr bool kIsObject = std::is_class_v<T> && !Text<T> && !requires { typename T::element_type; };
    using Passed = std::conditional_t<kIsObject, Held<T>, T>;
    using Managed = typename Argument<Passed>::Managed;

    static ScriptingExceptionPtr Check(Managed passed)
    {
        if (passed && (!kIsObject || GetScriptingObjectData<void*>(reinterpret_cast<ScriptingObjectPtr>(passed))))
            return nullptr;
        return kName.text[0] ? CreateArgumentNullException(kName.text) : CreateNullReferenceException();
    }
    static Required<T, kName> Get(Managed passed) { return {Argument<Passed>::Get(passed)}; }
};

template <ObjectClass T>
struct Argument<T&> : Argument<Required<T>>
{
};

template <class T, ParameterName kName>
struct Argument<Results<T, kName>> : Argument<Required<ScriptingArrayPtr, kName>>
{
    static Results<T, kName> Get(ScriptingArrayPtr array) { return {array}; }
};
template <class T, ParameterName kName>
struct Argument<ListResults<T, kName>> : Argument<Required<ScriptingObjectPtr, kName>>
{
    static ListResults<T, kName> Get(ScriptingObjectPtr list) { return {list}; }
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
requires(!CopiedToScripts<T>) T ToScript(T value)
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
ScriptingObjectPtr ToScript(const PPtr<T>& reference)
{
    return GetOrCreateScriptingWrapper(static_cast<T*>(reference));
}
ScriptingObjectPtr CopyToScript(const AnimationCurveTpl<float>& curve);
ScriptingObjectPtr CopyToScript(const Gradient& gradient);
template <CopiedToScripts T>
ScriptingObjectPtr ToScript(const T& value)
{
    return CopyToScript(value);
}

template <class T>
ScriptingArrayPtr ToScript(const dynamic_array<T>& list)
{
    return StructArrayToScripting(list.data(), list.size(), GetScriptingClassOf<T>());
}
template <class T>
requires requires
{
    typename std::pointer_traits<T>::element_type;
}
ScriptingArrayPtr ToScript(const dynamic_array<T>& objects)
{
    using Class = typename std::pointer_traits<T>::element_type;
    const ScriptingArrayPtr array =
        scripting_array_new(GetScriptingClassForNativeType(Class::GetClassType()), objects.size());
    CopyToScriptingArray<Class>(array, objects.data(), objects.size());
    return array;
}
inline ScriptingArrayPtr ToScript(const dynamic_array<core::string>& texts)
{
    return StringArrayToScripting(texts);
}

template <class T>
inline constexpr bool kIsStruct = std::is_class_v<T> && !Text<T> && !CopiedToScripts<T>;
template <class T>
inline constexpr bool kIsStruct<PPtr<T>> = false;
template <class T>
inline constexpr bool kIsStruct<dynamic_array<T>> = false;
template <class T>
concept Struct = kIsStruct<std::remove_cvref_t<T>>;

/// Whether the receiver is a struct. Scripts have such structs, passed by reference, for parts of objects.
template <class... A>
inline constexpr bool kIsFirstStruct = false;
template <class First, class... A>
inline constexpr bool kIsFirstStruct<First&, A...> = Struct<First> && !ObjectClass<First>;

/// Checks and converts the arguments, and calls the function. What went wrong is raised at the very end, when nothing
/// is left to free. `take` gets the call, for its result.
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

/// Any other object is taken as a Required, so that scripts are told the argument's name when it is missing.
template <class... A>
consteval bool OnlyFirstIsReceiver()
{
    [[maybe_unused]] bool isFirst = true;
    return (true && ... &&
            (std::exchange(isFirst, false) || !(std::is_reference_v<A> && ObjectClass<std::remove_reference_t<A>>)));
}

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

template <class Result, class... A>
auto SignatureOf(Result (*)(A...)) -> Result (*)(A...);
template <class Result, class Class, class... A>
auto SignatureOf(Result (Class::*)(A...)) -> Result (*)(Class&, A...);
template <class Result, class Class, class... A>
auto SignatureOf(Result (Class::*)(A...) const) -> Result (*)(Class&, A...);
template <class Lambda>
auto SignatureOf(Lambda lambda) -> decltype(SignatureOf(+lambda));

/// The entry point for scripts of a function with the given signature.
template <class Function, class Signature>
struct EntryOf;
template <class Function, class Result, class... A>
struct EntryOf<Function, Result (*)(A...)> : EntryFor<Function, Result, void(), A...>
{
    static_assert(OnlyFirstIsReceiver<A...>(), "only the receiver is a reference: take a Required");
    static constexpr bool kPassesStruct = Struct<Result> || kIsFirstStruct<A...>;
};

template <auto kFunction>
struct NamedFunction
{
    template <class... A>
    decltype(auto) operator()(A&&... arguments) const
    {
        return std::invoke(kFunction, std::forward<A>(arguments)...);
    }
};
template <auto kFunction>
using EntryOfNamed = EntryOf<NamedFunction<kFunction>, decltype(SignatureOf(kFunction))>;

/// Not a template, and the name is put together here: that saves two thirds of the code of thousands of calls.
void AddPropertyCall(const char* className, const char* accessor, const char* property, bool isStruct,
                     void (*function)(), uint64_t numbers);
template <class Entry>
void AddPropertyCall(const char* className, const char* accessor, const char* property, bool isStruct)
{
    AddPropertyCall(className, accessor, property, isStruct, reinterpret_cast<void (*)()>(&Entry::Run),
                    GetPassedNumbers(&Entry::Run));
}
} // namespace InternalCallDetail

/// The lambda captures nothing.
template <class Lambda>
void BindInternalCall(const char* name, Lambda lambda)
{
    using namespace InternalCallDetail;
    static_assert(std::is_empty_v<Lambda>, "Functions are bound by name, as below.");
    scripting_add_internal_call(name, &EntryOf<Lambda, decltype(SignatureOf(lambda))>::Run);
}

/// A function, or a member function of the receiver.
template <auto kFunction>
void BindInternalCall(const char* name)
{
    scripting_add_internal_call(name, &InternalCallDetail::EntryOfNamed<kFunction>::Run);
}

/// "get_range" and, unless scripts only read it, "set_range". Where the value or the receiver is a struct, both end in
/// "_Injected". Lambdas do, too:
///
///     BindProperty<[](Light& self) { return self.GetData().GetRange(); }, &Light::SetRange>(className, "range");
template <auto kGet, auto... kSet>
void BindProperty(const char* className, const char* property)
{
    using namespace InternalCallDetail;
    using Get = EntryOfNamed<kGet>;
    AddPropertyCall<Get>(className, "::get_", property, Get::kPassesStruct);
    (AddPropertyCall<EntryOfNamed<kSet>>(className, "::set_", property, Get::kPassesStruct), ...);
}
