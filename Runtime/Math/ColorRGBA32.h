#pragma once

#include "Runtime/Math/ColorRGBAf.h"

#include <cstdint>

/// A colour of four bytes, which lie in the order r, g, b, a.
class ColorRGBA32
{
public:
    static const char* GetTypeString() { return "ColorRGBA"; }

    /// The colour is stored as one number whose bytes are the channels; JSON names the channels.
    template <class TransferFunction>
    void Transfer(TransferFunction& transfer)
    {
        if constexpr (TransferFunction::kIsJSON)
        {
            transfer.Transfer(r, "r");
            transfer.Transfer(g, "g");
            transfer.Transfer(b, "b");
            transfer.Transfer(a, "a");
        }
        else
        {
            transfer.SetVersion(2);
            uint32_t rgba = __builtin_bit_cast(uint32_t, *this);
            transfer.Transfer(rgba, "rgba", kMetaHidden);
            // The number was swapped like all others, but channels have an order of their own.
            if (TransferFunction::kIsReading && transfer.DidReadLastField() && transfer.GetFlags() & kTransferSwapBytes)
                rgba = __builtin_bswap32(rgba);
            *this = __builtin_bit_cast(ColorRGBA32, rgba);
        }
    }

    ColorRGBA32() = default; // not initialised
    constexpr ColorRGBA32(uint8_t inR, uint8_t inG, uint8_t inB, uint8_t inA = 255) : r(inR), g(inG), b(inB), a(inA) {}

    /// Channels are clamped to 0 ... 1, and rounded.
    explicit constexpr ColorRGBA32(const ColorRGBAf& color)
        : r(ToByte(color.r)), g(ToByte(color.g)), b(ToByte(color.b)), a(ToByte(color.a))
    {
    }
    explicit constexpr operator ColorRGBAf() const
    {
        return ColorRGBAf(r / 255.0F, g / 255.0F, b / 255.0F, a / 255.0F);
    }

    constexpr bool operator==(const ColorRGBA32& other) const = default;

    uint8_t r, g, b, a;

private:
    static constexpr uint8_t ToByte(float channel)
    {
        return channel > 0.0F ? uint8_t((channel < 1.0F ? channel : 1.0F) * 255.0F + 0.5F) : 0;
    }
};
static_assert(sizeof(ColorRGBA32) == 4);
