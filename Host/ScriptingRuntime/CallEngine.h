#pragma once

#include "Host/ScriptingRuntime/InternalCall.h"
#include "Host/ScriptingRuntime/Object.h"

#include <algorithm>

namespace Scripting
{

/// The name of a call, as the argument of a template.
template <size_t kSize>
struct CallName
{
    constexpr CallName(const char (&name)[kSize]) { std::copy_n(name, kSize, text); }
    char text[kSize];
};

/// The type in which a value is passed: texts as strings, structs by their address.
template <class T>
auto ToEngine(const T& value)
{
    if constexpr (std::is_convertible_v<const T&, std::string_view>)
        return System::String::New(std::string_view(value));
    else if constexpr (std::is_class_v<T>)
        return &value;
    else
        return value;
}

/// A method whose work the player does, in one line of the script class:
///
///     struct Light : Behaviour
///     {
///         float GetRange() { return CallEngine<"QuarnEngine.Light::get_range", float>(this); }
///         void SetRange(float range) { CallEngine<"QuarnEngine.Light::set_range">(this, range); }
///         Color GetColor() { return CallEngine<"QuarnEngine.Light::get_color_Injected", Color>(this); }
///     };
///
/// The player's half stands in Runtime/Export/InternalCalls.h. Arguments are those of the call, the receiver first;
/// give a variable's address where the player writes into it. Nothing checks that both halves have the same types.
template <CallName kName, class Result = void, class... A>
Result CallEngine(const A&... arguments)
{
    if constexpr (std::is_same_v<Result, std::string>)
    {
        const System::String* text = CallEngine<kName, System::String*>(arguments...);
        return text ? text->Utf8() : std::string();
    }
    else if constexpr (std::is_class_v<Result>)
    {
        static constinit InternalCall<void(decltype(ToEngine(arguments))..., Result*)> s_Call(kName.text);
        Result result;
        s_Call(ToEngine(arguments)..., &result);
        return result;
    }
    else
    {
        static constinit InternalCall<Result(decltype(ToEngine(arguments))...)> s_Call(kName.text);
        return s_Call(ToEngine(arguments)...);
    }
}

} // namespace Scripting
