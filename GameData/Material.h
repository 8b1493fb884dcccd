#pragma once

#include "GameData/SerializedFile.h"

#include <map>

namespace GameData
{

struct MaterialTexture
{
    ObjectRef texture;
    std::array<float, 2> scale = {1, 1};
    std::array<float, 2> offset = {0, 0};
};

/// What a shader is given:
///
///     file.Add(Material({.name = "Brass", .shader = lit, .textures = {{"_MainTex", {dents}}},
///                        .colors = {{"_Color", {0.9F, 0.7F, 0.3F, 1}}}}));
struct MaterialDescription
{
    std::string name;
    ObjectRef shader;
    std::vector<std::string> keywords = {}; // those that the shader knows
    std::map<std::string, MaterialTexture> textures = {};
    std::map<std::string, int32_t> ints = {};
    std::map<std::string, float> floats = {};
    std::map<std::string, std::array<float, 4>> colors = {};
    int32_t renderQueue = -1; // the shader's
    bool isInstanced = false;
};

StoredObject Material(const MaterialDescription& material);

} // namespace GameData
