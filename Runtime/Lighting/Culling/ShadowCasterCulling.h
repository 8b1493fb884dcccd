#pragma once

#include "Runtime/Math/Plane.h"

#include <cstddef>
#include <cstdint>

struct CullResults;

// These find the objects that throw shadows into a view. They may lie outside of it: somewhere between the view and the
// light. For each shadowed light of a cull, jobs fill its lists of casters; wait for its `casterFence`.

/// Finds the casters of all shadowed lights that there are by now, which are directional.
void CullDirectionalShadowCasters(CullResults& cull);
/// Finds the casters of the shadowed lights from `first` on, which aren't directional. Jobs may call it.
void CullLocalLightShadowCasters(CullResults& cull, size_t first);

constexpr int kMaximumCasterPlanes = 10;

/// The planes around all that may throw a shadow into a view, which is given by its own: left, right, bottom, top, near
/// and far. `light` is the direction of the light, or its place. A bit of `skippedPlanes` leaves out one of the view's
/// planes. Returns how many there are.
int ComputeShadowCasterCullingPlanes(const Plane (&viewPlanes)[6], uint32_t skippedPlanes, const Vector3f& light,
                                     bool isDirectional, Plane (&out)[kMaximumCasterPlanes]);
