/*
 * Tests the platform's film reader directly, without playback, on films that are generated with a
 * number drawn into each picture. Open hides a film inside a larger file and opens just that
 * range, and Read compares the reported index with the number seen in the pixels. On this rest the
 * tests of seeking, sound, colours, network and errors. The captured log is part of what is
 * checked: expected failures have to leave their message, and successful or cancelled reading
 * none.
 */
#include "GameData/Film.h"
#include "Modules/Video/AVFoundation/Tests/FilmServer.h"
#include "Modules/Video/VideoMedia.h"
#include "Runtime/Graphics/Image.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/TemporaryFileSystem.h"

#include <cmath>
#include <fstream>
#include <gmock/gmock.h>
#include <random>
#include <thread>

namespace
{
using GameData::FilmDescription;

constexpr char kName[] = "film.resource";

/// A picture's number. The lowest row comes first.
int ReadNumber(const ImageReference& image, double widthShown = 1)
{
    // One byte per pixel makes the offset below 0, and four make it 2, which is blue. A widthShown
    // of 0.5 looks at the left half alone, for planes that have alpha on the right.
    const int pixelSize = image.GetFormat() == kFormatAlpha8_UNorm ? 1 : 4;
    return GameData::ReadFilmNumber(
        [&](double x, double y)
        {
            const uint8_t* const row = image.GetRowPtr(image.GetHeight() - 1 - int(y * image.GetHeight()));
            return row[int(x * widthShown * image.GetWidth()) * pixelSize + pixelSize / 2] >
                   150; // of colours, the blue
        });
}

struct AVFoundationVideoMediaTest : testing::Test, TemporaryFileSystem
{
    /// Within another file. False when the machine lacks the libraries.
    bool Open(const FilmDescription& film, const char* container = "mp4", const char* codec = "libx264",
              const VideoMediaRequest& request = {})
    {
        const std::string bytes = GameData::PlatformFilm(film, container, codec);
        if (bytes.empty())
            return false;
        // The bytes around the film make a reader fail that ignores offset or size. The stream is
        // a temporary, so the file is closed before it is opened for reading.
        std::ofstream(std::string(m_Folder.c_str()) + "/" + kName, std::ios::binary)
            << std::string(10007, 'x') << bytes << std::string(5000, 'y');
        media = CreateVideoMedia(kVideoMediaPlatform);
        EXPECT_TRUE(media->OpenRange(kName, 10007, bytes.size(), request)) << log.GetText();
        return true;
    }
    /// Returns its number, or -1 when there is none.
    int Read()
    {
        VideoFrameInfo frame;
        if (!media->ReadVideoFrame(image, frame))
            return -1;
        // The index comes from the picture's time and the number from its pixels, so a picture
        // that was skipped or shown twice is noticed.
        EXPECT_EQ(frame.index, ReadNumber(image));
        EXPECT_NEAR(frame.time, double(frame.index) / media->GetInfo().frameRate, 0.002);
        return int(frame.index);
    }
    /// The pixel at a place that is counted from the upper left.
    std::vector<int> GetPixel(int x, int y) const
    {
        // Rows are stored from the bottom: in an image 48 high, y = 1 is row 46.
        const uint8_t* const place = image.GetRowPtr(image.GetHeight() - 1 - y) + x * 4;
        return {place, place + 4};
    }

