#pragma once

#include <cstdint>

class Shape2D;

constexpr uint32_t kEmptyShapeHash = 0x8F37154B;

/// Adds a shape to the hash of a collider's shapes.
uint32_t HashShape(const Shape2D& shape, uint32_t hash);
