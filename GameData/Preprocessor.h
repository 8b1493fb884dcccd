#pragma once

#include <string>
#include <vector>

namespace GameData
{

/// The words, signs, blanks and comments of a shader's text: together they are the text.
using Tokens = std::vector<std::string>;
Tokens SplitIntoTokens(const std::string& text);

bool IsBlank(const std::string& token); ///< or a comment
bool IsName(const std::string& token);

/// The text that is left of a GLSL text when these names are defined.
std::string Preprocess(const std::string& code, const std::vector<std::string>& defined);

} // namespace GameData
