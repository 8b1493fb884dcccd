#pragma once

#include "Modules/ParticleSystem/SettingRange.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"

/// Transfers a setting, and brings it into its range (see LimitSetting), wherever it came from. Enumerations are stored
/// as numbers.
template <auto kRange = AnyValue{}, class TransferFunction, class T>
void TransferSetting(TransferFunction& transfer, T& value, const char* name)
{
    if constexpr (std::is_enum_v<T>)
    {
        auto number = int32_t(value);
        transfer.Transfer(number, name);
        if (value != T(number))
            value = T(number);
    }
    else
        transfer.Transfer(value, name);
    LimitSetting<kRange>(value);
}

/// Reads the value that an older layout had under this name; without it, `absent`.
template <class T, class TransferFunction>
T TransferOld(TransferFunction& transfer, const char* name, T absent = {})
{
    transfer.Transfer(absent, name);
    return absent;
}

#define IMPLEMENT_MODULE_TRANSFER(Module)                                                                              \
    template void Module::Transfer(StreamedBinaryWrite&);                                                              \
    template void Module::Transfer(StreamedBinaryRead&);                                                               \
    template void Module::Transfer(PPtrRemapTransfer&);                                                                \
    template void Module::Transfer(TypeTreeGenerator&);                                                                \
    template void Module::Transfer(SafeBinaryRead&);
