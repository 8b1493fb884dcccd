#pragma once

#include "Runtime/Core/String.h"

/// Where the game's data lies: in the application's bundle, or else beside it. Empty when it cannot be found. The first
/// call searches; the answer then holds until the engine scope ends.
core::string GetDataFolder();

/// Whether the folder holds a file by which a game's data can be told.
bool IsPlayerDataFolder(core::string_ref folder);
