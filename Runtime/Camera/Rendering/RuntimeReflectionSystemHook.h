#pragma once

/// Reflection probes are brought up to date by an object of scripts, which games may replace by one of their own. It is
/// asked once a frame:
///
///     RuntimeReflectionSystemHook::TickRealtimeProbes();
///
/// The engine's own system is there when the first scene starts. Main thread only.
namespace RuntimeReflectionSystemHook
{
/// Returns false without such a system, and when it has nothing to do.
bool TickRealtimeProbes();

/// Call it when scripts have another system: it is looked up before the next tick.
void MarkDirty();
} // namespace RuntimeReflectionSystemHook
