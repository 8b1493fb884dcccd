#pragma once

#include "Runtime/BaseClasses/TypeRegistry.h"
#include "Runtime/Serialize/SerializeTraits.h"

/// A native class as a stored value: its class ID, -1 for none.
template <>
struct SerializeTraits<const NativeTypeRecord*>
{
    static constexpr bool kIsBasic = false;
    static constexpr bool kMayHoldReferences = false;
    static const char* GetTypeString() { return CommonTypeTreeString("Type*"); }

    template <class TransferFunction>
    static void Transfer(const NativeTypeRecord*& type, TransferFunction& transfer)
    {
        int32_t persistentTypeID = type ? type->persistentTypeID : -1;
        transfer.TransferBasicData(persistentTypeID);
        if constexpr (TransferFunction::kIsReading)
            type = persistentTypeID != -1 ? TypeRegistry::FindTypeByPersistentTypeID(persistentTypeID) : nullptr;
    }
};
