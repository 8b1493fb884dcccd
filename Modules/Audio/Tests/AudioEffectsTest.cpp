/*
 * Checks filter and reverb components in two ways: by the bytes and limits of their stored fields,
 * and by how loud a tone is in the rendered mix. The tests that listen give a source a clip,
 * change a setting, render some frames and then measure at one frequency. A change can be heard
 * only in frames rendered after it, so the order of setting, rendering and measuring matters. One
 * frame stands for 10 ms of sound.
 */
#include "Modules/Audio/Effects/AudioFilters.h"
#include "Modules/Audio/Effects/AudioLowPassFilter.h"
#include "Modules/Audio/Effects/AudioReverbFilter.h"
#include "Modules/Audio/Effects/AudioReverbZone.h"
#include "Modules/Audio/Source/AudioListener.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Modules/Audio/Tests/AudioSystem.h"

namespace
{
// GoogleTest builds a new fixture for each test, so the AudioSystem part is set up afresh and no
// test depends on what another one played.
struct AudioEffectsTest : testing::Test, AudioSystem
{
    /// Measures how loud a steady tone is in both loudspeakers. The filter's settings count from the next update on.
    float MeasureFilteredTone(float hertz)
    {
        // These frames are thrown away. They let a change take hold and its transition pass, so
        // that the next 20 hold a steady tone.
        PlayFrames(20);
        return MeasureStereo(PlayFrames(20), hertz).first;
    }
};
} // namespace

TEST_F(AudioEffectsTest, ComponentsAreStored)
{
    // Pairs a live component with the stored form it has to match, in field order as well as in
    // default values.
    const struct
    {
        Object& object;
        GameData::StoredObject stored;
    } cases[] = {{*MakeObject<AudioSource>(), GameData::AudioSource()},
                 {*MakeObject<AudioListener>(), GameData::AudioListener()},
                 {*MakeObject<AudioLowPassFilter>(), GameData::AudioLowPassFilter()},
                 {*MakeObject<AudioHighPassFilter>(), GameData::AudioHighPassFilter()},
                 {*MakeObject<AudioChorusFilter>(), GameData::AudioChorusFilter()},
                 {*MakeObject<AudioEchoFilter>(), GameData::AudioEchoFilter()},
                 {*MakeObject<AudioDistortionFilter>(), GameData::AudioDistortionFilter()},
                 {*MakeObject<AudioReverbFilter>(), GameData::AudioReverbFilter()},
                 {*MakeObject<AudioReverbZone>(), GameData::AudioReverbZone()}};
    for (const auto& c : cases)
    {
        SCOPED_TRACE(c.stored.className);
        GameData::StoredObject stored = GameData::AsBehaviour(c.stored);
        // The defaults must be in place before the first comparison, which is byte for byte.
        c.object.Reset();
        EXPECT_EQ(DescribeLayout(c.object), DescribeLayout(stored));
        EXPECT_EQ(WriteStored(c.object), StoredBytes(stored));

        // With a different value in each field, two fields read in the wrong order show up in the
        // bytes, which equal defaults could hide.
        FillWithDistinctValues(stored);
        // The filler reaches the owner reference too. It is put back to a default one, as this
        // component was made without a game object.
        stored["m_GameObject"] = GameData::ObjectRef();
        ReadStored(c.object, stored);
        EXPECT_EQ(WriteStored(c.object), StoredBytes(stored));
    }
}

TEST_F(AudioEffectsTest, ValuesOutOfRangeAreMended)
{
    GameData::StoredObject echo = GameData::AsBehaviour(GameData::AudioEchoFilter());
    echo.version = 1;
    // Here the delay is an unsigned integer under version 1. Reading by the type tree must convert
    // it by name and type and still arrive at 300.
    echo["m_Delay"] = GameData::UInt("m_Delay", 300);
    AudioEchoFilter& filter = *MakeObject<AudioEchoFilter>();
    ReadStoredWithTypeTree(filter, echo);
    EXPECT_EQ(filter.m_Delay, 300);
    // Fractions are cut off, not rounded: 250.9 becomes 250. The limits are 10 and 5000, and NaN,
    // which compares false with both, must end at the lower one.
    constexpr std::pair<float, float> kDelays[] = {{2.7F, 10}, {250.9F, 250}, {7000.9F, 5000}, {NAN, 10}};
    for (const auto& [stored, mended] : kDelays)
    {
        filter.m_Delay = stored;
        filter.CheckConsistency();
        EXPECT_EQ(filter.m_Delay, mended);
    }

    AudioReverbZone& zone = *MakeObject<AudioReverbZone>();
    // The maximum distance isn't set here, yet it must come out as 20 because it may not lie below
    // the minimum. Room and decay time are cut to their upper limits, 0 and 20.
    zone.m_MinDistance = 20;
    zone.m_Properties.room = 500;
    zone.m_Properties.decayTime = 50;
    zone.ApplyChange();
    EXPECT_EQ(zone.m_MaxDistance, 20);
    EXPECT_EQ(zone.m_Properties.room, 0);
    EXPECT_EQ(zone.m_Properties.decayTime, 20);
}

