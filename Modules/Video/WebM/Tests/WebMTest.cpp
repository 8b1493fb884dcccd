/*
 * Tests playing WebM films through the VideoMedia interface, and WebMBlockCursor by itself.
 * GameData::Film makes the films in memory, and their pictures show their own number, which
 * ReadNumber reads back from the pixels. The WebMTest fixture writes a film to a temporary folder,
 * opens it, and its Read checks that the number seen, the index and the time agree. On this rest
 * the tests of seeking, colours, wrong sizes, sound, error messages and damaged files.
 */
#include "GameData/Film.h"
#include "Modules/Video/Playback/VideoDataProvider.h"
#include "Modules/Video/VideoMedia.h"
#include "Modules/Video/WebM/WebMBlockCursor.h"
#include "Runtime/Graphics/Image.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/TemporaryFileSystem.h"

#include <fstream>
#include <gmock/gmock.h>
#include <random>

namespace
{
using GameData::FilmDescription;

constexpr char kName[] = "film.webm";

/// Whatever shows the number of a film's picture, and in whose rows the lowest comes first.
int ReadNumber(const ImageReference& image)
{
    // Half the pixel size is the place of the byte to look at: 4 / 2 = 2 is blue, and 1 / 2 = 0 is
    // the single byte of a plane.
    const int pixelSize = image.GetFormat() == kFormatAlpha8_UNorm ? 1 : 4;
    return GameData::ReadFilmNumber(
        [&](double x, double y)
        {
            // The fractions count from the top while rows count from the bottom: y = 0 of 48 rows
            // is row 47. They must stay below 1, or the row would be negative.
            const uint8_t* const row = image.GetRowPtr(image.GetHeight() - 1 - int(y * image.GetHeight()));
            return row[int(x * image.GetWidth()) * pixelSize + pixelSize / 2] > 150; // of colours, the blue
        });
}

struct WebMTest : testing::Test, TemporaryFileSystem
{
    bool Open(const std::string& bytes, const VideoMediaRequest& request = {})
    {
        // The stream is a temporary, so it is flushed and closed at the end of this statement,
        // before the media opens the file.
        std::ofstream(std::string(m_Folder.c_str()) + "/" + kName) << bytes;
        return media->OpenRange(kName, 0, 0, request);
    }

    /// Returns its number, or -1 when there is none.
    int Read()
    {
        VideoFrameInfo frame;
        if (!media->ReadVideoFrame(image, frame))
            return -1;
        EXPECT_EQ(frame.index, ReadNumber(image));
        // Times in files are rounded, so they don't quite match the exact quotient.
        EXPECT_NEAR(frame.time, double(frame.index) / media->GetInfo().frameRate, 0.002);
        return int(frame.index);
    }

