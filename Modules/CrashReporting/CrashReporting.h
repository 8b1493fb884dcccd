#pragma once

#include "Modules/CrashReporting/CrashReport.h"

#include <optional>

// The traces that a crash of the player leaves for the next run, which may report it: the crash itself, and what the
// CrashReporter knew.

/// Catches crashes from now on. Call it once. If something stands in the way, the console tells what.
void EnableCrashReporter();

/// Reads the crash of an earlier run, with the log and the metadata of that run. It is told only once. What cannot be
/// read waits for the next run.
std::optional<CrashReport> ProcessPendingCrashReport();
