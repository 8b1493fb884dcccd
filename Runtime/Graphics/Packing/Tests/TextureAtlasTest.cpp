/*
 * Checks how textures are packed into one atlas, how plain rectangles are spread over pages and
 * how a texture is compressed at run time. MakeTexture fills each new texture with a number and
 * appends it to m_Textures, Pack hands that list to PackTextureAtlas, and the tests then look at
 * rects, GetAtlas and GetByte. One byte of the atlas is thus enough to tell which texture was
 * copied there. Tests edit m_Textures between packs to bring in nulls, duplicates or the atlas
 * itself, and a second pack works on the atlas that the first one left.
 */
#include "Runtime/Graphics/Packing/TextureAtlas.h"

#include "Runtime/Files/AsyncUploadManager.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/JobThreads.h"
#include "Tests/Support/LoadingSystem.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/TextureRecorder.h"

#include <gmock/gmock.h>

#include <random>

using testing::ElementsAre;

namespace
{
struct TextureAtlasTest : testing::Test, JobThreads, LoadingSystem
{
    TextureAtlasTest() { InitializeAsyncUploadManager(); }
    ~TextureAtlasTest() override
    {
        // Objects go while the upload manager still runs. The members, device among them, are
        // destroyed only after this body.
        DestroyAllObjects();
        CleanupAsyncUploadManager();
    }

    /// Every byte is its number, from 1 on.
    Texture2D* MakeTexture(int width, int height, TextureFormat format = kTextureFormatRGBA32, bool hasMips = false)
    {
        Texture2D* texture = Texture2D::Create();
        EXPECT_TRUE(texture->InitTexture(width, height, format, {.flags = hasMips ? kTextureCreateMipChain : 0U}));
        SharedTextureData* data = texture->AcquireSharedTextureData();
        // The number is taken before push_back, so the first texture holds 1 and the second 2.
        // Clearing m_Textures starts again at 1.
        std::fill_n(data->GetImageData(), data->GetDataSize(), uint8_t(m_Textures.size() + 1));
        data->Release();
        m_Textures.push_back(texture);
        return texture;
    }

    bool Pack(int padding, int maximumSize = 2048)
    {
        // Coordinates in the atlas lie between 0 and 1, so a rectangle that was never written
        // shows up as sevens.
        rects.assign(m_Textures.size(), Rectf(7, 7, 7, 7));
        return PackTextureAtlas(*atlas, maximumSize, int(m_Textures.size()), m_Textures.data(), rects.data(), padding);
    }
    std::string GetAtlas() const
    {
        return std::to_string(atlas->GetDataWidth()) + " x " + std::to_string(atlas->GetDataHeight()) + " " +
               GetFormatString(atlas->GetStoredGraphicsFormat()).c_str();
    }
    int GetByte(size_t offset) const { return atlas->GetSharedTextureData()->GetImageData()[offset]; }

    TextureRecorder device;
    CapturedLog log;
    Texture2D* atlas = Texture2D::Create();
    std::vector<Texture2D*> m_Textures;
    std::vector<Rectf> rects;
};
} // namespace

TEST_F(TextureAtlasTest, LiesTexturesSideBySide)
{
    MakeTexture(128, 128);
    ASSERT_TRUE(Pack(2));
    EXPECT_EQ(GetAtlas(), "128 x 128 RGBA8 UNorm");
    EXPECT_THAT(rects, ElementsAre(Rectf(0, 0, 1, 1))) << "no padding at the edge";

    MakeTexture(128, 128);
    m_Textures.push_back(nullptr);
    m_Textures.push_back(m_Textures[0]);
    // The area of 32768 suggests 256 x 128. Two textures in a row need 128 + 2 + 128 = 258 pixels,
    // which 256 can't give in either direction, so the height doubles twice. The second texture
    // then begins at 130 / 512 = 0.25390625.
    ASSERT_TRUE(Pack(2));
    EXPECT_EQ(GetAtlas(), "256 x 512 RGBA8 UNorm");
    EXPECT_THAT(rects, ElementsAre(Rectf(0, 0, 0.5F, 0.25F), Rectf(0, 0.25390625F, 0.5F, 0.25F), Rectf(0, 0, 0, 0),
                                   Rectf(0, 0, 0.5F, 0.25F)));
    ASSERT_TRUE(Pack(0));
    EXPECT_EQ(GetAtlas(), "256 x 128 RGBA8 UNorm");
    EXPECT_EQ(rects[1], Rectf(0.5F, 0, 0.5F, 1));
    // The last pixel of the first texture's first row and, right after it, the first pixel of its
    // neighbour.
    EXPECT_EQ(GetByte(127 * 4), 1);
    EXPECT_EQ(GetByte(128 * 4), 2);

    m_Textures = {nullptr};
    EXPECT_TRUE(Pack(0));
    EXPECT_EQ(GetAtlas(), "256 x 128 RGBA8 UNorm") << "as it was";
}

