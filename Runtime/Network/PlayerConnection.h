#pragma once

// The connection to a developer's tools, which the player does not have.

inline int PlayerConnectionInitialize()
{
    return 0;
}
inline void PlayerConnectionPoll() {}
inline void PlayerConnectionCleanup() {}
