#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Rectf.h"

class Texture2D;

/// Puts the textures side by side into one, and tells where each lies in it: from 0 to 1, without its padding. When
/// even the largest atlas is too small, they shrink. The atlas gets a compressed format when all textures have it.
///
/// A texture may be there twice, or null. Returns false when there is no way to fit them in.
bool PackTextureAtlas(Texture2D& atlas, int maximumSize, int count, Texture2D* const* textures, Rectf* rects,
                      int padding);

/// Places rectangles on as many pages as they need. What is larger than a page shrinks to it.
struct PackedRects
{
    dynamic_array<Vector2f> positions;
    dynamic_array<int> pages;
    int pageCount = 0;
};
/// `sizes` become the sizes on the pages. Returns false when they, a page or the padding make no sense.
bool PackRectsIntoPages(dynamic_array<Vector2f>& sizes, int pageWidth, int pageHeight, float padding, PackedRects& out);
