#pragma once

#include "Runtime/GfxDevice/GfxDevice.h"

#include <functional>

/// The properties that a plug-in must know to fill a texture.
struct PluginTextureInfo
{
    GraphicsFormat format;
    uint32_t width;
    uint32_t height;
};

/// A device's part of IssuePluginCustomTextureUpdate. `find` returns false when there is no such texture.
struct PluginTextureAccess
{
    std::function<bool(TextureID texture, PluginTextureInfo& info)> find;
    std::function<void(TextureID texture, const PluginTextureInfo& info, const void* pixels)> upload;
};

/// Asks the plug-in for a texture's new pixels, uploads them, and lets it take them back.
void UpdateTextureByPlugin(PluginDataCallback callback, const PluginTextureUpdate& record,
                           const PluginTextureAccess& device);
