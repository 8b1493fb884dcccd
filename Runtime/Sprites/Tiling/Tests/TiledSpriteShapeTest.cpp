/*
 * Compares tiled collider shapes with what should be drawn, mostly by throwing random points at
 * both. A point in the resized sprite is traced back to the place in the original that shows
 * there, and it must be inside the tiled paths just when that place is inside the original shape.
 * Helpers schedule the work and wait for it, so tests see finished paths. The remaining cases
 * cover parts outside of the sprite and sizes with hardly any or far too many tiles.
 */
#include "Runtime/Sprites/TiledSpriteShape.h"

#include "Tests/Support/JobThreads.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <random>

namespace
{
// Counts the edges to the right of the point: an odd number means inside, so paths that overlap
// cancel each other out.
bool IsInside(const PathList2D& paths, const Vector2f& point)
{
    bool isInside = false;
    for (const Path2D& path : paths)
        for (size_t i = 0, j = path.size() - 1; i < path.size(); j = i++)
            if ((path[i].y > point.y) != (path[j].y > point.y) &&
                point.x < (path[j].x - path[i].x) * (point.y - path[i].y) / (path[j].y - path[i].y) + path[i].x)
                isInside = !isInside;
    return isInside;
}

/// A sprite of 4 by 3 units with its pivot in the lower left corner.
struct TiledSpriteShapeTest : testing::Test, JobThreads
{
    PathList2D TilePolygon(const PathList2D& shape)
    {
        PathList2D tiled;
        JobFence fence;
        ScheduleTiledPolygonShape(fence, property, shape, tiled);
        // The job uses the property, the shape and the result by reference, so it has to end
        // before they go away.
        SyncFence(fence);
        return tiled;
    }
    PathList2D TileBox(const Vector2f& min, const Vector2f& max)
    {
        PathList2D tiled;
        JobFence fence;
        ScheduleTiledBoxShape(fence, property, min, max, tiled);
        SyncFence(fence);
        return tiled;
    }

    /// Of a coordinate where the renderer draws, in the sprite itself. Both go from 0 on, with borders of 1.
    float GetSource(float coordinate, int axis) const
    {
        const float size = property.newSize[axis], spriteSize = property.oldSize[axis];
        if (coordinate < 1)
            return coordinate;
        if (coordinate >= size - 1)
            return coordinate - size + spriteSize;
        // With a size of 8 and a sprite of 4, 4.5 is at 3.5 within a length of 6. Tiles of 2 leave
        // 1.5 and so give 2.5; sliced, it is 1 + 3.5 * 2 / 6, about 2.17.
        const float place = coordinate - 1, length = size - 2, middle = spriteSize - 2;
        float tile = middle;
        if (property.drawMode == kSpriteDrawSliced)
            tile = length;
        else if (property.adaptiveTiling)
            tile = length / std::max(std::round(length / middle), 1.0F);
        return 1 + std::fmod(place, tile) * middle / tile;
    }
    /// How many of a thousand points are in one of the shapes alone.
    int CountDifferences(const PathList2D& tiled, const PathList2D& shape)
    {
        int count = 0;
        for (int i = 0; i < 1000; ++i)
        {
            const Vector2f point(Choose(0, property.newSize.x), Choose(0, property.newSize.y));
            count += IsInside(tiled, point) != IsInside(shape, Vector2f(GetSource(point.x, 0), GetSource(point.y, 1)));
        }
        return count;
    }
    float Choose(float from, float to) { return std::uniform_real_distribution<float>(from, to)(random); }

