/*
 * Plays tones through the whole audio system and measures level, pitch and starting time in the
 * stereo mix that comes out. A test sets up sources and clips, lets PlayFrames run the game and
 * the sound in steps of 480 sample frames, which is 10 ms at 48000 Hz, and hands the mix to
 * MeasureStereo or FindStart. Some tests call the renderer directly instead, to hear what the
 * sound thread makes before the next update. The listener, the manager, the clock and the log are
 * shared with the AudioSystem base, so the order of moves, time updates and PlayFrames decides
 * what is heard.
 */
#include "Modules/Audio/Source/AudioSource.h"

#include "GameData/EngineValues.h"
#include "GameData/Scene.h"
#include "Host/Sound/System.h"
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Effects/AudioFilter.h"
#include "Modules/Audio/Tests/AudioSystem.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/FakeModules.h"

#include <algorithm>
#include <numbers>
#include <random>

namespace
{
// About 0.354. The squares of both sides add up to 0.25, the square of the tone's own level, so a
// sound wholly on one side measures 0.5 there.
constexpr float kCentre = 0.5F * std::numbers::sqrt2_v<float> / 2; // a tone of half the level, in each loudspeaker

struct AudioSourceTest : testing::Test, AudioSystem
{
    /// A tone of 1000 Hz that has a place, and is as loud from everywhere.
    AudioSource& AddHum()
    {
        // The rolloff mode -1 is none of the named ones. With it, distance leaves the level at
        // kCentre, so tests can move the source far away and still measure its pitch.
        AudioSource& source = AddSource();
        source.SetClip(&MakeClip(1000));
        source.SetLoop(true);
        source.SetSpatialBlend(1);
        source.SetRolloffMode(-1);
        return source;
    }
    /// When the first sound comes, in sample frames; -1: never.
    static int FindStart(const std::vector<float>& samples)
    {
        // The samples are interleaved, so the index is halved: sample 2880 or 2881 is frame 1440.
        // Given a reversed mix, the result is the length of the silence at its end.
        const auto first = std::ranges::find_if(samples, [](float sample) { return sample != 0; });
        return first == samples.end() ? -1 : int(first - samples.begin()) / 2;
    }
};
} // namespace

/// The mix doesn't wait for the next update, in which the listener follows.
TEST_F(AudioSourceTest, ShotsOfWhoRunsSidewaysBeginInBothEars)
{
    AudioSource& hero = AddHum();
    const auto standAt = [&](float x)
    {
        hero.GetTransform().SetPosition({x, 0, 0});
        listener.GetTransform().SetPosition({x, 0, 0});
    };
    standAt(1);
    PlayFrames(1);
    standAt(1.1F);
    // The source and the listener have both moved by 0.1, but no update has told the mix. If the
    // shot took its new place while the listener kept the old one, it would sound from the right.
    hero.PlayOneShot(MakeClip(1000), 1);
    std::vector<float> first(kBlock * 2);
    // Rendering directly leaves out the update that PlayFrames would bring.
    manager.GetRenderer().Render(first.data(), kBlock * 2);
    const auto [left, right] = MeasureStereo(first, 1000);
    EXPECT_NEAR(left, kCentre, 0.01F);
    EXPECT_NEAR(right, kCentre, 0.01F);
}

