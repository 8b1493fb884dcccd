#pragma once

namespace Host
{
/// Whether somebody arranges the windows. On a screen without that nobody sits at work: it belongs to a test, or to a
/// machine that runs by itself.
bool HasWindowManager();
} // namespace Host
