/*
 * Converts rows of pixels between formats, directly where a routine exists and otherwise through
 * one or two formats in between. A table filled at compile time holds the direct routines, each in
 * a normal and a wide-vector form. The constructor of ConversionChain looks up a routine for each
 * step, and ChooseIntermediateFormats() picks the way when there is no direct one. A missing
 * routine is stored as null, so IsComplete() has to be asked before Run(). Run() passes short
 * strips of the row through the stages.
 */
#include "Runtime/Graphics/Blitter/ConversionChain.h"

#include "Runtime/Graphics/Blitter/PixelConversion.h"
#include "Runtime/Graphics/Blitter/WideVectors.h"

#include <algorithm>
#include <array>
#include <iterator>

// --- Routines ---

namespace
{
template <GraphicsFormat from, GraphicsFormat to>
BLIT_ROUTINE void ConvertRow(const BlitScanline& row)
{
    const uint8_t* in = row.source;
    uint8_t* out = row.destination;
#pragma GCC ivdep
    for (size_t i = 0, count = row.pixelCount; i < count; ++i)
        ConvertPixel<from, to>(in + i * kLayoutOf<from>.size, out + i * kLayoutOf<to>.size);
}

// Both members do the same conversion; the processor decides at run time which is used.
struct Conversion
{
    BlitRoutine routine, wideRoutine;
};
// Rows and columns are positions in kPixelLayouts and not the values of the formats, which may
// therefore have gaps.
constexpr size_t kFormatCount = std::size(kPixelLayouts);
using ConversionTable = std::array<std::array<Conversion, kFormatCount>, kFormatCount>;

// Fills one row of the table, with an entry for each destination. A format without a layout would
// give a null pointer here, and the subtraction would then fail to compile, as the table is a
// constant.
template <GraphicsFormat from, GraphicsFormat... to>
constexpr void Add(ConversionTable& table)
{
    ((table[FindPixelLayout(from) - kPixelLayouts][FindPixelLayout(to) - kPixelLayouts] =
          {ConvertRow<from, to>, RunWithWideVectors<ConvertRow<from, to>>}),
     ...);
}

constexpr ConversionTable MakeConversionTable()
{
    // Pairs that aren't added below stay null, which means that there is no direct routine. No
    // format is added as its own destination.
    ConversionTable table = {};

    // ARGB8 is where most formats meet.
    Add<kFormatARGB8_UNorm, kFormatAlpha8_UNorm, kFormatB5G6B5_UNorm, kFormatRGB8_UNorm, kFormatBGRA4_UNorm,
        kFormatBGR8_UNorm, kFormatRGBA4_UNorm, kFormatBGRA8_UNorm, kFormatRGBA8_UNorm, kFormatR8_UNorm,
        kFormatRG8_UNorm, kFormatR16_UNorm, kFormatRG16_UNorm, kFormatRGB16_UNorm, kFormatRGBA16_UNorm,
        kFormatR32_SFloat, kFormatRG32_SFloat, kFormatRGB32_SFloat, kFormatRGBA32_SFloat, kFormatARGB32_SFloat,
        kFormatR16_SFloat, kFormatRG16_SFloat, kFormatRGBA16_SFloat, kFormatRGB9E5_UFloat>(table);

    // 8 bits and fewer
    Add<kFormatAlpha8_UNorm, kFormatARGB8_UNorm, kFormatRGBA32_SFloat>(table);
    Add<kFormatR8_UNorm, kFormatARGB8_UNorm, kFormatR32_SFloat>(table);
    Add<kFormatRG8_UNorm, kFormatARGB8_UNorm, kFormatRG32_SFloat>(table);
    Add<kFormatRGB8_UNorm, kFormatARGB8_UNorm, kFormatB5G6B5_UNorm, kFormatBGRA4_UNorm>(table);
    // Few destinations are enough for a format that reaches ARGB8. RGBA8 to RGBA32_SFloat, for
    // instance, takes two steps, as ARGB8 has a routine for the second.
    Add<kFormatRGBA8_UNorm, kFormatARGB8_UNorm>(table);
    Add<kFormatBGR8_UNorm, kFormatARGB8_UNorm>(table);
    Add<kFormatBGRA8_UNorm, kFormatARGB8_UNorm, kFormatRGBA8_UNorm>(table);
    Add<kFormatB5G6B5_UNorm, kFormatARGB8_UNorm, kFormatRGB8_UNorm, kFormatBGRA4_UNorm, kFormatBGR8_UNorm,
        kFormatR16_UNorm, kFormatRG16_UNorm, kFormatRGB16_UNorm, kFormatRGBA16_UNorm, kFormatRGBA32_SFloat>(table);
    Add<kFormatRGBA4_UNorm, kFormatARGB8_UNorm, kFormatRGBA32_SFloat>(table);
    Add<kFormatBGRA4_UNorm, kFormatARGB8_UNorm, kFormatB5G6B5_UNorm, kFormatRGB8_UNorm, kFormatRGBA32_SFloat>(table);

    // 16 bits
    Add<kFormatR16_UNorm, kFormatARGB8_UNorm, kFormatR32_SFloat, kFormatRG16_UNorm, kFormatRGB16_UNorm,
        kFormatRGBA16_UNorm>(table);
    Add<kFormatRG16_UNorm, kFormatARGB8_UNorm, kFormatB5G6B5_UNorm, kFormatBGRA4_UNorm, kFormatRGBA4_UNorm,
        kFormatR16_UNorm, kFormatRGB16_UNorm, kFormatRGBA16_UNorm, kFormatRG32_SFloat>(table);
    Add<kFormatRGB16_UNorm, kFormatARGB8_UNorm, kFormatB5G6B5_UNorm, kFormatBGRA4_UNorm, kFormatRGBA4_UNorm,
        kFormatR16_UNorm, kFormatRG16_UNorm, kFormatRGBA16_UNorm, kFormatRGB32_SFloat>(table);
    Add<kFormatRGBA16_UNorm, kFormatARGB8_UNorm, kFormatB5G6B5_UNorm, kFormatBGRA4_UNorm, kFormatRGBA4_UNorm,
        kFormatR16_UNorm, kFormatRG16_UNorm, kFormatRGB16_UNorm, kFormatRGBA32_SFloat>(table);

    // floats and halves
    Add<kFormatR32_SFloat, kFormatARGB8_UNorm, kFormatR8_UNorm, kFormatR16_UNorm, kFormatRG32_SFloat,
        kFormatRGB32_SFloat, kFormatRGBA32_SFloat, kFormatARGB32_SFloat, kFormatR16_SFloat, kFormatRG16_SFloat,
        kFormatRGBA16_SFloat>(table);
    Add<kFormatRG32_SFloat, kFormatARGB8_UNorm, kFormatRG8_UNorm, kFormatRG16_UNorm, kFormatR32_SFloat,
        kFormatRGB32_SFloat, kFormatRGBA32_SFloat, kFormatARGB32_SFloat, kFormatR16_SFloat, kFormatRG16_SFloat,
        kFormatRGBA16_SFloat>(table);
    Add<kFormatRGB32_SFloat, kFormatARGB8_UNorm, kFormatRGB16_UNorm, kFormatR32_SFloat, kFormatRG32_SFloat,
        kFormatRGBA32_SFloat, kFormatARGB32_SFloat, kFormatR16_SFloat, kFormatRG16_SFloat, kFormatRGBA16_SFloat>(table);
    Add<kFormatRGBA32_SFloat, kFormatARGB8_UNorm, kFormatAlpha8_UNorm, kFormatB5G6B5_UNorm, kFormatBGRA4_UNorm,
        kFormatRGBA4_UNorm, kFormatRGBA16_UNorm, kFormatRGB9E5_UFloat, kFormatR32_SFloat, kFormatRG32_SFloat,
        kFormatRGB32_SFloat, kFormatARGB32_SFloat, kFormatR16_SFloat, kFormatRG16_SFloat, kFormatRGBA16_SFloat>(table);
    Add<kFormatARGB32_SFloat, kFormatARGB8_UNorm, kFormatR32_SFloat, kFormatRG32_SFloat, kFormatRGB32_SFloat,
        kFormatRGBA32_SFloat, kFormatR16_SFloat, kFormatRG16_SFloat, kFormatRGBA16_SFloat>(table);
    Add<kFormatR16_SFloat, kFormatARGB8_UNorm, kFormatR32_SFloat, kFormatRG32_SFloat, kFormatRGB32_SFloat,
        kFormatRGBA32_SFloat, kFormatARGB32_SFloat, kFormatRG16_SFloat, kFormatRGBA16_SFloat>(table);
    Add<kFormatRG16_SFloat, kFormatARGB8_UNorm, kFormatR32_SFloat, kFormatRG32_SFloat, kFormatRGB32_SFloat,
        kFormatRGBA32_SFloat, kFormatARGB32_SFloat, kFormatR16_SFloat, kFormatRGBA16_SFloat>(table);
    Add<kFormatRGBA16_SFloat, kFormatARGB8_UNorm, kFormatR32_SFloat, kFormatRG32_SFloat, kFormatRGB32_SFloat,
        kFormatRGBA32_SFloat, kFormatARGB32_SFloat, kFormatR16_SFloat, kFormatRG16_SFloat>(table);

    // packed into 32 bits
    Add<kFormatRGB9E5_UFloat, kFormatARGB8_UNorm, kFormatRGBA32_SFloat>(table);
    // This format and the two below it appear as sources alone. No row leads to them, so a chain
    // that should end in one of them is never complete.
    Add<kFormatRG11B10_UFloat, kFormatARGB8_UNorm, kFormatRGBA8_UNorm, kFormatRGBA32_SFloat, kFormatARGB32_SFloat>(
        table);
    Add<kFormatBGR10XR_UNorm, kFormatARGB8_UNorm>(table);
    Add<kFormatRGB10A2_UNorm, kFormatRGBA8_UNorm>(table);
    return table;
}

// Being a constant, the table is ready before any code runs, static constructors included.
constexpr ConversionTable kConversions = MakeConversionTable();
} // namespace

