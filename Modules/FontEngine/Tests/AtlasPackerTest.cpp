/*
 * Checks where FontEngine puts glyphs in an atlas, first with rectangles worked out by hand, then
 * against a plain packer that carries no scores over from one step to the next. SlowPacker repeats
 * one round until nothing fits: Pack asks Find for the best place of each glyph that is left,
 * picks the best of the answers, and has Take cut it out of the free list. Both packers start from
 * the same glyphs and free list, and results are compared in order, so ties must be settled alike.
 */
#include "Modules/FontEngine/FontEngine.h"

#include <climits>
#include <gtest/gtest.h>
#include <random>
#include <vector>

using Rects = std::vector<GlyphRect>;
using Glyphs = dynamic_array<GlyphMarshallingStruct>;

namespace
{
/// Scores everything anew for each glyph, and compares all with all.
struct SlowPacker
{
    struct Place
    {
        // A height of 0 means that no place was found. Pack relies on this.
        GlyphRect rect = {};
        int score1 = INT_MAX, score2 = INT_MAX;
    };

    int Contact(int x, int y, int w, int h) const
    {
        // The length two ranges share: 0 to 10 and 4 to 20 give 6, ranges that only touch give 0.
        const auto common = [](int a1, int a2, int b1, int b2)
        { return a2 < b1 || b2 < a1 ? 0 : std::min(a2, b2) - std::max(a1, b1); };
        // The border counts as a neighbor: a 10 by 12 glyph at 0, 0 scores 12 + 10 = 22. One that
        // spans the whole width still adds its height just once.
        int score = (x == 0 || x + w == width ? h : 0) + (y == 0 || y + h == height ? w : 0);
        for (const GlyphRect& u : used)
        {
            if (u.x == x + w || u.x + u.width == x)
                score += common(u.y, u.y + u.height, y, y + h);
            if (u.y == y + h || u.y + u.height == y)
                score += common(u.x, u.x + u.width, x, x + w);
        }
        return score;
    }

    Place Find(int w, int h) const
    {
        Place best;
        for (const GlyphRect& f : free)
        {
            if (f.width < w || f.height < h)
                continue;
            const int dw = f.width - w, dh = f.height - h;
            const int least = std::min(dw, dh), most = std::max(dw, dh);
            // Each row is a score and its tie-breaker, lower being better, and the mode is the
            // row's index. A 10 by 12 glyph in a free 30 by 20 leaves 20 and 8, so the first three
            // rows are {8, 20}, {20, 8} and {480, 8}. Contact is negated because more of it is
            // better.
            const int scores[][2] = {{least, most},
                                     {most, least},
                                     {f.width * f.height - w * h, least},
                                     {f.y + h, f.x},
                                     {-Contact(f.x, f.y, w, h), 0}};
            const auto [score1, score2] = scores[mode];
            // On a full tie the earlier free rectangle stays, so the order of the free list
            // decides places.
            if (score1 < best.score1 || (score1 == best.score1 && score2 < best.score2))
                best = {{f.x, f.y, w, h}, score1, score2};
        }
        return best;
    }

