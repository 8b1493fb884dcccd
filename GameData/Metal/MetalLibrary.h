#pragma once

#include <string>

namespace GameData
{

/// GLSL's types and functions, as far as Metal has others: those that nearly every text uses.
extern const char* const kMetalLibrary;
/// The rest, as far as this text uses it.
std::string GetRareParts(const std::string& code);

} // namespace GameData
