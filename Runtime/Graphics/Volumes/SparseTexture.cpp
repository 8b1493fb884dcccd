/*
 * Sets up a texture on the graphics device and then fills or frees it tile by tile. Create settles
 * size, levels and format and asks the device for its tile size, which the tile functions use to
 * check indices and byte counts. Colors are converted where the format needs it, and end in the
 * same raw upload as ready bytes. m_IsUploaded is shared by all of this: tiles are refused until
 * Create has set it, and unloading clears it.
 */
#include "Runtime/Graphics/Volumes/SparseTexture.h"

#include "Runtime/BaseClasses/ClassRegistration.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/Graphics/TransferColorSpaceAndFormat.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/Rounding.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>

template <class TransferFunction>
void SparseTexture::Transfer(TransferFunction& transfer)
{
    constexpr int16_t kVersion = 2;
    Super::Transfer(transfer);
    transfer.SetVersion(kVersion);
    TransferColorSpaceAndFormat(transfer, kVersion, m_ColorSpace, m_Format);
    transfer.Transfer(m_Width, "m_Width");
    transfer.Transfer(m_Height, "m_Height");
    transfer.Transfer(m_MipCount, "m_MipCount");
    transfer.Transfer(m_TextureSettings, "m_TextureSettings");
}
IMPLEMENT_OBJECT_TRANSFER(SparseTexture)
REGISTER_NATIVE_CLASS(SparseTexture, "Core")

static bool HasSparseTextures()
{
    return GetGraphicsCaps().m_SparseTextureSupport != 0;
}

// All checks come before the first change, so a refused call leaves the former texture and its
// numbers as they were.
bool SparseTexture::Create(int width, int height, GraphicsFormat format, int32_t colorSpace, int mipCount)
{
    constexpr int kMostPixels = 16384;
    const auto isInRange = [](int size) { return size >= 1 && size <= kMostPixels; };
    if (!HasSparseTextures())
    {
        LogErrorObject(GetInstanceID(), "Sparse textures are not supported");
        return false;
    }
    if (!IsValidGraphicsFormat(format))
    {
        LogErrorObject(GetInstanceID(), "Invalid texture format (%d) for SparseTexture", format);
        return false;
    }
    if (!isInRange(width) || !isInRange(height))
    {
        LogErrorObject(GetInstanceID(), "SparseTexture has out of range width / height");
        return false;
    }
    // 16384 by 16384 pixels have 15 levels, from 16384 down to 1.
    const int allMips = CalculateMipMapCount3D(width, height, 1);
    // The former device texture has to go while m_IsUploaded still tells of it.
    UnloadFromGfxDevice(true);
    // With 15 possible levels, -1 gives 15, 0 gives 1 and 40 gives 15.
    m_MipCount = mipCount == -1 ? allMips : std::clamp(mipCount, 1, allMips);
    m_ColorSpace = colorSpace;
    m_Width = width;
    m_Height = height;
    m_Format = format;
    m_TexelSizeX = 1.0F / width;
    m_TexelSizeY = 1.0F / height;
    m_IsUploaded = true;
    GetGfxDevice()->GetSparseTextureTileSize(GetTextureID(), width, height, GetGraphicsFormat(), m_MipCount,
                                             m_TileWidth, m_TileHeight);
    // IsValidTile divides by these, so a size of 0 from the device must not stay.
    m_TileWidth = std::max(m_TileWidth, 1U);
    m_TileHeight = std::max(m_TileHeight, 1U);
    RegisterTextureID();
    ApplySettings();
    return true;
}

void SparseTexture::MainThreadCleanup()
{
    UnloadFromGfxDevice(true);
    Super::MainThreadCleanup();
}

// Does nothing when called again, as the flag is cleared the first time. The device may already be
// gone, hence the unchecked getter and the test for null.
void SparseTexture::UnloadFromGfxDevice(bool)
{
    GfxDevice* device = GetUncheckedGfxDevice();
    if (m_IsUploaded && device)
        device->DeleteTexture(GetTextureID());
    m_IsUploaded = false;
}

// --- Tiles ---

