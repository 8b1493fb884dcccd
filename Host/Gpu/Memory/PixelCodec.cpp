/*
 * Translates between the bytes of one pixel and four doubles, for formats that are not compressed.
 * A fixed list describes the formats, and Get looks up a description by the format's number.
 * Decode takes a pixel apart from the lowest bit up and hands the raw bits to DecodeChannel, which
 * gives them their meaning; Encode goes the other way through EncodeChannel. Common layouts and
 * shared exponents leave on paths of their own before the general loop. The lookup tables are
 * built at first use and only read afterwards.
 */
#include "Host/Gpu/Memory/PixelCodec.h"

#include "Host/Gpu/Memory/Half.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <span>

namespace Host::Gpu
{
// A compressed format is described by its block alone. It gets no channels, so the loops over them
// have nothing to do.
static constexpr PixelCodec Compressed(PixelFormat format, uint8_t bytes, uint8_t width, uint8_t height)
{
    return {format, PixelCodec::kCompressed, bytes, width, height};
}

static constexpr PixelCodec Plain(PixelFormat format, PixelCodec::Kind kind, const char* channels, uint8_t b0,
                                  uint8_t b1 = 0, uint8_t b2 = 0, uint8_t b3 = 0)
{
    // The widths are added and rounded up to whole bytes: 5 + 6 + 5 bits make (16 + 7) / 8 = 2
    // bytes, and 32 + 8 make 5, without padding after the stencil.
    PixelCodec codec = {format, kind, uint8_t((b0 + b1 + b2 + b3 + 7) / 8)};
    // The text needs one letter for each width, in the same order. What it leaves at 0 ends the
    // loops over the channels.
    for (int i = 0; channels[i]; ++i)
        codec.channels[i] = channels[i];
    codec.bits[0] = b0;
    codec.bits[1] = b1;
    codec.bits[2] = b2;
    codec.bits[3] = b3;
    return codec;
}

static std::span<const PixelCodec> GetCodecs()
{
    using enum PixelFormat;
    using enum PixelCodec::Kind;
    // The order of the entries does not matter, since Get files them by format. Those with 8
    // channels are written out because Plain takes only 4 widths. Depth and stencil are handled as
    // red, and an X keeps the room of the other part: X32_Stencil8 skips 32 bits to reach the
    // stencil byte that Depth32Float_Stencil8 leaves out.
    static constexpr PixelCodec s_Codecs[] = {
        Plain(A8Unorm, kUnorm, "A", 8),
        Plain(R8Unorm, kUnorm, "R", 8),
        Plain(R8Unorm_sRGB, kSRGB, "R", 8),
        Plain(R8Snorm, kSnorm, "R", 8),
        Plain(R8Uint, kUint, "R", 8),
        Plain(R8Sint, kSint, "R", 8),
        Plain(R16Unorm, kUnorm, "R", 16),
        Plain(R16Snorm, kSnorm, "R", 16),
        Plain(R16Uint, kUint, "R", 16),
        Plain(R16Sint, kSint, "R", 16),
        Plain(R16Float, kFloat, "R", 16),
        Plain(RG8Unorm, kUnorm, "RG", 8, 8),
        Plain(RG8Unorm_sRGB, kSRGB, "RG", 8, 8),
        Plain(RG8Snorm, kSnorm, "RG", 8, 8),
        Plain(RG8Uint, kUint, "RG", 8, 8),
        Plain(RG8Sint, kSint, "RG", 8, 8),
        Plain(B5G6R5Unorm, kUnorm, "BGR", 5, 6, 5),
        Plain(A1BGR5Unorm, kUnorm, "ABGR", 1, 5, 5, 5),
        Plain(ABGR4Unorm, kUnorm, "ABGR", 4, 4, 4, 4),
        Plain(BGR5A1Unorm, kUnorm, "BGRA", 5, 5, 5, 1),
        Plain(R32Uint, kUint, "R", 32),
        Plain(R32Sint, kSint, "R", 32),
        Plain(R32Float, kFloat, "R", 32),
        Plain(RG16Unorm, kUnorm, "RG", 16, 16),
        Plain(RG16Snorm, kSnorm, "RG", 16, 16),
        Plain(RG16Uint, kUint, "RG", 16, 16),
        Plain(RG16Sint, kSint, "RG", 16, 16),
        Plain(RG16Float, kFloat, "RG", 16, 16),
        Plain(RGBA8Unorm, kUnorm, "RGBA", 8, 8, 8, 8),
        Plain(RGBA8Unorm_sRGB, kSRGB, "RGBA", 8, 8, 8, 8),
        Plain(RGBA8Snorm, kSnorm, "RGBA", 8, 8, 8, 8),
        Plain(RGBA8Uint, kUint, "RGBA", 8, 8, 8, 8),
        Plain(RGBA8Sint, kSint, "RGBA", 8, 8, 8, 8),
        Plain(BGRA8Unorm, kUnorm, "BGRA", 8, 8, 8, 8),
        Plain(BGRA8Unorm_sRGB, kSRGB, "BGRA", 8, 8, 8, 8),
        Plain(RGB10A2Unorm, kUnorm, "RGBA", 10, 10, 10, 2),
        Plain(RGB10A2Uint, kUint, "RGBA", 10, 10, 10, 2),
        Plain(RG11B10Float, kFloat, "RGB", 11, 11, 10),
        Plain(RGB9E5Float, kSharedExponent, "RGB", 9, 9, 9, 5),
        Plain(BGR10A2Unorm, kUnorm, "BGRA", 10, 10, 10, 2),
        Plain(BGR10_XR, kExtendedRange, "BGRX", 10, 10, 10, 2),
        Plain(BGR10_XR_sRGB, kExtendedRangeSRGB, "BGRX", 10, 10, 10, 2),
        Plain(RG32Uint, kUint, "RG", 32, 32),
        Plain(RG32Sint, kSint, "RG", 32, 32),
        Plain(RG32Float, kFloat, "RG", 32, 32),
        Plain(RGBA16Unorm, kUnorm, "RGBA", 16, 16, 16, 16),
        Plain(RGBA16Snorm, kSnorm, "RGBA", 16, 16, 16, 16),
        Plain(RGBA16Uint, kUint, "RGBA", 16, 16, 16, 16),
        Plain(RGBA16Sint, kSint, "RGBA", 16, 16, 16, 16),
        Plain(RGBA16Float, kFloat, "RGBA", 16, 16, 16, 16),
        {BGRA10_XR, kExtendedRange, 8, 1, 1, "XBXGXRXA", {6, 10, 6, 10, 6, 10, 6, 10}},
        {BGRA10_XR_sRGB, kExtendedRangeSRGB, 8, 1, 1, "XBXGXRXA", {6, 10, 6, 10, 6, 10, 6, 10}},
        Plain(RGBA32Uint, kUint, "RGBA", 32, 32, 32, 32),
        Plain(RGBA32Sint, kSint, "RGBA", 32, 32, 32, 32),
        Plain(RGBA32Float, kFloat, "RGBA", 32, 32, 32, 32),

        Compressed(BC1_RGBA, 8, 4, 4),
        Compressed(BC1_RGBA_sRGB, 8, 4, 4),
        Compressed(BC2_RGBA, 16, 4, 4),
        Compressed(BC2_RGBA_sRGB, 16, 4, 4),
        Compressed(BC3_RGBA, 16, 4, 4),
        Compressed(BC3_RGBA_sRGB, 16, 4, 4),
        Compressed(BC4_RUnorm, 8, 4, 4),
        Compressed(BC4_RSnorm, 8, 4, 4),
        Compressed(BC5_RGUnorm, 16, 4, 4),
        Compressed(BC5_RGSnorm, 16, 4, 4),
        Compressed(BC6H_RGBFloat, 16, 4, 4),
        Compressed(BC6H_RGBUfloat, 16, 4, 4),
        Compressed(BC7_RGBAUnorm, 16, 4, 4),
        Compressed(BC7_RGBAUnorm_sRGB, 16, 4, 4),
        Compressed(PVRTC_RGB_2BPP, 8, 8, 4),
        Compressed(PVRTC_RGB_2BPP_sRGB, 8, 8, 4),
        Compressed(PVRTC_RGB_4BPP, 8, 4, 4),
        Compressed(PVRTC_RGB_4BPP_sRGB, 8, 4, 4),
        Compressed(PVRTC_RGBA_2BPP, 8, 8, 4),
        Compressed(PVRTC_RGBA_2BPP_sRGB, 8, 8, 4),
        Compressed(PVRTC_RGBA_4BPP, 8, 4, 4),
        Compressed(PVRTC_RGBA_4BPP_sRGB, 8, 4, 4),
        Compressed(EAC_R11Unorm, 8, 4, 4),
        Compressed(EAC_R11Snorm, 8, 4, 4),
        Compressed(EAC_RG11Unorm, 16, 4, 4),
        Compressed(EAC_RG11Snorm, 16, 4, 4),
        Compressed(EAC_RGBA8, 16, 4, 4),
        Compressed(EAC_RGBA8_sRGB, 16, 4, 4),
        Compressed(ETC2_RGB8, 8, 4, 4),
        Compressed(ETC2_RGB8_sRGB, 8, 4, 4),
        Compressed(ETC2_RGB8A1, 8, 4, 4),
        Compressed(ETC2_RGB8A1_sRGB, 8, 4, 4),
        Compressed(ASTC_4x4_sRGB, 16, 4, 4),
        Compressed(ASTC_5x5_sRGB, 16, 5, 5),
        Compressed(ASTC_6x6_sRGB, 16, 6, 6),
        Compressed(ASTC_8x8_sRGB, 16, 8, 8),
        Compressed(ASTC_10x10_sRGB, 16, 10, 10),
        Compressed(ASTC_12x12_sRGB, 16, 12, 12),
        Compressed(ASTC_4x4_LDR, 16, 4, 4),
        Compressed(ASTC_5x5_LDR, 16, 5, 5),
        Compressed(ASTC_6x6_LDR, 16, 6, 6),
        Compressed(ASTC_8x8_LDR, 16, 8, 8),
        Compressed(ASTC_10x10_LDR, 16, 10, 10),
        Compressed(ASTC_12x12_LDR, 16, 12, 12),
        Compressed(ASTC_4x4_HDR, 16, 4, 4),
        Compressed(ASTC_5x5_HDR, 16, 5, 5),
        Compressed(ASTC_6x6_HDR, 16, 6, 6),
        Compressed(ASTC_8x8_HDR, 16, 8, 8),
        Compressed(ASTC_10x10_HDR, 16, 10, 10),
        Compressed(ASTC_12x12_HDR, 16, 12, 12),
        Compressed(GBGR422, 4, 2, 1),

        Plain(Depth16Unorm, kUnorm, "R", 16),
        Plain(Depth32Float, kFloat, "R", 32),
        Plain(Stencil8, kUint, "R", 8),
        Plain(Depth24Unorm_Stencil8, kUnorm, "RX", 24, 8),
        Plain(Depth32Float_Stencil8, kFloat, "RX", 32, 8),
        Plain(X32_Stencil8, kUint, "XR", 32, 8),
        Plain(X24_Stencil8, kUint, "XR", 24, 8),
    };
    return s_Codecs;
}

const PixelCodec& PixelCodec::Get(PixelFormat format)
{
    static const auto s_ByFormat = []
    {
        // Formats that are not in the list keep kNone, 0 bytes and blocks of 1 x 1, so counting
        // their blocks does not divide by 0. The numbers of the listed formats must stay below
        // 600, as the loop writes without a check.
        std::array<PixelCodec, 600> table = {};
        for (const PixelCodec& codec : GetCodecs())
            table[size_t(codec.format)] = codec;
        return table;
    }();
    // Numbers past the table share entry 0 instead of reading beyond its end.
    return s_ByFormat[size_t(format) < s_ByFormat.size() ? size_t(format) : 0];
}

bool PixelCodec::HasDepth() const
{
    using enum PixelFormat;
    return format == Depth16Unorm || format == Depth32Float || format == Depth24Unorm_Stencil8 ||
           format == Depth32Float_Stencil8;
}

// The X formats count as stencil but not as depth: their pixels have room for both, but only the
// stencil can be reached through them.
bool PixelCodec::HasStencil() const
{
    using enum PixelFormat;
    return format == Stencil8 || format == Depth24Unorm_Stencil8 || format == Depth32Float_Stencil8 ||
           format == X32_Stencil8 || format == X24_Stencil8;
}

bool PixelCodec::IsAppleOnly() const
{
    using enum PixelFormat;
    // The ranges compare the numbers of the enum, so they depend on its order: a format added
    // between two ends counts as Apple's, too.
    return format == R8Unorm_sRGB || format == RG8Unorm_sRGB || (format >= B5G6R5Unorm && format <= BGR5A1Unorm) ||
           (format >= PVRTC_RGB_2BPP && format <= ASTC_12x12_HDR) || format >= BGRA10_XR;
}

/// Floats of 10 and 11 bits are halves without a sign and the last bits of the mantissa.
static double DecodeSmallFloat(uint32_t value, int bits)
{
    // The shift puts the 5 bits of the exponent where a half has them. With 11 bits it is 4: 0x3c0
    // becomes 0x3c00, which is 1.
    return HalfToFloat(uint16_t(bits == 16 ? value : value << (15 - bits)));
}

static uint32_t EncodeSmallFloat(double value, int bits)
{
    if (bits == 16)
        return FloatToHalf(float(value));
    if (!(value > 0)) // these floats have no sign; NaN becomes 0, too
        return 0;
    const int dropped = 15 - bits;
    const uint32_t half = FloatToHalf(float(value));
    // Adding half of the last kept unit rounds to the nearest. With 11 bits, 4 are dropped: 0x3c07
    // + 8 still gives 0x3c0, but 0x3c08 + 8 gives 0x3c1. A carry into the exponent is right as
    // well: 0x7bff ends as 0x7c0, infinity.
    return half >= 0x7c00 ? half >> dropped : (half + (1u << (dropped - 1))) >> dropped;
}

double DecodeSRGB(double value)
{
    // The curve is mirrored below 0, because extended ranges have negative numbers, and pow would
    // make NaN of them.
    const double magnitude = std::abs(value);
    return std::copysign(magnitude <= 0.04045 ? magnitude / 12.92 : std::pow((magnitude + 0.055) / 1.055, 2.4), value);
}

static double EncodeSRGB(double value)
{
    // The inverse of DecodeSRGB. EncodeChannel calls it before clamping, so numbers below 0 and
    // above 1 come in here.
    const double magnitude = std::abs(value);
    return std::copysign(magnitude <= 0.0031308 ? magnitude * 12.92 : 1.055 * std::pow(magnitude, 1 / 2.4) - 0.055,
                         value);
}

static const std::array<double, 256>& GetSRGBTable()
{
    // Saves a pow for each color channel read. 256 entries are enough because the kSRGB formats in
    // the list have only channels of 8 bits.
    static const auto s_Table = []
    {
        std::array<double, 256> table;
        for (int i = 0; i < 256; ++i)
            table[i] = DecodeSRGB(i / 255.0);
        return table;
    }();
    return s_Table;
}

// The index in a Color, or -1 for the X, whose bits the callers skip.
static int GetChannel(char name)
{
    return name == 'R' ? 0 : name == 'G' ? 1 : name == 'B' ? 2 : name == 'A' ? 3 : -1;
}

static double DecodeChannel(PixelCodec::Kind kind, uint32_t value, int bits, bool isAlpha)
{
    // Shifting 1u by 32 places is undefined, hence the special case. Half of this, largest >> 1,
    // is the greatest signed number: 127 for 8 bits.
    const uint32_t largest = bits == 32 ? ~0u : (1u << bits) - 1;
    switch (kind)
    {
    case PixelCodec::kSRGB:
        if (!isAlpha)
            return GetSRGBTable()[value];
        [[fallthrough]];
    case PixelCodec::kUnorm:
        return double(value) / largest;
    case PixelCodec::kSnorm:
        // Shifting up and down again spreads the sign bit over the upper bits. 0x80 would give
        // -128 / 127, a little below the range, so it is raised to -1, the same as 0x81.
        return std::max(double(int32_t(value << (32 - bits)) >> (32 - bits)) / (largest >> 1), -1.0);
    case PixelCodec::kSint:
        return int32_t(value << (32 - bits)) >> (32 - bits);
    case PixelCodec::kFloat:
        return bits == 32 ? std::bit_cast<float>(value) : DecodeSmallFloat(value, bits);
    case PixelCodec::kExtendedRange:
        // 384 stands for 0 and 894 for 1, so 10 bits reach from about -0.75 to 1.25.
        return (int(value) - 384) / 510.0;
    case PixelCodec::kExtendedRangeSRGB:
        return isAlpha ? (int(value) - 384) / 510.0 : DecodeSRGB((int(value) - 384) / 510.0);
    default:
        return value;
    }
}

static uint32_t EncodeChannel(PixelCodec::Kind kind, double value, int bits, bool isAlpha)
{
    const uint32_t largest = bits == 32 ? ~0u : (1u << bits) - 1;
    // Floats leave first: they need neither the clamping nor the replacement of NaN below.
    if (kind == PixelCodec::kFloat)
        return bits == 32 ? std::bit_cast<uint32_t>(float(value)) : EncodeSmallFloat(value, bits);
    // clamp would let NaN through, and casting NaN to an integer is undefined.
    if (std::isnan(value))
        value = 0;
    if ((kind == PixelCodec::kSRGB || kind == PixelCodec::kExtendedRangeSRGB) && !isAlpha)
        value = EncodeSRGB(value);
    switch (kind)
    {
    case PixelCodec::kSRGB:
    case PixelCodec::kUnorm:
        // The cast cuts the fraction off, so 0.5 is added to round: 0.5 * 255 + 0.5 is 128.
        return uint32_t(std::clamp(value, 0.0, 1.0) * largest + 0.5);
    case PixelCodec::kSnorm:
        // The mask cuts the sign to the channel's width: -1 becomes -127, which is 0x81 in 8 bits.
        // Without it, the upper bits would spill over the neighboring channels in Encode.
        return uint32_t(int32_t(std::nearbyint(std::clamp(value, -1.0, 1.0) * (largest >> 1)))) & largest;
    case PixelCodec::kSint:
        // Integers are cut towards 0, not rounded. With 8 bits, the ends are -128 and 127.
        return uint32_t(int32_t(std::clamp(value, -double(largest >> 1) - 1, double(largest >> 1)))) & largest;
    case PixelCodec::kExtendedRange:
    case PixelCodec::kExtendedRangeSRGB:
        // This adds 384 for the zero point and 0.5 for rounding: 1 becomes 894.5 and is stored as
        // 894.
        return uint32_t(std::clamp(value * 510 + 384.5, 0.0, 1023.0));
    default:
        return uint32_t(std::clamp(value, 0.0, double(largest)));
    }
}

/// The pixels that nearly all targets and textures have: 8 bits for each channel, red or blue first.
static bool IsUsual(const PixelCodec& codec)
{
    // The width of the fourth channel keeps out RGB10A2Unorm, which has 2 bits there, and
    // Depth24Unorm_Stencil8, which has none.
    return codec.kind == PixelCodec::kUnorm && codec.bytes == 4 && codec.bits[3] == 8;
}

Color PixelCodec::Decode(const char* pixel) const
{
    if (IsUsual(*this))
    {
        const auto* p = reinterpret_cast<const uint8_t*>(pixel);
        // Red is byte 0 or 2, and blue is the other one, 2 - red.
        const int red = channels[0] == 'R' ? 0 : 2;
        return {p[red] / 255.0, p[1] / 255.0, p[2 - red] / 255.0, p[3] / 255.0};
    }
    // Here one channel fills the whole pixel, as in Depth32Float and Stencil8. The copy fills the
    // first bytes of value, which are the low ones only on a little-endian host.
    if (channels[0] == 'R' && !channels[1])
    {
        uint32_t value = 0;
        memcpy(&value, pixel, bytes);
        return {DecodeChannel(kind, value, bits[0], false), 0, 0, 1};
    }
    if (format == PixelFormat::RGBA16Float)
    {
        uint16_t halves[4];
        memcpy(halves, pixel, sizeof halves);
        return {HalfToFloat(halves[0]), HalfToFloat(halves[1]), HalfToFloat(halves[2]), HalfToFloat(halves[3])};
    }
    uint64_t words[3] = {}; // one more than any pixel has, for channels across two of them
    memcpy(words, pixel, bytes);
    Color color = {0, 0, 0, 1};
    if (kind == kSharedExponent)
    {
        // The three mantissas of 9 bits share the exponent in the top 5. 24 is the bias of 15 plus
        // the 9 bits: mantissa 256 with exponent 16 is 256 * 2^-8 = 1.
        for (int i = 0; i < 3; ++i)
            color[i] = std::ldexp(words[0] >> 9 * i & 511, int(words[0] >> 27 & 31) - 24);
        return color;
    }
    int place = 0;
    // The place moves on after a skipped channel, too, so that an X keeps its room.
    for (int i = 0; channels[i]; place += bits[i++])
    {
        const int channel = GetChannel(channels[i]);
        if (channel < 0)
            continue;
        const int shift = place % 64;
        uint64_t value = words[place / 64] >> shift;
        // The upper bits of a channel that crosses the word's end come from the next word. No
        // channel is wider than 32 bits, so shift is above 32 here, and 64 - shift is a valid
        // shift.
        if (shift + bits[i] > 64)
            value |= words[place / 64 + 1] << (64 - shift);
        color[channel] = DecodeChannel(kind, uint32_t(value & ((1ull << bits[i]) - 1)), bits[i], channel == 3);
    }
    return color;
}

static uint32_t EncodeSharedExponent(const Color& color)
{
    // The largest number that fits is mantissa 511 with exponent 31, or 65408. Clamping to it
    // keeps the exponent within 5 bits.
    constexpr double kLargest = 511.0 / 512 * 65536;
    double largest = 0;
    for (int i = 0; i < 3; ++i)
        largest = std::max(largest, std::clamp(color[i], 0.0, kLargest));
    int exponent = 0;
    // frexp gives a fraction from 0.5 up to 1, so the largest color uses all 9 bits: 1 is 0.5 *
    // 2^1, hence exponent 16 and mantissa 256. Tiny colors stop at exponent 0 and lose bits
    // instead.
    std::frexp(largest, &exponent);
    exponent = std::max(exponent + 15, 0);
    // Rounding may need a tenth bit: 0.9995 with exponent 15 would become 512. With exponent 16 it
    // is 256.
    if (std::nearbyint(std::ldexp(largest, 24 - exponent)) > 511)
        ++exponent;
    uint32_t packed = uint32_t(exponent) << 27;
    for (int i = 0; i < 3; ++i)
        packed |= uint32_t(std::nearbyint(std::ldexp(std::clamp(color[i], 0.0, kLargest), 24 - exponent))) << 9 * i;
    return packed;
}

void PixelCodec::Encode(const Color& color, char* pixel) const
{
    if (IsUsual(*this))
    {
        const int red = channels[0] == 'R' ? 0 : 2;
        const auto convert = [](double value) // not a number: 0
        { return char(value > 0 ? uint8_t(std::min(value, 1.0) * 255 + 0.5) : 0); };
        pixel[red] = convert(color[0]);
        pixel[1] = convert(color[1]);
        pixel[2 - red] = convert(color[2]);
        pixel[3] = convert(color[3]);
        return;
    }
    if (format == PixelFormat::RGBA16Float)
    {
        const uint16_t halves[4] = {FloatToHalf(float(color[0])), FloatToHalf(float(color[1])),
                                    FloatToHalf(float(color[2])), FloatToHalf(float(color[3]))};
        memcpy(pixel, halves, sizeof halves);
        return;
    }
    if (kind == kSharedExponent)
    {
        const uint32_t packed = EncodeSharedExponent(color);
        memcpy(pixel, &packed, sizeof packed);
        return;
    }
    // Starting from the old pixel lets one part be written alone: Depth32Float_Stencil8 leaves the
    // stencil as it was, and X32_Stencil8 the depth.
    uint64_t words[3] = {};
    memcpy(words, pixel, bytes); // what belongs to no channel stays
    int place = 0;
    for (int i = 0; channels[i]; place += bits[i++])
    {
        const int channel = GetChannel(channels[i]);
        if (channel < 0)
            continue;
        // EncodeChannel sets no bits above the channel's width, so the value can be merged without
        // masking it again.
        const uint64_t value = EncodeChannel(kind, color[channel], bits[i], channel == 3);
        const uint64_t mask = (1ull << bits[i]) - 1;
        const int shift = place % 64;
        words[place / 64] = (words[place / 64] & ~(mask << shift)) | value << shift;
        if (shift + bits[i] > 64)
            words[place / 64 + 1] = (words[place / 64 + 1] & ~(mask >> (64 - shift))) | value >> (64 - shift);
    }
    memcpy(pixel, words, bytes);
}
} // namespace Host::Gpu
