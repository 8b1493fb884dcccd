/*
 * Runs the whole way of a tile, from a tile set on disk through both caches into the texture and
 * the translation table, and checks what a shader would see. The fixture sets up the kit, Open
 * writes and loads a tile set, ShowFeedback tells which tiles are wanted, and Tick lets frames
 * pass. Look then reads table and cache back, follows the entries as a shader does and compares
 * the texels with the known pictures. What doesn't fit ends up in the fixture's fault text, which
 * the tests check.
 */
#include "GameData/ComputeShader.h"
#include "GameData/TileSet.h"
#include "Modules/VirtualTexturing/Gpu/TileContext.h"
#include "Modules/VirtualTexturing/Gpu/TileRenderTexture.h"
#include "Modules/VirtualTexturing/Gpu/TranslationTableKernels.h"
#include "Modules/VirtualTexturing/Kit/VTKitCallbacks.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Shaders/Compute/ComputeShader.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/ToldStory.h"

#include <bit>
#include <climits>
#include <optional>

using namespace TileKit;

namespace
{
// Neither size is a multiple of 16, so the last column and row of tiles are only partly covered. A
// picture takes 16 by 12 tiles, and with its borders a tile is 24 texels wide. Both sizes stay
// below 256, so that a coordinate fits into one colour channel.
constexpr uint32_t kWidth = 250, kHeight = 180, kInner = 16, kBorder = 4;

// Builds the shader from its source file by way of the stored form, as if it had been loaded with
// the game's data. AwakeFromLoad has to follow the reading, as it works on what was read.
ComputeShader* MakeShader(const char* name)
{
    auto* shader = MakeObject<ComputeShader>();
    ReadStored(*shader, GameData::ComputeShader(
                            name, GameData::ReadComputeFile(std::string(ENGINE_SHADERS "/") + name + ".compute")));
    shader->AwakeFromLoad(kAwakeFromFile);
    return shader;
}

/// A tile set whose pictures are slopes, so that each texel tells where it lies. The table is written by the processor,
/// or by kernels.
struct TileStreamingTest : testing::TestWithParam<bool>, OffscreenMetal, RenderingSystem
{
    TileStreamingTest()
    {
        // The kit gets its allocator and logger before any of its objects are made.
        Initialize(GetVTKitAllocator(), GetVTKitLogger());
        const Transcoder* transcoder = nullptr;
        FindTranscoder("quartzfast", transcoder);
        context.emplace(device, GetVTKitReadCallbacks());
        context->RegisterTranscoder(*transcoder);
        // The kernels must be registered before Open loads the tile set, since without a factory
        // the processor writes the tables.
        if (GetParam())
        {
            kernels.emplace(device, MakeShader("TranslationTableReplace"), MakeShader("TranslationTableUpsample"));
            EXPECT_TRUE(kernels->IsLoaded());
            context->RegisterGeneratorFactory(*kernels);
        }
    }
    ~TileStreamingTest() override
    {
        // The context holds a pointer to the kernels and a reference to the device, so it goes
        // first. Left to the language, the kernels would go before it, as they are declared later.
        context.reset();
        kernels.reset();
        device.ReleaseUploadSurfaces();
        Shutdown();
    }

    /// Two pictures of two layers.
    void Open(uint64_t gpuCacheSize)
    {
        GameData::TileStack stack = {.name = "one", .width = kWidth, .height = kHeight, .layers = {"", ""}};
        for (uint32_t y = 0; y < kHeight; ++y)
            for (uint32_t x = 0; x < kWidth; ++x)
            {
                // The first layer keeps x in red and y in green, the second y in red and x in
                // blue. A mix-up of layers therefore shows up as a wrong place in Look.
                stack.layers[0] += {char(x), char(y), 10, char(255)};
                stack.layers[1] += {char(y), 20, char(x), char(255)};
            }
        GameData::TileStack other = stack;
        other.name = "two";
        // Only alpha tells the second picture from the first: 100 instead of 255.
        for (std::string& layer : other.layers)
            for (size_t i = 3; i < layer.size(); i += 4)
                layer[i] = 100;
        const std::string path =
            folder.Write("ground.gts",
                         GameData::TileSetFile({.stacks = {stack, other}, .innerTileSize = kInner, .border = kBorder}));
        // The table's layout is read from the file first, because the render texture must be known
        // to the device before the tile set is loaded.
        TileSetInfo info;
        ASSERT_EQ(info.Load(path.c_str()), kOk);
        if (GetParam())
        {
            table = CreateTileRenderTexture(info.GetTableTexture(), "table");
            ASSERT_NE(table, nullptr);
            device.AddPreparedTexture(DescribePreparedTexture(*table));
        }
        ASSERT_EQ(context->LoadTileSet(path.c_str(), tileSet), kOk);
        CpuCacheParams cpuParams;
        FillCpuCacheParams(*tileSet, 1 << 20, cpuParams);
        CpuCache* cpuCache = nullptr;
        ASSERT_EQ(context->CreateCpuCache(cpuParams, cpuCache), kOk);
        ASSERT_EQ(tileSet->BindCpuCache(cpuCache), kOk);
        GpuCacheParams gpuParams;
        FillGpuCacheParams(*tileSet, 0, gpuCacheSize, gpuParams);
        ASSERT_TRUE(gpuParams.IsCompatible(*tileSet, 1));
        ASSERT_EQ(context->CreateGpuCache(gpuParams, gpuCache), kOk);
        gpuCache->SetClaimRatio(0.66F);
        // Both layers share one cache and so compete for its pages.
        for (const uint32_t layer : {0, 1})
            ASSERT_EQ(tileSet->BindGpuCache(layer, gpuCache), kOk);
        // The tests put this number into their feedback; ProcessFeedback leaves out texels with
        // any other.
        tileSet->SetFeedbackNumber(5);
    }