TEST_F(AudioEffectsTest, FiltersChangeWhatTheirSourcePlays)
{
    AudioSource& source = AddSource({"Transform", "AudioSource", "AudioLowPassFilter"});
    GameObject& box = source.GetGameObject();
    source.SetClip(&MakeClip(8000));
    source.SetLoop(true);
    source.Play();
    // The level of the tone when no filter touches it, as the disabled and bypassed cases below
    // confirm.
    const float plain = 0.3535F;
    EXPECT_LT(MeasureFilteredTone(8000), plain / 2); // 5007 Hz

    auto& lowPass = *box.GetComponent<AudioLowPassFilter>();
    // 30000 is cut to 22000. The filter still runs at that cutoff and may take a little from the
    // tone, hence the wider tolerance than in the disabled case.
    lowPass.SetCutoffFrequency(30000);
    EXPECT_EQ(lowPass.GetCutoffFrequency(), 22000);
    EXPECT_NEAR(MeasureFilteredTone(8000), plain, 0.02F);
    lowPass.SetCutoffFrequency(500);
    // The cutoff is already 500 here, so the full tone proves that the filter is out of the path.
    // Enabling it again must bring back the same cutoff without another call.
    lowPass.SetEnabled(false);
    EXPECT_NEAR(MeasureFilteredTone(8000), plain, 0.001F);
    lowPass.SetEnabled(true);
    EXPECT_LT(MeasureFilteredTone(8000), 0.01F);
    source.SetBypassEffects(true);
    EXPECT_NEAR(MeasureFilteredTone(8000), plain, 0.001F);
    source.SetBypassEffects(false);

    // The low pass must go first: its cutoff is still 500 Hz and would swallow what the distortion
    // adds.
    lowPass.SetEnabled(false);
    box.AddComponentInternal(&AudioDistortionFilter::GetClassType());
    EXPECT_GT(MeasureFilteredTone(24000 - 8000 * 3 + 24000), 0); // its overtones
}

TEST_F(AudioEffectsTest, EchoesOutliveTheirSounds)
{
    AudioSource& source = AddSource({"Transform", "AudioSource", "AudioEchoFilter"});
    AudioClip& shout = MakeClip(1000, 2400);
    // Writes one character for each 50 ms, '!' where the tone is heard. Marks at places 0, 10 and
    // 20 mean the sound itself and echoes after 500 and 1000 ms.
    const auto findEchoes = [&]
    {
        std::string heard;
        for (int i = 0; i < 22; ++i) // 50 ms each
            heard += MeasureStereo(PlayFrames(5), 1000).first > 0.1F ? '!' : '.';
        return heard;
    };
    source.PlayOneShot(shout, 1);
    EXPECT_EQ(findEchoes(), "!.........!.........!.");
    // Five seconds let the echoes die away, so that the second pattern isn't mixed with the first.
    // The same pattern must come from a one-shot and from the source's own clip.
    PlayFrames(500);
    source.SetClip(&shout);
    source.Play();
    EXPECT_EQ(findEchoes(), "!.........!.........!.");
    PlayFrames(500);
    EXPECT_FALSE(source.GetPlayingNode().IsInList()) << "all is over";
}

TEST_F(AudioEffectsTest, FiltersOfTheListenerChangeEverything)
{
    AudioSource& source = AddSource();
    source.SetClip(&MakeClip(8000));
    source.SetLoop(true);
    source.Play();
    GameObject& ears = listener.GetGameObject();
    // The filter joins while the source is already playing, so it has to be put into a running
    // mix.
    ears.AddComponentInternal(&AudioLowPassFilter::GetClassType());
    ears.GetComponent<AudioLowPassFilter>()->SetCutoffFrequency(500);
    EXPECT_LT(MeasureFilteredTone(8000), 0.01F);
    source.SetBypassListenerEffects(true);
    EXPECT_NEAR(MeasureFilteredTone(8000), 0.3535F, 0.001F);
    source.SetBypassListenerEffects(false);
    // The filter component itself stays enabled. Without its listener it no longer counts, but the
    // source must still be heard.
    listener.SetEnabled(false);
    EXPECT_NEAR(MeasureFilteredTone(8000), 0.3535F, 0.001F);
}

TEST_F(AudioEffectsTest, ReverbFollowsItsPreset)
{
    AudioReverbFilter& filter = *MakeObject<AudioReverbFilter>();
    filter.m_DryLevel = -300;
    filter.SetReverbPreset(1);
    // A preset owns this field, so -5 is overwritten with the preset's -1000. The dry level isn't
    // part of the preset and keeps its -300.
    filter.m_Room = -5;
    filter.ApplyChange();
    EXPECT_EQ(filter.m_Room, -1000);
    EXPECT_EQ(filter.m_DryLevel, -300);
    filter.SetReverbPreset(-1); // there is none: the user's own
    filter.m_Room = -5;
    filter.ApplyChange();
    EXPECT_EQ(filter.m_Room, -5);

    AudioReverbZone& zone = *MakeObject<AudioReverbZone>();
    zone.m_Properties.room = -500;
    zone.ApplyChange();
    // The number 1 means different things to the two classes: the filter loads fixed values with
    // it, while the zone keeps its own.
    zone.SetReverbPreset(1); // as it is
    EXPECT_EQ(zone.m_Properties.room, -500);
    zone.SetReverbPreset(3);
    EXPECT_EQ(zone.m_Properties.reverb, 53);
}

TEST_F(AudioEffectsTest, ZonesReverberateAroundTheListener)
{
    AudioSource& source = AddSource();
    source.SetClip(&MakeClip(1000, 4800));
    AudioReverbZone& zone = *CreateActiveGameObjectWithComponents("hall", {"Transform", "AudioReverbZone"})
                                 ->GetComponent<AudioReverbZone>();
    zone.SetReverbPreset(10); // an arena
    // The clip has ended before the 15 frames are over, so the 10 measured after them hold nothing
    // but reverberation.
    const auto measureTail = [&]
    {
        source.Play();
        PlayFrames(15);
        return MeasureStereo(PlayFrames(10), 1000).first;
    };
    EXPECT_GT(measureTail(), 0.001F);
    // This is out of the zone's reach. The eight seconds that follow let the old tail fade before
    // the next measurement.
    zone.GetTransform().SetPosition(Vector3f(100, 0, 0));
    PlayFrames(800);
    EXPECT_LT(measureTail(), 0.0001F);
}
