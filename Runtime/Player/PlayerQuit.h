#pragma once

// The player's end. Scripts ask for it through the InputManager; the platform then calls PlayerCleanup, outside the
// player loop. Main thread only.

/// Asks the scripts, and tells them. Returns false when they refuse, unless forced: the player then goes on.
bool ConfirmPlayerQuit(bool force);

/// Stops everything that the player started, unless scripts refuse. The engine scope is still open afterwards.
bool PlayerCleanup(bool force);
