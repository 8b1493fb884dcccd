#pragma once

#include "Runtime/Camera/RenderNodes/SceneNode.h"
#include "Runtime/Math/ColorRGBAf.h"

/// A sprite that is shown without a game object. Scripts have the same struct.
struct SpriteIntermediateRendererInfo
{
    int32_t sprite; ///< instance IDs
    int32_t texture;
    int32_t material;
    ColorRGBAf color;
    Matrix4x4f worldMatrix;
    AABB localBounds;
    uint32_t layer; ///< above 31 it counts as 0
    int32_t sortingLayer;
    int16_t sortingOrder;
    uint8_t reserved[42];
};
static_assert(sizeof(SpriteIntermediateRendererInfo) == 168);

/// Sprites by the thousand, which scripts show without game objects, and cameras cull with everything else:
///
///     SpriteRendererGroup::AddRenderers(moths.data(), moths.size());
///     ...                                                            // frame by frame
///     SpriteRendererGroup::Clear();
///
/// Main thread only, and not while cameras draw.
namespace SpriteRendererGroup
{
/// Replaces those that there were.
void AddRenderers(const SpriteIntermediateRendererInfo* infos, size_t count);
void Clear();

SceneNodeList GetNodes();
} // namespace SpriteRendererGroup