BlitRoutine GetConversionRoutine(GraphicsFormat from, GraphicsFormat to)
{
    const PixelLayout *source = FindPixelLayout(from), *destination = FindPixelLayout(to);
    // Null has two causes that callers can't tell apart: a format without a layout, or a pair
    // without a routine.
    if (!source || !destination)
        return nullptr;
    const Conversion& conversion = kConversions[source - kPixelLayouts][destination - kPixelLayouts];
    return HasWideVectors() ? conversion.wideRoutine : conversion.routine;
}

// --- Chains ---

namespace
{
/// Up to two formats on the way. The second may be kFormatNone.
using Intermediates = std::array<GraphicsFormat, 2>;

/// Keeps as much of a pixel as the two formats share.
Intermediates ChooseIntermediateFormats(GraphicsFormat from, GraphicsFormat to)
{
    const bool isFromFloat = IsIEEE754Format(from);
    // Two formats of the same kind meet in the widest float format or in ARGB8. R8 to RG8 goes
    // through ARGB8.
    if (isFromFloat == IsIEEE754Format(to))
        return {isFromFloat ? kFormatRGBA32_SFloat : kFormatARGB8_UNorm};

    const auto isEither = [=](std::initializer_list<GraphicsFormat> formats)
    {
        return std::any_of(formats.begin(), formats.end(),
                           [=](GraphicsFormat format) { return format == from || format == to; });
    };
    // These small formats have routines to and from four floats, but not to the narrower floats.
    // B5G6B5 to R16_SFloat therefore goes through RGBA32_SFloat.
    if (isEither({kFormatRGBA4_UNorm, kFormatBGRA4_UNorm, kFormatB5G6B5_UNorm}))
        return {kFormatRGBA32_SFloat};

    // Floats with as many channels as the other side. Shared exponents are reached from four floats alone.
    const auto goThrough = [=](GraphicsFormat floats) -> Intermediates
    {
        // Here both places may be needed. R8 to RGB9E5 becomes R8, R32_SFloat, RGBA32_SFloat,
        // RGB9E5; the other direction passes the same formats in reverse.
        if (from == kFormatRGB9E5_UFloat)
            return {kFormatRGBA32_SFloat, floats};
        if (to == kFormatRGB9E5_UFloat)
            return {floats, kFormatRGBA32_SFloat};
        return {floats};
    };
    // Going through floats keeps all the bits of the source: R16_UNorm to RGBA16_SFloat passes
    // R32_SFloat, whereas ARGB8 would cut it to 8 bits.
    if (isEither({kFormatR8_UNorm, kFormatR16_UNorm}))
        return goThrough(kFormatR32_SFloat);
    if (isEither({kFormatRG8_UNorm, kFormatRG16_UNorm}))
        return goThrough(kFormatRG32_SFloat);
    if (isEither({kFormatRGB16_UNorm}))
        return goThrough(kFormatRGB32_SFloat);
    // Doesn't use goThrough(), which would name RGBA32_SFloat twice for RGB9E5, and there is no
    // routine from a format to itself.
    if (isEither({kFormatRGBA16_UNorm}))
        return {kFormatRGBA32_SFloat};
    // Has to come after the 16-bit formats. R16_UNorm to RGBA32_SFloat is settled above and keeps
    // its precision; only sources and destinations that lose nothing to that order, such as RGBA8,
    // get here.
    if (isEither({kFormatRGBA32_SFloat}))
        return {kFormatARGB8_UNorm};

    // `nearSource` is of the other kind than the source, so the change between floats and integers
    // comes first; with `nearDestination` it comes last. R16_SFloat to RGBA8 takes the first way,
    // through ARGB8. RGBA8 to R16_SFloat has no routine to RGBA32_SFloat and takes the second,
    // through ARGB8 too.
    const GraphicsFormat nearSource = isFromFloat ? kFormatARGB8_UNorm : kFormatRGBA32_SFloat;
    const GraphicsFormat nearDestination = isFromFloat ? kFormatRGBA32_SFloat : kFormatARGB8_UNorm;
    if (GetConversionRoutine(from, nearSource))
        return {nearSource};
    if (GetConversionRoutine(nearDestination, to))
        return {nearDestination};
    return {nearDestination, nearSource};
}

int GetPixelSize(GraphicsFormat format)
{
    const PixelLayout* layout = FindPixelLayout(format);
    return layout ? layout->size : 0;
}
} // namespace

