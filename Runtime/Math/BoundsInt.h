#pragma once

#include "Runtime/Math/int3_storage.h"

/// A box of whole cells, by its least corner and its size.
struct BoundsInt
{
    static const char* GetTypeString() { return "BoundsInt"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Position, "m_Position");
        transfer.Transfer(m_Size, "m_Size");
    }

    bool operator==(const BoundsInt&) const = default;

    int3_storage m_Position;
    int3_storage m_Size;
};
