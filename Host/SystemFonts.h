#pragma once

#include <string>
#include <vector>

namespace Host
{
/// The folders in which the machine and its user keep fonts, each with every folder below it: those that all users
/// share come first. Absolute paths without a slash at their end.
std::vector<std::string> GetFontFolders();
} // namespace Host
