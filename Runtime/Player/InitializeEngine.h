#pragma once

// Start and end of the engine, inside its scope (EngineScope.h). Each call has its place:
//
//     CreatePersistentManager();
//     InitializeEngine();
//     ...                              // the settings are loaded
//     if (!InitializeEngineGraphics())
//         return false;                // no graphics device
//     ...
//     CleanupEngine();                 // ends the graphics, too
//
// Main thread only.

/// Starts everything that needs no graphics: threads, types, files, modules.
void InitializeEngine();

/// Starts the graphics device and what needs it. Returns false without a device; the next call then tries again. Does
/// nothing once it has succeeded.
bool InitializeEngineGraphics();
void CleanupEngineGraphics();

void CleanupEngine();

/// Destroys scenes first, then assets, then managers.
void CleanupAllObjects();
