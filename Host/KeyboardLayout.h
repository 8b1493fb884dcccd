#pragma once

#include <string>

namespace Host
{
/// The name of the layout, like "us" or "de(nodeadkeys)". Empty without an X server.
std::string GetX11KeyboardLayout();
} // namespace Host
