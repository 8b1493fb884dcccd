#pragma once

#include "Runtime/GfxDevice/GfxDeviceType.h"

/// What plug-ins hear of graphics devices. The numbers are known to them.
enum PluginDeviceEvent : int32_t
{
    kPluginDeviceInitialize = 0,
    kPluginDeviceShutdown = 1,
};

/// For the callbacks that plug-ins have registered through the graphics interface, which also tells them the renderer
/// from then on. See PluginsSetGraphicsDevice.
void SendDeviceEventToPluginCallbacks(GfxDeviceType renderer, PluginDeviceEvent event);
