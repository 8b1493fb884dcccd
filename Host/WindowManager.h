#pragma once

namespace Host
{
/// Whether a window manager runs. A screen without one has no user: it belongs to a test, or to a machine that runs by
/// itself.
bool HasWindowManager();
} // namespace Host
