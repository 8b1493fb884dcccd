#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Playables/AudioClipPlayable.h"
#include "Modules/Audio/Playables/AudioPlayableOutput.h"
#include "Modules/Audio/Tests/AudioSystem.h"
#include "Runtime/Director/DirectorManager.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/TimeSinceStartup.h"

#include <algorithm>

namespace
{
struct AudioPlayablesTest : testing::Test, AudioSystem
{
    AudioPlayablesTest() { PlayDirected(3); } // the clocks run

    /// Frames as long as a block, of which the director gets its steps.
    std::vector<float> PlayDirected(int count)
    {
        std::vector<float> samples;
        for (int i = 0; i < count; ++i)
        {
            GetTimeManager().Update(now += double(kBlock) / kRate);
            GetDirectorManager().SampleTime();
            while (GetTimeManager().StepFixedTime())
            {
                GetDirectorManager().FixedSampleTime();
                GetDirectorManager().RunPhase(kDirectorFixedUpdate);
            }
            GetDirectorManager().RunPhase(kDirectorUpdate);
            GetDirectorManager().RunPhase(kDirectorLateUpdate);
            const std::vector<float> frame = PlayFrames(1);
            samples.insert(samples.end(), frame.begin(), frame.end());
        }
        return samples;
    }

    AudioClipPlayable& MakePlayable(float hertz)
    {
        auto& playable = graph.CreatePlayable<AudioClipPlayable>();
        playable.SetClip(&MakeClip(hertz));
        return playable;
    }
    AudioPlayableOutput& MakeOutput(Playable& source)
    {
        auto& output = graph.CreateOutput<AudioPlayableOutput>();
        output.SetSourcePlayable(&source, 0);
        return output;
    }
    static float Measure(const std::vector<float>& samples, float hertz) { return MeasureStereo(samples, hertz).first; }

    double now = GetTimeSinceStartup();
    PlayableGraph& graph = *PlayableGraph::Create().Get();
};
} // namespace

