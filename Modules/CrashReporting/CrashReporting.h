#pragma once

#include "Modules/CrashReporting/CrashReport.h"

#include <optional>

// What a crash of the player leaves behind for the next run, which may report it: the crash itself, and what the
// CrashReporter knew.

/// From now on crashes are caught. To be called once. What stands in the way is told on the console.
void EnableCrashReporter();

/// The crash of an earlier run, with the log and the metadata of that run. It is told only once. What cannot be read
/// waits for the next run.
std::optional<CrashReport> ProcessPendingCrashReport();
