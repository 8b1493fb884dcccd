/*
 * Checks the streaming job on hand-made records, without a device, files or a scene. The fixture
 * adds textures with one renderer each at a chosen distance, and Run returns the target levels as
 * digits, followed by the indices of the textures to load in their order. So \"01 1\" means that
 * texture 0 shall have level 0, texture 1 level 1, and that only texture 1 has to change. The
 * tests go from cameras to settings of textures, slices of renderers, the budget and stability
 * over many frames. The last one checks the storage of links between renderers and textures by
 * itself.
 */
#include "Runtime/Graphics/TextureStreaming/TextureStreamingJobData.h"

#include <cmath>
#include <gtest/gtest.h>
#include <limits>
#include <map>
#include <random>
#include <string>

namespace
{
/// A texture whose levels take 64, 16, 4 and 1 bytes, shown by a renderer of its own.
struct Shown
{
    float distance;
    int priority = 0;
    int loaded = 0;
    int loading = loaded;
    bool loadsAll = false;
};

struct TextureStreamingJobDataTest : testing::Test
{
    TextureStreamingJobDataTest()
    {
        // The job holds a reference besides the one that the fixture owns and releases in its
        // destructor.
        job.data = SharedObjectRef<const TextureStreamingData>(data);
        job.results = &results;
        job.maxLevelReduction = 3;
        job.maxLoadCount = 8;
        // Far more than the textures here can take, so the budget matters only in tests that set
        // it.
        job.budget = UINT64_MAX / 2;
        // Half the picture is 500 pixels: as high as far away.
        job.cameras = {{.view = {.cameraPosition = Vector3f::kZero, .fieldOfView = 90, .cameraPixelHeight = 1000}}};
    }
    ~TextureStreamingJobDataTest() override { data->Release(); }

    /// Levels are needed in turn at the distances 1, 2, 4 and 8.
    StreamingTextureRecord& Add(const Shown& shown)
    {
        // At distance 1 a unit covers 500 pixels and has about 502 texels, so level 0 is needed.
        // The extra 1% keeps distances such as 2 just beyond the border, at 2.01 texels for a
        // pixel, rather than right on it.
        StreamingTextureRecord record{.texelCount = 500 * 500 * 1.01F};
        record.priority = int8_t(shown.priority);
        record.loadedLevel = int8_t(shown.loaded);
        record.loadingLevel = int8_t(shown.loading);
        record.loadsAllMips = shown.loadsAll;
        // What a texture takes when it has this level and all smaller ones: 64 + 16 + 4 + 1 = 85,
        // then 21, 5 and 1.
        record.levelSizes = {85, 21, 5, 1};
        const int32_t slot = data->AddTexture(record);
        // The box has no extent, so the distance to it is exactly the one given.
        data->renderers.push_back({.bounds = AABB(Vector3f(shown.distance, 0, 0), Vector3f::kZero)});
        const StreamingTextureLink link = {slot, 1};
        data->SetLinks(data->renderers.back(), {&link, 1});
        return data->textures[slot];
    }
    std::string Run()
    {
        // Taken anew in each run, because a test may have replaced the data since.
        job.data = SharedObjectRef<const TextureStreamingData>(data);
        results.Resize(data->textures.size(), data->renderers.size(), job.maxLevelReduction);
        job.Update();
        std::string text;
        // Levels go from 0 to 3, so each texture takes one character and tests can cut out the
        // levels with substr.
        for (const uint8_t level : results.targetLevels)
            text += std::to_string(level);
        for (const uint32_t texture : results.loadList)
            text += " " + std::to_string(texture);
        return text;
    }

    TextureStreamingData* data = NewWithLabel<TextureStreamingData>(kMemTextureStreaming);
    TextureStreamingResults results;
    TextureStreamingJobData job;
};
} // namespace

TEST_F(TextureStreamingJobDataTest, LevelsFollowWhatCamerasSee)
{
    for (const float distance : {0.0F, 1.5F, 2.0F, 5.0F, 100.0F})
        Add({distance});
    job.discardUnusedMips = true;
    // Textures 0 and 1 already have the level they need and aren't listed. At distance 5 there are
    // about 5 texels for a pixel, and log2(5) = 2.3 gives level 2; 100 would give 6 but stops at
    // 3, the largest reduction.
    EXPECT_EQ(Run(), "00123 4 3 2");

    StreamingCameraRecord& camera = job.cameras[0];
    const StreamingCameraRecord usual = camera;
    camera.mipBias = -1;
    // Everything is one level sharper where that makes a difference: distance 100 still lies
    // beyond the last level.
    EXPECT_EQ(Run().substr(0, 5), "00013");
    camera.mipBias = std::numeric_limits<float>::quiet_NaN();
    // A bias that isn't a number must not spread into the levels: they fall back to the smallest
    // one, except at distance 0.
    EXPECT_EQ(Run().substr(0, 5), "03333") << "but for what it touches";
    camera = usual;
    camera.aspect = 4; // twice as many pixels, in each direction
    EXPECT_EQ(Run().substr(0, 5), "00013");
    camera.aspect = 0.25F;
    // A picture narrower than it is high doesn't lower the levels below those of the usual camera.
    EXPECT_EQ(Run().substr(0, 5), "00123");
    camera.view.cameraPixelHeight = 0;
    EXPECT_EQ(Run().substr(0, 5), "03333");
    camera = usual;
    job.cameras.push_back({.view = {.cameraPosition = {100, 0, 0}, .fieldOfView = 90, .cameraPixelHeight = 1000}});
    // Texture 4 stands where the second camera is and gets level 0, while the others keep what the
    // first camera needs.
    EXPECT_EQ(Run().substr(0, 5), "00120") << "the nearest counts";
    job.cameras.clear();
    EXPECT_EQ(Run().substr(0, 5), "33333");
}

