#pragma once

#include "Runtime/GfxDevice/GfxResourceID.h"

#include <cstdint>

class BufferGLES;
class DataBufferGLES;

/// How a program sees a buffer or an image that it reads or writes: the place, and what lies there. The words come from
/// the linked program; the access is added when a compute shader is loaded.
struct GLBindingWord
{
    static constexpr uint32_t kNone = 0x7FFFFFFF;
    static constexpr uint32_t kPlaceMask = 0x01FFFFFF;
    static constexpr uint32_t kTextureUnitMask = 0xFFFF;
    static constexpr uint32_t kReads = 1 << 25;
    static constexpr uint32_t kWrites = 1 << 26;
    static constexpr uint32_t kSignedElements = 1 << 27;
    static constexpr uint32_t kUnsignedElements = 1 << 28;
    static constexpr uint32_t kImageBuffer = 1 << 29;
    static constexpr uint32_t kTextureBuffer = 1 << 30;
    static constexpr uint32_t kTexture = 1u << 31; ///< among a kernel's outputs: a texture, no buffer
};

/// The textures and buffers that shaders write besides their targets. The device has one.
struct RandomWritesGLES
{
    static constexpr int32_t kTargetCount = 8;

    /// A texture or a buffer, or neither.
    struct Target
    {
        TextureID texture = kNoTextureID;
        GfxBufferID buffer = kNoGfxBufferID;
    };
    Target targets[kTargetCount];
    int32_t lastTarget = -1;

    /// The counters of growing buffers, while programs use them: four bytes for each slot, and who has it.
    DataBufferGLES* counters = nullptr;
    BufferGLES* counterOwners[kTargetCount] = {};

    DataBufferGLES* emptyBuffer = nullptr; ///< see GfxDeviceGLES::BindEmptyBuffer
};
