/*
 * Converts single rows of pixels between graphics formats and compares the bytes that come out
 * with bytes worked out by hand or by simple rules. Pixels travel as strings: hex text becomes
 * bytes, Convert blits them as an image one row high, and the result becomes hex again, so that a
 * failure can be read. The first test crosses the formats of kFullChannels with each other and
 * checks where channels go, the second checks rounding and special values. The third bypasses the
 * blitter and runs conversion chains directly, to compare a whole row with the same row done pixel
 * by pixel.
 */
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/Graphics/Blitter/ConversionChain.h"
#include "Runtime/Graphics/Blitter/ImageBlitter.h"
#include "Runtime/Graphics/Blitter/PixelLayouts.h"
#include "Tests/Support/CapturedLog.h"

#include <gmock/gmock.h>

#include <random>

namespace
{
/// Two digits a byte, in the order in which the bytes lie.
std::string FromHex(std::string_view hex)
{
    // The text must have an even number of digits: substr cuts a last odd digit short, and it
    // would become a byte of its own.
    std::string bytes;
    for (size_t i = 0; i < hex.size(); i += 2)
        bytes += char(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16));
    return bytes;
}

std::string ToHex(std::string_view bytes)
{
    std::string hex;
    // The cast matters for the first digit: where char is signed, CD is -51, and -51 >> 4 would
    // give the index -4. Masking with 15 gives 0 to 15 either way. Digits are upper case, so
    // expected strings must be too, as they are compared as text.
    for (const char byte : bytes)
        hex += {"0123456789ABCDEF"[uint8_t(byte) >> 4], "0123456789ABCDEF"[byte & 15]};
    return hex;
}

std::string Convert(GraphicsFormat from, std::string pixels, GraphicsFormat to)
{
    // The width follows from the length of the data: 8 bytes of a format with 4 bytes a pixel are
    // 2 pixels.
    const int width = int(pixels.size()) / ComputeTextureRowBytes(1, from);
    // Filled with a pattern instead of zeros, so that a blit that writes nothing can be told from
    // one that writes black.
    std::string result(ComputeTextureRowBytes(width, to), '\xCD');
    // The row pitch may be 0 here, as there is no second row to find.
    BlitImage({width, 1, 0, from, pixels.data()}, {width, 1, 0, to, result.data()}, kBlitCopy);
    return result;
}

/// What full channels look like in formats that have fractions, floats or halves.
struct FullChannels
{
    GraphicsFormat format;
    const char *r, *g, *b, *a; ///< null: the format lacks the channel
};
constexpr const char* kNone = nullptr;
// Bytes stand as they lie in memory, the lowest first. Red in B5G6B5 is the value 0xF800, written
// 00F8, and the float 1.0 is 0x3F800000, written 0000803F.
constexpr FullChannels kFullChannels[] = {
    {kFormatARGB8_UNorm, "00FF0000", "0000FF00", "000000FF", "FF000000"},
    {kFormatAlpha8_UNorm, kNone, kNone, kNone, "FF"},
    {kFormatB5G6B5_UNorm, "00F8", "E007", "1F00", kNone},
    {kFormatRGB8_UNorm, "FF0000", "00FF00", "0000FF", kNone},
    {kFormatBGRA4_UNorm, "000F", "F000", "0F00", "00F0"},
    {kFormatBGR8_UNorm, "0000FF", "00FF00", "FF0000", kNone},
    {kFormatRGBA4_UNorm, "00F0", "000F", "F000", "0F00"},
    {kFormatBGRA8_UNorm, "0000FF00", "00FF0000", "FF000000", "000000FF"},
    {kFormatRGBA8_UNorm, "FF000000", "00FF0000", "0000FF00", "000000FF"},
    {kFormatR8_UNorm, "FF", kNone, kNone, kNone},
    {kFormatRG8_UNorm, "FF00", "00FF", kNone, kNone},
    {kFormatR16_UNorm, "FFFF", kNone, kNone, kNone},
    {kFormatRG16_UNorm, "FFFF0000", "0000FFFF", kNone, kNone},
    {kFormatRGB16_UNorm, "FFFF00000000", "0000FFFF0000", "00000000FFFF", kNone},
    {kFormatRGBA16_UNorm, "FFFF000000000000", "0000FFFF00000000", "00000000FFFF0000", "000000000000FFFF"},
    {kFormatR32_SFloat, "0000803F", kNone, kNone, kNone},
    {kFormatRG32_SFloat, "0000803F00000000", "000000000000803F", kNone, kNone},
    {kFormatRGB32_SFloat, "0000803F0000000000000000", "000000000000803F00000000", "00000000000000000000803F", kNone},
    {kFormatRGBA32_SFloat, "0000803F000000000000000000000000", "000000000000803F0000000000000000",
     "00000000000000000000803F00000000", "0000000000000000000000000000803F"},
    {kFormatARGB32_SFloat, "000000000000803F0000000000000000", "00000000000000000000803F00000000",
     "0000000000000000000000000000803F", "0000803F000000000000000000000000"},
    {kFormatR16_SFloat, "003C", kNone, kNone, kNone},
    {kFormatRG16_SFloat, "003C0000", "0000003C", kNone, kNone},
    {kFormatRGBA16_SFloat, "003C000000000000", "0000003C00000000", "00000000003C0000", "000000000000003C"},
    {kFormatBGR10XR_UNorm, "0000F03F", "00FC0F00", "FF030000", kNone},
    {kFormatRGB10A2_UNorm, "FF030000", "00FC0F00", "0000F03F", "000000C0"},
};

