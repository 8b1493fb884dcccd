#pragma once

#include "Runtime/Core/String.h"

/// Where the game's data lies. Empty when it cannot be found.
core::string GetDataFolder();
