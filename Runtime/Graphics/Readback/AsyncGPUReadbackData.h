#pragma once

#include "Runtime/Allocator/MemLabelId.h"
#include "Runtime/GfxDevice/GfxDevice.h"

class Texture;

/// A box of pixels of one mip level. Slices are those of a volume or an array, or the faces of a cube.
struct TextureRegion
{
    uint32_t mip = 0;
    uint32_t x = 0, width = 1;
    uint32_t y = 0, height = 1;
    uint32_t z = 0, depth = 1;

    /// The whole level.
    static TextureRegion OfLevel(const Texture& texture, uint32_t mip);
};

/// How many bytes the read-back brings. 0, with an error, when the texture can't be read so.
uint64_t ValidateTextureReadback(const Texture* texture, const TextureRegion& region, GraphicsFormat format);
/// Returns false, with an error, for bytes that the buffer lacks.
bool ValidateBufferReadback(GfxBufferID buffer, uint64_t bufferSize, uint64_t size, uint64_t offset);

/// Brings data back from the graphics device without waiting for it. Main thread only.
///
///     AsyncGPUReadbackData readback;
///     readback.Init(size, kMemTempBackgroundJobAlloc);
///     readback.RequestTexture(texture, TextureRegion::OfLevel(texture, 0), texture.GetGraphicsFormat());
///     ...                                                     // frames later
///     if (readback.Update() == kAsyncReadbackDone)
///         Use(readback.GetLayerData(0), readback.GetLayerSize());
class AsyncGPUReadbackData
{
public:
    AsyncGPUReadbackData() = default;
    AsyncGPUReadbackData(const AsyncGPUReadbackData&) = delete;
    ~AsyncGPUReadbackData() { Release(); }

    /// Without a destination, the data go into memory of its own.
    void Init(uint64_t size, MemLabelId label, void* destination = nullptr);
    /// Waits for what is under way.
    void Release();

    // Logs what it refuses. Returns a status, one of kAsyncReadback..., as all of these do.
    uint32_t RequestBuffer(GfxBufferID buffer, uint64_t bufferSize, uint64_t size, uint64_t offset);
    uint32_t RequestTexture(const Texture& texture, const TextureRegion& region, GraphicsFormat format);

    /// Asks the device.
    uint32_t Update(bool wait = false);
    uint32_t GetStatus() const { return m_DeviceData ? m_DeviceData->status : kAsyncReadbackFailed; }

    uint32_t GetWidth() const { return m_Request.width; }
    uint32_t GetHeight() const { return m_Request.height; }
    uint32_t GetDepth() const { return m_Request.depth; }
    uint64_t GetLayerSize() const { return m_LayerSize; }
    /// Returns null until the data are there.
    void* GetLayerData(uint32_t layer) const;

private:
    static constexpr size_t kInlineSize = 64;

    uint32_t Request(uint64_t size);

    AsyncReadbackData* m_DeviceData = nullptr;
    AsyncReadbackRequest m_Request = {};
    uint8_t* m_Destination = nullptr;
    void* m_OwnMemory = nullptr; // for more than fits in here
    MemLabelId m_Label = kMemTempBackgroundJobAlloc;
    uint64_t m_Capacity = 0;
    uint64_t m_LayerSize = 0;
    alignas(16) uint8_t m_InlineMemory[kInlineSize];
};
