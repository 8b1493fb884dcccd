#pragma once

/// Loads the plug-ins that the build settings list, once these are there.
void LoadPreloadedPlugins();
