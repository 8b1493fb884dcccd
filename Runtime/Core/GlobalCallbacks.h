#pragma once

#include "Runtime/Core/CallbackArray.h"
#include "Runtime/Logging/LogType.h"

/// The engine's events. Whoever wants to take part registers a function, often from a static constructor or while the
/// modules register; the owner of the event invokes the array at its moment.
///
///     GlobalCallbacks::Get().logEntrySubmitted.Register(&CollectForCrashReport);
struct GlobalCallbacks
{
    static GlobalCallbacks& Get();

    /// By the log, on the logging thread. The last argument tells whether that is the main thread.
    CallbackArray<const LogEntry&, LogType, bool> logEntrySubmitted;
};
