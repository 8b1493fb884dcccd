/*
 * Plays generated films through the whole playback stage and compares the frame index that comes
 * out with the one the clock makes due. The fixture's Play writes a film, waits until it is ready
 * and starts it looping at time zero. The tests then alternate between fetching a texture and
 * moving clock.time on before Update, so that their order decides which frame is due.
 */
#include "Modules/Video/Tests/FilmStage.h"

#include <gmock/gmock.h>

namespace
{
struct AVFDecodedFrameQueueTest : testing::Test, FilmStage
{
    AVFDecodedFrameQueueTest() { AddVideoShaders(); }

    /// False when the machine lacks the libraries.
    bool Play(const GameData::FilmDescription& film)
    {
        const std::string bytes = GameData::PlatformFilm(film, "mp4", "libx264");
        if (bytes.empty())
            return false;
        Open({.path = folder.Write("film.mp4", bytes).c_str(), .splitAlpha = film.hasAlpha});
        WaitUntilReady();
        playback->GetPresentationClock().SetTime(0);
        playback->SetLoop(true);
        playback->StartPlayback();
        return true;
    }

    RenderTexture& target = MakeRenderTarget();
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
            // Decoding may lag behind, so a few updates are allowed before the index has to be
            // right.
            for (int tries = 0; !playback->GetTexture(&target, index, &shouldWait) && tries < 5; ++tries)
                Update();
            ASSERT_EQ(index, i % 60) << i;
            if (i % 7 == 0)
            {
                // Reading pixels back is done for one frame in seven. It proves that the picture
                // itself, and not just its index, is the right one.
                ASSERT_EQ(ReadNumber(target), index);
                ASSERT_NEAR(window.GetPixel(1, 1)[3], hasAlpha ? 128 : 255, 4);
            }
            // The extra thousandth of a frame puts the clock just past the boundary: after i = 0
            // it stands at 0.04004 s, within frame 1.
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
    // The callback seeks while the queue may already hold frames from the beginning of the next
    // loop. Those must not be shown.
    playback->SetLoopPointCallback(
        {[](void* playback) { static_cast<VideoPlayback*>(playback)->SeekToFrame(30); }, playback});
    for (int i = 0; i < 80; ++i)
    {
        int64_t index = -1;
        for (int tries = 0; !playback->GetTexture(&target, index) && tries < 2; ++tries)
            Update();
        // Frame 59 is followed by 30, so i = 60 expects 30 and i = 79 expects 49.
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
        // Stopping before frame 95 of 100 keeps the loop out of this test.
        for (int i = 0; i * framesPerUpdate < 95; ++i)
        {
            const auto due = int64_t(i * framesPerUpdate + 0.01);
            int64_t index = last;
            // A texture is delivered only when the due frame changes. At 0.4 frames per update, i
            // = 1 and i = 2 are still frame 0 and expect false, and i = 3 gives frame 1.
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
