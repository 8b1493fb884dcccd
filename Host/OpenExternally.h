#pragma once

namespace Host
{
/// Shows a file or an address in the application that the user has chosen for its kind, and does not wait for it. False
/// when nothing can be started.
bool OpenExternally(const char* pathOrAddress);
} // namespace Host