    static std::vector<uint8_t> ReadBack(TextureID texture, GraphicsFormat format, uint32_t width, uint32_t height,
                                         uint32_t mip, uint32_t slice)
    {
        // Counts one block for each texel, so it suits only formats that aren't block compressed.
        std::vector<uint8_t> bytes(size_t(width) * height * uint32_t(GetBlockSize(format)));
        AsyncReadbackData* const data = GetGfxDevice()->CreateAsyncReadbackData();
        constexpr uint32_t kTexture = 1;
        GetGfxDevice()->RequestAsyncReadback(
            data, {texture, bytes.data(), format, kTexture, 0, 0, slice, width, height, 1, mip});
        // Waits for the copy, so that the bytes are complete when they are returned.
        GetGfxDevice()->UpdateAsyncReadback(data, true);
        EXPECT_EQ(data->status, kAsyncReadbackDone);
        GetGfxDevice()->DestroyAsyncReadbackData(data);
        return bytes;
    }

    /// Looks at one texel of every tile, as shaders do. Returns for each level how many of them come from there; last,
    /// those that show nothing.
    std::vector<int> Look(uint32_t layer)
    {
        const TableDesc& desc = tileSet->GetTable();
        // A table texel has one float for each layer, hence two channels.
        const auto bytes = ReadBack(tileSet->GetTranslationTexture()->textureID, kFormatRG32_SFloat, desc.width[0],
                                    desc.height[0], 0, 0);
        const auto* const texels = reinterpret_cast<const float*>(bytes.data());
        // The place of the last page bounds what has to be read back: the square up to its column,
        // in each slice up to its own.
        const GpuCache::Place last = gpuCache->GetPlace(gpuCache->GetPageCount() - 1);
        const uint32_t edge = (last.x + 1) * desc.tileWidth;
        std::vector<std::vector<uint8_t>> slices;
        for (uint32_t slice = 0; slice <= last.slice; ++slice)
            slices.push_back(ReadBack(gpuCache->GetTexture()->textureID, kFormatRGBA8_UNorm, edge, edge, 0, slice));

        std::vector<int> levels(desc.levelCount + 1);
        for (const Stack& stack : tileSet->GetStacks())
            for (uint32_t tile = 0; tile < 16 * 12; ++tile)
            {
                // The spot within the tile changes from tile to tile but stays inside the picture.
                // The last column begins at 240 and has 10 texels left, the last row at 176 has 4,
                // which is why the remainders are taken by 10 and 4.
                const uint32_t x = tile % 16 * kInner + (tile * 7) % 10, y = tile / 16 * kInner + (tile * 3) % 4;
                const uint32_t tableX = stack.tileX + tile % 16, tableY = stack.tileY + tile / 16;
                const float texel = texels[(tableY * desc.width[0] + tableX) * 2 + layer];
                // A negative entry means that no page is there for this tile, not even a coarse
                // one.
                if (texel < 0)
                {
                    ++levels.back();
                    continue;
                }
                const auto entry = uint32_t(texel);
                // An entry packs slice, row and column of the page above four low bits that shrink
                // as the level grows. For a table 32 wide, bit_width gives 6, so low bits of 5
                // mean level 0 and 3 mean level 2.
                const uint32_t slice = entry >> 16, row = entry >> 10 & 63, column = entry >> 4 & 63;
                const uint32_t level = uint32_t(std::bit_width(desc.width[0])) - 1 - (entry & 15);
                // Finds the texel within the page. At level 1, x = 247 becomes 123, which is 11
                // within its tile; with the border that is 15, and in page column 2 it is 2 * 24 +
                // 15 = 63.
                const auto getTexel = [&](uint32_t page, uint32_t place)
                { return page * desc.tileWidth + kBorder + (place >> level) % kInner; };
                constexpr int kBlur = 2; // of the edges
                const uint8_t* const pixel = &slices.at(slice).at((getTexel(row, y) * edge + getTexel(column, x)) * 4);
                // One texel of level 3 covers 8 of the picture, so the allowed distance doubles
                // with each level: 2 at level 0, 16 at level 3. Alpha is the same all over a
                // picture and has to match exactly.
                const int blur = kBlur << level, fromX = pixel[layer == 0 ? 0 : 2] - int(x),
                          fromY = pixel[layer == 0 ? 1 : 0] - int(y);
                if (std::abs(fromX) > blur || std::abs(fromY) > blur || pixel[3] != (stack.name == "one" ? 255 : 100))
                    fault = "texel " + std::to_string(x) + ", " + std::to_string(y) + " of " + stack.name.c_str() +
                            " comes from elsewhere in level " + std::to_string(level);
                ++levels.at(level);
            }
        return levels;
    }

