#pragma once

#include "GameData/SerializedFile.h"

namespace GameData
{

/// A flat picture. Its rows begin with the lowest:
///
///     file.Add(Texture2D({.name = "Dot", .width = 1, .height = 1, .pixels = {"\xFF\x80\x00\xFF", 4}}));
struct Texture2DDescription
{
    std::string name;
    int32_t width = 0;
    int32_t height = 0;
    std::string pixels; // all levels, the largest first
    int32_t mipCount = 1;
    int32_t format = 4; // RGBA, a byte each
    int32_t filterMode = 1;
    int32_t wrapMode = 1; // clamps
    bool isReadable = false;
    bool isColor = true; // sRGB, where the game calculates in linear colours
};

StoredObject Texture2D(const Texture2DDescription& texture);

/// A texture that a camera draws into, with depth. It has a byte for each of four channels.
StoredObject RenderTexture(std::string name, int32_t width, int32_t height);

} // namespace GameData
