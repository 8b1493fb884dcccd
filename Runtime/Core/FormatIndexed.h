#pragma once

#include "Runtime/Core/FormatValue.h"

namespace core
{
/// An argument of FormatIndexed on its way to the text.
struct FormatArg
{
    void (*format)(string& destination, string_ref spec, const void* slot);
    uint64_t slot; ///< the value itself, or the address of a string or view

    template <class T>
    requires(std::is_same_v<T, string> || std::is_same_v<T, string_ref>) FormatArg(const T& text)
        : FormatArg(&FormatValue<T>, &text)
    {
    }
    FormatArg(const char* text) : FormatArg(&FormatValue<const char*>, text) {}
    template <class T>
    requires std::is_arithmetic_v<T> FormatArg(T value) : FormatArg(&FormatValue<T>, value) {}

private:
    template <class T>
    FormatArg(void (*format)(string&, string_ref, const void*), T value) : format(format), slot(0)
    {
        static_assert(sizeof(value) <= sizeof(slot));
        memcpy(&slot, &value, sizeof(value));
    }
};

struct FormatArgs
{
    const FormatArg* arguments;
    int32_t count;
};

/// Appends the pattern with its placeholders filled in.
void FormatIndexedInto(string& destination, string_ref pattern, const FormatArgs& arguments);

/// Fills "{0}", "{1}", ... in a new string under kMemTempAlloc:
///
///     FormatIndexed("Socket: {0}, error: {1,5} ({2:X4})", name, error, flags);
///
/// The number after the comma is the least width, negative to align at the left; behind the colon stands a spec of
/// FormatValue. "{{" and "}}" give one brace. What makes no sense is kept as it is.
template <class... Arguments>
string FormatIndexed(string_ref pattern, const Arguments&... arguments)
{
    string result(kMemTempAlloc);
    const FormatArg list[sizeof...(arguments) + 1] = {FormatArg(arguments)..., FormatArg("")};
    FormatIndexedInto(result, pattern, {list, sizeof...(arguments)});
    return result;
}
} // namespace core
