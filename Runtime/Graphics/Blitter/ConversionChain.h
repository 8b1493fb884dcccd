#pragma once

#include "Runtime/GfxDevice/GraphicsFormat.h"
#include "Runtime/Graphics/Blitter/BlitScanline.h"

/// The routine that turns pixels of one format into another. Null for most pairs, and for a format and itself: see
/// ConversionChain.
BlitRoutine GetConversionRoutine(GraphicsFormat from, GraphicsFormat to);

/// The way from one format to another: a routine, or up to three with other formats in between.
///
///     const ConversionChain chain(kFormatRGB8_UNorm, kFormatRGBA8_UNorm);
///     if (chain.IsComplete())
///         chain.Run({.destination = to, .source = from, .pixelCount = width});
class ConversionChain
{
public:
    ConversionChain(GraphicsFormat from, GraphicsFormat to);

    /// Whether there is a way between the formats. Without one, the chain must not run.
    bool IsComplete() const;

    void Run(const BlitScanline& row) const;

private:
    static constexpr int kMaxStages = 3;

    int m_StageCount = 0;
    BlitRoutine m_Stages[kMaxStages] = {};
    int m_PixelSizes[kMaxStages + 1] = {}; // of the source, of what is in between, of the destination
};
