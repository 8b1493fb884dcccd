#pragma once

// Some devices can keep the depth of the window in the memory of the pass that draws it, and never store it. Nothing
// can read it then. The player settings say whether the game wants that: never, always, or until something has to read
// it.

/// Whether that is always so: then reading the depth is an error.
bool IsMemorylessDepthForced();
bool IsMemorylessDepthInUse();
/// Call it with false once something has to read the depth.
void SetMemorylessDepthSwitch(bool isAllowed);