TEST_F(AudioSourceTest, PlaysStoredClipOfScene)
{
    const std::string tone = WriteWAV(MakeTone(440, kRate));
    // The 15 bytes before the tone belong to nobody in this scene. They match the offset below, so
    // the clip is read correctly only if the offset is heeded.
    folder.Write("level0.resource", "somebody else's" + tone);
    GameData::SerializedFile scene;
    const GameData::ObjectRef clip =
        scene.Add(GameData::AudioClip("Tone", {.source = "level0.resource", .size = tone.size(), .offset = 15}));
    GameData::AddBehaviour(scene, GameData::AddGameObject(scene, "Box"), GameData::AudioSource(clip));
    folder.Write("level0", scene.Bytes());
    ASSERT_TRUE(LoadScene("level0"));

    const AudioSource& source = *FindGameObject("Box").GetComponent<AudioSource>();
    EXPECT_TRUE(source.IsPlaying());
    // The clip lasts 100 of these 110 frames, so the level measured over all of them falls to 100
    // / 110 of kCentre, about 0.321. The rest gives the source time to end.
    const std::vector<float> mix = PlayFrames(110);
    const auto [left, right] = MeasureStereo(mix, 440);
    EXPECT_NEAR(left, kCentre * 100 / 110, 0.001F);
    EXPECT_NEAR(right, kCentre * 100 / 110, 0.001F);
    EXPECT_FALSE(source.IsPlaying());
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(AudioSourceTest, ReadsOldData)
{
    GameData::StoredObject stored = GameData::AsBehaviour(GameData::AudioSource());
    stored.version = 1;
    // Version 1 data knows no curves, only the three numbers added below, from which reading must
    // build a custom curve.
    std::erase_if(stored.fields, [](const GameData::Field& field) { return field.name.ends_with("Curve"); });
    for (const auto& [name, value] : {std::pair("m_RolloffFactor", 1), {"m_MinVolume", 0}, {"m_MaxVolume", 1}})
        stored.fields.push_back(GameData::Float(name, float(value)));
    AudioSource& source = *MakeObject<AudioSource>();
    ReadStoredWithTypeTree(source, stored);
    EXPECT_EQ(source.GetRolloffMode(), AudioSource::kCustomRolloff);
    const auto& keys = source.GetCustomCurve(AudioSource::kRolloffCurve).GetKeys();
    ASSERT_EQ(keys.size(), 15);
    // The keys lie on 1 / distance: at 3.2 the value is 0.3125 and the slope -1 / (3.2 * 3.2),
    // about -0.098.
    EXPECT_NEAR(keys[6].time, 3.2F, 0.001F);
    EXPECT_NEAR(keys[6].value, 1 / 3.2F, 0.001F);
    EXPECT_NEAR(keys[6].inSlope, -0.1F, 0.02F);

    stored = GameData::AsBehaviour(GameData::AudioSource());
    stored.version = 2;
    // Version 2 stores curve times as distances. With a maximum of 50, the key at 25 must arrive
    // at 25 / 50 = 0.5.
    stored["MaxDistance"] = 50.0F;
    stored["rolloffCustomCurve"] = GameData::AnimationCurve("rolloffCustomCurve", {{0, 1}, {25, 0}});
    stored["panLevelCustomCurve"] = GameData::AnimationCurve("panLevelCustomCurve", {{0, 1}});
    stored["m_audioClip"].children.clear();
    ReadStoredWithTypeTree(source, stored);
    // The stored curve asks for a blend of 1. The clip has to be set before the check, since the 0
    // expected below comes from the clip.
    source.SetClip(&MakeClip(440));
    source.CheckConsistency();
    EXPECT_EQ(source.GetCustomCurve(AudioSource::kRolloffCurve).GetKey(1).time, 0.5F);
    EXPECT_EQ(source.GetSpatialBlend(), 0) << "clips used to say whether they have a place";
    EXPECT_EQ(source.GetReverbZoneMix(), 0);
}

TEST_F(AudioSourceTest, SettersLimitAndRefuse)
{
    AudioSource& source = AddSource();
    source.SetSpread(720);
    EXPECT_EQ(source.GetSpread(), 360);
    source.SetReverbZoneMix(2);
    EXPECT_EQ(source.GetReverbZoneMix(), 1.1F);
    // The two distances limit each other. 600 is cut to the maximum of 500, and after that the
    // maximum can't go below the minimum, so 0.5 leaves it at 500.
    source.SetMinDistance(600);
    EXPECT_EQ(source.GetMinDistance(), 500);
    source.SetMaxDistance(0.5F);
    EXPECT_EQ(source.GetMaxDistance(), 500);

    // The curve runs to 10 but is kept with its last key at 1, since rolloff curves are read over
    // the share of the maximum distance.
    const Keyframe keys[] = {Keyframe(0, 1), Keyframe(10, 0)};
    AnimationCurve curve;
    curve.AssignKeys(std::begin(keys), std::end(keys));
    source.SetCustomCurve(AudioSource::kRolloffCurve, curve);
    EXPECT_EQ(source.GetCustomCurve(AudioSource::kRolloffCurve).GetKey(1).time, 1);

    // Limiting a value is silent. Refusing one, as below, has to leave a message.
    EXPECT_EQ(log.TakeText(), "");
    // A pitch of -1 is refused only because of this compressed, streamed clip;
    // GoesOnWhereItWasPaused plays backwards with another one.
    GameData::StoredObject compressed = GameData::AudioClip("Song", {.loadType = kStreaming});
    compressed["m_CompressionFormat"] = 1;
    AudioClip& clip = *MakeObject<AudioClip>();
    ReadStored(clip, compressed);
    source.SetClip(&clip);
    for (const float pitch : {NAN, INFINITY, -1.0F})
    {
        SCOPED_TRACE(pitch);
        source.SetPitch(pitch);
        EXPECT_EQ(source.GetPitch(), 1);
        EXPECT_NE(log.TakeText(), "");
    }
    source.SetEnabled(false);
    source.Play();
    EXPECT_EQ(log.TakeText(), "Can not play a disabled audio source\n");
}

TEST_F(AudioSourceTest, IsHeardFromWhereItIs)
{
    // The tone has the level 0.5 and the minimum distance is 1. Logarithmic at 2 gives 1 / 2, so
    // 0.25 on one side. Linear at 5.5 gives (10 - 5.5) / (10 - 1) = 0.5. The custom curve falls
    // smoothly from 1 to 0, and at 2.5 / 10 it has 1 - 3 * 0.0625 + 2 * 0.015625 = 0.84375, half
    // of which is 0.421875.
    const struct
    {
        Vector3f position;
        int32_t rolloffMode;
        float left, right;
    } cases[] = {{Vector3f(0, 0, 2), AudioSource::kLogarithmicRolloff, kCentre / 2, kCentre / 2},
                 {Vector3f(-2, 0, 0), AudioSource::kLogarithmicRolloff, 0.25F, 0},
                 {Vector3f(2, 0, 0), AudioSource::kLogarithmicRolloff, 0, 0.25F},
                 {Vector3f(5.5F, 0, 0), AudioSource::kLinearRolloff, 0, 0.25F},
                 {Vector3f(10, 0, 0), AudioSource::kLinearRolloff, 0, 0},
                 {Vector3f(2.5F, 0, 0), AudioSource::kCustomRolloff, 0, 0.421875F}};
    AudioSource& source = AddSource();
    source.SetClip(&MakeClip(1000));
    source.SetLoop(true);
    source.SetSpatialBlend(1);
    // The source leaps from case to case, and the tone must stay at the 1000 Hz that are measured.
    source.SetDopplerLevel(0);
    source.SetMaxDistance(10);
    source.Play();
    for (const auto& c : cases)
    {
        SCOPED_TRACE(c.position.x);
        source.GetTransform().SetPosition(c.position);
        source.SetRolloffMode(c.rolloffMode);
        // These frames are thrown away, so that the change from the former place is not measured.
        PlayFrames(2);
        const auto [left, right] = MeasureStereo(PlayFrames(10), 1000);
        EXPECT_NEAR(left, c.left, 0.002F);
        EXPECT_NEAR(right, c.right, 0.002F);
    }

    // A mirrored level has the listener look where its camera does.
    Transform& level = *CreateActiveGameObjectWithComponents("level", {"Transform"})->GetTransform();
    // Mirroring turns the view round but leaves the x axis alone, so the source at -2 stays on the
    // left. A listener merely turned by 180 degrees would hear it on the right.
    level.SetLocalScale({1, 1, -1});
    listener.GetTransform().SetParent(&level, Transform::kKeepLocalPose);
    source.SetRolloffMode(AudioSource::kLogarithmicRolloff);
    source.GetTransform().SetPosition({-2, 0, 0});
    PlayFrames(2);
    EXPECT_NEAR(MeasureStereo(PlayFrames(10), 1000).first, 0.25F, 0.002F);
}

/// A scene for a film may bring ears of its own, while the player keeps his.
TEST_F(AudioSourceTest, IsHeardByTheNewestListenerAlone)
{
    AudioSource& source = AddSource();
    source.SetClip(&MakeClip(1000));
    source.SetLoop(true);
    source.SetSpatialBlend(1);
    // The source is 2 to the left of the newer listener, hence 0.25 on the left. The older one
    // would hear it on the right, and more quietly.
    source.GetTransform().SetPosition({5, 0, 0});
    GameObject& newer = *CreateActiveGameObjectWithComponents("newer", {"Transform", "AudioListener"});
    newer.GetTransform()->SetPosition({7, 0, 0});
    source.Play();
    PlayFrames(3);
    const auto [left, right] = MeasureStereo(PlayFrames(10), 1000);
    EXPECT_NEAR(left, 0.25F, 0.002F);
    EXPECT_NEAR(right, 0, 0.002F);
}

TEST_F(AudioSourceTest, SoundsLowerWhileItGoesAway)
{
    AudioSource& source = AddHum();
    AudioClip& shot = MakeClip(5000, 480);
    source.Play();
    std::vector<float> mix;
    // 0.34 in each 0.01 s makes 34 m/s, so the tone drops to 1000 * (1 - 34 / 340) = 900 Hz. The
    // first ten frames are left out while the pitch settles. The leap of 500 at frame 20 falls
    // into the measured part and must not disturb it.
    for (int frame = 0; frame < 30; ++frame)
    {
        GetTimeManager().Update(frame * 0.01);
        const float jump = frame < 20 ? 0 : 500; // is not heard
        source.GetTransform().SetPosition(Vector3f(0, 0, 1 + 0.34F * float(frame) + jump));
        source.PlayOneShot(shot, 0); // does not make it stand still
        const std::vector<float> heard = PlayFrames(1);
        if (frame >= 10)
            mix.insert(mix.end(), heard.begin(), heard.end());
    }
    EXPECT_NEAR(MeasureStereo(mix, 900).first, kCentre, 0.01F); // 34 m/s of 340
}

/// Otherwise, shots would chirp when their script puts them where they are fired, and so would all sounds when the
/// camera changes sides.
TEST_F(AudioSourceTest, IsNotHeardOnItsWayAcrossARoom)
{
    AudioSource& source = AddSource();
    source.SetClip(&MakeClip(1000));
    source.SetSpatialBlend(1);
    source.SetRolloffMode(-1);
    GetTimeManager().Update(0);
    source.Play();
    // The source goes to 2 and back, then the listener goes to -1. Taken as movement, 2 in 0.01 s
    // would be 200 m/s and lower the tone to about 412 Hz, so nothing would be left at 1000.
    for (int frame = 1; frame < 5; ++frame)
    {
        SCOPED_TRACE(frame);
        GetTimeManager().Update(frame * 0.01);
        const bool isListener = frame > 2;
        (isListener ? listener.GetGameObject() : source.GetGameObject())
            .GetTransform()
            ->SetPosition(Vector3f(0, 0, isListener ? -1.0F : float(frame % 2 * 2))); // up to 200 m/s
        EXPECT_NEAR(MeasureStereo(PlayFrames(1), 1000).first, kCentre, 0.01F);
    }
}

/// Things that a rigid body moves stand still between fixed steps. All others are heard at once, even while the game is
/// halted.
TEST_F(AudioSourceTest, MeasuresRigidbodiesInFixedSteps)
{
    struct Physics : FakePhysics
    {
        // Returning true says that the object has a rigid body. The velocity is left untouched, so
        // the car's positions have to yield the pitch.
        bool GetRigidbodyVelocity(const GameObject& gameObject, Vector3f& velocity) const override
        {
            return gameObject.GetName() == std::string("car");
        }
    } physics;
    GameObject& car = *CreateActiveGameObjectWithComponents("car", {"Transform"});
    AudioSource& source = AddHum();
    source.GetTransform().SetParent(car.GetTransform());
    car.GetTransform()->SetPosition({0, 0, 50});
    for (int frame = 0; frame < 3; ++frame)
        GetTimeManager().Update(frame * 0.01);
    source.Play();
    PlayFrames(2);
    GetTimeManager().Update(0.03);
    car.GetTransform()->SetPosition({0, 0, 49.66F}); // at 34 m/s
    manager.FixedUpdate();
    // No fixed step follows and the car stands still, yet the pitch must hold at 1000 * (1 + 34 /
    // 340) = 1100 Hz instead of falling back.
    PlayFrames(2);
    EXPECT_GT(MeasureStereo(PlayFrames(10), 1100).first, 0.1F);
    EXPECT_EQ(source.GetVelocityUpdateMode(), AudioSource::kFixedUpdate);

    // The listener now stands 50 to the right of the car. Time has not advanced, but the new
    // direction must be heard all the same.
    listener.GetTransform().SetPosition({50, 0, 49.66F});
    PlayFrames(2);
    EXPECT_LT(MeasureStereo(PlayFrames(10), 1000).second, 0.01F) << "on the left";
    source.SetMute(true);
    PlayFrames(2);
    EXPECT_EQ(MeasureStereo(PlayFrames(10), 1000).first, 0);
    source.Stop();
    // A muted shot still runs to its end. One that was held back would leave the source playing
    // for good.
    source.PlayOneShot(MakeClip(3000, 480), 1);
    PlayFrames(5);
    EXPECT_FALSE(source.IsPlaying());
}

/// Scripts move it at 30 m/s, in 60 frames a second or in 50 fixed steps.
TEST_F(AudioSourceTest, HasASteadyPitchHoweverItIsMoved)
{
    AudioSource& source = AddHum();
    source.Play();
    Transform& transform = source.GetTransform();
    TimeManager& time = GetTimeManager();
    // Each update then advances the game by exactly 1/60 s, however fast the test runs.
    time.SetCaptureDeltaTime(1 / 60.0F);
    // Frames and fixed steps don't match: 60 frames share 50 steps. Movement of 0.6 a step,
    // measured by frames, looks like 36 m/s or 0, and movement of 0.5 a frame, measured by steps,
    // like 25 or 50. All four pairs must still come to 30 m/s, or about 1088 Hz.
    for (const AudioSource::VelocityUpdateMode measured : {AudioSource::kFrameUpdate, AudioSource::kFixedUpdate})
        for (const bool isMovedInSteps : {false, true})
        {
            source.SetVelocityUpdateMode(measured);
            // The way back to 100 is a leap, which the first 20 frames absorb. In 40 frames the
            // source comes about 20 closer, so it doesn't pass the listener.
            transform.SetPosition({0, 0, 100});
            std::vector<float> mix;
            for (int frame = 0; frame < 40; ++frame)
            {
                time.Update(time.GetRealtimeSinceStartup());
                while (time.StepFixedTime())
                {
                    if (isMovedInSteps)
                        transform.SetPosition(transform.GetPosition() - Vector3f(0, 0, 0.6F));
                    manager.FixedUpdate();
                }
                if (!isMovedInSteps)
                    transform.SetPosition(transform.GetPosition() - Vector3f(0, 0, 0.5F));
                const std::vector<float> heard = PlayFrames(1);
                if (frame >= 20)
                    mix.insert(mix.end(), heard.begin(), heard.end());
            }
            EXPECT_NEAR(MeasureStereo(mix, 1000 * 370 / 340.0F).first, kCentre, 0.01F) << measured << isMovedInSteps;
        }
}

TEST_F(AudioSourceTest, PlaysInTime)
{
    AudioSource& source = AddSource();
    source.SetClip(&MakeClip(1000, 9600));
    const auto now = [&] { return manager.GetDSPTime(); };

    // A positive argument is a time on the DSP clock, a negative one a delay in seconds. 0.05 s
    // are 2400 sample frames.
    source.Play(now() + 0.05); // an exact time
    EXPECT_TRUE(source.IsPlaying());
    EXPECT_NEAR(FindStart(PlayFrames(30)), 2400, 1);
    EXPECT_FALSE(source.IsPlaying());

    source.Play(); // begins once only, with the last of several times
    source.Play(-0.1);
    EXPECT_NEAR(FindStart(PlayFrames(30)), 4800, 1);

    // A pause moves all that is still to come.
    source.Play(now() + 0.05);
    // The end is set 0.1 s after the start, so 4800 of the clip's 9600 sample frames are heard.
    // Two frames pass before the pause, which leaves 2400 - 960 = 1440 to wait.
    source.SetScheduledEndTime(now() + 0.15);
    PlayFrames(2);
    source.Pause();
    EXPECT_FALSE(source.IsPlaying());
    EXPECT_EQ(FindStart(PlayFrames(50)), -1);
    source.UnPause();
    manager.SetApplicationPause(true);
    // A pause of the application stops the DSP clock itself, so times that were set on it stay
    // valid.
    const double before = now();
    EXPECT_EQ(FindStart(PlayFrames(50)), -1);
    EXPECT_EQ(now(), before);
    manager.SetApplicationPause(false);
    const std::vector<float> mix = PlayFrames(30);
    EXPECT_NEAR(FindStart(mix), 1440, 1);
    // Read backwards, the mix begins with the silence after the scheduled end: 14400 - 1440 - 4800
    // = 8160.
    EXPECT_NEAR(FindStart({mix.rbegin(), mix.rend()}), 30 * 480 - 1440 - 4800, 1);

    // Menus are heard in time while the game is paused.
    source.SetIgnoreListenerPause(true);
    manager.SetListenerPause(true);
    // The delay set next has to count from now, although the listener has been paused for 0.2 s.
    PlayFrames(20);
    source.Play(-0.1);
    EXPECT_NEAR(FindStart(PlayFrames(30)), 4800, 1);
    manager.SetListenerPause(false);
}

/// Wherever a bar begins, the music has no seam.
TEST_F(AudioSourceTest, GoesOverIntoAnotherWithoutAGap)
{
    constexpr uint32_t kBar = 4800; // whole waves
    AudioSource* sources[] = {&AddSource(), &AddSource()};
    AudioClip& clip = MakeClip(1000, kBar);
    const double begin = manager.GetDSPTime();
    std::vector<float> mix;
    for (int bar = 0; bar < 20; ++bar)
    {
        AudioSource& source = *sources[bar % 2];
        source.SetClip(&clip);
        // Each bar is scheduled one bar ahead, and PlayFrames(10) lasts just as long. Bar 0 sounds
        // in the second round and is over when its source is used again in the third.
        source.Play(begin + (1.0 + bar) * kBar / kRate);
        const std::vector<float> played = PlayFrames(10);
        mix.insert(mix.end(), played.begin(), played.end());
    }
    // The first bar of the mix is silent, so the second serves as the pattern for all that follow.
    for (size_t frame = kBar; frame < 20 * kBar; ++frame)
        ASSERT_NEAR(mix[2 * frame], mix[2 * (kBar + frame % kBar)], 1e-6F) << frame;
}

TEST_F(AudioSourceTest, OneShotsPlayBesideTheClip)
{
    AudioSource& source = AddSource();
    source.SetClip(&MakeClip(1000));
    AudioClip& shout = MakeClip(3000);
    // A delay of 0.5 s is 50 frames, so only the shot sounds in the ten that are measured.
    source.Play(-0.5);
    source.PlayOneShot(shout, 0.5F);
    std::vector<float> mix = PlayFrames(10);
    EXPECT_NEAR(MeasureStereo(mix, 3000).first, kCentre / 2, 0.001F);
    EXPECT_NEAR(MeasureStereo(mix, 1000).first, 0, 0.001F) << "its time has not come";

    dynamic_array<int32_t> kept;
    // Only the shot's clip is listed, not the one that is set on the source and still waits.
    source.CollectOneShotClips(kept);
    EXPECT_EQ(kept, dynamic_array<int32_t>({shout.GetInstanceID()}));
    // With false, the source still has something to play. Only the plain Stop below ends it all.
    source.Stop(false);
    EXPECT_TRUE(source.IsPlaying());
    source.Stop();
    EXPECT_FALSE(source.IsPlaying());
    PlayFrames(1); // it fades
    EXPECT_EQ(FindStart(PlayFrames(3)), -1);
}

TEST_F(AudioSourceTest, GoesOnWhereItWasPaused)
{
    AudioSource& source = AddSource();
    source.SetClip(&MakeClip(1000));
    source.SetTime(0.5F);
    source.Play();
    PlayFrames(10);
    EXPECT_NEAR(source.GetTime(), 0.6F, 0.001F);
    source.Pause();
    PlayFrames(10);
    // After a pause, Play goes on from 0.6. Called while the source plays, as further down, it
    // starts again at the 0.5 that SetTime chose, and one frame backwards leads to 0.49.
    source.Play();
    PlayFrames(10);
    EXPECT_NEAR(source.GetTime(), 0.7F, 0.001F);
    source.SetPitch(-1);
    PlayFrames(10);
    EXPECT_NEAR(source.GetTime(), 0.6F, 0.001F);
    source.Play(); // anew
    PlayFrames(1);
    EXPECT_NEAR(source.GetTime(), 0.49F, 0.002F);
}

/// In many scenes, the camera comes after the music.
TEST_F(AudioSourceTest, StaysPausedThoughTheListenerComesLater)
{
    listener.SetEnabled(false);
    AudioSource& source = AddSource();
    // The source is disabled while it is set up, because enabling it is what starts the clip.
    source.SetEnabled(false);
    source.SetClip(&MakeClip(1000));
    source.SetPlayOnAwake(true);
    source.SetEnabled(true);
    EXPECT_TRUE(source.IsPlaying());
    source.Pause();
    EXPECT_FALSE(source.IsPlaying());
    PlayFrames(1);
    listener.SetEnabled(true);
    EXPECT_EQ(FindStart(PlayFrames(5)), -1);
    source.UnPause();
    EXPECT_TRUE(source.IsPlaying());
    EXPECT_NE(FindStart(PlayFrames(5)), -1);
    // Neither the time without a listener nor the pause has used up any of the clip.
    EXPECT_NEAR(source.GetTime(), 0.05F, 0.001F);
}

TEST_F(AudioSourceTest, MusicOfAPauseMenuPlaysOn)
{
    AudioSource& source = AddSource();
    source.SetClip(&MakeClip(1000));
    source.SetLoop(true);
    source.SetIgnoreListenerPause(true);
    PlayFrames(10);
    manager.SetListenerPause(true);
    PlayFrames(50);
    source.Play(-0.1);
    // Each call plays five more frames, which count towards the delays below. The bound of 0.2
    // lies well under kCentre, so a short fade does no harm.
    const auto isHeard = [&] { return MeasureStereo(PlayFrames(5), 1000).first > 0.2F; };
    EXPECT_FALSE(isHeard());
    PlayFrames(10);
    EXPECT_TRUE(isHeard());
    source.SetIgnoreListenerPause(false);
    PlayFrames(5);
    source.SetIgnoreListenerPause(true);
    EXPECT_TRUE(isHeard());
    manager.SetListenerPause(false);
    source.Pause();
    PlayFrames(5);
    source.UnPause();
    EXPECT_TRUE(isHeard()) << "the game goes on";

    // Also what has waited with the source, in a pause that is longer than the game before it.
    source.Play(-0.2);
    // 0.05 s of the delay of 0.2 s pass here. Neither pause may use up the remaining 0.15 s, so
    // the first five frames afterwards are silent, and the tone has begun after 15 more.
    PlayFrames(5);
    source.Pause();
    manager.SetListenerPause(true);
    PlayFrames(110);
    source.SetIgnoreListenerPause(false);
    manager.SetListenerPause(false);
    source.UnPause();
    EXPECT_FALSE(isHeard());
    PlayFrames(15);
    EXPECT_TRUE(isHeard());
}

/// A menu may change the settings. When it closes, the sound thread may well be faster than the next update.
TEST_F(AudioSourceTest, WhatChangesInAPauseHoldsFromItsEndOn)
{
    AudioSource& source = AddSource();
    source.SetClip(&MakeClip(1000));
    source.Play();
    PlayFrames(2);
    manager.SetListenerPause(true);
    PlayFrames(2);
    source.SetMute(true);
    PlayFrames(2);
    manager.SetListenerPause(false);
    std::vector<float> block(kBlock * 2);
    // No update comes between the end of the pause and this block, so the mute must have reached
    // the mix during the pause.
    manager.GetRenderer().Render(block.data(), kBlock * 2);
    EXPECT_EQ(FindStart(block), -1);
}

TEST_F(AudioSourceTest, BeginsAnewWhenItWasPausedAtTheEnd)
{
    AudioSource& source = AddSource();
    source.SetClip(&MakeClip(1000, 700));
    source.Play();
    // The clip has 700 sample frames and these are 960, so it is over when Pause is called. Play
    // must not try to go on from its end.
    PlayFrames(2);
    source.Pause();
    source.Play();
    EXPECT_TRUE(source.IsPlaying());
    EXPECT_NE(FindStart(PlayFrames(1)), -1);
}

TEST_F(AudioSourceTest, BeginsClipsThatAreTooShortForItsTime)
{
    AudioSource& source = AddSource();
    source.SetClip(&MakeClip(1000, 3 * kRate));
    // The time 2 fits the clip of 3 s, but lies beyond the one of 1 s that replaces it. Play then
    // starts that one at 0.
    source.SetTime(2);
    source.SetClip(&MakeClip(3000, kRate));
    source.Play();
    PlayFrames(10);
    EXPECT_NEAR(source.GetTime(), 0.1F, 0.001F);
}

/// Random calls on a few sources; the kit's objects return to what they were.
TEST_F(AudioSourceTest, LeavesNothingBehind)
{
    // Counted before any clip or source exists, so all that the test makes has to be gone again at
    // the end.
    const int32_t before = manager.GetFMODSystem()->GetNumObjects();
    dynamic_array<AudioClip*> clips;
    for (int32_t type : {kDecompressOnLoad, kCompressedInMemory, kStreaming})
        clips.push_back(&MakeClip(float(200 + type), 4800, type));
    dynamic_array<AudioSource*> sources;
    for (int i = 0; i < 5; ++i)
    {
        sources.push_back(&AddSource({"Transform", "AudioSource", "AudioEchoFilter", "AudioLowPassFilter"}));
        sources.back()->SetClip(clips[0]);
    }
    // The fixed seed gives the same calls in each run, so a failure can be repeated.
    std::minstd_rand random(7);
    for (int i = 0; i < 1000; ++i)
    {
        AudioSource& source = *sources[random() % 5];
        AudioClip& clip = *clips[random() % 3];
        switch (random() % 12)
        {
        case 0:
            source.SetClip(&clip);
            break;
        case 1:
            // Play on a disabled source would only log a message. The argument is -0.01, 0 or
            // 0.01: a delay, at once, or a time on the DSP clock.
            if (source.GetEnabled())
                source.Play(int(random() % 3) * 0.01 - 0.01);
            break;
        case 2:
            if (source.GetEnabled())
                source.PlayOneShot(clip, 1);
            break;
        case 3:
            source.Stop(random() % 2);
            break;
        case 4:
            source.Pause();
            break;
        case 5:
            source.SetEnabled(!source.GetEnabled());
            break;
        case 6:
            // The clip may be playing on several sources at this moment.
            clip.UnloadAudioData();
            break;
        case 7:
            source.SetBypassEffects(random() % 2);
            break;
        case 8:
            // Happens in about one of 96 rounds, so some ten times in all. The renderer has to be
            // started again after a reset.
            if (random() % 8 == 0)
            {
                manager.ResetSoundSystem();
                manager.GetRenderer().Start();
            }
            break;
        default:
            PlayFrames(1);
        }
    }
    for (AudioSource* source : sources)
        DeleteObjectInternal(source);
    for (AudioClip* clip : clips)
        DeleteObjectInternal(clip);
    // Without a listener, two more frames let the sound side let go of what was deleted. The
    // filters are components of their own that outlive their sources, so they are deleted
    // separately before the count.
    listener.SetEnabled(false);
    PlayFrames(2);
    for (AudioFilter* filter : FindAllObjects<AudioFilter>())
        DeleteObjectInternal(filter);
    EXPECT_EQ(manager.GetFMODSystem()->GetNumObjects(), before);
}
