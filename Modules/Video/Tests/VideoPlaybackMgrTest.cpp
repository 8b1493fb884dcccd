#include "Modules/Video/Playback/VideoPlaybackMgr.h"
#include "GameData/Film.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/GameObjectSystem.h"
#include "Tests/Support/JobThreads.h"

#include <gtest/gtest.h>
#include <random>

namespace
{
struct VideoPlaybackMgrTest : testing::Test, JobThreads, GameObjectSystem
{
    VideoPlaybackMgrTest()
    {
        folder.Write("film.webm", GameData::Film({.frameCount = 8, .sounds = {{.samples = {0, 0, 0, 0}}}}));
        folder.Write("damaged.webm", "This is no film.");
    }

    CapturedLog log;
};
} // namespace

TEST_F(VideoPlaybackMgrTest, FilmsGoAtAnyMoment)
{
    std::mt19937 random(3);
    const auto pick = [&](size_t count) { return random() % count; };
    constexpr const char* kFiles[] = {"film.webm", "film.webm", "damaged.webm", "nothing.webm", "old.ogv", ""};
    auto other = std::make_unique<VideoPlaybackMgr>();
    VideoPlaybackMgr manager;
    dynamic_array<VideoMediaPlayback*> playing;
    int preparedCount = 0;
    for (int i = 0; i < 2000; ++i)
    {
        VideoError error;
        const VideoLocation location{.path = kFiles[pick(std::size(kFiles))], .textureOutput = false};
        if (VideoMediaPlayback* playback = manager.CreatePlayback(location, true, error))
        {
            playback->GetAudioOutputs().SetTarget(0, true, true, nullptr);
            playback->SetPreparedCallback({[](void* count) { ++*static_cast<int*>(count); }, &preparedCount});
            playback->StartPlayback();
            playing.push_back(playback);
        }
        if (pick(10) == 0)
            other->CreatePlayback(location, true, error);
        if (pick(100) == 0) // in the middle of everything
            other = std::make_unique<VideoPlaybackMgr>();
        if (!playing.empty() && pick(2))
            playing[pick(playing.size())]->SeekToTime(double(pick(10)) / 10);
        while (playing.size() > pick(8))
        {
            manager.Release(playing.back());
            playing.pop_back();
        }
        if (pick(4) == 0)
            GetBackgroundJobQueue()->CompleteAllJobs(); // they are open
        manager.Update();
    }
    for (VideoMediaPlayback* playback : playing)
        manager.Release(playback);
    manager.Release(nullptr);
    for (int i = 0; i < 1000 && manager.GetPlaybackCount() > 0; ++i)
    {
        GetBackgroundJobQueue()->CompleteAllJobs();
        manager.Update();
    }
    EXPECT_EQ(manager.GetPlaybackCount(), 0u);
    EXPECT_GT(preparedCount, 50);
    for (uint32_t id = 1; id < 5000; ++id)
        ASSERT_FALSE(AudioSampleProvider::Exists(id)) << "a track's sound stays";
}
