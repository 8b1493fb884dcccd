#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Rectf.h"

/// A rectangle that is cut up as images come: each gets the first free part that it fits into.
///
///     AtlasPage page(1024, 1024);
///     Vector2f size(100, 50);
///     Rectf place;
///     if (page.Insert(size, {.padding = 2}, place))
///         ...                                            // the image's corner is at place.x, place.y
class AtlasPage
{
public:
    struct Options
    {
        float padding = 0;          ///< between images, in both directions
        bool alignToBlocks = false; ///< places are multiples of 4
        bool scaleToFit = false;    ///< what is larger than the page shrinks
    };

    AtlasPage(float width, float height);

    /// `size` becomes the size to which the image has shrunk. Returns false when there is no place.
    bool Insert(Vector2f& size, const Options& options, Rectf& place);

private:
    enum Edges : uint8_t // that a part shares with the page
    {
        kLeft = 1,
        kRight = 2,
        kLow = 4,
        kHigh = 8
    };
    struct Part
    {
        Rectf rect;
        uint32_t parent = 0;
        uint32_t firstChild = 0; // the second child lies behind it. 0: the part is not cut
        uint8_t edges = 0;
        bool isUsed = false;
        Vector2f room = Vector2f(0, 0); // no larger image fits into what is free of the part
    };

    bool MayHold(const Part& part, const Vector2f& size, const Options& options) const;
    /// Cuts a free part down until the image fills it. `part` is then the part that it fills.
    bool InsertInto(uint32_t& part, Vector2f& size, const Options& options);
    void Cut(uint32_t part, bool isVertical, float size);
    void UpdateRoom(uint32_t part);

    dynamic_array<Part> m_Parts; // the first is the page
};
