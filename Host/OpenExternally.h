#pragma once

namespace Host
{
/// Opens a file or an address in the application that the user has chosen for its kind, without waiting for it. Returns
/// false when nothing can be started.
bool OpenExternally(const char* pathOrAddress);
} // namespace Host
