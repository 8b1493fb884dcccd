#include "Platform/Metal/Resources/MetalTextureCopies.h"
#include "Platform/Metal/Resources/MetalTextureTable.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/GfxDevice/TextureCreateRequest.h"
#include "Runtime/GfxDevice/TextureSamplerDesc.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/MetalDevice.h"

#include <cstring>
#include <gmock/gmock.h>
#include <numeric>
#include <thread>

using testing::ElementsAre;
using testing::HasSubstr;
using Bytes = std::vector<uint8_t>;

namespace
{
class MetalTextureTest : public testing::TestWithParam<bool>
{
protected:
    /// Each byte is one more than the last.
    static Bytes MakeBytes(size_t size)
    {
        Bytes bytes(size);
        std::iota(bytes.begin(), bytes.end(), uint8_t(1));
        return bytes;
    }
    void Upload(TextureID id, GraphicsFormat format, int width, int height, const Bytes& data, int mipCount = 1,
                uint32_t flags = 0)
    {
        m_Metal.device.UploadTexture2D(id, kTexDim2D, data.data(), data.size(), width, height, format, mipCount, flags);
    }
    /// Without a format in the texture's own.
    Bytes Read(TextureID id, GraphicsFormat format, uint32_t width, uint32_t height, uint32_t mip = 0,
               uint32_t layer = 0)
    {
        Bytes bytes(ComputeTextureSize(int(width), int(height), format), uint8_t('?'));
        AsyncReadbackData* const data = m_Metal.device.CreateAsyncReadbackData();
        m_Metal.device.RequestAsyncReadback(data, {.resource = id,
                                                   .destination = bytes.data(),
                                                   .format = format,
                                                   .kind = kReadbackTexture2D,
                                                   .z = layer,
                                                   .width = width,
                                                   .height = height,
                                                   .depth = 1,
                                                   .mip = mip});
        m_Metal.device.UpdateAsyncReadback(data, true);
        EXPECT_EQ(data->status, kAsyncReadbackDone);
        m_Metal.device.DestroyAsyncReadbackData(data);
        return bytes;
    }
    /// The GPU is done with all that came so far.
    void FinishStep()
    {
        m_Metal.device.GetContext().Commit(MetalWait::Completed);
        const CommandSequence done = m_Metal.device.GetCommandSequence();
        m_Metal.device.IncrementCommandSequence();
        FreeStaleTextureRecords(done);
    }
    ~MetalTextureTest() override
    {
        m_Metal.device.DeleteTexture(m_A);
        m_Metal.device.DeleteTexture(m_B);
        FinishStep();
    }

    const TextureID m_A = TextureID(1001);
    const TextureID m_B = TextureID(1002);
    const bool m_IsApple = GetParam();
    MetalDevice m_Metal{m_IsApple ? Host::Gpu::DescribeAppleDevice() : Host::Gpu::DescribeDiscreteDevice()};
};

/// Where memory lies depends on the card.
INSTANTIATE_TEST_SUITE_P(Cards, MetalTextureTest, testing::Bool(),
                         [](const auto& test) { return test.param ? "Apple" : "Discrete"; });
} // namespace

// --- Versions ---

TEST_P(MetalTextureTest, EachStepSeesTheTextureOfItsTime)
{
    const Gpu::Ref<Gpu::Texture> first = GetMetalDevice()->NewTexture({});
    const Gpu::Ref<Gpu::Texture> second = GetMetalDevice()->NewTexture({});
    SetTexture(m_A, first);
    const MetalTextureRecord* const firstRecord = GetTextureRecord(m_A);
    SetTexture(m_A, first);
    EXPECT_EQ(GetTextureRecord(m_A), firstRecord) << "a step needs just one";

    const CommandSequence firstStep = m_Metal.device.GetCommandSequence();
    m_Metal.device.IncrementCommandSequence();
    m_Metal.device.SetTextureParams(m_A, {.filterMode = kTexFilterTrilinear});
    EXPECT_EQ(GetTextureRecord(m_A)->texture, first) << "new settings leave the texture alone";
    EXPECT_EQ(GetTextureRecord(m_A)->samplerKey.filter, kTexFilterTrilinear);
    EXPECT_EQ(firstRecord->samplerKey.filter, 0);

    m_Metal.device.IncrementCommandSequence();
    SetTexture(m_A, second);
    EXPECT_EQ(GetTextureRecord(m_A)->samplerKey.filter, kTexFilterTrilinear) << "a new texture keeps the settings";
    EXPECT_EQ(firstRecord->texture, first);
    FreeStaleTextureRecords(firstStep);
    EXPECT_EQ(GetTextureRecord(m_A)->texture, second);

    m_Metal.device.IncrementCommandSequence();
    m_Metal.device.DeleteTexture(m_A);
    EXPECT_EQ(GetTextureRecord(m_A), nullptr);
    EXPECT_NE(s_PendingNativeLists.GetResource(m_A), 0U) << "earlier steps may need it";
    FinishStep();
    EXPECT_EQ(s_PendingNativeLists.GetResource(m_A), 0U);
    SetTexture(m_A, second);
    EXPECT_EQ(GetTextureRecord(m_A)->texture, second);
    m_Metal.device.DeleteTexture(m_A);
    EXPECT_EQ(s_PendingNativeLists.GetResource(m_A), 0U) << "nobody has seen it";

    const CapturedLog log;
    SetTexture(TextureID(kMaxGfxResourceID + 1), first);
    EXPECT_THAT(log.GetText(), HasSubstr("Resource ID out of range in SetResource: 1048576 (max is 1048575)"));
}

