#pragma once

namespace Host
{
bool IsDebuggerAttached();

/// Stops in the attached debugger. Without one, this would end the process: call IsDebuggerAttached first.
void BreakIntoDebugger();
} // namespace Host
