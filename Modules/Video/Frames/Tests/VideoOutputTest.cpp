/*
 * Plays generated films and checks that the playback reports the frame the clock asks for, and
 * that the picture in the target carries the same number. Play opens a film and waits for it. The
 * tests that follow a film then move clock.time, call an update and ask GetTexture for the index.
 * The cases cover loops, a seek close to the end, sound that has to keep pace and a random mix of
 * controls.
 */
#include "Modules/Video/Tests/FilmStage.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Tests/Support/SoundFiles.h"

#include <gmock/gmock.h>
#include <random>

namespace
{
constexpr int kFrameCount = 60;
constexpr int kFrameRate = 25;

struct VideoOutputTest : testing::Test, FilmStage
{
    /// Plays a film whose sound is left to the test.
    void Play(const GameData::FilmDescription& film, bool textureOutput)
    {
        const std::string path = folder.Write("film.webm", GameData::Film(film));
        Open({.path = path.c_str(), .textureOutput = textureOutput});
        playback->GetAudioOutputs().SetTarget(0, true, true, nullptr);
        WaitUntilReady();
    }

    // The kind of target has to match the textureOutput given to Play:
    // VideoMediaMemoryOutput::Upload refuses a plain texture for planar output and a render
    // texture for the other.
    static Texture& MakeTarget(bool isRendered)
    {
        if (isRendered)
            return MakeRenderTarget();
        Texture2D& texture = *Texture2D::Create();
        texture.InitTexture(64, 48, kTextureFormatRGBA32, {.flags = kTextureCreateWithoutData});
        return texture;
    }
};

TEST_F(VideoOutputTest, ShowsTheFrameThatIsDue)
{
    AddVideoShaders();
    for (const bool isRendered : {false, true})
    {
        SCOPED_TRACE(isRendered ? "drawn" : "uploaded");
        Texture& target = MakeTarget(isRendered);
        // Only the drawn pass has transparency, so it also covers planes of double width.
        Play({.frameCount = kFrameCount, .frameRate = kFrameRate, .hasAlpha = isRendered}, isRendered);
        ASSERT_TRUE(playback->IsReady()) << log.GetText();
        playback->GetPresentationClock().SetTime(0);
        playback->SetLoop(true);
        playback->StartPlayback();
        // The clock is not set back between the two passes, so times are counted from here.
        const double start = clock.time;
        for (int i = 0; i < 150; ++i) // two and a half times the film
        {
            int64_t index = -1;
            ASSERT_TRUE(playback->GetTexture(&target, index)) << i;
            ASSERT_EQ(index, i % kFrameCount);
            // Seven does not divide 60, so later loops read back other frames than the first: i =
            // 63 reads frame 3.
            if (i % 7 == 0)
            {
                ASSERT_EQ(ReadNumber(target), index);
            }
            // A little past the start of the next frame: i = 0 gives 0.04004 s, where frame 1
            // begins at 0.04 s. Working from i rather than adding up keeps rounding errors from
            // growing.
            clock.time = start + (i + 1.001) / kFrameRate;
            Update();
        }
        manager->Release(playback);
    }
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(VideoOutputTest, IsReadyWithFewPicturesLeft)
{
    Play({.frameCount = kFrameCount, .frameRate = kFrameRate}, false);
    // Frames 58 and 59 are all that is left. Without a loop half of a larger pool could not fill
    // up, so readiness has to count what remains of the film.
    playback->SeekToFrame(kFrameCount - 2);
    for (int i = 0; i < 5; ++i)
        Update();
    EXPECT_TRUE(playback->IsReady());
}

TEST_F(VideoOutputTest, GoesOnAfterItsLastLoop)
{
    // Some pictures of the next loop are there already when it is the last one for a moment.
    constexpr int kChange = 2 * kFrameCount + 52;
    Texture& target = MakeTarget(false);
    Play({.frameCount = kFrameCount, .frameRate = kFrameRate}, false);
    playback->SetLoop(true);
    playback->StartPlayback();
    // The change comes at i = 172, frame 52 of the third loop. Sixty more frames carry the test
    // over the loop's end at 180.
    for (int i = 0; i < kChange + kFrameCount; ++i)
    {
        int64_t index = -1;
        playback->GetTexture(&target, index);
        ASSERT_EQ(index, i % kFrameCount);
        if (i == kChange)
        {
            // No update runs between the two calls, so the frames decoded for the next loop must
            // outlive the moment without looping.
            playback->SetLoop(false);
            playback->SetLoop(true);
        }
        clock.time = (i + 1.001) / kFrameRate;
        Update();
    }
}

TEST_F(VideoOutputTest, KeepsTheSoundInStep)
{
    // So few pictures that those ahead bring more sound than there is room for
    constexpr int kSlow = 12, kRate = 48000, kSeconds = 3;
    // Three seconds of 440 Hz are 1320 whole periods, so the end of the film joins its start
    // without a break in the wave.
    const TestSamples tone = MakeTone(440, kRate * kSeconds);
    Play({.frameCount = kSlow * kSeconds, .frameRate = kSlow, .sounds = {{.samples = tone.samples}}}, false);
    playback->SetLoop(true);
    playback->StartPlayback();
    const SharedObjectRef<AudioSampleProvider> sound = playback->GetTrackProvider(0);
    ASSERT_TRUE(sound);
    Texture& target = MakeTarget(false);
    // One picture lasts 48000 / 12 = 4000 sample frames, which is what each step takes out.
    std::vector<float> heard, next(kRate / kSlow);
    for (int i = 0; i < 3 * kSlow * kSeconds; ++i)
    {
        clock.time += 1.0 / kSlow;
        Update();
        int64_t index;
        playback->GetTexture(&target, index);
        ASSERT_EQ(sound->ConsumeSampleFrames(next), next.size()) << "a hole at picture " << i;
        heard.insert(heard.end(), next.begin(), next.end());
    }
    // The loops fit together: else the tone would work against itself.
    EXPECT_NEAR(MeasureTone(heard, 1, 0, 440, kRate), 0.5F, 0.01F);
}

TEST_F(VideoOutputTest, FollowsEveryWhim)
{
    Texture& target = MakeTarget(false);
    clock.isStepping = false;
    // The numbers are the same in each run, but the last chance below is drawn only when a picture
    // came, so timing can still shift which call gets which number.
    std::mt19937 random(1);
    const auto chance = [&](uint32_t percent) { return random() % 100 < percent; };
    for (int film = 0; film < 10; ++film)
    {
        Play({.frameCount = kFrameCount, .frameRate = kFrameRate, .sounds = {{.samples = std::vector<float>(100000)}}},
             false);
        for (int i = 0; i < 200; ++i)
        {
            if (chance(5))
                playback->StartPlayback();
            if (chance(3))
                playback->PausePlayback();
            if (chance(1))
                playback->StopPlayback();
            if (chance(5))
                playback->SetLoop(chance(70));
            if (chance(5))
                playback->SeekToFrame(random() % kFrameCount);
            if (chance(5))
                playback->Step();
            // Mostly a quarter of a frame; now and then a leap of 25 frames, which leaves the
            // decoded ones far behind.
            clock.time += chance(5) ? 1 : 0.01;
            manager->Update();
            int64_t index = -1;
            // GetTexture may succeed without setting the index, when the chosen frame was dropped
            // before it could be shown.
            if (playback->GetTexture(&target, index) && index >= 0 && chance(10))
            {
                ASSERT_EQ(ReadNumber(target), index);
            }
        }
        // Still, it is where it is told to be.
        playback->PausePlayback();
        const auto wanted = int(random() % kFrameCount);
        playback->SeekToFrame(wanted);
        int64_t index = -1;
        // The seek and the decoding take a while, so the frame gets up to a hundred updates to
        // appear.
        for (int i = 0; i < 100 && index != wanted; ++i)
        {
            Update();
            playback->GetTexture(&target, index);
        }
        ASSERT_EQ(index, wanted) << "film " << film;
        ASSERT_EQ(ReadNumber(target), wanted);
        manager->Release(playback);
    }
}
} // namespace
