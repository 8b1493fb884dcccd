#pragma once

#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Rectf.h"
#include "Runtime/Sprites/Polygon2D.h"

/// Tells which pixels of an image count as solid, and how closely their outline is followed.
struct SpriteMeshOptions
{
    uint8_t alphaTolerance = 0; ///< pixels with more alpha are solid
    bool holeDetection = true;
    uint32_t extrude = 0; ///< steps by which solid parts grow, from 1 to 32
    float detail = -1;    ///< the share of corners that stay, from 0 to 1; below 0 the area decides
};

/// Makes outlines around what an image shows, with few corners, and triangles within them. No solid pixel is cut off.
///
///     SpriteMeshGenerator generator(width, height);
///     generator.MakeShape(pixels, {.holeDetection = true});
///     generator.Decompose(true, vertices, indices);
///
/// Lengths are in pixels, from the image's corner on.
class SpriteMeshGenerator
{
public:
    SpriteMeshGenerator(int32_t width, int32_t height) : m_Size(float(width), float(height)) {}

    void MakeShape(const ColorRGBA32* pixels, const SpriteMeshOptions& options);
    /// Adds a path, for use without pixels.
    void AddPath(const Path2D& vertices);

    int32_t GetPathCount() const { return int32_t(m_Paths.size()); }
    /// Outer paths have a positive area, holes a negative one.
    Path2D GetPath(int32_t index) const;
    /// The box around all paths, within the image. Returns false when there are none.
    bool GetBounds(Rectf& bounds) const;

    /// Returns false when there are more vertices than 16 bits can name.
    bool Decompose(bool roundsToPixels, dynamic_array<Vector2f>& vertices, dynamic_array<uint16_t>& indices) const;

private:
    struct Path
    {
        Path2D vertices{kMemTempAlloc};
        bool isHole = false;
        Vector2f min, max; ///< within the image
    };
    Path& AddPath();
    void ComputeBounds(Path& path) const;

    const Vector2f m_Size;
    dynamic_array<Path> m_Paths{kMemTempAlloc};
};
