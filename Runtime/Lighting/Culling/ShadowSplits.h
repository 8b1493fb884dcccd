#pragma once

#include "Runtime/Camera/Culling/IndexList.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Math/Sphere.h"

#include <cstdint>
#include <span>

struct LightState;
struct ReplacementShader;
struct ShadowCullData;

// A shadow map may consist of several: the near and the far parts of what a directional light throws shadows on, or the
// six faces of a cube around a point light. Each caster has a mask with a bit for those into which it throws a shadow.

/// A part of the view, by its distances from the camera.
struct ShadowSplit
{
    bool isEnabled = true;
    float zNear;
    float zFar;
    Sphere sphere; ///< around the part
};

/// For a directional light, which shines along the z axis of its matrix. `usesSpheres`: each part is a sphere, and what
/// stands in a nearer one throws no shadow into those behind it. Changes the split planes of the view. With a single
/// part that is no sphere, the masks stay as they are.
void ComputeCasterCascadeMasks(uint8_t* masks, std::span<const AABB> casters, std::span<const ShadowSplit> splits,
                               const Matrix4x4f& lightToWorld, bool usesSpheres, ShadowCullData& view);

/// Does the same for a point light, by the matrices of its faces. The view, whose split planes are set, may be null.
void ComputeCasterFaceMasks(uint8_t* masks, std::span<const AABB> casters, const Matrix4x4f (&views)[6],
                            const Matrix4x4f (&projections)[6], ShadowCullData* view);

/// Makes a list for each bit of the masks, of which there is one for each caster.
void BuildFaceCasterLists(dynamic_array<IndexList>& lists, const uint8_t* masks, const IndexSlice& casters,
                          uint32_t listCount);

/// Has the renderers among the casters of a light prepare themselves, type by type. `casters` has a list for each node
/// list. What would face the camera faces the light here. Returns whether the geometry of some is still being made.
bool InvokeShadowCasterCallbacks(const dynamic_array<IndexList>& casters, const ShadowCullData& view,
                                 const LightState& light, const ReplacementShader& replacement);
