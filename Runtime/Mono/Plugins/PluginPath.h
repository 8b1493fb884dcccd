#pragma once

#include "Runtime/Core/String.h"

// Where the application's bundle keeps the native libraries that a game brings along. Any thread may ask.

/// The file to open for a plug-in that scripts know as "Foo": "Foo.bundle", "Foo.dylib" or "libFoo.dylib", first among
/// those for this processor alone. When the game has none, the name itself, for the system to find.
core::string FindPluginPath(core::string_ref name);

core::string GetPluginsFolder();

/// For a bundle, the path of its executable; for a file, the file's own. Empty when there is neither.
core::string GetBundleExecutablePath(core::string_ref path);