SparseTexture::TileSize SparseTexture::GetTileSize(int mip) const
{
    // A level smaller than a tile gives its own size: with 1024 pixels and tiles of 128, level 4
    // is 64 wide, and so is its tile. The inner max keeps narrow levels at 1 pixel where the shift
    // would give 0.
    return {std::min(GetTileWidth(), std::max(m_Width >> mip, 1)),
            std::min(GetTileHeight(), std::max(m_Height >> mip, 1))};
}

// The cast makes a negative level a huge number, so one comparison refuses both ends. A device
// without sparse textures is refused silently, since Create has already logged that; the other
// refusals log an error.
bool SparseTexture::IsValidTile(int x, int y, int mip) const
{
    const auto isInside = [](int tile, int size, int tileSize) { return tile >= 0 && tile < DivideUp(size, tileSize); };
    if (!HasSparseTextures())
        return false;
    if (!m_IsUploaded)
        LogErrorObject(GetInstanceID(), "Uploading sparse texture tile before the texture is initialized!");
    else if (uint32_t(mip) >= uint32_t(m_MipCount))
        LogErrorObject(GetInstanceID(), "Invalid mip level for sparse texture tile upload");
    else if (!isInside(x, m_Width, GetTileWidth()))
        LogErrorObject(GetInstanceID(), "Invalid tile X index for sparse texture tile upload");
    else if (!isInside(y, m_Height, GetTileHeight()))
        LogErrorObject(GetInstanceID(), "Invalid tile Y index for sparse texture tile upload");
    else
        return true;
    return false;
}

// A span without a pointer skips the size check and reaches the device as null, which is how a
// tile's memory is given back.
void SparseTexture::UpdateTileRaw(int x, int y, int mip, std::span<const uint8_t> bytes)
{
    if (!IsValidTile(x, y, mip))
        return;
    const TileSize tile = GetTileSize(mip);
    const size_t size = ComputeTextureSize(tile.width, tile.height, m_Format);
    if (bytes.data() && bytes.size() < size)
    {
        LogErrorObject(GetInstanceID(), "Not enough data passed for sparse texture tile upload");
        return;
    }
    // The last argument is the bytes of a row: a tile of 128 by 128 pixels of 4 bytes has 65536
    // bytes, and 65536 / 128 = 512.
    GetGfxDevice()->UploadSparseTextureTile(GetTextureID(), x, y, mip, bytes.data(), int32_t(bytes.size()),
                                            int(size) / tile.height);
}

void SparseTexture::UpdateTile(int x, int y, int mip, std::span<const ColorRGBA32> colors)
{
    if (!IsValidTile(x, y, mip))
        return;
    if (IsCompressedFormat(m_Format))
    {
        LogErrorObject(GetInstanceID(), "Can't upload color data into a compressed sparse texture");
        return;
    }
    // This must come before the count is checked, or giving back a tile would fail for lack of
    // colors.
    if (!colors.data())
        return UpdateTileRaw(x, y, mip, {});
    const TileSize tile = GetTileSize(mip);
    if (colors.size() < size_t(tile.width) * tile.height)
    {
        LogErrorObject(GetInstanceID(), "Not enough data passed for sparse texture tile upload");
        return;
    }
    // The colors already have the layout of the texture, so they go on without a copy.
    if (GetTextureFormatFromDesc(m_Format) == kTextureFormatRGBA32)
        return UpdateTileRaw(x, y, mip, {reinterpret_cast<const uint8_t*>(colors.data()), colors.size_bytes()});
    const int rowBytes = ComputeTextureRowBytes(tile.width, m_Format);
    dynamic_array<uint8_t> converted(kMemTempAlloc);
    converted.resize_uninitialized(size_t(rowBytes) * tile.height);
    const ImageReference image(tile.width, tile.height, rowBytes, m_Format, converted.data());
    // The cast is there because the image description takes a pointer to mutable pixels; here the
    // colors are only the source.
    image.SetImage({tile.width, tile.height, tile.width * int(sizeof(ColorRGBA32)), kFormatRGBA8_UNorm,
                    const_cast<ColorRGBA32*>(colors.data())});
    UpdateTileRaw(x, y, mip, converted);
}
