#pragma once

#include "Runtime/Serialize/TransferFlags.h"

/// Two whole numbers: Vector2Int to scripts.
struct int2_storage
{
    static const char* GetTypeString() { return "int2_storage"; }
    static constexpr bool kHasStoredLayout = true; // 4-byte values, as in files

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.AddMetaFlags(kMetaVector);
        transfer.Transfer(x, "x");
        transfer.Transfer(y, "y");
    }

    bool operator==(const int2_storage&) const = default;

    int32_t x = 0, y = 0;
};
