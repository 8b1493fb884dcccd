#pragma once

#include "Runtime/Core/String.h"

// The folders that games are told about.

core::string GetAppDataPath();         ///< what the application's bundle holds
core::string GetStreamingAssetsPath(); ///< files that the game reads by itself

// Folders of the game among the user's files: the one named after company and product where it exists already, else the
// one named after the bundle, which is made if need be. Empty when it cannot be.
core::string GetPersistentDataPath();
core::string GetTemporaryCachePath();

/// The name of the folder among the user's caches that holds the game's downloads. It is chosen like the folders above.
core::string GetDefaultCacheFolderName();
