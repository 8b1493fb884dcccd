#pragma once

#include <string>
#include <string_view>

namespace Scripting
{

/// What is no valid text becomes U+FFFD, in either direction.
std::u16string ToUtf16(std::string_view utf8);
std::string ToUtf8(std::u16string_view utf16);

} // namespace Scripting
