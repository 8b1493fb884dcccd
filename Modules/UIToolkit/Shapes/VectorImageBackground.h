#pragma once

#include "Modules/UIToolkit/Shapes/ShapeParams.h"
#include "Modules/UIToolkit/Shapes/UIRVertex.h"

#include <span>

struct MeshBuildBuffer;

/// A vector image behind an element: a mesh of its own, in units of its own, whose y goes down. How it is fitted is up
/// to the two functions below. Both write into an empty buffer, and write nothing for images whose triangles lack
/// vertices, and for those that come to have more vertices than indices reach.
struct VectorImageBackground
{
    enum ScaleMode : int32_t
    {
        kStretchToFill,
        kScaleAndCrop,
        kScaleToFit
    };

    /// Makes the image, stretched. `source` is the part of it that is shown, from 0 to 1.
    void MakeStretch(const Rectf& source, ScaleMode mode, MeshBuildBuffer& buffer) const;

    /// Makes the image with borders that keep their size, as far as there is room. The rest is stretched. `slices` are
    /// the widths of the borders in units of the image: left, top, right, bottom.
    void MakeNineSlice(const std::array<float, 4>& slices, MeshBuildBuffer& buffer) const;

    std::span<const UIRVertex> vertices;
    std::span<const uint16_t> indices;
    Vector2f size;
    Rectf target;
    ColorRGBAf tint;
    ShapeIds ids;
    int32_t settingIndexOffset;

private:
    bool CanBeDrawn() const;
    void Finish(MeshBuildBuffer& buffer) const;
};