    CapturedLog log;
    std::unique_ptr<VideoMedia> media = CreateVideoMedia(kVideoMediaWebM);
    Image image{64, 48, kFormatRGBA8_UNorm};
};

TEST_F(WebMTest, FindsEveryPicture)
{
    // Also in films that tell nothing of themselves
    for (const bool isRecording : {false, true})
    {
        SCOPED_TRACE(isRecording ? "recording" : "film");
        ASSERT_TRUE(Open(GameData::Film(
            {.frameCount = 60, .frameRate = 30, .tellsFrameRate = !isRecording, .isRecording = isRecording})));
        // Both films must give the same answers, whether the rate is told or has to be measured
        // from the pictures.
        EXPECT_NEAR(media->GetInfo().frameRate, 30, 0.1);
        EXPECT_EQ(media->GetFrameCount(), 60);
        EXPECT_NEAR(media->GetDuration(), 2, 0.01);
        for (int i = 0; i < 60; ++i)
            ASSERT_EQ(Read(), i);
        // At the end, reading fails but still tells the index and time of the last picture.
        VideoFrameInfo end;
        EXPECT_FALSE(media->ReadVideoFrame(image, end));
        EXPECT_EQ(end.index, 59);
        EXPECT_TRUE(media->Rewind());
        EXPECT_EQ(Read(), 0);

        std::mt19937 random(1);
        for (int i = 0; i < 200; ++i)
        {
            const int target = int(random() % 60);
            ASSERT_TRUE(media->SeekToTime(media->FrameToTime(target), 0));
            ASSERT_EQ(Read(), target);
            // Reading one more picture half of the time varies where the next seek starts from.
            // After picture 59 there is none, hence -1.
            if (random() % 2)
            {
                ASSERT_EQ(Read(), target < 59 ? target + 1 : -1);
            }
        }
        // Valid targets are 0 to 59; a refused seek returns false.
        EXPECT_FALSE(media->SeekToTime(media->FrameToTime(60), 0));
        EXPECT_FALSE(media->SeekToTime(-0.1, 0));

        // Near enough will do: the nearest picture that needs no other, 20.
        ASSERT_TRUE(media->Rewind());
        // Half a second is 15 pictures, so anything from 12 on will do for 27. The seek jumps to
        // the key frame 20 and has nothing to decode on the way.
        ASSERT_TRUE(media->SeekToTime(media->FrameToTime(27), 0.5));
        EXPECT_EQ(Read(), 20);
    }
}

TEST_F(WebMTest, ConvertsColorsAndTransparency)
{
    const auto pixel = [&](int x, int y) // from the upper left
    {
        const uint8_t* const place = image.GetRowPtr(image.GetHeight() - 1 - y) + x * 4;
        return std::vector<int>(place, place + 4);
    };
    const auto near = [](std::vector<int> color)
    {
        // The pictures went through a lossy codec, so colours may be off by a little.
        std::vector<testing::Matcher<int>> channels;
        for (const int channel : color)
            channels.push_back(testing::AllOf(testing::Ge(channel - 6), testing::Le(channel + 6)));
        return testing::ElementsAreArray(channels);
    };
    ASSERT_TRUE(Open(GameData::Film({.frameCount = 2})));
    Read();
    // The ground is about Y 81, U 90 and V 150. Red is (5994 + 15300 - 14240) >> 6 = 110, green
    // (5994 - 2250 - 7800 + 8672) >> 6 = 72, and blue falls just below zero and is cut to 0.
    EXPECT_THAT(pixel(1, 1), near({110, 72, 0, 255}));
    EXPECT_EQ(media->GetInfo().alphaLayout, kVideoNoAlpha);

    const std::string film = GameData::Film({.frameCount = 2, .hasAlpha = true});
    ASSERT_TRUE(Open(film));
    EXPECT_EQ(media->GetInfo().alphaLayout, kVideoOwnAlpha);
    Read();
    EXPECT_EQ(Read(), 1);
    EXPECT_THAT(pixel(1, 1), near({110, 72, 0, 255}));
    // The lower part is half transparent and the upper part opaque, so alpha that is upside down
    // against the colours would be noticed.
    EXPECT_THAT(pixel(1, 46), near({110, 72, 0, 128}));

    // As planes: the transparency lies to the right.
    ASSERT_TRUE(Open(film));
    // The luma image is twice as wide as the film: 64 columns of brightness, then 64 of alpha.
    Image y(128, 48, kFormatAlpha8_UNorm), u(64, 24, kFormatAlpha8_UNorm), v(64, 24, kFormatAlpha8_UNorm);
    VideoFrameInfo frame;
    ASSERT_TRUE(media->ReadVideoFramePlanes(y, u, v, frame));
    EXPECT_EQ(ReadNumber(y.ClipImage(0, 0, 64, 48)), 0);
    EXPECT_NEAR(y.GetRowPtr(47)[127], 255, 3);
    EXPECT_NEAR(y.GetRowPtr(0)[127], 128, 3);
    EXPECT_NEAR(u.GetRowPtr(0)[0], 90, 3);
    // Column 31 of row 23 is the upper right corner of the colour plane, which is 32 by 24.
    EXPECT_NEAR(v.GetRowPtr(23)[31], 150, 3);

    // Or the film itself shows it there: here the brightness of the ground.
    ASSERT_TRUE(Open(GameData::Film({.width = 128, .frameCount = 1}), {.splitAlpha = true}));
    // Half of the film's 128 columns are colours; the others become alpha.
    EXPECT_EQ(media->GetInfo().width, 64);
    ASSERT_TRUE(media->ReadVideoFrame(image, frame));
    // Alpha is the raw luma byte, 81, and is not stretched from the range of 16 to 235.
    EXPECT_THAT(pixel(1, 1), near({110, 72, 0, 81}));
}

TEST_F(WebMTest, SurvivesWrongSizes)
{
    // The stated width of 4000 is one that VP8 could have, so opening succeeds although the
    // pictures are 33 wide.
    ASSERT_TRUE(Open(GameData::Film({.width = 33, .height = 17, .frameCount = 1, .statedWidth = 4000})));
    Image wide(4000, 17, kFormatRGBA8_UNorm);
    VideoFrameInfo frame;
    EXPECT_TRUE(media->ReadVideoFrame(wide, frame));
    EXPECT_EQ(ReadNumber(wide.ClipImage(0, 0, 33, 17)), 0);
    // What the picture doesn't cover has to be cleared to black.
    EXPECT_EQ(wide.GetRowPtr(5)[3999 * 4], 0);
    ASSERT_TRUE(media->Rewind());
    // One image is narrower and higher than its plane, the other wider and lower, so both cutting
    // and filling are needed at once.
    Image y(20, 40, kFormatAlpha8_UNorm), u(100, 3, kFormatAlpha8_UNorm);
    EXPECT_TRUE(media->ReadVideoFramePlanes(y, u, u, frame));
    // 1 << 20 is beyond the 16383 that VP8 can express, so this fails on opening.
    EXPECT_FALSE(Open(GameData::Film({.frameCount = 1, .statedWidth = 1 << 20})));

    // The picture itself says that it is 16383 pixels wide and high.
    std::string film = GameData::Film({.frameCount = 1});
    // These three bytes are the start code of a VP8 key frame. Width and height follow, two bytes
    // each, the lower byte first.
    const size_t size = film.find("\x9D\x01\x2A") + 3;
    // 0x3FFF is 16383. The container still tells the right size, so the film opens; the decoder
    // then refuses 1024 * 1024 blocks in so few bytes.
    ASSERT_TRUE(Open(film.replace(size, 4, "\xFF\x3F\xFF\x3F")));
    EXPECT_FALSE(media->ReadVideoFrame(image, frame));
}

TEST_F(WebMTest, DecodesSoundBesideThePictures)
{
    // In the order of Vorbis: left, centre, right, sides, rear left and right, bass
    constexpr float kTones[] = {300, 400, 500, 600, 700, 800, 900, 1000};
    constexpr int kChannels = 8, kFrequency = 48000;
    // One second of interleaved samples, with a tone of its own for each channel, so that channels
    // that are swapped can be told apart.
    GameData::FilmSound sound{kChannels, kFrequency, std::vector<float>(kFrequency * kChannels), "fra"};
    for (int i = 0; i < kFrequency; ++i)
        for (int channel = 0; channel < kChannels; ++channel)
            sound.samples[size_t(i * kChannels + channel)] =
                0.5F * float(std::sin(2 * M_PI * kTones[channel] * i / kFrequency));
    sound.comment.assign(1000, '.');
    ASSERT_TRUE(Open(GameData::Film({.frameCount = 25, .sounds = {sound, {.codec = "A_OPUS"}}})));
    // A track that can't be decoded is logged but keeps its place in the list, with 0 channels, so
    // the numbers of the tracks stay those of the file.
    EXPECT_EQ(log.TakeText(), "Error: Unsupported codec 'OPUS' found in audio track 1 of film.webm\n");
    ASSERT_EQ(media->GetInfo().audioTracks.size(), 2U);
    EXPECT_EQ(media->GetInfo().audioTracks[0].channelCount, kChannels);
    EXPECT_EQ(media->GetInfo().audioTracks[0].sampleRate, uint32_t(kFrequency));
    EXPECT_EQ(media->GetInfo().audioTracks[0].language, "fra");
    EXPECT_EQ(media->GetInfo().audioTracks[1].channelCount, 0);

    dynamic_array<float> samples;
    std::vector<float> all;
    for (int loop = 0; loop < 3; ++loop)
    {
        for (int i = 0; i < 25; ++i)
        {
            Read();
            // The limit counts samples of all channels together, so this takes up to 2000 for each
            // channel.
            ASSERT_TRUE(media->ReadAudioSamples(0, 2000 * kChannels, samples));
            all.insert(all.end(), samples.begin(), samples.end());
        }
        media->Rewind();
    }
    // Takes what the limit above has left over.
    ASSERT_TRUE(media->ReadAudioSamples(0, SIZE_MAX, samples));
    all.insert(all.end(), samples.begin(), samples.end());
    // Three rounds make 3 * 48000 * 8 = 1152000 samples. The tolerance of 24 is three samples for
    // each channel, so rounding at the loops must not add up.
    EXPECT_NEAR(double(all.size()), 3 * kFrequency * kChannels, 3 * kChannels) << "it stays in step";
    // For each channel that comes out, its place in kTones: left, right, centre, bass, rear left
    // and right, sides.
    constexpr int kOrder[] = {0, 2, 1, 7, 5, 6, 3, 4};
    // The first second is enough to measure the tones.
    all.resize(kFrequency * kChannels);
    for (int channel = 0; channel < kChannels; ++channel)
        EXPECT_NEAR(MeasureTone(all, kChannels, channel, kTones[kOrder[channel]], kFrequency), 0.5F, 0.1F) << channel;
    EXPECT_FALSE(media->ReadAudioSamples(1, SIZE_MAX, samples));

    // Elsewhere it begins anew; and not at all when nobody wants it.
    media->SeekToTime(0.5, 0);
    ASSERT_TRUE(media->ReadAudioSamples(0, SIZE_MAX, samples));
    // A seek drops sound that was waiting, and nothing new has been read yet. The call succeeds
    // all the same, as the track exists.
    EXPECT_TRUE(samples.empty());
    media->SetAudioTrackEnabled(0, false);
    Read();
    ASSERT_TRUE(media->ReadAudioSamples(0, SIZE_MAX, samples));
    EXPECT_TRUE(samples.empty());
}

TEST_F(WebMTest, TellsWhyAFileCannotBePlayed)
{
    EXPECT_FALSE(media->OpenRange("none.webm", 0, 0, {}));
    EXPECT_EQ(log.TakeText(), "Error: Unable to open none.webm\n\nmkvparser::EBMLHeader::Parse() failed\n");
    EXPECT_FALSE(Open("RIFF and so on"));
    EXPECT_EQ(log.TakeText(),
              "Error: Unable to read movie header for film.webm\n\nmkvparser::EBMLHeader::Parse() failed\n");
    EXPECT_FALSE(Open(GameData::Film({.frameCount = 1, .codec = "V_VP9"})));
    // The prefix V_ is left out of the message.
    EXPECT_EQ(log.TakeText(), "Error: Unsupported video codec 'VP9' found in film.webm\n");

    // What was cut off before its first picture has a beginning all the same.
    const std::string film = GameData::Film({.frameCount = 20});
    // The identifier with which a Matroska cluster begins. Cutting there leaves the headers but no
    // picture.
    constexpr char kCluster[] = "\x1F\x43\xB6\x75";
    ASSERT_TRUE(Open(film.substr(0, film.find(kCluster))));
    EXPECT_EQ(media->GetError(), kVideoNoError);
    VideoFrameInfo frame;
    EXPECT_FALSE(media->ReadVideoFrame(image, frame));
    // Opening reports no error; the first read finds that nothing was ever decoded.
    EXPECT_EQ(media->GetError(), kVideoNoData);
}

/// Whoever reads on after a failure gets nothing, rather than what is left of a picture.
TEST(WebMBlockCursorTest, BeginsAnewAfterAFailure)
{
    // Gives out data up to `reach` while still telling the full size, like a connection that
    // breaks off.
    struct Network final : VideoDataProvider
    {
        explicit Network(uint64_t& reach) : reach(reach) {}
        uint64_t GetSize() const override { return film.size(); }
        uint64_t ReadAt(uint64_t position, uint64_t count, void* buffer) override
        {
            // With a reach of 1000, a read of 200 bytes at 900 gets 100, and one at 1100 gets
            // none. The copy throws if the position is beyond the film's end.
            return film.copy(static_cast<char*>(buffer), std::min(count, reach - std::min(position, reach)), position);
        }

        const std::string film = GameData::Film({.frameCount = 20});
        // A reference, because the cursor owns the provider while the test goes on changing the
        // reach.
        uint64_t& reach;
    };
    // Different gaps make the failure fall on different places in the last pictures and their
    // headers.
    for (uint64_t gap = 100; gap < 1000; gap += 50)
    {
        uint64_t reach = UINT32_MAX;
        auto network = std::make_unique<Network>(reach);
        const uint64_t size = network->GetSize();
        WebMBlockCursor cursor(std::move(network));
        ASSERT_EQ(cursor.Open(), WebMBlockCursor::kOpen);
        reach = size - gap;
        while (cursor.ReadFrame())
            ;
        reach = UINT32_MAX;
        // The data are back, but the cursor must go on failing until it is rewound.
        EXPECT_FALSE(cursor.ReadFrame());
        cursor.Rewind();
        int count = 0;
        while (cursor.ReadFrame())
            ++count;
        EXPECT_EQ(count, 20);
    }
}

TEST_F(WebMTest, SurvivesDamagedFiles)
{
    const std::string film = GameData::Film({.frameCount = 20,
                                             .keyFrameDistance = 5,
                                             .hasAlpha = true,
                                             .sounds = {{.samples = std::vector<float>(30000)}}});
    std::mt19937 random(1);
    int opened = 0;
    for (int round = 0; round < 150; ++round)
    {
        std::string damaged = film;
        // Every other round aims at the first 5000 bytes, so that the beginning of the file is hit
        // often and not just the bulk of the pictures. The film must be at least that long.
        const size_t range = round % 2 ? 5000 : film.size();
        for (int i = 0; i < 3; ++i)
            damaged[random() % range] = char(random());
        if (round % 5 == 0)
            damaged.resize(random() % film.size());
        // Refusing to open is a fair answer to damage.
        if (!Open(damaged))
            continue;
        ++opened;
        VideoFrameInfo frame;
        dynamic_array<float> samples;
        // 25 reads go past the end of 20 pictures. Their results don't matter here; they just have
        // to return.
        for (int i = 0; i < 25; ++i)
        {
            media->ReadVideoFrame(image, frame);
            media->ReadAudioSamples(0, 1000, samples);
        }
        media->SeekToTime(0.5, 0);
        media->ReadVideoFrame(image, frame);
        media->Rewind();
        media->ReadVideoFrame(image, frame);
    }
    // If nearly all films were refused, the loop above would have tested next to nothing.
    EXPECT_GT(opened, 50);
}
} // namespace
