#pragma once

#include "Runtime/GfxDevice/GfxDeviceType.h"

/// The events of graphics devices that plug-ins hear of. Plug-ins know the numbers.
enum PluginDeviceEvent : int32_t
{
    kPluginDeviceInitialize = 0,
    kPluginDeviceShutdown = 1,
};

/// Calls the functions that plug-ins have registered through the graphics interface, and tells them the renderer from
/// then on. See PluginsSetGraphicsDevice.
void SendDeviceEventToPluginCallbacks(GfxDeviceType renderer, PluginDeviceEvent event);
