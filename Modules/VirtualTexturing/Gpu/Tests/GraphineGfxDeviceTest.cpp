/*
 * Tests the format conversions and the graphics device that tiles are uploaded through. The first
 * test sends each engine format to the kit and back. The second uploads tiles with known contents
 * to a real texture, reads it back and compares single texels, then checks that uploads stop once
 * the device is told of the shutdown.
 */
#include "Modules/VirtualTexturing/Gpu/GraphineGfxDevice.h"

#include "Modules/VirtualTexturing/Gpu/PixelFormats.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Tests/Support/MetalDevice.h"

#include <numeric>
#include <vector>

using namespace TileKit;

TEST(PixelFormatsTest, TilesKeepTheirFormatInTextures)
{
    // Counts the formats that make the round trip, so that the test can't pass just because the
    // loop skipped them.
    int count = 0;
    for (int i = 0; i < kGraphicsFormatCount; ++i)
    {
        const auto format = GraphicsFormat(i);
        const uint32_t tileFormat = GetTileFormat(format);
        if (tileFormat == kTileFormatNone || GetTileDataType(format) == kDataTypeNone)
            continue;
        // Layout and data type together must lead back to the very same format, sRGB or not.
        EXPECT_EQ(GetGraphicsFormat(GetPixelFormat(tileFormat, GetTileDataType(format))), format) << i;
        EXPECT_EQ(int(GetTileBlocks(tileFormat).size), GetBlockSize(format)) << i;
        ++count;
    }
    EXPECT_EQ(count, 29);
    for (const GraphicsFormat format : {kFormatBC2_UNorm, kFormatBC4_SNorm, kFormatRGBA8_SNorm, kFormatRGBA8_UInt})
        EXPECT_EQ(GetTileFormat(format), kTileFormatNone);
    // In turn: a cell that holds kFormatNone, two gaps at the ends of short rows, the first row
    // past the table and the first column past it.
    for (const PixelFormat& format : {PixelFormat{8, 5}, {11, 5}, {20, 3}, {21, 0}, {0, 7}})
        EXPECT_EQ(GetGraphicsFormat(format), kFormatNone);
}

TEST(GraphineGfxDeviceTest, TilesOfAllSizesReachTheirPlace)
{
    MetalDevice metal;
    GraphineGfxDevice device;
    TextureDesc desc = {.width = 256, .height = 256, .slices = 1, .format = {0, kUNorm}, .usage = kUsagePages};
    TileTexture* texture = nullptr;
    ASSERT_TRUE(device.CreateTexture(desc, texture));
    EXPECT_EQ(texture->dimension, kTexDim2DArray);

    // Budgets are shared, and end where the surfaces do.
    const auto getBudget = [&](uint32_t size, uint32_t count, uint32_t requestCount)
    {
        std::vector<UploadRequest> requests(requestCount);
        for (UploadRequest& request : requests)
            request = {.tiles = {{desc.format, size, size, count}}, .formatCount = 1};
        // All requests are alike, so the first allowance is enough to look at.
        std::vector<uint32_t> allowances(requestCount);
        device.GetUploadBudget(requestCount, requests.data(), allowances.data());
        return allowances[0];
    };
    EXPECT_EQ(getBudget(32, 1000, 3), 170U);
    EXPECT_EQ(getBudget(GetGraphicsCaps().m_MaxTextureSize + 1, 1, 1), 0U);
    EXPECT_GE(getBudget(16, 5, 1), 5U);

    // More tiles than are announced, the last of them wider
    std::vector<uint32_t> pixels(64 * 64);
    // Each pixel holds its own index, so a texel that is read back tells where it came from.
    std::iota(pixels.begin(), pixels.end(), 0);
    std::vector<TileUpload> tiles;
    // Tile i starts i pixels into the source and lands in column i % 16, row i / 16. The 64 tiles
    // fill the upper 64 rows of the texture, and the wide one goes below them.
    for (uint32_t i = 0; i < 64; ++i)
        tiles.push_back({texture, 16, 16, pixels.data() + i, 64 * 4, 0, 0, i % 16 * 16, i / 16 * 16});
    tiles.push_back({texture, 64, 64, pixels.data(), 64 * 4, 0, 0, 0, 64});
    device.UploadTiledRectangles(tiles.data(), uint32_t(tiles.size()));

    std::vector<uint32_t> read(256 * 256);
    AsyncReadbackData* const readback = metal.device.CreateAsyncReadbackData();
    const auto readBack = [&]
    {
        metal.device.RequestAsyncReadback(
            readback, {texture->textureID, read.data(), kFormatRGBA8_UNorm, 1, 0, 0, 0, 256, 256, 1, 0});
        metal.device.UpdateAsyncReadback(readback, true);
    };
    readBack();
    // Looks at texel 5, 3 of each tile. With a source row of 64 pixels, tile 2 must show 2 + 192 +
    // 5 = 199 there.
    for (uint32_t i = 0; i < 64; ++i)
        EXPECT_EQ(read[(i / 16 * 16 + 3) * 256 + i % 16 * 16 + 5], i + 3 * 64 + 5) << i;
    EXPECT_EQ(read[(64 + 60) * 256 + 63], 60 * 64 + 63U);

    // When the kit is being destroyed, nothing is uploaded any more.
    device.SetShuttingDown(true);
    EXPECT_TRUE(device.UploadTiledRectangles(&tiles.back(), 1));
    // Nothing was written at row 128 so far, so an upload that did happen would show.
    tiles.back().y = 128;
    EXPECT_TRUE(device.UploadTiledRectangles(&tiles.back(), 1));
    const uint32_t before = read[(128 + 60) * 256 + 63];
    readBack();
    EXPECT_EQ(read[(128 + 60) * 256 + 63], before);
    metal.device.DestroyAsyncReadbackData(readback);
    device.DestroyTexture(texture);
    device.ReleaseUploadSurfaces();
}