    void Tick(int count)
    {
        for (int i = 0; i < count; ++i)
        {
            context->Tick();
            // Leaves time for work that goes on beside this thread between two frames.
            Thread::Sleep(0.001);
        }
    }
    // Must match the fields in ShowFeedback: 11 bits for x, 11 for y, 4 for the level and 6 for
    // the number. The level is stored plus one, because 0 there means that nothing was drawn.
    static uint32_t MakeFeedback(uint32_t x, uint32_t y, uint32_t level, uint32_t number)
    {
        return x | y << 11 | (level + 1) << 22 | number << 26;
    }
    void ShowFeedback(const std::vector<uint32_t>& texels)
    {
        // Hands the texels over as a picture of a single row.
        context->ProcessFeedback({texels.data(),
                                  uint32_t(texels.size()),
                                  1,
                                  uint32_t(texels.size() * 4),
                                  {0, 0x7FF},
                                  {11, 0x3FF800},
                                  {22, 0x3C00000},
                                  {26, 0xFC000000}});
    }

    // Comes before the context and the kernels, as both are built on it.
    GraphineGfxDevice device;
    std::optional<TileContext> context;
    std::optional<TranslationTableKernels> kernels;
    RenderTexture* table = nullptr;
    // The context owns the tile set and the cache; these only point to them.
    TileSet* tileSet = nullptr;
    GpuCache* gpuCache = nullptr;
    std::string fault; ///< that Look has seen
};
} // namespace

TEST_P(TileStreamingTest, ThePictureGetsSharperFromFrameToFrame)
{
    Open(8 << 20);
    // No feedback has come yet, so all 2 * 16 * 12 = 384 tiles show nothing.
    EXPECT_EQ(Look(0), (std::vector<int>{0, 0, 0, 0, 0, 384}));
    // All of the first picture, and one tile of the second; other tile sets' numbers count for nothing.
    std::vector<uint32_t> texels;
    for (uint32_t y = 0; y < 12; ++y)
        for (uint32_t x = 0; x < 16; ++x)
            texels.push_back(MakeFeedback(x, y, 0, 5));
    texels.push_back(MakeFeedback(16 + 4, 5, 1, 4));
    // The second picture begins at table column 16, which is column 8 at level 1. This is its tile
    // 3, 2 there.
    texels.push_back(MakeFeedback(16 / 2 + 3, 2, 1, 5));
    ShowFeedback(texels);

    std::vector<int> before = Look(0);
    // Goes on until the first picture is sharp, or gives up after 200 frames. The sums run from
    // the finest level up, so for each level the number of tiles at least that sharp must not drop
    // from one frame to the next.
    for (int frame = 0; frame < 200 && before[0] < 192; ++frame)
    {
        Tick(1);
        const std::vector<int> now = Look(0);
        // What is seen never gets coarser.
        for (size_t level = 0, sumBefore = 0, sumNow = 0; level < now.size(); ++level)
            EXPECT_GE(sumNow += size_t(now[level]), sumBefore += size_t(before[level])) << frame;
        before = now;
    }
    // The first picture is all at level 0. In the second, the wished tile covers 4 tiles of level
    // 0. Its parent at level 2 covers 16, which leaves 12; level 3 covers 64 and leaves 48; level
    // 4 shows the other 128.
    EXPECT_EQ(before, (std::vector<int>{192, 4, 12, 48, 128, 0}));
    EXPECT_EQ(Look(1), before);
    EXPECT_EQ(fault, "");
}