    CapturedLog log;
    std::unique_ptr<VideoMedia> media;
    Image image{64, 48, kFormatRGBA8_UNorm};
};

TEST_F(AVFoundationVideoMediaTest, FindsEveryPicture)
{
    // The cases differ in container, codec and frame rate, and one is made as a recording. Key
    // frames are 12 pictures apart, so most seeks have to land between two of them.
    for (const auto& [container, codec, rate, isRecording] : {std::tuple{"mp4", "libx264", 30.0, false},
                                                              {"mp4", "libx264", 25.0, true},
                                                              {"mov", "mpeg4", 24.0, false},
                                                              {"mpeg", "mpeg2video", 25.0, false}})
    {
        SCOPED_TRACE(testing::Message() << container << " " << codec << (isRecording ? " recording" : ""));
        if (!Open({.frameCount = 60, .frameRate = rate, .keyFrameDistance = 12, .isRecording = isRecording}, container,
                  codec))
            GTEST_SKIP() << "the libraries are missing";
        EXPECT_NEAR(media->GetInfo().frameRate, rate, 0.01);
        const bool isEstimated = container == std::string("mpeg"); // until the end was seen
        EXPECT_NEAR(media->GetDuration(), 60 / rate, isEstimated ? 0.05 : 0.01);
        // The flag serves as the tolerance: one frame where the length is estimated, none
        // elsewhere. After the end was read, the count has to be exact for each container.
        EXPECT_NEAR(double(media->GetFrameCount()), 60, isEstimated);
        for (int i = 0; i < 60; ++i)
            ASSERT_EQ(Read(), i);
        VideoFrameInfo end;
        EXPECT_FALSE(media->ReadVideoFrame(image, end));
        // Reading past the end fails, yet it still tells the last index and isn't an error.
        EXPECT_EQ(end.index, 59);
        EXPECT_EQ(media->GetFrameCount(), 60);
        EXPECT_EQ(media->GetError(), kVideoNoError);
        EXPECT_TRUE(media->Rewind());
        EXPECT_EQ(Read(), 0);

        // The fixed seed gives the same sequence of seeks in each run.
        std::mt19937 random(1);
        for (int i = 0; i < 100; ++i)
        {
            const int target = int(random() % 60);
            ASSERT_TRUE(media->SeekToTime(media->FrameToTime(target), 0));
            ASSERT_EQ(Read(), target);
            // Reading on after about half of the seeks shows that the reader continues from there.
            // After picture 59 there is nothing left, hence -1.
            if (random() % 2)
            {
                ASSERT_EQ(Read(), target < 59 ? target + 1 : -1);
            }
        }
        // At 24 frames per second the film lasts 2.5 s, so 2.51 s is refused. A refused seek logs
        // nothing.
        EXPECT_FALSE(media->SeekToTime(60 / rate + 0.01, 0));
        EXPECT_FALSE(media->SeekToTime(-0.1, 0));
        EXPECT_EQ(log.TakeText(), "");
    }
}

TEST_F(AVFoundationVideoMediaTest, KeepsSoundInStep)
{
    // The first sound begins after half a second, and ends before the film does.
    std::vector<float> tone = MakeTone(1000, 72000).samples;
    // At 48000 samples per second, 24000 silent ones are half a second and the whole track is 1.5
    // s, while 50 pictures last 2 s.
    std::fill_n(tone.begin(), 24000, 0.0F);
    FilmDescription film{.frameCount = 50,
                         .sounds = {{.samples = tone, .language = "deu"},
                                    {.channels = 6, .frequency = 44100, .samples = std::vector<float>(6 * 88200)}}};
    // The samples are interleaved by six, and two channels get a tone while four stay silent.
    // Channels that are swapped or mixed would show up below.
    for (size_t i = 0; i < film.sounds[1].samples.size(); i += 6) // right, bass
        film.sounds[1].samples[i + 1] = film.sounds[1].samples[i + 3] = std::sin(float(i) * 0.002F);
    for (const char* const container : {"mp4", "mpeg"})
    {
        SCOPED_TRACE(container);
        if (!Open(film, container, container == std::string("mp4") ? "libx264" : "mpeg2video"))
            GTEST_SKIP() << "the libraries are missing";
        const auto& tracks = media->GetInfo().audioTracks;
        ASSERT_EQ(tracks.size(), 2);
        EXPECT_EQ(tracks[0].channelCount, 1);
        EXPECT_EQ(tracks[1].channelCount, 6);
        EXPECT_EQ(tracks[1].sampleRate, 44100);
        if (container == std::string("mp4"))
        {
            EXPECT_EQ(tracks[0].language, "deu");
        }

        // As much of each as there is room for, picture by picture
        const auto play = [&](uint16_t track)
        {
            std::vector<float> heard;
            dynamic_array<float> samples;
            // The picture is read first, because sound is given out only up to the present
            // picture.
            while (Read() >= 0)
            {
                // There is ample room: at 25 pictures per second, six channels at 44100 need 10584
                // values for a picture.
                EXPECT_TRUE(media->ReadAudioSamples(track, 24000, samples));
                EXPECT_LE(samples.size(), 24000);
                heard.insert(heard.end(), samples.begin(), samples.end());
            }
            return heard;
        };
        const auto findOnset = [](const std::vector<float>& heard)
        { return std::ranges::find_if(heard, [](float sample) { return std::abs(sample) > 0.25F; }) - heard.begin(); };

        std::vector<float> heard = play(0);
        EXPECT_NEAR(double(heard.size()), 72000, 2000);
        EXPECT_NEAR(double(findOnset(heard)), 24000, 300);
        // The measured part, from 30000 to 66000, lies well inside the tone, so its onset and end
        // don't disturb the result.
        EXPECT_NEAR(MeasureTone({heard.begin() + 30000, heard.begin() + 66000}, 1, 0, 1000, 48000), 0.5F, 0.02F);
        // From 0.4 s to the onset at 0.5 s there is 0.1 s of silence, which is 4800 samples.
        ASSERT_TRUE(media->SeekToTime(0.4, 0));
        EXPECT_NEAR(double(findOnset(play(0))), 4800, 1000);

        ASSERT_TRUE(media->Rewind());
        heard = play(1);
        EXPECT_NEAR(double(heard.size()), 6 * 88200, 6 * 500); // up to the end, so that loops have no gap
        // The position modulo six is the channel, which holds since the track is heard from its
        // beginning.
        std::vector<float> loudest(6);
        for (size_t i = 0; i < heard.size(); ++i)
            loudest[i % 6] = std::max(loudest[i % 6], heard[i]);
        EXPECT_GT(loudest[1], 0.9F);
        EXPECT_GT(loudest[3], 0.9F);
        EXPECT_LT(loudest[0] + loudest[2] + loudest[4] + loudest[5], 0.4F);

        // Nobody wants to hear it.
        ASSERT_TRUE(media->Rewind());
        // A track that is switched off still answers true, as play expects, but gives no samples.
        // Track 2 doesn't exist, and so it answers false.
        media->SetAudioTrackEnabled(0, false);
        EXPECT_TRUE(play(0).empty());
        dynamic_array<float> samples;
        EXPECT_FALSE(media->ReadAudioSamples(2, 100, samples));
    }
}

TEST_F(AVFoundationVideoMediaTest, ConvertsColorsAndTransparency)
{
    // Lossy coding and colour conversion shift the values a little, so each channel may be off by
    // 6.
    const auto near = [](std::vector<int> color)
    {
        std::vector<testing::Matcher<int>> channels;
        for (const int channel : color)
            channels.push_back(testing::AllOf(testing::Ge(channel - 6), testing::Le(channel + 6)));
        return testing::ElementsAreArray(channels);
    };
    for (const auto& [codec, alpha] :
         {std::pair{"libx264", kVideoNoAlpha}, {"libx264", kVideoSplitAlpha}, {"qtrle", kVideoOwnAlpha}})
        for (const bool isPlanar : {false, true})
        {
            SCOPED_TRACE(testing::Message() << codec << ", alpha " << alpha << (isPlanar ? ", planes" : ""));
            const bool hasAlpha = alpha != kVideoNoAlpha;
            // Split alpha is requested for qtrle too. The film has transparency of its own, which
            // has to win.
            if (!Open({.frameCount = 9, .hasAlpha = hasAlpha}, "mov", codec,
                      {.planar = isPlanar, .splitAlpha = hasAlpha}))
                GTEST_SKIP() << "the libraries are missing";
            EXPECT_EQ(media->GetInfo().alphaLayout, alpha);
            // The split film is stored twice as wide, but the reported width is that of the
            // visible half.
            EXPECT_EQ(media->GetInfo().width, 64);
            if (!isPlanar)
            {
                EXPECT_EQ(Read(), 0);
                EXPECT_THAT(GetPixel(1, 1), near({110, 72, 0, 255}));
                // The lower part is half transparent and the upper part opaque, so alpha that is
                // upside down would be noticed.
                EXPECT_THAT(GetPixel(1, 46), near({110, 72, 0, hasAlpha ? 128 : 255}));
                continue;
            }
            // With alpha, the brightness plane is twice as wide to hold it on the right. The
            // colour planes keep half of the visible size.
            Image y(hasAlpha ? 128 : 64, 48, kFormatAlpha8_UNorm), u(32, 24, kFormatAlpha8_UNorm),
                v(32, 24, kFormatAlpha8_UNorm);
            VideoFrameInfo frame;
            ASSERT_TRUE(media->ReadVideoFramePlanes(y, u, v, frame));
            EXPECT_EQ(ReadNumber(y, hasAlpha ? 0.5 : 1), 0);
            EXPECT_NEAR(y.GetRowPtr(0)[1], 81, 3);
            EXPECT_NEAR(u.GetRowPtr(5)[1], 90, 3);
            EXPECT_NEAR(v.GetRowPtr(5)[1], 150, 3);
            if (hasAlpha)
            {
                // Column 70 is the seventh column of the alpha half. Row 1 is near the bottom,
                // where alpha is 128, and row 46 near the top, where it is 255.
                EXPECT_NEAR(y.GetRowPtr(1)[70], 128, 3);
                EXPECT_NEAR(y.GetRowPtr(46)[70], 255, 3);
            }
        }

    // to the last column, as in films of 854 by 480
    image.Reformat(54, 48, kFormatRGBA8_UNorm, false);
    // A width of 54 is no multiple of 16, so rows may be padded in memory. A wrong row size or a
    // lost edge would show in column 53.
    ASSERT_TRUE(Open({.width = 54}));
    EXPECT_EQ(Read(), 0);
    EXPECT_THAT(GetPixel(53, 1), near({110, 72, 0, 255}));
}

TEST_F(AVFoundationVideoMediaTest, PlaysFromTheNetwork)
{
    // The film needs its sound, since a premature end counts as a network error only for films
    // that have some.
    const std::string film = GameData::PlatformFilm(
        {.frameCount = 250, .sounds = {{.samples = MakeTone(1000, 480000).samples}}}, "mp4", "libx264");
    if (film.empty())
        GTEST_SKIP() << "the libraries are missing";
    FilmServer server(film);
    media = CreateVideoMedia(kVideoMediaPlatform);
    // The space has to be escaped and the existing %20 left as it is. Offset and size play no part
    // for an address.
    ASSERT_TRUE(media->OpenRange((server.GetAddress() + "my film.mp4?a=%20").c_str(), 0, 0, {})) << log.GetText();
    EXPECT_EQ(server.GetLastPath(), "/my%20film.mp4?a=%20");
    EXPECT_EQ(Read(), 0);
    // Eight seconds at 25 pictures per second is picture 200.
    ASSERT_TRUE(media->SeekToTime(8, 0));
    EXPECT_EQ(Read(), 200);

    // With half of the bytes within reach, roughly half of the 250 pictures can be read before the
    // failure.
    server.SetReach(film.size() / 2, true);
    ASSERT_TRUE(media->Rewind());
    int last = 0;
    for (int next; (next = Read()) >= 0;)
        last = next;
    EXPECT_NEAR(last, 125, 20);
    EXPECT_EQ(media->GetError(), kVideoNetworkError);
    EXPECT_THAT(log.TakeText(), testing::HasSubstr("Possible network issues."));

    // Whoever leaves need not wait until the network is given up.
    server.SetReach(film.size() / 2, false);
    // This seek also clears the network error that was left by the previous part.
    ASSERT_TRUE(media->Rewind());
    // Cancelling comes from a second thread, because this one may be blocked inside Read at that
    // moment.
    std::thread impatient(
        [&]
        {
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            media->CancelPendingDecode();
        });
    // The loop ends when the cancelled read returns nothing. If cancelling had no effect, it would
    // wait for the network instead.
    while (Read() >= 0)
    {
    }
    impatient.join();
    // Breaking off on purpose isn't logged as a failure.
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(AVFoundationVideoMediaTest, TellsWhyAFilmCannotBePlayed)
{
    media = CreateVideoMedia(kVideoMediaPlatform);
    EXPECT_FALSE(media->OpenRange("missing.mp4", 0, 0, {}));
    EXPECT_THAT(log.TakeText(), testing::HasSubstr("AVFoundationVideoMedia error while reading "));
    // A list of other films is none.
    std::ofstream(std::string(m_Folder.c_str()) + "/" + kName) << "#EXTM3U\n#EXTINF:1,\nother.mp4\n";
    // The playlist is readable text, so here opening gets past the file and fails at the reader,
    // which the logged context confirms.
    EXPECT_FALSE(media->OpenRange(kName, 0, 0, {}));
    EXPECT_THAT(log.TakeText(),
                testing::HasSubstr("Context: AVFoundationVideoMedia::OpenForRead asset initialization"));
    EXPECT_EQ(media->GetError(), kVideoCannotReadFile);
}
} // namespace
