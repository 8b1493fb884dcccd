/*
 * Holds four whole-number distances, 0 by default, which are compared by value and serialised
 * under their member names in the order left, right, top, bottom.
 */
#pragma once

#include <cstdint>

/// Distances from the four edges of a rectangle.
struct RectOffset
{
    static const char* GetTypeString() { return "RectOffset"; }

    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        transfer.Transfer(m_Left, "m_Left");
        transfer.Transfer(m_Right, "m_Right");
        transfer.Transfer(m_Top, "m_Top");
        transfer.Transfer(m_Bottom, "m_Bottom");
    }

    bool operator==(const RectOffset&) const = default;

    int32_t m_Left = 0, m_Right = 0, m_Top = 0, m_Bottom = 0;
};
