#pragma once

#include "Runtime/Core/String.h"

// Where the application's bundle keeps the native libraries that a game brings along. Any thread.

/// The file to open for a plug-in that scripts know as "Foo": "Foo.bundle", "Foo.dylib" or "libFoo.dylib", first among
/// those for this processor alone. When the game has none, the name itself, for the system to find.
core::string FindPluginPath(core::string_ref name);

core::string GetPluginsFolder();

/// Of a bundle its executable, of a file the file. Empty when there is neither.
core::string GetBundleExecutablePath(core::string_ref path);
