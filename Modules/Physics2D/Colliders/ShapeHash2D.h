#pragma once

#include <cstdint>

class Shape2D;

constexpr uint32_t kEmptyShapeHash = 0x8F37154B;

/// The hash of a collider's shapes so far, with one more.
uint32_t HashShape(const Shape2D& shape, uint32_t hash);
