#pragma once

#include "Runtime/Core/String.h"
#include "Runtime/Logging/LogType.h"

/// Gives the log the stack traces of scripts, as long as there are scripts.
void ExtractScriptingStackTraceForLog(const LogEntry& entry, ScriptStackTrace& trace);

/// A raw stack trace as people want to read it: a line for each frame with the place in its source, without frames in
/// between two of the engine's own, offsets and the project's folder.
core::string PostprocessStacktrace(core::string_ref rawTrace);
