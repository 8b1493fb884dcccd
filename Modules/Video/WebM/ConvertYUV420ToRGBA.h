#pragma once

#include "Runtime/Graphics/Image.h"

/// A picture as films store it: a byte of brightness for each pixel, and two of colour for every four.
///
/// Strides are in bytes. They are negative where the picture's last row is to become the first.
struct YUV420PlaneSet
{
    const uint8_t* planeY;
    const uint8_t* planeU;
    const uint8_t* planeV;
    const uint8_t* planeA; ///< a byte of alpha for each pixel; null: all is opaque
    int32_t strideY;
    int32_t strideU;
    int32_t strideV;
    int32_t strideA;
};

/// Converts by the rules of BT.601, where black is 16 and white is 235. Fills the whole image, which is
/// kFormatRGBA8_UNorm; the planes are at least as large. Any thread may call it.
void ConvertYUV420ToRGBA(const YUV420PlaneSet& planes, const ImageReference& image);
