#pragma once

#include "GameData/SerializedFile.h"

namespace GameData
{

/// Any text that scripts read: rules, words in another language, a level.
StoredObject TextAsset(std::string name, std::string text);

struct FontCharacter
{
    uint32_t index = 0;
    std::array<float, 4> uv = {};   // in the texture
    std::array<float, 4> vert = {}; // from the pen: the height is negative
    float advance = 0;
};

/// A sheet of letters, or with `data` a font file whose letters are drawn when they are needed. The texture is then a
/// new one, of any size:
///
///     file.Add(Font({.name = "Serif", .texture = texture, .material = material, .data = serif})); // the file's bytes
///
/// The material wants Resources/Shaders/Font.shader: the texture has letters in its alpha alone, and others draw black.
struct FontDescription
{
    std::string name;
    ObjectRef texture;
    ObjectRef material;
    float fontSize = 16;
    float lineSpacing = 0.1F;
    float ascent = 0; // 0: as the file has it
    float descent = 0;
    int32_t asciiStartOffset = 0;
    std::vector<FontCharacter> characters = {};
    std::vector<std::pair<std::array<uint16_t, 2>, float>> kerning = {}; // ascending
    std::string data = {};
    std::vector<std::string> names = {};
    std::vector<ObjectRef> fallbacks = {};
    int32_t renderingMode = 0;
};
StoredObject Font(const FontDescription& font);

/// A component. White, from the upper left corner, and as large as its letters are.
StoredObject TextMesh(std::string text, ObjectRef font);

} // namespace GameData
