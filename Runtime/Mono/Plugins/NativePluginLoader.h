#pragma once

#include "Runtime/Mono/Plugins/GraphicsPluginInterface.h"

// The native libraries that a game brings along. They are loaded when somebody first asks for them, and stay until the
// process ends. Each may export up to eight functions that the engine calls. Any thread may call these.

/// Finds a plug-in by the name that scripts use, loads it, and lets it set itself up if it is new. The answer is what
/// to open: the plug-in's path, or the name itself when there is no such plug-in or it does not open. It lasts as long
/// as the engine and the name.
const char* FindAndLoadPlugin(const char* name, void** library = nullptr, bool logErrors = false);

/// Loads the plug-ins that the build settings list, once these are there.
void LoadPreloadedPlugins();

/// Called by a graphics device when it is created and before it is destroyed: plug-ins may draw in between.
void PluginsSetGraphicsDevice(void* nativeDevice, GfxDeviceType renderer, PluginDeviceEvent event);

/// Called on the thread where the device carries out its commands.
void PluginsRenderEvent(int32_t eventID);

int32_t GetLoadedPluginCount();

/// The sound effects of one plug-in; returns how many.
int32_t CallPluginAudioEffectDefinitions(int32_t index, void*** definitions);

// Rendering extensions: plug-ins that take part in what the renderers do.

void SendRenderingExtEvent(int32_t eventID, void* data);
/// Sends event 6, in order with the commands of the calling thread's device.
void SendRenderingExtEventThroughDevice(void* data);

enum RenderingExtQueryMode : int32_t
{
    kQueryNobodyAgrees = 0,
    kQueryAnyoneAgrees = 1,
    kQueryForEffect = 2, ///< the answer is false
};
/// Asks all of them; false when there are none.
bool QueryRenderingExtensions(int32_t queryID, RenderingExtQueryMode mode);

// These are for those who look for functions in a library.

/// Returns null, with a warning if wanted, when it does not open.
void* OpenPluginLibrary(const char* path, bool logErrors);
void ClosePluginLibrary(void* library);
void* LookupPluginSymbol(void* library, const char* name);