TEST_P(MetalTextureTest, TexturesMoveToOtherNumbers)
{
    const TextureID to = m_Metal.device.CreateTextureID();
    const TextureID from = m_Metal.device.CreateTextureID();
    const Bytes pixels = MakeBytes(16);
    Upload(from, kFormatRGBA8_UNorm, 2, 2, pixels);
    Upload(to, kFormatR8_UNorm, 1, 1, {7});
    m_Metal.device.CopyTextureResource(0, to, from);
    EXPECT_EQ(GetTextureRecord(from), nullptr);
    EXPECT_EQ(Read(to, kFormatRGBA8_UNorm, 2, 2), pixels);
    m_Metal.device.DeleteTexture(to);
    m_Metal.device.FreeTextureID(to);
}

TEST_P(MetalTextureTest, NumbersOfDeletedTexturesFindNothing)
{
    const TextureID old = CreateTextureID();
    Upload(old, kFormatR8_UNorm, 1, 1, {1});
    FinishStep(); // so that the GPU may still need it
    m_Metal.device.DeleteTexture(old);
    FreeTextureID(old);
    const TextureID texture = CreateTextureID();
    ASSERT_EQ(GetResourcePlace(texture), GetResourcePlace(old));
    EXPECT_EQ(GetTextureRecord(texture), nullptr);
    Upload(texture, kFormatR8_UNorm, 1, 1, {2});
    EXPECT_EQ(GetTextureRecord(old), nullptr);
    Upload(old, kFormatR8_UNorm, 1, 1, {1});
    m_Metal.device.DeleteTexture(old);
    FinishStep();
    EXPECT_EQ(Read(texture, kFormatR8_UNorm, 1, 1), Bytes({2}));
    m_Metal.device.DeleteTexture(texture);
    FreeTextureID(texture);
}

// --- Uploads ---

TEST_P(MetalTextureTest, UploadsArriveInEachKindOfMemory)
{
    const Bytes pixels = MakeBytes((16 + 4 + 1) * 4);
    for (const uint32_t flags : {0U, uint32_t(kUploadReadable)})
    {
        SCOPED_TRACE(flags);
        Upload(m_A, kFormatRGBA8_UNorm, 4, 4, pixels, 3, flags);
        EXPECT_EQ(GetTextureRecord(m_A)->texture->GetStorageMode(),
                  flags || m_IsApple ? Gpu::StorageMode::Managed : Gpu::StorageMode::Private);
        EXPECT_EQ(Read(m_A, kFormatRGBA8_UNorm, 4, 4), Bytes(pixels.begin(), pixels.begin() + 64));
        EXPECT_EQ(Read(m_A, kFormatRGBA8_UNorm, 1, 1, 2), Bytes(pixels.end() - 4, pixels.end()));
    }
    // What the card can't read is converted.
    Upload(m_A, kFormatRGB8_UNorm, 2, 1, {1, 2, 3, 4, 5, 6});
    EXPECT_EQ(Read(m_A, kFormatRGBA8_UNorm, 2, 1), (Bytes{1, 2, 3, 255, 4, 5, 6, 255}));
}

TEST_P(MetalTextureTest, JobsPrepareTextures)
{
    const Bytes faces = MakeBytes(6 * 4);
    TextureUploadDesc desc = {.data = faces.data(),
                              .dataSize = faces.size(),
                              .dimension = kTexDimCube,
                              .width = 2,
                              .height = 2,
                              .mipCount = 1,
                              .format = kFormatR8_UNorm};
    ASSERT_TRUE(m_Metal.device.CanCreateTextureEarly(desc.dimension, desc.format));
    uint64_t early = 0;
    std::thread([&] { early = m_Metal.device.UploadTextureWithDesc(m_A, desc, 0); }).join();
    ASSERT_NE(early, 0U);
    EXPECT_EQ(GetTextureRecord(m_A), nullptr);
    m_Metal.device.RegisterNativeTexture(m_A, reinterpret_cast<void*>(early), 0);
    EXPECT_EQ(Read(m_A, kFormatR8_UNorm, 2, 2, 0, 5), (Bytes{21, 22, 23, 24}));
    desc.dataSize = 23;
    EXPECT_EQ(m_Metal.device.UploadTextureWithDesc(m_A, desc, 0), 0U);
}

