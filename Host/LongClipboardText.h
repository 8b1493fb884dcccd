#pragma once

#include <string>

namespace Host
{
/// What another program has copied, when it hands over a long text in pieces: SDL takes only what comes at once, and
/// has an empty text then. Empty when there is no text, or when the other program no longer answers.
std::string GetLongX11ClipboardText();
} // namespace Host