ConversionChain::ConversionChain(GraphicsFormat from, GraphicsFormat to)
{
    // There is one more size than there are stages: entry 0 belongs to the source and entry i + 1
    // to the output of stage i. R8 to RGB9E5 has three stages and the sizes 1, 4, 16 and 4.
    m_PixelSizes[0] = GetPixelSize(from);
    const auto add = [&](GraphicsFormat next)
    {
        m_Stages[m_StageCount] = GetConversionRoutine(from, next);
        m_PixelSizes[++m_StageCount] = GetPixelSize(next);
        // `from` moves along the chain, so each lookup starts at the format that the last stage
        // has left. The intermediate formats were chosen before the loop and don't notice.
        from = next;
    };
    if (!GetConversionRoutine(from, to))
        for (const GraphicsFormat format : ChooseIntermediateFormats(from, to))
            if (format != kFormatNone)
                add(format);
    add(to);
}

bool ConversionChain::IsComplete() const
{
    return std::all_of(m_Stages, m_Stages + m_StageCount, [](BlitRoutine stage) { return stage != nullptr; });
}

void ConversionChain::Run(const BlitScanline& row) const
{
    if (m_StageCount == 1)
    {
        m_Stages[0](row);
        return;
    }
    // A few pixels at a time: what lies in between stays in the processor's cache.
    constexpr size_t kStripWidth = 256, kLargestPixel = 16;
    // One buffer for each format in between, of 256 * 16 = 4096 bytes. That holds a full strip of
    // the largest pixels, four 32-bit floats.
    alignas(kLargestPixel) uint8_t strips[kMaxStages - 1][kStripWidth * kLargestPixel];
    for (size_t x = 0; x < row.pixelCount; x += kStripWidth)
    {
        // A row of 600 pixels is split into 256, 256 and 88. The fields for scaling keep their
        // defaults, as converting routines don't read them.
        BlitScanline strip = {.source = row.source + x * m_PixelSizes[0],
                              .pixelCount = std::min(kStripWidth, row.pixelCount - x)};
        for (int i = 0; i < m_StageCount; ++i)
        {
            const bool isLast = i == m_StageCount - 1;
            // Only the last stage writes to the row itself, at an offset in destination pixels.
            // The others fill their own buffer, which the next stage then reads.
            strip.destination = isLast ? row.destination + x * m_PixelSizes[m_StageCount] : strips[i];
            m_Stages[i](strip);
            strip.source = strip.destination;
        }
    }
}
