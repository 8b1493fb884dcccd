#pragma once

#include "Runtime/Serialize/TransferFlags.h"

/// A set of layers, a bit for each: LayerMask to scripts.
struct BitField
{
    static const char* GetTypeString() { return "BitField"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.SetVersion(2);
        transfer.Transfer(m_Bits, "m_Bits", kMetaHidden | kMetaSetOfBits);
        // Old files have 16 layers, of which bit 5 stands for all that came later.
        if (TransferFunction::kIsReading && transfer.IsVersionSmallerOrEqual(1) && (m_Bits & 32))
            m_Bits |= 0xFFFF0000;
    }

    bool operator==(const BitField&) const = default;

    uint32_t m_Bits = 0;
};