/// Adds a pixel whose channels are 0 or 1: red is the lowest bit.
void AddPixel(std::string& pixels, const FullChannels& format, int color)
{
    std::string pixel(ComputeTextureRowBytes(1, format.format), '\0');
    const char* const channels[] = {format.r, format.g, format.b, format.a};
    // Channels take up separate bits, so their patterns can be joined with OR. Color 5, red and
    // blue, in RGB8 is FF0000 | 0000FF = FF00FF. Bits for channels that the format lacks are
    // dropped.
    for (int i = 0; i < 4; ++i)
        if (channels[i] && color >> i & 1)
            for (size_t byte = 0; byte < pixel.size(); ++byte)
                pixel[byte] |= FromHex(channels[i])[byte];
    pixels += pixel;
}

bool IsDeadEnd(GraphicsFormat from, GraphicsFormat to)
{
    // RGB10A2 can be read only as itself or into RGBA8.
    if (from == kFormatRGB10A2_UNorm)
        return to != from && to != kFormatRGBA8_UNorm;
    // Nothing else leads into RGB10A2, since a source of that format has returned above. BGR10XR
    // can be written only from itself, though it can be read into other formats.
    return to == kFormatRGB10A2_UNorm || (to == kFormatBGR10XR_UNorm && from != to);
}

/// The same color with what becomes of channels that only the destination has.
int FillMissingChannels(int color, const FullChannels& from, GraphicsFormat to)
{
    // Bits of a color as AddPixel counts them: red 1, green 2, blue 4, alpha 8.
    constexpr int kColors = 7, kAlpha = 8;
    // Alpha alone gives black with that alpha, unlike the other formats, whose missing colors
    // become full.
    if (from.format == kFormatAlpha8_UNorm)
        return color & kAlpha;
    // The comparison relies on the order of the enum, in which the 16-bit normalized formats lie
    // between R16 and RGBA16. Those and the floating-point ones keep red as red.
    const bool isGrey = !IsIEEE754Format(to) && (to < kFormatR16_UNorm || to > kFormatRGBA16_UNorm);
    // A single 16-bit channel spreads over all three colors and is opaque: color 1 becomes 15,
    // white, and color 0 becomes 8, black.
    if (from.format == kFormatR16_UNorm && isGrey)
        return kAlpha | (color & 1 ? kColors : 0);
    // Missing channels become full. From R8, color 0 becomes 14: no red, but green, blue and
    // alpha.
    return color | (from.r ? 0 : 1) | (from.g ? 0 : 2) | (from.b ? 0 : 4) | (from.a ? 0 : kAlpha);
}
} // namespace

