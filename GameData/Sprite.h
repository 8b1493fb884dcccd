#pragma once

#include "GameData/SerializedFile.h"

namespace GameData
{

/// A rectangle of a texture, as two triangles. Lengths are in pixels, points in a shape in units around the pivot.
struct SpriteDescription
{
    std::string name;
    ObjectRef texture;
    std::array<float, 4> rect = {0, 0, 0, 0}; // x, y, width, height
    std::array<float, 2> pivot = {0.5F, 0.5F};
    std::array<float, 4> border = {0, 0, 0, 0}; // left, bottom, right, top
    float pixelsToUnits = 100;
    std::vector<std::vector<std::array<float, 2>>> physicsShapes;
    Hash128 renderDataKey = {}; // by which an atlas knows it
    std::vector<std::string> atlasTags;
    ObjectRef atlas;
};

StoredObject Sprite(const SpriteDescription& sprite);

/// The place of a sprite in an atlas.
struct PackedSprite
{
    ObjectRef sprite;
    std::string name;
    Hash128 renderDataKey = {};
    ObjectRef texture;
    std::array<float, 4> textureRect = {0, 0, 0, 0};
    std::array<float, 4> uvTransform = {100, 0, 100, 0}; // scale and offset of x, then of y: from units to pixels
};

StoredObject SpriteAtlas(std::string name, std::string tag, const std::vector<PackedSprite>& sprites);

} // namespace GameData
