#pragma once

#include "Runtime/Serialize/TransferFlags.h"

/// Three whole numbers: Vector3Int to scripts.
struct int3_storage
{
    static const char* GetTypeString() { return "int3_storage"; }
    static constexpr bool kHasStoredLayout = true; // 4-byte values, as in files

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.AddMetaFlags(kMetaVector);
        transfer.Transfer(x, "x");
        transfer.Transfer(y, "y");
        transfer.Transfer(z, "z");
    }

    bool operator==(const int3_storage&) const = default;

    int32_t x = 0, y = 0, z = 0;
};
