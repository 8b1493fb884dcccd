#pragma once

#include <string>
#include <vector>

namespace Host
{
/// The folders of fonts, with all folders below them: first those that all users share, then the user's own. The paths
/// are absolute, without a slash at their end.
std::vector<std::string> GetFontFolders();
} // namespace Host
