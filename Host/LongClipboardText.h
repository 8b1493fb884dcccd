#pragma once

#include <string>

namespace Host
{
/// The text that another program has copied, when that program hands it over in pieces because it is long. SDL only
/// takes a text that comes at once, and returns an empty one otherwise. Empty when there is no text, or when the other
/// program no longer answers.
std::string GetLongX11ClipboardText();
} // namespace Host
