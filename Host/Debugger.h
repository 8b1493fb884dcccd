#pragma once

namespace Host
{
bool IsDebuggerAttached();

/// Stops in the attached debugger. Without one the process would end: ask first.
void BreakIntoDebugger();
} // namespace Host
