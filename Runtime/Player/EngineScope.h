#pragma once

// The scope in which everything else of the engine lives: the main thread is known, there is a file system, and what
// registered an InitializeCleanupRecord is initialized.
//
//     EngineStartupScopeBegin();
//     ...
//     EngineShutdownScopeEnd();
//
// Opening it while it is open does nothing, nor does closing it while it is closed.

/// Makes the calling thread the main thread.
void EngineStartupScopeBegin();

/// Comes last: it closes the log.
void EngineShutdownScopeEnd();
