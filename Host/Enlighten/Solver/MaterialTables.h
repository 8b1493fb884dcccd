/*
 * Lays out buffers with one color for each point: a count, padded to 16 bytes, and the colors
 * right behind it.
 */
#pragma once

#include "Host/Enlighten/MaterialInput.h"
#include "Host/Enlighten/Solver/Color.h"

#include <span>

namespace Enlighten
{
struct alignas(16) PointColors
{
    uint32_t count;

    std::span<Color> GetColors() { return {reinterpret_cast<Color*>(this + 1), count}; }
    std::span<const Color> GetColors() const { return {reinterpret_cast<const Color*>(this + 1), count}; }
};
struct AlbedoBuffer : PointColors
{
};
struct EmissiveBuffer : PointColors
{
};
} // namespace Enlighten
