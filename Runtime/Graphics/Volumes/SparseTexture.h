#pragma once

#include "Runtime/Graphics/Texture.h"

#include <span>

/// A flat texture whose memory comes tile by tile, with the pixels: much larger than what is seen of it at a time. All
/// lies on the graphics device.
///
///     if (texture->Create(16384, 16384, kFormatRGBA8_UNorm, 0, -1))
///         texture->UpdateTile(3, 5, 0, colors);
class SparseTexture : public Texture
{
    DECLARE_NATIVE_CLASS(SparseTexture, Texture, 171)
    DECLARE_OBJECT_TRANSFER()

public:
    using Texture::Texture;

    /// Returns false, with an error, when the device has no such textures, or the numbers make no sense. A mip count of
    /// -1 means all levels.
    bool Create(int width, int height, GraphicsFormat format, int32_t colorSpace, int mipCount);
    bool IsCreated() const { return m_IsUploaded; }
    int GetTileWidth() const { return int(m_TileWidth); } ///< of the largest level
    int GetTileHeight() const { return int(m_TileHeight); }

    // Without data, the tile's memory is given back. Mistakes are logged.
    void UpdateTile(int x, int y, int mip, std::span<const ColorRGBA32> colors);
    /// The bytes are in the texture's format.
    void UpdateTileRaw(int x, int y, int mip, std::span<const uint8_t> bytes);

    // Overrides of Object and Texture
    void MainThreadCleanup() override;
    int GetDataWidth() const override { return m_Width; }
    int GetDataHeight() const override { return m_Height; }
    GraphicsFormat GetStoredGraphicsFormat() const override { return GetLinearFormat(m_Format); }
    void UnloadFromGfxDevice(bool force) override;

private:
    struct TileSize
    {
        int width;
        int height;
    };
    TileSize GetTileSize(int mip) const;
    bool IsValidTile(int x, int y, int mip) const;

    int32_t m_Width = 0;
    int32_t m_Height = 0;
    GraphicsFormat m_Format = kFormatNone;
    uint32_t m_TileWidth = 1;
    uint32_t m_TileHeight = 1;
};