TEST(Conversion, FindsEachChannelInEachPairOfFormats)
{
    CapturedLog log;
    for (const FullChannels& from : kFullChannels)
        for (const FullChannels& to : kFullChannels)
        {
            std::string pixels, expected;
            for (int color = 0; color < 16; ++color)
            {
                // The source holds all 16 mixtures of full and empty channels side by side, so one
                // blit for each pair of formats covers them. Source and expectation must be added
                // in step.
                AddPixel(pixels, from, color);
                AddPixel(expected, to, FillMissingChannels(color, from, to.format));
            }
            const char* expectedLog = "";
            if (IsDeadEnd(from.format, to.format))
            {
                // A conversion that isn't supported must leave the destination as Convert filled
                // it, and say so in the log.
                expected.assign(expected.size(), '\xCD');
                expectedLog = "not supported";
            }
            EXPECT_EQ(ToHex(Convert(from.format, pixels, to.format)), ToHex(expected))
                << GetFormatString(from.format).c_str() << " to " << GetFormatString(to.format).c_str();
            // Taking the text also empties the log, so that a message counts for one pair only.
            EXPECT_THAT(log.TakeText(), testing::HasSubstr(expectedLog));
        }
}

TEST(Conversion, RoundsAsEverywhere)
{
    // Some cases by hand: red 80 in ARGB8 loses its low 3 bits and becomes 16 of 31. The 16-bit
    // values 128 and 129 lie on either side of half a step of 257, so they become 0 and 1. As a
    // float, 0.25 is 63.75 of 255 and becomes 64, while NaN becomes 0. The float 2^-25 lies midway
    // between 0 and the smallest half and becomes that half; 65520 lies midway between the largest
    // half, 65504, and 65536, and becomes infinity.
    const struct
    {
        GraphicsFormat from;
        const char* pixels;
        GraphicsFormat to;
        const char* expected;
    } cases[] = {
        // 8 bits and fewer: cut off, or repeated
        {kFormatARGB8_UNorm, "FF804020", kFormatB5G6B5_UNorm, "0482"},
        {kFormatARGB8_UNorm, "FF804020", kFormatBGRA4_UNorm, "42F8"},
        {kFormatB5G6B5_UNorm, "2108", kFormatARGB8_UNorm, "FF080408"},
        {kFormatB5G6B5_UNorm, "1084", kFormatBGRA4_UNorm, "88F8"},
        {kFormatBGRA4_UNorm, "42F8", kFormatB5G6B5_UNorm, "248A"},
        {kFormatRGBA4_UNorm, "3412", kFormatARGB8_UNorm, "44112233"},
        {kFormatRGB10A2_UNorm, "FCF30F40", kFormatRGBA8_UNorm, "FFFF0055"},
        {kFormatBGR10XR_UNorm, "03000000", kFormatARGB8_UNorm, "FF000000"},
        // 16 bits: rounded
        {kFormatARGB8_UNorm, "12121212", kFormatRGBA16_UNorm, "1212121212121212"},
        {kFormatB5G6B5_UNorm, "1084", kFormatRGB16_UNorm, "218408822184"},
        {kFormatR16_UNorm, "80008100", kFormatARGB8_UNorm, "FF000000FF010101"},
        {kFormatRGBA16_UNorm, "0000000000000080", kFormatBGRA4_UNorm, "0080"},
        // floats: -1, 0.25, 0.5, 7, NaN
        {kFormatR32_SFloat, "000080BF0000803E0000003F0000E0400000C07F", kFormatR8_UNorm, "004080FF00"},
        {kFormatR32_SFloat, "000080BF0000803E0000003F0000E0400000C07F", kFormatR16_UNorm, "000000400080FFFF0000"},
        {kFormatARGB8_UNorm, "80FF0040", kFormatRGBA32_SFloat, "0000803F000000008180803E8180003F"},
        {kFormatB5G6B5_UNorm, "0100", kFormatRGBA32_SFloat, "00000000000000000821043D0000803F"},
        {kFormatR8_UNorm, "80", kFormatR32_SFloat, "8180003F"},
        {kFormatARGB8_UNorm, "80808080", kFormatR16_SFloat, "0438"},
        {kFormatR16_SFloat, "003C00BC007E", kFormatARGB8_UNorm, "FFFFFFFFFF00FFFFFF00FFFF"},
        // halves: ties go away from zero; the smallest, infinity, and what is in a NaN stay
        {kFormatRGBA32_SFloat, "000040C000B888470100807F0000003F", kFormatRGBA16_SFloat, "00C2007C007D0038"},
        {kFormatR32_SFloat, "00E07F4700F07F470000003300008032", kFormatR16_SFloat, "FF7B007C01000000"},
        {kFormatRGBA16_SFloat, "0100007C00FC007E", kFormatRGBA32_SFloat, "000080330000807F000080FF0000C07F"},
        {kFormatRGBA16_SFloat, "017C02FC03000480", kFormatRG16_SFloat, "017C02FC"},
        // one exponent for three colors
        {kFormatARGB8_UNorm, "00FFFFFF", kFormatRGB9E5_UFloat, "00010284"},
        {kFormatRGBA32_SFloat, "0050C347000080BF0000C07F00000000", kFormatRGB9E5_UFloat, "FF0100F8"},
        {kFormatRGB9E5_UFloat, "00010284", kFormatRGBA32_SFloat, "0000803F0000803F0000803F0000803F"},
        {kFormatR8_UNorm, "FF", kFormatRGB9E5_UFloat, "00010284"},
        // small floats have no alpha
        {kFormatRG11B10_UFloat, "C0030078", kFormatRGBA32_SFloat, "0000803F000000000000803F0000803F"},
        {kFormatRG11B10_UFloat, "01000000", kFormatARGB32_SFloat, "0000803F000002380000000000000000"},
        {kFormatRG11B10_UFloat, "C0030078", kFormatARGB8_UNorm, "FFFF00FF"},
        {kFormatRG11B10_UFloat, "C0030078", kFormatRGBA8_UNorm, "FF00FFFF"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(ToHex(Convert(c.from, FromHex(c.pixels), c.to)), c.expected)
            << GetFormatString(c.from).c_str() << " to " << GetFormatString(c.to).c_str();
}

// Many pixels go through other code than single ones.
TEST(Conversion, TreatsAllPixelsOfARowAlike)
{
    // The lengths include an empty row, a single pixel, and odd counts that leave a remainder
    // after steps of 2, 4, 8 or 16 pixels.
    constexpr size_t kLengths[] = {0, 1, 15, 39, 300};
    std::mt19937 random(1);
    for (const PixelLayout& from : kPixelLayouts)
        for (const PixelLayout& to : kPixelLayouts)
        {
            // Pairs without a full path between them can't be run.
            const ConversionChain chain(from.format, to.format);
            if (!chain.IsComplete())
                continue;
            for (const size_t length : kLengths)
            {
                // Data starts one byte into each buffer, so routines can't count on aligned
                // pixels. The byte in front and the 32 behind keep their pattern unless a routine
                // writes too far.
                std::vector<uint8_t> source(1 + length * from.size), row(1 + length * to.size + 32, 0xCD), single = row;
                for (uint8_t& byte : source)
                    byte = uint8_t(random());
                chain.Run({.destination = row.data() + 1, .source = source.data() + 1, .pixelCount = length});
                for (size_t i = 0; i < length; ++i)
                    chain.Run({.destination = single.data() + 1 + i * to.size,
                               .source = source.data() + 1 + i * from.size,
                               .pixelCount = 1});
                // The whole buffers are compared, margins included, so a long run that writes
                // outside its pixels fails as well. ASSERT ends the test at the first pair that
                // differs.
                ASSERT_EQ(row, single) << GetFormatString(from.format).c_str() << " to "
                                       << GetFormatString(to.format).c_str() << ", " << length;
            }
        }
}
