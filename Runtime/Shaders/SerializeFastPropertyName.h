#pragma once

#include "Runtime/GfxDevice/FastPropertyName.h"
#include "Runtime/Serialize/SerializeTraits.h"

/// Files hold the name, since the numbers are those of one run. No name at all is stored as "<noninit>".
template <>
struct SerializeTraits<FastPropertyName>
{
    static constexpr bool kIsBasic = false;
    static constexpr bool kMayHoldReferences = false;
    static const char* GetTypeString() { return SerializeTraits<core::string>::GetTypeString(); }

    template <class TransferFunction>
    static void Transfer(FastPropertyName& data, TransferFunction& transfer)
    {
        core::string name;
        if constexpr (!TransferFunction::kIsReading)
            name = data.GetName();
        transfer.TransferStringData(name);
        if constexpr (TransferFunction::kIsReading)
            data.SetName(name.c_str());
    }
};