    // A fixed seed, so that each run tries the same points.
    std::mt19937 random{7};
    SpriteTilingProperty property = {.border = Vector4f(1, 1, 1, 1),
                                     .oldSize = Vector2f(4, 3),
                                     .newSize = Vector2f(8, 5),
                                     .drawMode = kSpriteDrawTiled,
                                     .adaptiveTilingThreshold = 0.25F};
};

TEST_F(TiledSpriteShapeTest, CoversWhatTheRendererDraws)
{
    const PathList2D star = {{{0.3F, 0.2F}, {3.7F, 0.4F}, {2.2F, 1.4F}, {3.5F, 2.8F}, {0.4F, 2.6F}}};
    // The last size is that of the sprite itself, where each mode has to give the shape back.
    for (const auto& [drawMode, isAdaptive] :
         {std::pair(kSpriteDrawSliced, false), {kSpriteDrawTiled, false}, {kSpriteDrawTiled, true}})
        for (const Vector2f& size : {Vector2f(8, 5), Vector2f(7.1F, 3.6F), Vector2f(4, 3)})
        {
            property.drawMode = drawMode;
            property.adaptiveTiling = isAdaptive;
            property.newSize = size;
            constexpr int kMostDifferences = 5; // points that lie near each other are merged
            EXPECT_LE(CountDifferences(TilePolygon(star), star), kMostDifferences) << drawMode << isAdaptive << size.x;
            for (int i = 0; i < 50; ++i)
            {
                const Vector2f min(Choose(0, 3.8F), Choose(0, 2.8F));
                // Chosen from the minimum on, so that the box isn't turned over.
                const Vector2f max(Choose(min.x, 4), Choose(min.y, 3));
                EXPECT_LE(CountDifferences(TileBox(min, max), {{min, {min.x, max.y}, max, {max.x, min.y}}}),
                          kMostDifferences)
                    << drawMode << isAdaptive << size.x << ": " << min.x << ' ' << min.y << ' ' << max.x << ' '
                    << max.y;
            }
        }
}

TEST_F(TiledSpriteShapeTest, WhatLiesOutsideKeepsItsDistance)
{
    // Sticks out by half a unit on the left and otherwise stays within the lower left corner,
    // whose borders of 1 don't stretch. So it must come out as it went in.
    const PathList2D wing = {{{-0.5F, 0.25F}, {-0.5F, 0.75F}, {0.5F, 0.75F}, {0.5F, 0.25F}}};
    const PathList2D tiled = TilePolygon(wing);
    ASSERT_EQ(tiled.size(), 1);
    EXPECT_THAT(tiled[0], testing::UnorderedElementsAreArray(wing[0]));
    // With no border to move along with, the part left of the edge is cut off.
    property.border = Vector4f(0, 0, 0, 0);
    property.newSize = Vector2f(4, 3);
    for (const Path2D& path : TilePolygon(wing))
        for (const Vector2f& point : path)
            EXPECT_GE(point.x, 0);
}

TEST_F(TiledSpriteShapeTest, EndlessTilesAreNone)
{
    // The borders leave nothing but a rounding error.
    property.oldSize = Vector2f(0.6F, 0.6F);
    // 0.6 - 0.12 - 0.48 should be zero but needn't be in floats. Tiles of that size would be
    // countless, so the middle has to be dropped and just the four corners give paths.
    property.border = Vector4f(0.12F, 0.12F, 0.48F, 0.48F);
    property.newSize = Vector2f(5, 5);
    const PathList2D all = {{{0, 0}, {0, 0.6F}, {0.6F, 0.6F}, {0.6F, 0}}};
    EXPECT_EQ(TilePolygon(all).size(), 4);
    EXPECT_LE(TileBox({0.05F, 0.05F}, {0.5F, 0.5F}).size(), 4);

    // So many that the renderer draws a single one.
    property.border = Vector4f(0, 0, 0, 0);
    // 6e6 / 0.6 makes ten million tiles along each axis. One stretched path must reach nearly to
    // the far corner instead.
    property.newSize = Vector2f(6e6F, 6e6F);
    for (const PathList2D& tiled : {TilePolygon(all), TileBox({0, 0}, {0.6F, 0.6F})})
    {
        EXPECT_EQ(tiled.size(), 1);
        EXPECT_TRUE(IsInside(tiled, {5.9e6F, 5.9e6F}));
    }
}
} // namespace
