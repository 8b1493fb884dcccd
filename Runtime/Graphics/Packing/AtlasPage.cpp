/*
 * Places images on a page by cutting it into a binary tree of rectangles, kept in one array with
 * the page at index 0. Insert walks the tree depth first, skips branches that MayHold rules out,
 * and lets InsertInto cut a free leaf down to the image. UpdateRoom then carries what is left up
 * to the page, and the next walk relies on it. Parts are never joined again or freed.
 */
#include "Runtime/Graphics/Packing/AtlasPage.h"

#include "Runtime/Math/Rounding.h"

#include <algorithm>
#include <cmath>

namespace
{
constexpr float kEpsilon = 1e-5F;
constexpr float kTolerance = 0.5F; // by which images may be too large

float AlignToBlock(float size)
{
    return float(RoundUp(int(size), 4));
}
} // namespace

AtlasPage::AtlasPage(float width, float height)
{
    m_Parts.push_back(
        {.rect = Rectf(0, 0, width, height), .edges = kLeft | kRight | kLow | kHigh, .room = Vector2f(width, height)});
}

// Can rule a part out but promises nothing: InsertInto still checks padding and use. With
// scaleToFit, a part that spans the page may shrink the image, so its room can't rule it out.
bool AtlasPage::MayHold(const Part& part, const Vector2f& size, const Options& options) const
{
    const bool spansPage =
        (part.edges & (kLeft | kRight)) == (kLeft | kRight) || (part.edges & (kLow | kHigh)) == (kLow | kHigh);
    return (options.scaleToFit && spansPage) ||
           (size.x <= part.room.x + kTolerance && size.y <= part.room.y + kTolerance);
}

bool AtlasPage::Insert(Vector2f& size, const Options& options, Rectf& place)
{
    for (uint32_t part = 0;;)
    {
        if (MayHold(m_Parts[part], size, options))
        {
            if (m_Parts[part].firstChild != 0)
            {
                part = m_Parts[part].firstChild;
                continue;
            }
            // InsertInto moves holder down to the part it cut last, while part stays where the
            // walk must go on after a failure.
            uint32_t holder = part;
            const bool isInserted = InsertInto(holder, size, options);
            // Needed after a failure too, since parts that were cut on the way stay cut.
            UpdateRoom(holder);
            if (isInserted)
            {
                place = m_Parts[holder].rect;
                return true;
            }
        }
        // First children have odd numbers. Next comes the second child, and after it whatever follows the parent.
        while (part != 0 && part % 2 == 0)
            part = m_Parts[part].parent;
        // With 0 cut into 1 and 2, and 1 into 3 and 4, the walk climbs from 4 to 1 and goes on to
        // 2. From 2 it reaches the page, and nothing is left.
        if (part == 0)
            return false;
        ++part;
    }
}

bool AtlasPage::InsertInto(uint32_t& index, Vector2f& size, const Options& options)
{
    Vector2f padding(options.padding, options.padding);
    if (m_Parts[index].isUsed)
        return false;
    for (;;)
    {
        const Part part = m_Parts[index];
        const Rectf& rect = part.rect;
        if (options.scaleToFit)
        {
            const bool isTooWide = part.edges & kLeft && part.edges & kRight && size.x > rect.width;
            const bool isTooHigh = part.edges & kLow && part.edges & kHigh && size.y > rect.height;
            // One factor for both directions keeps the shape: 200 x 50 on a page 100 wide becomes
            // 100 x 25.
            size *= std::min(isTooWide ? rect.width / size.x : 1, isTooHigh ? rect.height / size.y : 1);
            // Rounding must not make it too large again.
            size.x = isTooWide ? std::min(size.x, rect.width) : size.x;
            size.y = isTooHigh ? std::min(size.y, rect.height) : size.y;
        }
        // The edge of the page needs no padding.
        if (size.x > rect.width - padding.x + kTolerance)
        {
            if (!(part.edges & kRight) || rect.width < size.x)
                return false;
            // Padding shrinks to what is left: 99 in a width of 100 with padding 2 gets 1.
            padding.x = rect.width - size.x;
        }
        if (size.y > rect.height - padding.y + kTolerance)
        {
            if (!(part.edges & kHigh) || rect.height < size.y)
                return false;
            padding.y = rect.height - size.y;
        }

        const float restX = rect.width - size.x, restY = rect.height - size.y;
        // A rest of at most twice the padding in both directions isn't cut off: the image takes
        // the whole part.
        const bool isFull =
            (restY <= std::max(kEpsilon, 2 * padding.y) && restX <= std::max(kEpsilon, 2 * padding.x)) ||
            (options.alignToBlocks && restX <= 4 && restY <= 4);
        // The larger rest is cut off first. Without padding, 60 x 30 in 100 x 100 cuts at height
        // 30, then at width 60, which leaves 100 x 70 and 40 x 30 free.
        const bool isVertical = restX > restY;
        float cut = isVertical ? size.x + padding.x : size.y + padding.y;
        if (options.alignToBlocks)
            cut = AlignToBlock(cut);
        // Rounding may leave nothing to cut off.
        const bool isWhole = std::abs((isVertical ? rect.width : rect.height) - cut) < kEpsilon;
        if (isFull || isWhole)
        {
            m_Parts[index].isUsed = true;
            return true;
        }
        Cut(index, isVertical, cut);
        index = m_Parts[index].firstChild;
    }
}

void AtlasPage::Cut(uint32_t index, bool isVertical, float size)
{
    const Part part = m_Parts[index];
    const Rectf& rect = part.rect;
    // By their borders, so that no gap comes from rounding.
    const auto make = [](float x, float y, float right, float top) { return Rectf(x, y, right - x, top - y); };
    const float right = rect.x + rect.width, top = rect.y + rect.height;
    const float x = isVertical ? rect.x + size : right, y = isVertical ? top : rect.y + size;
    const uint8_t shared = part.edges & (isVertical ? kLow | kHigh : kLeft | kRight);
    const uint8_t first = part.edges & (isVertical ? kLeft : kLow), second = part.edges & (isVertical ? kRight : kHigh);
    const Rectf rects[] = {make(rect.x, rect.y, x, y),
                           isVertical ? make(x, rect.y, right, top) : make(rect.x, y, right, top)};
    m_Parts[index].firstChild = uint32_t(m_Parts.size());
    for (int i = 0; i < 2; ++i)
        m_Parts.push_back({.rect = rects[i],
                           .parent = index,
                           .edges = uint8_t(shared | (i == 0 ? first : second)),
                           .room = rects[i].GetSize()});
}

void AtlasPage::UpdateRoom(uint32_t index)
{
    for (;; index = m_Parts[index].parent)
    {
        Part& part = m_Parts[index];
        if (part.firstChild != 0)
        {
            // An upper bound, since width and height are taken apart: rooms of 100 x 10 and 10 x
            // 100 give 100 x 100, though neither child has that.
            const Vector2f &first = m_Parts[part.firstChild].room, &second = m_Parts[part.firstChild + 1].room;
            part.room = Vector2f(std::max(first.x, second.x), std::max(first.y, second.y));
        }
        else if (part.isUsed)
            part.room = Vector2f(-INFINITY, -INFINITY);
        if (index == 0)
            return;
    }
}
