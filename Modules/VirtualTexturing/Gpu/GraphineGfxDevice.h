#pragma once

#include "Modules/VirtualTexturing/Kit/TileKit.h"
#include "Runtime/Core/DynamicArray.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/TextureDimension.h"

#include <algorithm>
#include <map>

/// A texture that the tile kit asked for.
struct TileTexture
{
    GraphicsFormat format = kFormatNone;
    uint32_t mipCount = 1;
    TextureDimension dimension = kTexDim2D;
    TextureID textureID = kNoTextureID;
    int32_t renderTexture = 0; ///< the instance ID, if it is a render texture
};

/// A render texture that waits for the kit. The render thread can't look at the object itself.
struct PreparedTexture
{
    int32_t instanceID = 0;
    TextureID textureID = kNoTextureID;
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t mipCount = 1;
    GraphicsFormat format = kFormatNone;
};

/// The graphics device as the tile kit sees it. Tiles go through upload surfaces: they are written there one below the
/// other, and then copied into their textures, with one command for each surface. Render thread only.
class GraphineGfxDevice final : public TileKit::GpuDevice
{
public:
    GraphineGfxDevice() = default;
    GraphineGfxDevice(const GraphineGfxDevice&) = delete;

    // --- For the manager, which knows better what textures are called ---

    /// Sets the number of the next texture that isn't a prepared one.
    void SetPendingTextureID(TextureID texture) { m_PendingTextureID = texture; }
    /// Keeps the number of the next texture that is destroyed, for the one that takes its place.
    void KeepNextTextureID() { m_KeepsTextureID = true; }
    void AddPreparedTexture(const PreparedTexture& texture) { m_PreparedTextures.push_back(texture); }
    void ForgetPreparedTextures()
    {
        m_PreparedTextures.clear();
        m_PendingTextureID = kNoTextureID;
    }
    /// Ends all uploads when the streamer shuts down.
    void SetShuttingDown(bool isShuttingDown);
    void ReleaseUploadSurfaces();

    /// With `isPrepared`, the texture is one of the render textures that wait. If there are data, they fill all levels.
    bool CreateTexture(const TileKit::TextureDesc& desc, bool isPrepared, const void* data, TileTexture*& texture);

    // --- For the kit ---

    bool GetCapabilities(TileKit::GpuCapabilities& capabilities) override;
    bool IsFormatSupported(const TileKit::PixelFormat& format) override;
    uint64_t GetTextureSize(const TileKit::TextureDesc& desc) override;
    uint64_t GetMipSize(const TileKit::TextureDesc& desc, uint32_t mip) override;
    bool CreateTexture(const TileKit::TextureDesc& desc, TileTexture*& texture) override
    {
        return CreateTexture(desc, desc.usage == TileKit::kUsagePrepared, nullptr, texture);
    }
    void DestroyTexture(TileTexture* texture) override;
    bool UploadDiscardRectangles(TileTexture* texture, const TileKit::LevelUpload* levels, uint32_t count) override;
    bool UploadTiledRectangles(const TileKit::TileUpload* tiles, uint32_t count) override;
    bool UploadGPURectangles(const TileKit::TileCopy* tiles, uint32_t count) override;
    void GetUploadBudget(uint32_t count, const TileKit::UploadRequest* requests, uint32_t* allowances) override;

private:
    static constexpr uint32_t kMaxBatch = 512;
    static constexpr uint32_t kMaxSurfaces = 64;

    /// Upload surfaces of one format. There are three times as many as one frame needs. So the device has read them
    /// before they are written over.
    struct UploadStrips
    {
        uint32_t surfaces[kMaxSurfaces] = {};
        uint32_t surfaceCount = 0;
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t surfacesPerFrame = 1;

        uint32_t current = 0;
        uint32_t fillHeight = 0;
        bool isOpen = false; ///< the present tiles go there
        int32_t mapped = -1;
        UploadSurfaceMapping mapping;

        void GoOn()
        {
            current = surfaceCount ? (current + 1) % surfaceCount : 0;
            fillHeight = 0;
            mapped = -1;
        }
    };
    /// The number of tiles of one format, and the size of the largest.
    struct Need
    {
        uint32_t count = 0;
        uint32_t width = 0;
        uint32_t height = 0;

        void Add(uint32_t otherCount, uint32_t otherWidth, uint32_t otherHeight)
        {
            count += otherCount;
            width = std::max(width, otherWidth);
            height = std::max(height, otherHeight);
        }
    };
    using Needs = std::map<GraphicsFormat, Need>;

    bool TakePreparedTexture(const TileKit::TextureDesc& desc, TileTexture& texture);
    uint32_t Reserve(const Needs& needs);
    uint32_t Resize(UploadStrips& strips, GraphicsFormat format, uint32_t count, uint32_t width, uint32_t height);
    static void DestroySurfaces(UploadStrips& strips);
    void AddToBatch(const TileKit::TileUpload& tile);
    void Flush();

    struct BatchedTile
    {
        uint32_t surface;
        UploadSurfaceRegion region;
    };

    TextureID m_PendingTextureID = kNoTextureID;
    bool m_KeepsTextureID = false;
    bool m_IsShuttingDown = false;
    dynamic_array<PreparedTexture> m_PreparedTextures{kMemDynamicArray};
    std::map<GraphicsFormat, UploadStrips> m_Strips;
    dynamic_array<BatchedTile> m_Batch{kMemVirtualTexturing};
    dynamic_array<UploadSurfaceRegion> m_Regions{kMemVirtualTexturing};
};

GraphineGfxDevice& GetGraphineGfxDevice();