    void Take(const GlyphRect& u)
    {
        // The strips appended below are visited by this same loop, but they don't overlap u and
        // are passed over. A u of no size still splits a free rectangle if it lies strictly inside
        // it.
        for (size_t i = 0; i < free.size(); ++i)
        {
            // A copy, since push_back may move the elements.
            const GlyphRect f = free[i];
            if (u.x >= f.x + f.width || u.x + u.width <= f.x || u.y >= f.y + f.height || u.y + u.height <= f.y)
                continue;
            const int top = f.y + f.height, right = f.x + f.width;
            // Up to four strips remain, each with the full width or height of f, so they may
            // overlap one another. Their order shows in the compared free list.
            if (u.y > f.y)
                free.push_back({f.x, f.y, f.width, u.y - f.y});
            if (u.y + u.height < top)
                free.push_back({f.x, u.y + u.height, f.width, top - u.y - u.height});
            if (u.x > f.x)
                free.push_back({f.x, f.y, u.x - f.x, f.height});
            if (u.x + u.width < right)
                free.push_back({u.x + u.width, f.y, right - u.x - u.width, f.height});
            // At index 0 the decrement wraps around, and the loop's increment brings it back to 0.
            free.erase(free.begin() + i--);
        }
        const auto isInside = [](const GlyphRect& a, const GlyphRect& b)
        { return a.x >= b.x && a.y >= b.y && a.x + a.width <= b.x + b.width && a.y + a.height <= b.y + b.height; };
        // Drops what lies inside another free rectangle. Of two equal ones the earlier goes, as
        // free[i] is tested first.
        for (size_t i = 0; i < free.size(); ++i)
            for (size_t j = i + 1; j < free.size(); ++j)
            {
                if (isInside(free[i], free[j]))
                {
                    free.erase(free.begin() + i--);
                    break;
                }
                if (isInside(free[j], free[i]))
                    free.erase(free.begin() + j--);
            }
        used.push_back(u);
    }

    void Pack(std::vector<GlyphMarshallingStruct> glyphs, int margin, int corner)
    {
        while (!glyphs.empty())
        {
            size_t choice = glyphs.size();
            Place best;
            for (size_t i = 0; i < glyphs.size(); ++i)
            {
                const int w = glyphs[i].glyphRect.width + margin, h = glyphs[i].glyphRect.height + margin;
                // Happens only without padding and gutter. Such a glyph is taken at once, at the
                // position of the best place found so far in this round, or at 0, 0.
                if (w == 0 || h == 0)
                {
                    choice = i;
                    best.rect.width = best.rect.height = 0;
                    break;
                }
                Place place = Find(w, h);
                if (place.rect.height == 0)
                    continue;
                // Find looks for the lowest top edge, but among glyphs the highest top wins: at y
                // = 0, heights 10 and 18 score -10 and -18, and the taller one goes first.
                if (mode == kGlyphPackBottomLeft)
                    place.score1 = -place.score1;
                if (place.score1 < best.score1 || (place.score1 == best.score1 && place.score2 < best.score2))
                {
                    best = place;
                    choice = i;
                }
            }
            if (choice == glyphs.size())
                return;
            Take(best.rect);
            // Not a real rectangle: it holds the glyph's index and position, so that one
            // comparison covers both, and the order too.
            placed.push_back({int(glyphs[choice].index), best.rect.x + corner, best.rect.y + corner, 0});
            glyphs.erase(glyphs.begin() + choice);
        }
    }

    int mode, width, height;
    Rects free, used, placed;
};
} // namespace

static GlyphMarshallingStruct MakeGlyph(int32_t width, int32_t height, uint32_t index = 0)
{
    GlyphMarshallingStruct glyph = {};
    glyph.index = index;
    glyph.glyphRect = {0, 0, width, height};
    return glyph;
}

