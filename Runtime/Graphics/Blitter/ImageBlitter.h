#pragma once

#include "Runtime/Graphics/Image.h"

/// Copies the source's pixels in the format of the destination. Without scaling, what both have in common is copied,
/// from the first row and column on. Images of floats are always scaled bilinearly. Any thread may call it.
///
///     BlitImage(photo, thumbnail, kBlitScaleBilinear);
///
/// ImageReference::SetImage does the same for images that may lack pixels, or have a format that can't be converted.
void BlitImage(const ImageReference& source, const ImageReference& destination, ImageBlitMode mode);

/// Whether BlitImage has a way from one format to the other.
bool CanConvertImage(GraphicsFormat from, GraphicsFormat to);
