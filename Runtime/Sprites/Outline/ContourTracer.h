#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/ColorRGBA32.h"

/// A place where four pixels meet.
struct PixelCorner
{
    int32_t x, y;
    bool operator==(const PixelCorner&) const = default;
};

/// Goes around everything in an image that is not transparent, from corner to corner, and around the holes.
///
///     ContourTracer tracer(pixels, width, height, 0, 1);
///     while (tracer.TraceNext())
///         Use(tracer.GetCorners(), tracer.IsHole());
///
/// Holes are entered by one corner: what is solid is never cut.
class ContourTracer
{
public:
    /// Pixels count as solid if their alpha is above the tolerance, or if they are at most `extrude` steps away from
    /// such a pixel.
    ContourTracer(const ColorRGBA32* pixels, int32_t width, int32_t height, uint8_t alphaTolerance, uint32_t extrude);

    /// Finds the next contour around at least 4 square pixels, by its lowest row. Those within a solid part come after
    /// it.
    bool TraceNext();

    /// Outer contours have a positive area, holes a negative one. The last corner joins the first.
    const dynamic_array<PixelCorner>& GetCorners() const { return m_Corners; }
    bool IsHole() const { return m_IsHole; }
    float GetArea() const { return m_Area; } ///< without a sign

private:
    using Word = uint64_t;

    /// A bit for each corner, with an empty margin around them.
    class Grid
    {
    public:
        Grid(int32_t width, int32_t height);

        bool Get(int32_t x, int32_t y) const { return GetRow(y)[(x + 1) / 64] >> ((x + 1) % 64) & 1; }
        void Clear(const PixelCorner& corner)
        {
            GetRow(corner.y)[(corner.x + 1) / 64] &= ~(Word(1) << ((corner.x + 1) % 64));
        }
        /// Inverts all columns behind `after`, up to and with `last`.
        void Toggle(int32_t y, int32_t after, int32_t last);
        /// The eight around a corner, in the order of the directions.
        uint8_t GetNeighbors(const PixelCorner& corner) const;

        Word* GetRow(int32_t y) { return m_Words.data() + size_t(y + 1) * rowSize; }
        const Word* GetRow(int32_t y) const { return m_Words.data() + size_t(y + 1) * rowSize; }

        uint32_t rowSize; ///< in words
        int32_t height;

    private:
        uint32_t GetThree(int32_t x, int32_t y) const;

        dynamic_array<Word> m_Words{kMemTempAlloc};
    };

    static Grid MarkSolidCorners(const ColorRGBA32* pixels, int32_t width, int32_t height, uint8_t alphaTolerance,
                                 uint32_t extrude);
    bool FindStart(PixelCorner& start);
    int64_t Walk(const PixelCorner& start);
    void Erase();

    Grid m_Solid; // corners that touch a solid pixel
    Grid m_Left;  // what is still to be gone around
    int32_t m_Row = 0;
    dynamic_array<PixelCorner> m_Corners{kMemTempAlloc};
    bool m_IsHole = false;
    float m_Area = 0;
};