TEST_F(AudioPlayablesTest, MixersWeighTheirInputs)
{
    auto& mixer = graph.CreatePlayable<AudioMixerPlayable>();
    AudioClipPlayable &low = MakePlayable(500), &high = MakePlayable(2000);
    Playable::Connect(&low, &mixer, 0, -1);
    Playable::Connect(&high, &mixer, 0, -1);
    mixer.SetInputWeight(0, 0.25f);
    mixer.SetInputWeight(1, 0.75f);
    MakeOutput(mixer);
    graph.Play();
    PlayDirected(2);
    std::vector<float> heard = PlayDirected(20);
    const float loud = Measure(heard, 2000) / 0.75f;
    EXPECT_GT(loud, 0.3f);
    EXPECT_NEAR(Measure(heard, 500), 0.25f * loud, 0.01f);

    mixer.SetInputWeight(0, 1);
    graph.DestroyPlayable(high);
    PlayDirected(2);
    heard = PlayDirected(20);
    EXPECT_NEAR(Measure(heard, 500), loud, 0.01f);
    EXPECT_LT(Measure(heard, 2000), 0.001f);

    graph.Stop();
    PlayDirected(2);
    EXPECT_LT(Measure(PlayDirected(10), 500), 0.001f);
    graph.Play();
    PlayDirected(2);
    EXPECT_NEAR(Measure(PlayDirected(10), 500), loud, 0.01f);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(AudioPlayablesTest, AreHeardBesideWhatFollowsThePhysics)
{
    MakeOutput(MakePlayable(500));
    graph.SetTimeUpdateMode(kGameTime);
    graph.SetUpdatePhase(kDirectorFixedUpdate);
    graph.Play();
    PlayDirected(5);
    EXPECT_GT(Measure(PlayDirected(10), 500), 0.1f);
    GetTimeManager().SetTimeScale(0);
    PlayDirected(5);
    EXPECT_LT(Measure(PlayDirected(10), 500), 0.01f);
}

TEST_F(AudioPlayablesTest, ClipsKeepToTheirDelays)
{
    AudioClipPlayable& clip = MakePlayable(1000);
    clip.SetStartDelay(0.05);
    clip.SetPauseDelay(0.15);
    MakeOutput(clip);
    graph.Play();
    const std::vector<float> heard = PlayDirected(30);
    const auto isHeard = [](float sample) { return std::abs(sample) > 0.0001f; };
    const auto first = std::find_if(heard.begin(), heard.end(), isHeard);
    const auto last = std::find_if(heard.rbegin(), heard.rend(), isHeard).base();
    EXPECT_NEAR(double(first - heard.begin()) / 2 / kRate, 0.05, 0.021); // the clock of a frame is up to two blocks off
    EXPECT_NEAR(double(last - first) / 2 / kRate, 0.1, 0.011);
    EXPECT_EQ(clip.GetPlayState(), kPlayStatePaused);
    EXPECT_NEAR(clip.GetTime(), 0.1, 0.001);
}

TEST_F(AudioPlayablesTest, SoundsGoThroughTheirSource)
{
    AudioSource& source = AddSource();
    AudioClipPlayable& clip = MakePlayable(1000);
    clip.SetLooped(true);
    AudioPlayableOutput& output = MakeOutput(clip);
    output.SetTarget(&source);
    graph.Play();
    PlayDirected(3);
    const float loud = Measure(PlayDirected(10), 1000);
    EXPECT_GT(loud, 0.1f);
    EXPECT_TRUE(source.IsPlaying());
    AudioClipPlayable& other = MakePlayable(500);
    other.Pause();
    MakeOutput(other).SetTarget(&source);
    PlayDirected(2);
    EXPECT_TRUE(source.IsPlaying()) << "the first one goes on";
    source.SetVolume(0.5f);
    PlayDirected(2);
    EXPECT_NEAR(Measure(PlayDirected(10), 1000), loud / 2, 0.01f);

    source.SetEnabled(false);
    PlayDirected(3);
    EXPECT_LT(Measure(PlayDirected(10), 1000), 0.001f);
    source.SetEnabled(true);
    PlayDirected(3);
    EXPECT_NEAR(Measure(PlayDirected(10), 1000), loud / 2, 0.01f);

    graph.DestroyOutput(output);
    PlayDirected(2);
    EXPECT_LT(Measure(PlayDirected(10), 1000), 0.001f);
    EXPECT_FALSE(source.IsPlaying());
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(AudioPlayablesTest, TimeThatIsMovedByHandIsHeard)
{
    AudioClipPlayable& clip = MakePlayable(1000);
    AudioPlayableOutput& output = MakeOutput(clip);
    graph.SetTimeUpdateMode(kManual);
    const auto scrub = [&]
    {
        float loudest = 0;
        for (int i = 0; i < 30; ++i)
        {
            clip.SetTime(clip.GetTime() + double(kBlock) / kRate);
            GetDirectorManager().EvaluateNow(graph, 0);
            const std::vector<float> frame = PlayDirected(1);
            loudest = std::max(loudest, *std::max_element(frame.begin(), frame.end()));
        }
        return loudest;
    };
    EXPECT_GT(scrub(), 0.2f);
    PlayDirected(40); // it ends by itself
    EXPECT_EQ(Measure(PlayDirected(10), 1000), 0);
    manager.SetListenerPause(true);
    EXPECT_EQ(scrub(), 0);
    manager.SetListenerPause(false);
    EXPECT_GT(scrub(), 0.2f);
    PlayDirected(40);
    output.SetEvaluateOnSeek(false);
    EXPECT_EQ(scrub(), 0);
}

TEST_F(AudioPlayablesTest, NothingIsLostWithTheSoundSystem)
{
    auto &first = graph.CreatePlayable<AudioMixerPlayable>(), &second = graph.CreatePlayable<AudioMixerPlayable>();
    first.SetOutputCount(2);
    AudioClipPlayable& clip = MakePlayable(1000);
    clip.SetLooped(true);
    Playable::Connect(&second, &first, 0, -1);
    Playable::Connect(&clip, &second, 0, -1);
    MakeOutput(first);
    graph.Play();
    PlayDirected(5);
    Playable::Connect(&first, &second, 1, -1); // a ring, which is warned of
    PlayDirected(2);
    manager.GetRenderer().Stop();
    manager.ResetSoundSystem();
    manager.GetRenderer().Start();
    second.DisconnectInput(1);
    PlayDirected(5);
    EXPECT_GT(Measure(PlayDirected(10), 1000), 0.3f);
}

TEST_F(AudioPlayablesTest, EngineAnswersScripts)
{
    RunScript("Game.PlayableCalls", "CheckSounds");
    EXPECT_EQ(log.GetText(), "");
}

/// Time stands while a menu pauses the game: before the sound begins, in the last frame before it does, or in the
/// middle of it.
TEST_F(AudioPlayablesTest, DelaysLastLongerWhileTimeStands)
{
    for (const int framesBefore : {2, 5, 9})
    {
        AudioClipPlayable& clip = MakePlayable(1000);
        clip.SetStartDelay(0.05);
        clip.SetPauseDelay(0.15);
        MakeOutput(clip);
        graph.Play();
        std::vector<float> heard = PlayDirected(framesBefore);
        clip.SetSpeed(0);
        PlayDirected(30);
        clip.SetSpeed(1);
        const std::vector<float> rest = PlayDirected(30);
        heard.insert(heard.end(), rest.begin(), rest.end());
        const auto count =
            std::count_if(heard.begin(), heard.end(), [](float sample) { return std::abs(sample) > 0.0001f; });
        EXPECT_NEAR(double(count) / 2 / kRate, 0.1, 0.021) << framesBefore;
        graph.DestroyPlayable(clip);
    }
}
