#pragma once

#include "Runtime/GfxDevice/VertexChannelLayout.h"
#include "Runtime/Math/Matrix4x4f.h"

#include <span>

class ColorRGBA32;
class LineParameters;

/// A ribbon through points, for BuildLineStrip.
struct LineStrip
{
    const LineParameters* parameters;
    std::span<const Vector3f> points;    ///< two at least, or one with a loop
    const float* widths = nullptr;       ///< of the points, times that of the parameters. Null: all 1
    const ColorRGBA32* colors = nullptr; ///< of the points. Null: as the parameters say
    uint32_t firstVertex = 0;            ///< added to each index, when others come before it
    bool isLoop = false;                 ///< it ends where it began
    bool isSeenInParallel = false;       ///< along z, and not from where the ribbon's space begins
    Matrix4x4f toRibbon;                 ///< into a space in whose x and y the ribbon lies flat
    Matrix4x4f fromRibbon;               ///< from there into the space of the vertices
    bool convertsToLinear = false;       ///< colours
    float shadowBias = 0;                ///< how far the ribbon moves along z, times its width
    float distanceOffset = 0;            ///< for kLineTextureStatic

    /// Counts the point that closes a loop, too.
    size_t GetPointCount() const { return points.size() + (isLoop ? 1 : 0); }
    /// Whether it turns to the eye. Otherwise it lies flat, in x and y.
    bool TurnsToEye() const;
};

struct LineStripSize
{
    /// `pointCount` includes the point that closes a loop.
    LineStripSize(const LineParameters& parameters, size_t pointCount, bool isLoop);

    uint64_t vertexCount;
    uint64_t indexCount;
    uint32_t vertexStride; ///< position, colour, texture coordinates; with a normal and a tangent if they are wanted
};

/// How vertices of that size are laid out.
VertexChannelLayout GetLineStripChannels(uint32_t vertexStride);

/// Writes exactly as many vertices and indices as LineStripSize tells. Any thread may call it.
template <class Index>
void BuildLineStrip(const LineStrip& strip, void* vertices, Index* indices);
