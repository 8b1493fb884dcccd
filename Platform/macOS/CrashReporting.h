#pragma once

#include "Modules/CrashReporting/CrashReporterState.h"

#include <optional>
#include <utility>

// What a crash of the player leaves behind for the next run, which may report it: the crash itself, and what the
// CrashReporterState held.

struct NativeCrashReport
{
    struct Frame
    {
        core::string imageUUID;
        core::string imageName;
        uint64_t imageBase = 0;
        bool isUserImage = false; ///< the program's own
        uint64_t absolutePC = 0;
        uint64_t relativePC = 0; ///< in the image
        bool isManaged = false;
        core::string managedDescription;
    };
    struct Thread
    {
        int32_t number = 0;
        bool hasCrashed = false;
        dynamic_array<Frame> frames;
    };

    core::string signalName;
    core::string signalCode;
    uint64_t address = 0;
    dynamic_array<Thread> threads;
    dynamic_array<CrashReportLogMessage> log;
    dynamic_array<std::pair<core::string, core::string>> metadata;
};

/// From now on crashes are caught. Once; what stands in the way is told on the console.
void EnableCrashReporter();

/// The crash of an earlier run, which is told only once. What cannot be read waits for the next run.
std::optional<NativeCrashReport> ProcessPendingCrashReport();