TEST_F(TextureStreamingJobDataTest, SettingsOfTexturesGoBeforeCameras)
{
    for (const float distance : {1.0F, 8.0F, 8.0F, 8.0F, 1.0F})
        Add({distance});
    job.discardUnusedMips = true;
    data->textures[0].requestedLevel = 2;
    data->textures[1].minimumLevel = 1;
    data->textures[2].loadsAllMips = true;
    data->textures[3].requestedLevel = 7;
    data->textures[4].mipmapLimit = 1;
    // Cameras alone would give 03330. A request wins over the near camera, a minimum level of 1
    // over the far one, a request for 7 is cut to 3, and a limit of 1 takes away level 0.
    EXPECT_EQ(Run().substr(0, 5), "21031");
}

TEST_F(TextureStreamingJobDataTest, RenderersOfOtherFramesAreRemembered)
{
    results.renderersPerSlice = 1;
    for (const float distance : {1.0F, 2.0F, 4.0F})
        Add({distance});
    job.discardUnusedMips = true;
    // With one renderer in a slice, three slices are needed, yet the first run looks at all of
    // them.
    EXPECT_EQ(Run().substr(0, 3), "012") << "the camera has just come";
    for (StreamingRendererRecord& renderer : data->renderers)
        renderer.bounds = AABB(Vector3f(100, 0, 0), Vector3f::kZero);
    job.slice = 2;
    // Only renderer 2 is looked at again and found far away. The others keep their levels from the
    // run before, although they have moved as well.
    EXPECT_EQ(Run().substr(0, 3), "013");
    results.SetRenderersPerSlice(2, 3, 3);
    job.slice = 1;
    // Slice 0 now holds renderers 0 and 1, slice 1 only renderer 2. What was known about the first
    // two must survive the regrouping.
    EXPECT_EQ(Run().substr(0, 3), "013") << "the first slice knows both";
    job.cameras.clear();
    EXPECT_EQ(Run().substr(0, 3), "013");
    job.slice = 0;
    // Only now is it the turn of renderers 0 and 1 to notice that no camera is left.
    EXPECT_EQ(Run().substr(0, 3), "333");
}

TEST_F(TextureStreamingJobDataTest, NewViewsAreSharpAtOnce)
{
    results.renderersPerSlice = 1;
    for (int i = 0; i < 3; ++i)
        Add({100});
    job.discardUnusedMips = true;
    // The cases build on each other: each one starts from the levels and the camera of the one
    // before. The leap leaves a distance of 3.5, level 1 for all. The step back to 4.4 needs level
    // 2, but only the renderer of slice 0 learns of it. The narrower view magnifies by about 2.4,
    // as if the distance were 1.8, and all get level 0 at once.
    const struct
    {
        const char* what;
        float position, fieldOfView;
        const char* levels;
    } cases[] = {
        {"far away", 0, 90, "333"},
        {"a leap", 96.5F, 90, "111"},
        {"a step, which a slice sees in each frame", 95.6F, 90, "211"},
        {"a spyglass", 95.6F, 45, "000"},
    };
    for (const auto& test : cases)
    {
        job.cameras[0].view.cameraPosition.x = test.position;
        job.cameras[0].view.fieldOfView = test.fieldOfView;
        EXPECT_EQ(Run().substr(0, 3), test.levels) << test.what;
    }
}

