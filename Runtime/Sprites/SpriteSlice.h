#pragma once

#include "Runtime/Math/Rectf.h"
#include "Runtime/Math/Vector4f.h"

#include <cstdint>

/// One of the nine parts into which a sprite's borders cut it. All lengths are in units of the game object.
struct SpriteSlice
{
    uint32_t index;    ///< 3 * row + column, from the lower left on
    Rectf source;      ///< in the sprite, from its lower left corner on
    Rectf destination; ///< where the renderer draws it
};

/// The parts that there are, row by row from the bottom.
struct SpriteSlices
{
    static constexpr uint32_t kMaxCount = 9;

    const SpriteSlice* begin() const { return slices; }
    const SpriteSlice* end() const { return slices + count; }
    const SpriteSlice& operator[](uint32_t i) const { return slices[i]; }

    SpriteSlice slices[kMaxCount];
    uint32_t count = 0;
};

/// Where they go when a sprite is drawn in another size. `border` is left, bottom, right, top. A negative size lies on
/// the other side of the origin, and mirrors nothing.
///
/// With `dropsSlivers`, for tiles, a middle part that is nothing but a rounding error of the borders counts as none:
/// millions of it would fit.
void GetSourceAndDestinationRect(const Vector4f& border, const Vector2f& origin, const Vector2f& size,
                                 const Vector2f& spriteSize, bool dropsSlivers, SpriteSlices& slices);

/// How a part of a sprite fills more or less room than it has.
struct SpriteTilingRule
{
    bool isTiled = false;    ///< else it is stretched
    bool isAdaptive = false; ///< whole tiles, stretched to fit; else the last may be cut off
    /// What is left beside the whole tiles becomes one more if it is, in tiles, greater than this times the part's
    /// length.
    float adaptiveThreshold = 0;
};

/// The tiles of a part in one direction.
struct SpriteTiles
{
    SpriteTiles(float sourceLength, float destinationLength, const SpriteTilingRule& rule);

    float GetCount() const;               ///< with the one that is cut off
    float GetFraction(float index) const; ///< how much there is of a tile

    float length; ///< of a whole one

private:
    float m_Count = 1;
};

/// As many tiles as 16-bit indices can name. Beyond that, the sprite is drawn as one that is stretched.
constexpr double kMostSpriteTiles = 16383;
double CountSpriteTiles(const SpriteSlices& slices, const SpriteTilingRule& rule);
