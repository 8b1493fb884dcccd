#pragma once

#include "Runtime/Core/StringRef.h"

class AsyncOperation;

// The player's way up, once its data folder is known and the scripting runtime runs. The platform calls, in this order:
//
//     PlayerInitEngineNoGraphics(dataFolder, contentsFolder);
//     PlayerInitEngineGraphics();
//     PlayerHasFirstScene();
//     PlayerStartFirstScene(false);
//
// The first three tell what went wrong, and answer false; the player cannot run then. Main thread only.

/// Starts the engine and loads the settings. Relative paths start at the data folder from here on. The contents folder
/// is that of the application's bundle.
bool PlayerInitEngineNoGraphics(core::string_ref dataFolder, core::string_ref contentsFolder);

/// Starts the graphics and loads the other global managers.
bool PlayerInitEngineGraphics();

/// Returns false when the file of the first scene is missing or damaged: the log says so.
bool PlayerHasFirstScene();

/// Waits for the scene, unless `async` is true: then it returns the scene's operation, with a reference for the caller.
/// Returns null when somebody else begins the game, who then calls PlayerLoadFirstScene.
AsyncOperation* PlayerStartFirstScene(bool async);
AsyncOperation* PlayerLoadFirstScene(bool async);