TEST_F(TextureAtlasTest, TexturesShrinkToTheLargestAtlas)
{
    MakeTexture(64, 64);
    MakeTexture(64, 16, kTextureFormatDXT1);
    // Together they need more than the 64 x 64 allowed, so both lose a quarter of each side. 48 x
    // 48 and 48 x 12 stack to 60 rows, and 48 / 64 is 0.75.
    ASSERT_TRUE(Pack(0, 64));
    EXPECT_EQ(GetAtlas(), "64 x 64 RGBA8 UNorm");
    EXPECT_EQ(rects[0].width, 0.75F);
    m_Textures.pop_back();
    ASSERT_TRUE(Pack(0, 32));
    EXPECT_EQ(GetAtlas(), "32 x 32 RGBA8 UNorm");
}

TEST_F(TextureAtlasTest, GrowsAroundWhatItHas)
{
    MakeTexture(16, 16);
    ASSERT_TRUE(Pack(0));
    MakeTexture(16, 16);
    // The atlas is now source and target at once, so its old pixels must outlive its new
    // initialization.
    m_Textures[0] = atlas;
    atlas->SetIgnoreMipmapLimit(true);
    ASSERT_TRUE(Pack(0));
    EXPECT_TRUE(atlas->IgnoreMipmapLimit());
    EXPECT_EQ(GetAtlas(), "32 x 16 RGBA8 UNorm");
    EXPECT_EQ(GetByte(0), 1);
    EXPECT_EQ(GetByte(16 * 4), 2);
}

TEST_F(TextureAtlasTest, BlocksAreCopiedAsTheyAre)
{
    MakeTexture(16, 16, kTextureFormatDXT1);
    MakeTexture(16, 16, kTextureFormatDXT5);
    ASSERT_TRUE(Pack(0));
    EXPECT_EQ(GetAtlas(), "32 x 16 RGBA Compressed DXT5|BC3 UNorm");
    EXPECT_EQ(GetByte(0), 255) << "opaque";
    // The 8 bytes of a DXT1 block become the second half of a 16-byte DXT5 block, behind the
    // alpha. Four such blocks come before the second texture.
    EXPECT_EQ(GetByte(8), 1);
    EXPECT_EQ(GetByte(4 * 16), 2);

    m_Textures.clear();
    MakeTexture(16, 16, kTextureFormatDXT1, true);
    MakeTexture(16, 16, kTextureFormatDXT1, true);
    ASSERT_TRUE(Pack(0));
    EXPECT_EQ(GetAtlas(), "32 x 16 RGB Compressed DXT1|BC1 UNorm");
    // Level 0 has 8 * 4 blocks of 8 bytes. On level 1 the second texture begins at x = 8, which is
    // block 2.
    EXPECT_EQ(GetByte(8 * 4 * 8 + 2 * 8), 2) << "the second level";
    ASSERT_TRUE(Pack(1));
    EXPECT_EQ(GetAtlas(), "32 x 64 RGBA8 UNorm") << "padding would lie within blocks";
    EXPECT_EQ(atlas->GetMipmapCount(), 7);
}

