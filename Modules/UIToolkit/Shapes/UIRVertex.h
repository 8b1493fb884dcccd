#pragma once

#include "Runtime/Math/ColorRGBA32.h"
#include "Runtime/Math/Vector2f.h"
#include "Runtime/Math/Vector3f.h"

#include <array>
#include <cstdint>

/// A vertex of the UI toolkit's meshes, as scripts and the toolkit's shader know it.
///
/// Edges are smoothed by the shader, without a fringe of triangles. Shapes reach a little beyond their true edge, and
/// `outerArc` has the length 1 on that edge: the shader fades out what lies beyond. Inside a length of 1 of `innerArc`
/// is a hole. Rectangles, round corners, borders and strokes are all made of these two.
struct UIRVertex
{
    /// This stands in `innerArc` of a shape without a hole.
    static constexpr Vector2f kNoArc = Vector2f(-9999.9F, -9999.9F);

    static constexpr int kShapeId = 3;           ///< the place in `ids`. The others belong to the mesh.
    static constexpr int kHasArcs = 2;           ///< a value in `flags`: the shader looks at the arcs
    static constexpr int kHasShapeIds = 3;       ///< the place in `flags`
    static constexpr int kFirstShapePageId = 2;  ///< the place in `pageIds`. The others belong to the mesh.
    static constexpr int kSecondShapePageId = 3; ///< the place in `pageIds`

    /// Returns the index of a vector image's settings. It wraps around after 65,535.
    uint16_t GetSettingIndex() const { return uint16_t(settingIndex[0] << 8 | settingIndex[1]); }
    void SetSettingIndex(uint16_t index)
    {
        settingIndex[0] = uint8_t(index >> 8);
        settingIndex[1] = uint8_t(index);
    }

    Vector3f position; ///< in the element, with y down. z is its depth.
    ColorRGBA32 tint;
    Vector2f uv;
    uint32_t pageData;
    std::array<uint8_t, 4> ids;
    std::array<uint8_t, 4> flags;
    std::array<uint8_t, 4> pageIds;
    std::array<uint8_t, 4> settingIndex; ///< the higher byte first; the last two are only carried along
    Vector2f outerArc;
    Vector2f innerArc;
    float textureSlot;
};
static_assert(sizeof(UIRVertex) == 64, "scripts have the same struct");
