#include "Modules/Video/Frames/VideoShaders.h"
#include "Modules/Video/Playback/VideoPlaybackMgr.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/GameData/Film.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ShowTexture.h"
#include "Tests/Support/StoredObjects.h"

#include <gmock/gmock.h>

namespace
{
struct AVFDecodedFrameQueueTest : testing::Test, RenderingSystem
{
    struct Clock final : VideoSourceClock
    {
        double GetTime() const override { return time; }
        bool IsStepping() const override { return isStepping; }

        double time = 0;
        bool isStepping = true; // so that each frame is waited for
    };

    AVFDecodedFrameQueueTest()
    {
        for (const char* const name : {"VideoDecode", "VideoDecodeOSX", "VideoComposite"})
            AddEngineShader(name);
        RenderTextureDesc desc;
        desc.width = 64;
        desc.height = 48;
        desc.depthStencilFormat = kFormatNone;
        target.SetRenderTextureDesc(desc);
    }
    ~AVFDecodedFrameQueueTest()
    {
        manager.reset();
        ReleaseVideoShaders();
    }

    /// False when the machine lacks the libraries.
    bool Play(const GameData::FilmDescription& film)
    {
        const std::string bytes = GameData::PlatformFilm(film, "mp4", "libx264");
        if (bytes.empty())
            return false;
        VideoError error;
        playback = manager->CreatePlayback(
            {.path = folder.Write("film.mp4", bytes).c_str(), .splitAlpha = film.hasAlpha}, true, error);
        playback->GetPresentationClock().SetSourceClock(clock);
        while (!playback->IsReady() && playback->GetStatus() == kVideoNoError)
            Update();
        playback->GetPresentationClock().SetTime(0);
        playback->SetLoop(true);
        playback->StartPlayback();
        return true;
    }
    void Update()
    {
        manager->Update();
        WaitForFence(playback->GetDecodeFence());
    }
    int ReadNumber()
    {
        RenderTexture::SetActive(nullptr);
        ShowTexture(target);
        return GameData::ReadFilmNumber([&](double x, double y)
                                        { return window.GetPixel(int(x * 64), 63 - int(y * 64))[2] > 60; });
    }

    std::unique_ptr<VideoPlaybackMgr> manager = std::make_unique<VideoPlaybackMgr>();
    VideoMediaPlayback* playback = nullptr;
    Clock clock;
    RenderTexture& target = *MakeObject<RenderTexture>();
};

TEST_F(AVFDecodedFrameQueueTest, ShowsTheFrameThatIsDue)
{
    for (const bool hasAlpha : {false, true})
    {
        SCOPED_TRACE(hasAlpha ? "transparent" : "opaque");
        if (!Play({.frameCount = 60, .hasAlpha = hasAlpha}))
            GTEST_SKIP() << "the libraries are missing";
        ASSERT_TRUE(playback->IsReady()) << log.GetText();
        EXPECT_EQ(playback->HasAlpha(), hasAlpha);
        const double start = clock.time;
        for (int i = 0; i < 150; ++i) // two and a half times the film
        {
            int64_t index = -1;
            bool shouldWait = false;
            for (int tries = 0; !playback->GetTexture(&target, index, &shouldWait) && tries < 5; ++tries)
                Update();
            ASSERT_EQ(index, i % 60) << i;
            if (i % 7 == 0)
            {
                ASSERT_EQ(ReadNumber(), index);
                ASSERT_NEAR(window.GetPixel(1, 1)[3], hasAlpha ? 128 : 255, 4);
            }
            clock.time = start + (i + 1.001) / 25;
            Update();
        }
        manager->Release(playback);
    }
    EXPECT_EQ(log.GetText(), "");
}

/// Whoever hears of the end may want to go on from elsewhere than the beginning.
TEST_F(AVFDecodedFrameQueueTest, LoopsFromWhereItIsPut)
{
    if (!Play({.frameCount = 60}))
        GTEST_SKIP() << "the libraries are missing";
    playback->SetLoopPointCallback(
        {[](void* playback) { static_cast<VideoPlayback*>(playback)->SeekToFrame(30); }, playback});
    for (int i = 0; i < 80; ++i)
    {
        int64_t index = -1;
        for (int tries = 0; !playback->GetTexture(&target, index) && tries < 2; ++tries)
            Update();
        ASSERT_EQ(index, i < 60 ? i : i - 30) << i;
        clock.time = (i + 1.001) / 25;
        Update();
    }
}

/// Films and games may have any frame rate.
TEST_F(AVFDecodedFrameQueueTest, KeepsUpWithTheClock)
{
    clock.isStepping = false;
    for (const double framesPerUpdate : {0.4, 1.0, 3.7})
    {
        SCOPED_TRACE(framesPerUpdate);
        if (!Play({.frameCount = 100, .frameRate = 50}))
            GTEST_SKIP() << "the libraries are missing";
        const double start = clock.time;
        int64_t last = -1;
        for (int i = 0; i * framesPerUpdate < 95; ++i)
        {
            const auto due = int64_t(i * framesPerUpdate + 0.01);
            int64_t index = last;
            EXPECT_EQ(playback->GetTexture(&target, index), due != last);
            ASSERT_EQ(index, due);
            last = index;
            clock.time = start + ((i + 1) * framesPerUpdate + 0.01) / 50;
            Update();
        }
        manager->Release(playback);
    }
}
} // namespace
