#pragma once

#include "Runtime/Core/String.h"

// The global managers come from the game's data in two steps. Both return an error text, or an empty one.

/// Loads the settings that are needed before there are graphics.
core::string LoadGlobalManagerSettings(core::string_ref managersFile);

/// Loads all managers, of which any may be missing, and the assets that they refer to.
core::string LoadGlobalManagers(core::string_ref managersFile, core::string_ref assetsFile);
