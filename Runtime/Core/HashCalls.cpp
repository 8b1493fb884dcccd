/*
 * Binds the script calls of Hash128 and PropertyNameUtils to native functions, all through one
 * static object. The three Compute calls add bytes to a hash that the caller passes in, so several
 * calls can build up one result; the pointer and array forms share a helper that turns a range of
 * elements into a range of bytes. Parsing, printing and property names are handed straight on to
 * the engine's functions.
 */
#include "Runtime/Core/CRC32.h"
#include "Runtime/Core/Hash128.h"
#include "Runtime/Core/PropertyName.h"
#include "Runtime/Core/UTF16String.h"
#include "Runtime/Export/InternalCalls.h"

/// Appends `count` elements from `start` on. The script vouches for the range.
static void Append(Hash128& hash, const uint8_t* data, int32_t start, int32_t count, int32_t elementSize)
{
    // Widened before the multiplication: element 600,000,000 of 4 bytes each starts at byte
    // 2,400,000,000, which no int32_t can hold.
    hash.Append(data + int64_t(start) * elementSize, int64_t(count) * elementSize);
}

static PropertyName PropertyNameFromString(ScriptingStringPtr string)
{
    const UTF16String name = BorrowScriptingString(string);
    return PropertyName{int32_t(PropertyNameUtils::PropertyNameFromString(name.GetText(), name.GetLength()))};
}

static const CoreInternalCalls s_Calls(
    []
    {
        BindInternalCall("QuarnEngine.Hash128::Parse_Injected",
                         [](core::string_ref text) { return StringToHash128(text); });
        BindInternalCall("QuarnEngine.Hash128::Hash128ToStringImpl_Injected",
                         [](const Hash128& hash) { return Hash128ToString(hash); });
        BindInternalCall("QuarnEngine.Hash128::ComputeFromString",
                         [](const core::string& text, Hash128& hash) { hash.Append(text.c_str(), text.size()); });
        BindInternalCall("QuarnEngine.Hash128::ComputeFromPtr",
                         [](const uint8_t* data, int32_t start, int32_t count, int32_t elementSize, Hash128& hash)
                         { Append(hash, data, start, count, elementSize); });
        BindInternalCall("QuarnEngine.Hash128::ComputeFromArray",
                         [](ScriptingArrayPtr array, int32_t start, int32_t count, int32_t elementSize, Hash128& hash)
                         { Append(hash, GetScriptingArrayElements<uint8_t>(array), start, count, elementSize); });

        BindInternalCall<&PropertyNameFromString>("QuarnEngine.PropertyNameUtils::PropertyNameFromString_Injected");
    });
