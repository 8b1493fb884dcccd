/*
 * Runs one texture update with a plug-in: looks the texture up, sends a begin event for the
 * pixels, uploads them, and sends an end event. The record's first word picks one of two layouts.
 */
#include "Runtime/GfxDevice/PluginTextures.h"

#include <cstring>

namespace
{
// The record that the plug-in sees, in two versions.
struct UpdateV1
{
    // Plug-ins read these fields by offset, so their order and types must stay.
    void* data;
    uint32_t userData;
    TextureID texture;
    GraphicsFormat format;
    uint32_t width;
    uint32_t height;
    uint32_t bytesPerPixel;
};
struct UpdateV2
{
    void* data;
    uint64_t texture;
    uint32_t userData;
    GraphicsFormat format;
    uint32_t width;
    uint32_t height;
    uint32_t bytesPerPixel;
};

template <class Update>
void RunUpdate(PluginDataCallback callback, const PluginTextureUpdate& record, const PluginTextureAccess& device,
               int32_t beginEvent)
{
    Update params;
    memcpy(&params, &record.words[1], sizeof(params));
    const auto texture = TextureID(params.texture);
    PluginTextureInfo info;
    // For an unknown texture the plug-in gets neither event.
    if (!device.find(texture, info))
        return;
    params.format = info.format;
    params.width = info.width;
    params.height = info.height;
    params.bytesPerPixel = uint32_t(GetBlockSize(info.format));
    params.data = nullptr;
    callback(beginEvent, &params);
    if (params.data)
        device.upload(texture, info, params.data);
    // Sent even without pixels, so each begin has its end: 7 and 8, or 9 and 10.
    callback(beginEvent + 1, &params);
}
} // namespace

void UpdateTextureByPlugin(PluginDataCallback callback, const PluginTextureUpdate& record,
                           const PluginTextureAccess& device)
{
    if (record.words[0] & 0xFF)
        RunUpdate<UpdateV2>(callback, record, device, 9);
    else
        RunUpdate<UpdateV1>(callback, record, device, 7);
}
