#pragma once

#include "Runtime/Core/String.h"

/// Chooses and opens the player log, once, after the boot configuration is loaded. The option "logfile" names it; else
/// it is GetPlayerLogPath, where the log of the last run is kept beside it, or standard output with "nolog" or without
/// a window. Returns the path, empty for standard output. Ends the process when a log that was asked for cannot be
/// opened.
core::string SetupPlayerLogFile();

/// "Player.log" in a folder named after company and product, among the user's logs.
core::string GetPlayerLogPath();
core::string GetPreviousPlayerLogPath();

/// The names in the data folder's "app.info", fit for folders. What is missing there stays; what is empty gets a name
/// that says so. Returns false when there is no such file.
bool ReadApplicationInfo(core::string& company, core::string& product);

/// The text as the name of one file or folder, or nothing when it cannot be made one.
core::string SanitizeFileName(core::string_ref name);

enum FileNameFault
{
    kFileNameGood = 0,
    kFileNameReserved = 1, ///< or begins or ends as it must not
    kFileNameHasForbiddenCharacter = 2,
};
FileNameFault CheckFileName(core::string_ref name);
