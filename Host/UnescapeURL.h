#pragma once

#include <string>
#include <string_view>

namespace Host
{
/// Turns "%20" into a space, and so on. A "%" without a number stays.
std::string UnescapeURL(std::string_view url);
} // namespace Host
