#pragma once

// For developers: the player stops on its way up, so that a debugger can be attached. Asked for by the boot options
// "wait-for-native-debugger" and "wait-for-managed-debugger", or by the environment variable
// "QUARN_GIVE_CHANCE_TO_ATTACH_DEBUGGER". Each waits once in a process.

void WaitForNativeDebugger();

/// Waits for a debugger that knows scripts.
void WaitForManagedDebugger();
