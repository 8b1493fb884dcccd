#pragma once

#include "Modules/ParticleSystem/ParticleSystemModule.h"
#include "Runtime/Serialize/TransferFamiliesAll.h"

#include <utility>

// For the source files of modules. Every value that a module stores is brought into its range right behind its
// transfer, wherever it came from:
//
//     template <class TransferFunction>
//     void ColorBySpeedModule::Transfer(TransferFunction& transfer)
//     {
//         ParticleSystemModule::Transfer(transfer);
//         transfer.Transfer(gradient, "gradient");
//         TransferInRange(transfer, strength, "strength", kStrengthRange);
//     }
//     IMPLEMENT_MODULE_TRANSFER(ColorBySpeedModule)

template <class TransferFunction, class T>
void TransferInRange(TransferFunction& transfer, T& value, const char* name, const SettingRange<T>& range)
{
    transfer.Transfer(value, name);
    range.Limit(value);
}
template <class TransferFunction>
void TransferInRange(TransferFunction& transfer, MinMaxCurve& curve, const char* name, const SettingRange<float>& range)
{
    transfer.Transfer(curve, name);
    curve.Limit(range);
}
template <class TransferFunction>
void TransferInRange(TransferFunction& transfer, Vector2f& value, const char* name, const SettingRange<float>& range)
{
    transfer.Transfer(value, name);
    range.Limit(value.x);
    range.Limit(value.y);
}
/// A choice that is stored as a number, from 0 to that of `last`.
template <class TransferFunction, class Enum>
void TransferInRange(TransferFunction& transfer, Enum& value, const char* name, Enum last)
{
    auto number = int32_t(value);
    TransferInRange(transfer, number, name, SettingRange<int32_t>{0, int32_t(last)});
    if (value != Enum(number))
        value = Enum(number);
}

/// What an older layout had under this name; without it, `absent`.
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
