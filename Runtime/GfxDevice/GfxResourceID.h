#pragma once

#include <cstdint>

// Textures and buffers are named by numbers, so that the main thread can speak of one before the render thread has made
// it. Any thread may take and give back numbers.

constexpr uint32_t kMaxGfxResourceID = 0xFFFFF;

enum TextureID : uint32_t
{
    kNoTextureID = 0
};
enum GfxBufferID : uint32_t
{
    kNoGfxBufferID = 0
};

TextureID CreateTextureID();
GfxBufferID AllocateGfxResourceID();
// Does nothing for kNoTextureID.
void FreeTextureID(TextureID id);
void FreeGfxResourceID(GfxBufferID id);