TEST_F(TextureStreamingJobDataTest, TheBudgetTakesFromTheLeastImportant)
{
    // Budgets are chosen to fit exactly or nearly so. In the first case 85 + 85 is too much and 85
    // + 21 = 106 just fits. With 30, both fall to 21, which makes 42, then the far one to 5, which
    // makes 26. With priority and 25, the near one ends at 1 and the far one at 21.
    const struct
    {
        const char* what;
        std::vector<Shown> textures;
        uint64_t budget;
        bool discards;
        const char* result; // target levels, then what loads
    } cases[] = {
        {"the far one loses its large levels first", {{1}, {1.5F}}, 106, false, "01 1"},
        {"one level from each before a second one", {{1}, {1.5F}}, 30, false, "12 1 0"},
        {"priority saves a texture from a pass", {{1}, {1.5F, 1}}, 90, false, "20 0"},
        {"but not from all", {{1}, {1.5F, 1}}, 25, false, "31 0 1"},
        {"some keep all levels", {{1, 0, 0, 0, true}, {1.5F}}, 10, false, "03 1"},
        {"what is there stays as long as it fits", {{8}, {9}}, 86, false, "03 1"},
        {"unless unused levels are not wanted", {{8}, {9}}, 200, true, "33 1 0"},
        {"the near one loads first", {{1.5F, 0, 3}, {1, 0, 3}}, 200, false, "00 1 0"},
        {"others make room for it", {{1, 0, 3}, {4, 0, 0}}, 90, false, "02 1 0"},
        {"what is under way waits, and takes its room", {{1, 0, 3, 0}, {1.5F, 0, 3}, {8}}, 171, true, "003 2 1"},
    };
    for (const auto& test : cases)
    {
        // The old data lives on through the reference in the job until Run replaces it.
        data->Release();
        data = NewWithLabel<TextureStreamingData>(kMemTextureStreaming);
        results = {};
        for (const Shown& texture : test.textures)
            Add(texture);
        job.budget = test.budget;
        job.discardUnusedMips = test.discards;
        EXPECT_EQ(Run(), test.result) << test.what;
        // A texture that keeps all levels may exceed the budget: 85 + 1 against 10 in that case.
        EXPECT_TRUE(job.memory.target <= test.budget || test.textures[0].loadsAll) << test.what;
    }
}

/// Else what is about as far away, or as large as a level, would be sharp and blurred in turns.
TEST_F(TextureStreamingJobDataTest, WhoStandsAndBreathesChangesNothing)
{
    for (int i = 0; i < 60; ++i)
        Add({1 + 0.11F * float(i)});
    Run();
    // What all textures together want with room to spare; the budgets below are percentages of it.
    const uint64_t wanted = job.memory.desired;
    for (const int percent : {30, 50, 70, 90, 150})
    {
        job.budget = wanted * uint64_t(percent) / 100;
        int loadCount = 0;
        for (int frame = 0; frame < 200; ++frame)
        {
            // A sway of 0.03 each way, while neighbouring textures are 0.11 apart. It repeats
            // after about 63 frames.
            job.cameras[0].view.cameraPosition.x = 0.03F * std::sin(0.1F * float(frame));
            Run();
            // Loads are taken as finished at once, so the next frame starts from the levels just
            // chosen.
            for (const uint32_t texture : results.loadList)
                data->textures[texture].loadedLevel = data->textures[texture].loadingLevel =
                    int8_t(results.targetLevels[texture]);
            // The first frames may load in order to settle. The 99 frames that count cover more
            // than one whole sway.
            loadCount += frame > 100 ? int(results.loadList.size()) : 0;
        }
        EXPECT_EQ(loadCount, 0) << percent;
    }
}

/// Against a plain map, with copies and compaction in between.
TEST(TextureStreamingData, LinksBelongToTheirRenderers)
{
    TextureStreamingState state;
    std::vector<std::vector<int32_t>> expected;
    std::mt19937 random(7);
    for (int step = 0; step < 5000; ++step)
    {
        // There is nothing to choose from in the first step, and a remainder by zero must not
        // happen.
        const size_t chosen = expected.empty() ? 0 : random() % expected.size();
        if (expected.size() < 20)
        {
            state.AddRenderer();
            expected.emplace_back();
        }
        else if (random() % 10 == 0)
        {
            state.RemoveRenderer(int32_t(chosen));
            // Removing a renderer moves the last one into its place, so the map does the same.
            expected[chosen] = expected.back();
            expected.pop_back();
        }
        else
        {
            // May be zero, so renderers without links, and those that lose theirs, are tried too.
            expected[chosen].resize(random() % 40);
            std::vector<StreamingTextureLink> links;
            // The assignment inside the braces writes the new texture to the map and to the link
            // at once.
            for (int32_t& texture : expected[chosen])
                links.push_back({texture = int32_t(random() % 1000), 1});
            state.SetLinks(state.renderers[chosen], links);
        }
        // Compacting only now and then lets reads and changes also happen while unused links lie
        // in between.
        if (state.IsWasteful() && random() % 4 == 0)
        {
            state.Compact();
            EXPECT_FALSE(state.IsWasteful());
        }
        for (size_t i = 0; i < expected.size(); ++i)
        {
            std::vector<int32_t> found;
            for (const StreamingTextureLink& link : state.GetLinks(state.renderers[i]))
                found.push_back(link.texture);
            ASSERT_EQ(found, expected[i]) << step;
        }
    }
}
