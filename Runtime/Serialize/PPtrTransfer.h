#pragma once

#include "Runtime/Serialize/TransferFamilies.h"

#include <array>
#include <cstddef>
#include <cstdint>

/// The text "PPtr<Class>", made at compile time.
template <class T>
struct PPtrTypeString
{
    static constexpr auto kText = []
    {
        constexpr char kOpening[] = "PPtr<";
        std::array<char, sizeof(kOpening) + sizeof(T::kClassName)> text = {};
        size_t length = 0;
        for (const char* c = kOpening; *c; ++c)
            text[length++] = *c;
        for (const char* c = T::kClassName; *c; ++c)
            text[length++] = *c;
        text[length] = '>';
        return text;
    }();
};

/// Transfers a reference as it is stored: the file, by its number in the file that holds the reference, and the
/// object's path ID in it.
template <class TransferFunction>
void TransferReference(int32_t& instanceID, TransferFunction& transfer);

extern template void TransferReference(int32_t&, StreamedBinaryWrite&);
extern template void TransferReference(int32_t&, StreamedBinaryRead&);
extern template void TransferReference(int32_t&, PPtrRemapTransfer&);
extern template void TransferReference(int32_t&, TypeTreeGenerator&);
extern template void TransferReference(int32_t&, SafeBinaryRead&);
extern template void TransferReference(int32_t&, JSONWrite&);
extern template void TransferReference(int32_t&, JSONRead&);
