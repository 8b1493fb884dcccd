#pragma once

#include "Runtime/Core/Format.h"
#include "Runtime/Core/ParseNumber.h"

/// A name as scripts hand it over: by its number.
struct PropertyName
{
    static const char* GetTypeString() { return "string"; }

    /// Stored as text.
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        core::string text(kMemTempAlloc);
        if constexpr (TransferFunction::kIsWriting)
            text = core::IntToString(id);
        transfer.Transfer(text, "id");
        transfer.Align();
        if constexpr (TransferFunction::kIsReading)
            id = core::StringToInt(text);
    }

    bool operator==(const PropertyName&) const = default;

    int32_t id = 0;
};
