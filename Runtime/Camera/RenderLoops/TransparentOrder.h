#pragma once

#include "Runtime/Camera/RenderLoops/DrawOrder.h"

class Matrix4x4f;
class RenderNodeQueue;

/// Sorts like DrawOrderKey::Sort, but of what is equally far away the newer renderer lies on top. Draws of one group
/// still come together, unless something of another group must come in between: which group is first hangs on numbers
/// that differ at each start, so it must not show.
///
/// `nodes` has the node of each key. What overlaps is found out by their bounds.
dynamic_array<uint32_t> SortTransparentDraws(const dynamic_array<DrawOrderKey>& keys,
                                             const dynamic_array<uint32_t>& nodes, const RenderNodeQueue& queue,
                                             const Matrix4x4f& worldToClip);