/// Whatever is wished for, thrown away or made anew: what is seen is the picture itself, though perhaps a coarse one.
TEST_P(TileStreamingTest, SmallCachesShowWhatTheyHold)
{
    // A page is a tile with its borders at four bytes a texel, 2304 bytes in all. The cache begins
    // with 40 of them for two layers of two pictures.
    constexpr uint64_t kPageSize = 24 * 24 * 4;
    Open(40 * kPageSize);
    const auto& stacks = tileSet->GetStacks();
    const auto change = [&](ToldStory& story)
    {
        const int which = story.Pick(2), left = story.Pick(10), bottom = story.Pick(10);
        const auto level = uint32_t(story.Pick(5));
        const Stack& stack = stacks[size_t(which)];
        // Regions are given in parts of the picture. One that begins at 0.9 ends at 1.2, so
        // regions beyond the edge are tried, too.
        const TileSet::Region region = {float(left) / 10, float(bottom) / 10, 0.3F, 0.2F};
        const auto tell = [&](const char* what)
        { story.Tell("%s stack %d at %d, %d from level %u on", what, which, left, bottom, level); };
        switch (story.Pick(8))
        {
        case 0:
            tell("evicts");
            EXPECT_EQ(tileSet->EvictRegion(stack, region, level, 5), kOk);
            break;
        case 1:
            tell("invalidates");
            EXPECT_EQ(tileSet->InvalidateRegion(stack, region, level, 1), kOk);
            break;
        case 2:
            story.Tell("flushes the cache");
            gpuCache->Flush();
            break;
        case 3:
        {
            const auto x = uint32_t(story.Pick(32)), y = uint32_t(story.Pick(12));
            story.Tell("sees tile %u, %u, and what makes no sense", x, y);
            // The last two texels are arbitrary numbers. The shift lets one of them reach the top
            // bit, which an int from Pick can't.
            ShowFeedback({MakeFeedback(x, y, 0, 5), MakeFeedback(x / 2, 3, 1, 5), uint32_t(story.Pick(INT_MAX)),
                          uint32_t(story.Pick(INT_MAX)) << 1});
            break;
        }
        case 4:
        {
            const int pages = 20 + 20 * story.Pick(3);
            story.Tell("makes the cache anew, with %d pages", pages);
            // Destroying the cache unbinds it from its layers, so both have to be bound to the new
            // one, and its claim ratio is set again.
            context->DestroyGpuCache(gpuCache);
            GpuCacheParams params;
            FillGpuCacheParams(*tileSet, 0, uint64_t(pages) * kPageSize, params);
            ASSERT_EQ(context->CreateGpuCache(params, gpuCache), kOk);
            gpuCache->SetClaimRatio(0.66F);
            for (const uint32_t layer : {0, 1})
                ASSERT_EQ(tileSet->BindGpuCache(layer, gpuCache), kOk);
            break;
        }
        // Three of the eight picks end here, so that there is more often something to evict or
        // invalidate.
        default:
            tell("requests");
            EXPECT_EQ(tileSet->RequestRegion(stack, region, level, 2), kOk);
        }
    };
    TellStories({.count = 4, .length = 20},
                [&](ToldStory& story)
                {
                    // All stories use the same tile set. A cache that one of them made anew keeps
                    // its size for the next and is only emptied.
                    gpuCache->Flush();
                    fault.clear();
                    // The layers take turns, one look for each step, and the story ends at the
                    // first fault.
                    for (uint32_t layer = 0; fault.empty() && story.NextStep(); layer = 1 - layer)
                    {
                        change(story);
                        Tick(3);
                        Look(layer);
                    }
                    return fault;
                });
    // The levels here are 0 to 4, so one that begins at 5 is refused.
    EXPECT_EQ(tileSet->RequestRegion(stacks[0], {0, 0, 1, 1}, 5, 1), kInvalid);

    // A layer without pages shows nothing; with a new cache it comes again.
    ShowFeedback({MakeFeedback(3, 3, 1, 5), MakeFeedback(16 / 2 + 3, 2, 1, 5)});
    // Copied, because the cache that holds them is destroyed next.
    const GpuCacheParams params = gpuCache->GetParams();
    context->DestroyGpuCache(gpuCache);
    EXPECT_EQ(tileSet->GetGpuCache(0), nullptr);
    ASSERT_EQ(context->CreateGpuCache(params, gpuCache), kOk);
    // Look needs a cache to read from, but none is bound to the layer yet.
    EXPECT_EQ(Look(0).back(), 384);
    tileSet->BindGpuCache(0, gpuCache);
    Tick(20);
    EXPECT_EQ(Look(0).back(), 0); // with what was seen before
    // The second layer was never bound to the new cache.
    EXPECT_EQ(Look(1).back(), 384);
}

// Runs each test with both ways of writing the table and names them after it.
INSTANTIATE_TEST_SUITE_P(Tables, TileStreamingTest, testing::Bool(),
                         [](const auto& info) { return info.param ? "ByKernels" : "ByProcessor"; });