TEST_P(MetalTextureTest, FacesAndSlicesAreTakenFromTheirPlaces)
{
    const Bytes faces = MakeBytes(6 * 5);
    m_Metal.device.UploadTextureCube(m_A, faces.data(), faces.size(), 5, 2, kFormatR8_UNorm, 2, 0);
    EXPECT_EQ(Read(m_A, kFormatR8_UNorm, 2, 2, 0, 4), (Bytes{21, 22, 23, 24}));
    EXPECT_EQ(Read(m_A, kFormatR8_UNorm, 1, 1, 1, 5), (Bytes{30}));
    m_Metal.device.UploadTexture2DArray(m_B, faces.data(), 10, 4, 2, 3, kFormatR8_UNorm, 1, 0);
    EXPECT_EQ(Read(m_B, kFormatR8_UNorm, 4, 1, 0, 2), (Bytes{21, 22, 23, 24}));
}

TEST_P(MetalTextureTest, DataThatEndTooSoonAreRefused)
{
    const CapturedLog log;
    Upload(m_A, kFormatRGBA8_UNorm, 4, 4, MakeBytes(64), 2);
    EXPECT_EQ(GetTextureRecord(m_A), nullptr);
    Upload(m_A, kFormatRGBA8_UNorm, 4, 4, MakeBytes(64));
    m_Metal.device.UploadTextureSubData2D(m_A, MakeBytes(4).data(), 4, 0, 0, 0, 2, 1, kFormatRGBA8_UNorm, 0);
    EXPECT_EQ(Read(m_A, kFormatRGBA8_UNorm, 4, 4), MakeBytes(64));
    EXPECT_THAT(log.GetText(), HasSubstr("less data than"));
}

TEST_P(MetalTextureTest, SmallLevelsEndWithABlock)
{
    const Bytes blocks = MakeBytes(ComputeMipChainSize2D(16, 16, kFormatBC1_UNorm, 5));
    Upload(m_A, kFormatBC1_UNorm, 16, 16, blocks, 5);
    EXPECT_EQ(GetTextureRecord(m_A)->texture->GetMipmapLevelCount(), 3U);
}

TEST_P(MetalTextureTest, EmptyTexturesAreMadeOnce)
{
    const auto make = [this](int size)
    {
        m_Metal.device.UploadTexture2D(m_A, kTexDim2D, nullptr, 0, size, size, kFormatR8_UNorm, 1, kUploadWithoutData);
        return GetTextureRecord(m_A)->texture;
    };
    const Gpu::Ref<Gpu::Texture> texture = make(4);
    EXPECT_EQ(make(4), texture);
    EXPECT_EQ(make(8)->GetWidth(), 8U);
}

TEST_P(MetalTextureTest, PartsAreReplacedInOrder)
{
    Upload(m_A, kFormatRGBA8_UNorm, 2, 2, Bytes(16, 9));
    Upload(m_B, kFormatRGBA8_UNorm, 2, 2, Bytes(16, 0));
    m_Metal.device.CopyTexture(m_A, m_B);
    const Bytes part = {1, 2, 3};
    m_Metal.device.UploadTextureSubData2D(m_A, part.data(), part.size(), 0, 1, 0, 1, 1, kFormatRGB8_UNorm, 0);
    EXPECT_EQ(Read(m_A, kFormatRGBA8_UNorm, 2, 1), (Bytes{9, 9, 9, 9, 1, 2, 3, 255}));
    EXPECT_EQ(Read(m_B, kFormatRGBA8_UNorm, 2, 1), Bytes(8, 9)) << "it was copied before";
}

TEST_P(MetalTextureTest, UploadSurfacesMayBeFilledAgainAtOnce)
{
    const uint32_t surface = m_Metal.device.CreateUploadSurface(1, 1, kFormatRGBA8_UNorm);
    for (const TextureID texture : {m_A, m_B})
    {
        Upload(texture, kFormatRGBA8_UNorm, 1, 1, Bytes(4, 0));
        memset(m_Metal.device.MapUploadSurface(surface).data, texture == m_A ? 1 : 2, 4);
        const UploadSurfaceRegion pixel = {.width = 1, .height = 1, .texture = texture, .mipCount = 1};
        m_Metal.device.UploadFromSurface(surface, &pixel, 1);
    }
    EXPECT_EQ(Read(m_A, kFormatRGBA8_UNorm, 1, 1), Bytes(4, 1));
    EXPECT_EQ(Read(m_B, kFormatRGBA8_UNorm, 1, 1), Bytes(4, 2));
    m_Metal.device.DestroyUploadSurface(surface);
}

