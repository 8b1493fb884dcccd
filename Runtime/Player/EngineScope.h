#pragma once

// The scope in which everything else of the engine lives: the main thread is known, there is a file system, and what
// registered an InitializeCleanupRecord is initialized.
//
//     EngineStartupScopeBegin();
//     ...
//     EngineShutdownScopeEnd();
//
// A scope that is open is not opened again, nor is one closed twice.

/// The calling thread becomes the main thread.
void EngineStartupScopeBegin();

/// The last to go: it closes the log.
void EngineShutdownScopeEnd();
