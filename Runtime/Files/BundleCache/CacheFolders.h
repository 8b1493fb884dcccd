#pragma once

#include "Runtime/Core/String.h"

// Folders that caches and the loading of bundles share. Any thread may call these.

/// A folder among the caches of the user, whether or not it exists. Empty when the user has no home folder.
core::string GetCachesFolder(core::string_ref name = "");

/// A new folder of its own, for a bundle that is being written. Its writer holds a lock on its "__lock": the next
/// player that starts deletes folders without one. Empty when there can be none.
core::string GetCachingTempFolder();
void CleanCachingTempFolder();

/// Returns the path, or nothing when there is no such folder and none can be made.
core::string CreateFolderIfMissing(core::string_ref path);

/// Deletes a folder that holds no others, with its files.
bool DeleteFolderIfNoSubfolders(core::string_ref folder);

/// Fails when there is something at the new place.
bool MoveCacheFile(core::string_ref from, core::string_ref to);
/// Replaces a folder, unless it is in use. Makes the folders above it.
bool MoveCacheFolderReplacing(core::string_ref from, core::string_ref to);
