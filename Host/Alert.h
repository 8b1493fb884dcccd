#pragma once

namespace Host
{
/// Shows a message and waits until the user has closed it. Without a display nobody could: the message then goes to
/// standard error, and the answer is false at once.
bool ShowAlert(const char* header, const char* message);
} // namespace Host