TEST_F(TextureAtlasTest, RectanglesFillPageAfterPage)
{
    dynamic_array<Vector2f> sizes(5, Vector2f(50, 50));
    PackedRects packed;
    ASSERT_TRUE(PackRectsIntoPages(sizes, 100, 100, 2, packed));
    EXPECT_EQ(packed.pageCount, 5) << "the padding leaves no room for a second one";
    ASSERT_TRUE(PackRectsIntoPages(sizes, 100, 100, 0, packed));
    EXPECT_EQ(packed.pageCount, 2);
    EXPECT_THAT(std::vector(packed.pages.begin(), packed.pages.end()), ElementsAre(0, 0, 0, 0, 1));

    sizes = {Vector2f(400, 200)};
    ASSERT_TRUE(PackRectsIntoPages(sizes, 100, 100, 0, packed));
    // A rectangle larger than the page is scaled with its proportions kept, here by 1/4, and the
    // new size is written back.
    EXPECT_EQ(sizes[0], Vector2f(100, 50));
    sizes.resize(50, Vector2f(0, 0));
    // Widths from 100 to 107 need many different factors, which gives rounding a chance to leave a
    // side just above 100.
    for (size_t i = 0; i < sizes.size(); ++i)
        sizes[i] = Vector2f(100 + float(i) / 7, 1 + float(i));
    ASSERT_TRUE(PackRectsIntoPages(sizes, 100, 100, 2, packed));
    for (const Vector2f& size : sizes)
        EXPECT_LE(size.x, 100);

    sizes = {Vector2f(-5, 10)};
    EXPECT_FALSE(PackRectsIntoPages(sizes, 100, 100, 2, packed));
    EXPECT_FALSE(PackRectsIntoPages(sizes, 100, 100, -1, packed));
}

// Many sizes, none of which may touch another.
TEST_F(TextureAtlasTest, NothingOverlaps)
{
    std::mt19937 random(1);
    dynamic_array<Vector2f> sizes;
    for (int i = 0; i < 400; ++i)
        sizes.push_back(Vector2f(float(1 + random() % 60), float(1 + random() % 60)));
    PackedRects packed;
    constexpr int kPage = 256;
    ASSERT_TRUE(PackRectsIntoPages(sizes, kPage, kPage, 1, packed));
    // One counter for each pixel of each page. A rectangle raises those it covers, so finding one
    // above 0 means an overlap.
    std::vector<int> owners(size_t(packed.pageCount) * kPage * kPage);
    for (size_t i = 0; i < sizes.size(); ++i)
        for (int y = 0; y < int(sizes[i].y); ++y)
            for (int x = 0; x < int(sizes[i].x); ++x)
            {
                const int px = int(packed.positions[i].x) + x, py = int(packed.positions[i].y) + y;
                ASSERT_TRUE(px < kPage && py < kPage);
                ASSERT_EQ(owners[(size_t(packed.pages[i]) * kPage + py) * kPage + px]++, 0);
            }
}

TEST_F(TextureAtlasTest, TexturesAreCompressedAtRunTime)
{
    const struct
    {
        TextureFormat format;
        bool hasMips;
        const char* compressed;
    } cases[] = {{kTextureFormatRGBA32, true, "8 x 8 RGBA Compressed DXT5|BC3 UNorm"},
                 {kTextureFormatRGB24, false, "8 x 8 RGB Compressed DXT1|BC1 UNorm"},
                 {kTextureFormatR8, false, "8 x 8 R Compressed BC4 UNorm"},
                 {kTextureFormatRG16, false, "8 x 8 RG Compressed BC5 UNorm"},
                 {kTextureFormatDXT1, false, "8 x 8 RGB Compressed DXT1|BC1 UNorm"}};
    for (const auto& c : cases)
    {
        // GetAtlas describes whatever atlas points to, so the texture under test takes its place.
        atlas = MakeTexture(8, 8, c.format, c.hasMips);
        const ColorRGBAf before = atlas->GetPixel(0, 0, 5, 5);
        atlas->Compress(true);
        EXPECT_EQ(GetAtlas(), c.compressed);
        EXPECT_EQ(atlas->GetMipmapCount(), c.hasMips ? 4 : 1);
        const ColorRGBAf after = atlas->GetPixel(0, atlas->GetMipmapCount() - 1, 5, 5);
        EXPECT_NEAR(after.r, before.r, 0.02F);
        // Only the RGBA32 case keeps its alpha; the other formats have none and read as 1.
        EXPECT_EQ(after.a, c.format == kTextureFormatRGBA32 ? before.a : 1);
    }
    EXPECT_EQ(log.TakeText(), "");
    // 100 is a multiple of 4 but 30 is not, and one such side is enough to refuse.
    atlas = MakeTexture(100, 30);
    atlas->SetName("Sky");
    atlas->Compress(false);
    EXPECT_EQ(log.TakeText(), "Texture 'Sky' has dimensions (100 x 30) which are not multiples of 4. Compress will not "
                              "work.\n");
    MakeTexture(0, 0)->Compress(false);
    EXPECT_EQ(log.TakeText(), "There is no texture data available to compress.\n");
}
