#pragma once

// The steps by which the platform starts and ends the player. What cannot be mended ends the process at once, with one
// line on the console and exit code 1. Main thread only.

/// Finds the data, opens the game's scripts, and starts the engine without graphics. Call it once.
void PlayerStartEngine(int argumentCount, const char* const* arguments);

/// Starts the graphics and the first scene, after PlayerStartEngine. In batch mode there is no window.
void PlayerInitScreenAndGraphics(bool batchMode);

/// Call it in each pass of the main loop, before the frame. Returns false while there is only the splash screen to see:
/// the first scene loads behind it, and there are no frames yet.
bool UpdateFirstScene();

/// Ends the process with the exit code that scripts have asked for. Returns only when scripts refuse to quit.
void PlayerQuitAndExit();