// --- Copies ---

TEST_P(MetalTextureTest, CopiesKeepTheBytesWhateverTheFormats)
{
    const Bytes pixels = MakeBytes(64);
    Upload(m_A, kFormatRGBA8_UNorm, 4, 4, pixels);
    Upload(m_B, kFormatBGRA8_UNorm, 4, 4, Bytes(64, 0));
    const Gpu::Ref<Gpu::Texture> before = GetTextureRecord(m_B)->texture;
    m_Metal.device.CopyTextureRegion({{{m_A}, 1, 1}, 2}, {{m_B}, 0, 3});
    EXPECT_NE(GetTextureRecord(m_B)->texture, before) << "the old one allowed no other view";
    Bytes expected(64, 0);
    std::copy_n(&pixels[20], 8, &expected[48]);
    EXPECT_EQ(Read(m_B, kFormatBGRA8_UNorm, 4, 4), expected);

    // A block becomes a pixel.
    Upload(m_A, kFormatBC1_UNorm, 8, 4, MakeBytes(16));
    Upload(m_B, kFormatRG32_UInt, 2, 1, Bytes(16, 0));
    m_Metal.device.CopyTextureSlice({m_A}, {m_B});
    EXPECT_EQ(Read(m_B, kFormatRG32_UInt, 2, 1), MakeBytes(16));
}

// --- Read-backs ---

TEST_P(MetalTextureTest, ReadbacksStayInsideTheTexture)
{
    Upload(m_A, kFormatR8_UNorm, 4, 4, MakeBytes(20), 2);
    uint8_t pixels[64];
    const AsyncReadbackRequest whole = {.resource = m_A,
                                        .destination = pixels,
                                        .format = kFormatR8_UNorm,
                                        .kind = kReadbackTexture2D,
                                        .width = 4,
                                        .height = 4,
                                        .depth = 1};
    const auto with = [&whole](uint32_t AsyncReadbackRequest::*field, uint32_t value)
    {
        AsyncReadbackRequest request = whole;
        request.*field = value;
        return request;
    };
    using Request = AsyncReadbackRequest;
    AsyncReadbackData* const data = m_Metal.device.CreateAsyncReadbackData();
    for (const Request& request :
         {with(&Request::x, ~0U), with(&Request::y, 1), with(&Request::mip, 1), with(&Request::depth, 2),
          with(&Request::kind, 6), with(&Request::resource, m_B), with(&Request::kind, 0)})
    {
        m_Metal.device.RequestAsyncReadback(data, request);
        EXPECT_EQ(data->status, kAsyncReadbackFailed);
    }
    m_Metal.device.RequestAsyncReadback(data, whole);
    EXPECT_EQ(data->status, kAsyncReadbackPending);
    m_Metal.device.DestroyAsyncReadbackData(data); // nobody waits for it
}

// --- Tiles ---

TEST_P(MetalTextureTest, TilesStayWhenTheirHeapGrows)
{
    uint32_t width;
    uint32_t height;
    m_Metal.device.GetSparseTextureTileSize(m_A, 2048 + 10, 2048, kFormatR8_UNorm, 5, width, height);
    if (!m_IsApple)
    {
        EXPECT_EQ(width, 1U) << "there is no such thing";
        return;
    }
    ASSERT_EQ(width, 128U);
    const auto fill = [&](int x, int y, uint8_t value, uint32_t columns)
    {
        const Bytes tile(size_t(width) * height, value);
        m_Metal.device.UploadSparseTextureTile(m_A, x, y, 0, tile.data(), int32_t(tile.size()), int(columns));
    };
    const Gpu::Ref<Gpu::Texture> before = GetTextureRecord(m_A)->texture;
    for (int i = 0; i < 40; ++i)
        fill(i % 16, i / 16, uint8_t(i + 1), width);
    EXPECT_NE(GetTextureRecord(m_A)->texture, before);
    fill(16, 0, 99, width); // at the edge, ten pixels wide
    fill(17, 0, 100, width);
    const Bytes row = Read(m_A, kFormatR8_UNorm, 2048 + 10, 1);
    for (int i = 0; i < 16; ++i)
        EXPECT_EQ(row[size_t(i) * 128 + 5], i + 1);
    EXPECT_EQ(row.back(), 99);

    m_Metal.device.UploadSparseTextureTile(m_A, 0, 0, 0, nullptr, 0, 0);
    m_Metal.device.UploadSparseTextureTile(m_A, 0, 0, 0, nullptr, 0, 0);
    fill(0, 0, 50, width);
    EXPECT_EQ(Read(m_A, kFormatR8_UNorm, 1, 1), Bytes{50});
}
