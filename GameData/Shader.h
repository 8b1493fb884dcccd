#pragma once

#include "GameData/SerializedFile.h"

#include <map>
#include <optional>

namespace GameData
{

/// A property that materials set, and what it is until they do. A texture's default is one of the engine's own, by
/// name.
struct ShaderProperty
{
    enum Kind
    {
        Color,
        Vector,
        Float,
        Range,
        Texture,
        Int
    };
    std::string name;
    Kind kind = Float;
    std::array<float, 4> value = {};
    std::string texture = {};
    int32_t dimension = 2; // of a texture: flat
    std::vector<std::string> attributes = {};
};

/// One compiled program: for OpenGL the text of all stages, each between "#ifdef VERTEX" (FRAGMENT, ...) and "#endif";
/// for Metal one with a vertex and a fragment function, as MetalDeclarations wants it.
struct ShaderVariant
{
    std::vector<std::string> keywords;
    std::string code;
    std::string metalCode = {};
};

/// A value, or the name of the property that has it.
struct ShaderState
{
    float value = 0;
    std::string property = "<noninit>";
};

struct ShaderPass
{
    std::string name;
    std::map<std::string, std::string> tags = {};
    std::map<std::string, ShaderState> state = {}; // what differs from an opaque pass: {{"culling", {0}}}
    std::vector<ShaderVariant> variants = {};
    std::optional<std::string> grabTexture = {}; // copies the screen into a texture of that name, or of the usual one
};

/// Has other passes, which the engine takes where it looks for such a tag.
struct SubShader
{
    std::map<std::string, std::string> tags;
    std::vector<ShaderPass> passes;
};

/// A shader compiled for OpenGL Core, and for Metal as far as its variants have texts for that:
///
///     file.Add(Shader({.name = "Lamp", .passes = {{.name = "Main", .variants = {{{}, text}}}}}));
struct ShaderDescription
{
    std::string name;
    std::vector<ShaderProperty> properties = {};
    std::map<std::string, std::string> tags = {};
    std::vector<ShaderPass> passes = {};
    std::string fallback = {};
    std::vector<std::array<std::string, 2>> dependencies = {}; // what for, and another shader
    std::vector<SubShader> alternatives = {};
};

StoredObject Shader(const ShaderDescription& shader);

} // namespace GameData
