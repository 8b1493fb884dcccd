#pragma once

#include "Runtime/Camera/RenderLoops/DrawOrder.h"

class Matrix4x4f;
class RenderNodeQueue;

/// Sorts like DrawOrderKey::Sort, but of what is equally far away the newer renderer lies on top. Draws of one group
/// still stay together, unless a draw of another group must come between them. The order of the groups depends on
/// numbers that differ at each start, so it must not be visible.
///
/// `nodes` has the node of each key. Their bounds tell which of them overlap.
dynamic_array<uint32_t> SortTransparentDraws(const dynamic_array<DrawOrderKey>& keys,
                                             const dynamic_array<uint32_t>& nodes, const RenderNodeQueue& queue,
                                             const Matrix4x4f& worldToClip);
