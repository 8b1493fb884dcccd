#pragma once

#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Vector3f.h"

#include <cstddef>

class Matrix4x4f;

/// The channels that vertices have before they join a batch, and changes to them on the way.
enum BatchVertexFlags : uint32_t
{
    kBatchHasNormal = 0x001,      ///< behind the position
    kBatchHasTangent = 0x002,     ///< behind the normal
    kBatchSkipsNormal = 0x004,    ///< there is a normal before the tangent, but nobody reads it
    kBatchMakesNormal = 0x008,    ///< along z, if there is none
    kBatchMakesColor = 0x010,     ///< the source's colour
    kBatchMakesTexCoord = 0x020,  ///< (0, 0), at the end
    kBatchMakesTangent = 0x040,   ///< along x, if there is none
    kBatchScalesUnevenly = 0x080, ///< the matrix scales unevenly: normals need a correction
    kBatchFacesBackward = 0x100,  ///< made-up normals look along -z, to the camera: sprites
    kBatchFlipsX = 0x200,         ///< around the origin, before the matrix
    kBatchFlipsY = 0x400,
    kBatchMatrixMirrors = 0x800 ///< tangents must know
};

/// The vertices of one small mesh, in two streams: positions, each with a normal and a tangent if there are any, and
/// all that is copied as it is.
struct BatchVertexSource
{
    const void* positions = nullptr;
    size_t positionStride = 0;
    const void* rest = nullptr; ///< may be null
    size_t restStride = 0;
    uint32_t restSize = 0; ///< of a vertex, a multiple of 4
    /// Not 0: corners that lie on this grid, up to rounding, lie exactly there. Then those of neighbours are the same,
    /// and the background doesn't flash between them.
    float gridLinesPerUnit = 0;
    Vector3f gridOrigin = Vector3f::kZero; ///< added to the vertices on the way to the grid: their shader will do so
};

uint32_t GetBatchVertexSize(uint32_t flags, uint32_t restSize);

/// Moves vertices into a buffer that they share with others, one behind the other: position, normal, tangent, colour,
/// the rest, texture coordinate. On any thread. The output may be memory that is slow to read: it is only written, in
/// order.
void TransformBatchVertices(void* out, const Matrix4x4f& matrix, uint32_t count, const BatchVertexSource& source,
                            uint32_t flags, ColorRGBA32 color);
