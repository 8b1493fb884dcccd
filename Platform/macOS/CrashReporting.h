#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

#include <map>
#include <optional>

// What a crash of the player leaves behind for the next run, which may report it.

struct CrashLogMessage
{
    core::string text;
    uint64_t timeStamp = 0;
    uint32_t frameCount = 0;
    int16_t type = 0; ///< of LogType
};

/// What the game has to say when it crashes.
// Provisional: nobody fills it. That is up to the service that sends crash reports, which is missing.
struct CrashReporterState
{
    dynamic_array<CrashLogMessage> log; ///< a ring: the oldest message makes way for the next
    uint32_t nextMessage = 0;
    bool hasWrapped = false; ///< all of the ring is in use
    std::map<core::string, core::string> metadata;
};
CrashReporterState& GetCrashReporterState();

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
    dynamic_array<CrashLogMessage> log;
    dynamic_array<std::pair<core::string, core::string>> metadata;
};

/// From now on crashes are caught. Once; what stands in the way is told on the console.
void EnableCrashReporter();

/// The crash of an earlier run, which is told only once. What cannot be read waits for the next run.
std::optional<NativeCrashReport> ProcessPendingCrashReport();
