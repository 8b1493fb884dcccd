#pragma once

namespace Host
{
/// Shows a message and waits until the user has closed it. Without a display, it writes the message to standard error
/// and returns false at once.
bool ShowAlert(const char* header, const char* message);
} // namespace Host
