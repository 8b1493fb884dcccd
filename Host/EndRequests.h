#pragma once

namespace Host
{
/// From now on the program decides how it ends when the session does, the terminal closes, or somebody sends it away.
/// The second time nobody asks it.
void HearEndRequests();

/// Whether somebody has asked since the last call.
bool TakeEndRequest();
} // namespace Host
