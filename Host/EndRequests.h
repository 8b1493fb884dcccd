#pragma once

namespace Host
{
/// Lets the program decide how it ends when it is interrupted or terminated, or its terminal closes. A second request
/// of the same kind ends it at once.
void HearEndRequests();

/// Returns whether such a request has come since the last call.
bool TakeEndRequest();
} // namespace Host
