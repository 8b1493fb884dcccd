#pragma once

#include <string>

namespace Host
{
/// As "us", or "de(nodeadkeys)". Empty without an X server.
std::string GetX11KeyboardLayout();
} // namespace Host
