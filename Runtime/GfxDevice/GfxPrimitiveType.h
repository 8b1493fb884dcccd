#pragma once

#include <cstdint>

/// The shapes that a draw makes of its vertices.
enum GfxPrimitiveType : uint32_t
{
    kPrimitiveTriangles,
    kPrimitiveTriangleStrip,
    kPrimitiveQuads,
    kPrimitiveLines,
    kPrimitiveLineStrip,
    kPrimitivePoints,
    kPrimitiveInvalid = 0xFFFFFFFF
};