TEST(AtlasPackerTest, KeepsAPixelOffBitmaps)
{
    // The free space is one pixel short of the atlas on each axis, to match the pixel that bitmaps
    // add to each glyph's room.
    GlyphAtlasSpace space = {{{0, 0, 255, 255}}, {}};
    GlyphMarshallingStruct glyph = MakeGlyph(10, 12);
    EXPECT_TRUE(FontEngine::TryPackGlyphInAtlas(glyph, {2, kGlyphRenderAntiAliased}, kGlyphPackBestShortSideFit, 256,
                                                256, space));
    // The room taken is 10 + 2 * 2 + 1 = 15 by 12 + 2 * 2 + 1 = 17, and the glyph starts at 2 + 1
    // = 3 within it.
    EXPECT_EQ(glyph.glyphRect, (GlyphRect{3, 3, 10, 12}));
    EXPECT_EQ(Rects(space.used.begin(), space.used.end()), (Rects{{0, 0, 15, 17}}));
    EXPECT_EQ(Rects(space.free.begin(), space.free.end()), (Rects{{0, 17, 255, 238}, {15, 0, 240, 255}}));

    // With 5 added, 252 exceeds the 255 that are free, INT_MAX would overflow, and -8 becomes -3,
    // which would pass a plain test for size. A refused glyph must keep its rectangle.
    for (const GlyphMarshallingStruct& tooLarge : {MakeGlyph(252, 1), MakeGlyph(INT_MAX, 1), MakeGlyph(-8, 1)})
    {
        glyph = tooLarge;
        EXPECT_FALSE(FontEngine::TryPackGlyphInAtlas(glyph, {2, kGlyphRenderAntiAliased}, kGlyphPackBestAreaFit, 256,
                                                     256, space));
        EXPECT_EQ(glyph.glyphRect, tooLarge.glyphRect);
    }
    EXPECT_EQ(space.used.size(), 1);

    // Distance fields get no extra pixel, so the glyph starts at the padding, 2.
    space = {{{0, 0, 256, 256}}, {}};
    glyph = MakeGlyph(10, 12);
    EXPECT_TRUE(FontEngine::TryPackGlyphInAtlas(glyph, {2, kGlyphRenderDistanceFieldAA}, kGlyphPackContactPoint, 256,
                                                256, space));
    EXPECT_EQ(glyph.glyphRect, (GlyphRect{2, 2, 10, 12}));
}

/// Among them some that take no room, and what the caller has left in a mess.
TEST(AtlasPackerTest, PlacesAreThoseOfTheSlowWay)
{
    std::mt19937 random(1);
    for (int run = 0; run < 60; ++run)
    {
        // Over 60 runs, each mode meets each padding and each remainder of run by 4 exactly once.
        const int mode = run % 5, padding = run % 3;
        const GlyphRenderMode render = run % 2 ? kGlyphRenderAntiAliased : kGlyphRenderDistanceFieldAA;
        const int gutter = run % 2, size = 100 + int(random() % 60);
        Rects free = {{0, 0, size - gutter, size - gutter}};
        // A free list with a duplicate, and with rectangles that overlap or contain others.
        if (run % 4 == 0)
            free = {{10, 10, 20, 20}, {0, 0, size / 2, size - 1}, {10, 10, 20, 20}, {5, 0, size - 7, size / 2}};

        std::vector<GlyphMarshallingStruct> glyphs;
        for (uint32_t i = 0; i < 60; ++i)
            glyphs.push_back(random() % 12 == 0 ? MakeGlyph(0, 0, i)
                                                : MakeGlyph(int(random() % 20 + 2), int(random() % 9 + 10), i));
        SlowPacker slow = {mode, size - gutter, size - gutter, free, {}, {}};
        slow.Pack(glyphs, 2 * padding + gutter, padding + gutter);

        GlyphAtlasSpace space;
        space.free.assign(free.begin(), free.end());
        Glyphs toAdd, added;
        toAdd.assign(glyphs.begin(), glyphs.end());
        // True is expected only if the slow packer placed every glyph too.
        EXPECT_EQ(FontEngine::TryPackGlyphsInAtlas(toAdd, added, {padding, render}, GlyphPackingMode(mode), size, size,
                                                   space),
                  slow.placed.size() == glyphs.size());
        Rects placed;
        for (const GlyphMarshallingStruct& glyph : added)
            placed.push_back({int(glyph.index), glyph.glyphRect.x, glyph.glyphRect.y, 0});
        EXPECT_EQ(placed, slow.placed) << "run " << run;
        EXPECT_EQ(Rects(space.free.begin(), space.free.end()), slow.free) << "run " << run;
        // A glyph that found no place must stay in toAdd.
        EXPECT_EQ(toAdd.size() + added.size(), glyphs.size());
        // Progress counts placed glyphs only: 45 of 60 give 0.75.
        EXPECT_EQ(FontEngine::GetGenerationProgress(), float(added.size()) / 60);
    }
}
