/*
 * Renders blocks of sound on request and compares the samples with values worked out by hand, then
 * runs systems in real time to test the outputs. The fixture loops a constant level of 0.5, so a
 * rendered sample shows directly which gains, units and channels it went through. Most tests
 * follow one pattern: set something up, render until it has settled, change it, and render again,
 * because changes spread over a block. Tests of panning, surround and outputs use no fixture; they
 * call the panning functions directly or build a System of their own. Callbacks are lambdas
 * without captures, so what they count or collect lies in static variables that are reset at the
 * start of the test.
 */
#include "Host/Sound/Effects/Effects.h"
#include "Host/Sound/Panning.h"
#include "Host/Sound/Tests/SoundKitTest.h"
#include "Tests/Support/TemporaryFolder.h"

#include <chrono>
#include <cmath>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <iterator>
#include <limits>
#include <numeric>
#include <random>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

using namespace SoundKit;

namespace
{
/// Everywhere the same level.
TestSamples MakeLevel(float level, uint32_t frames, int32_t channels = 2)
{
    // The vector holds samples, not frames: 1000 frames on 2 channels take 2000 values. The cast
    // makes the product 64 bits wide before it can overflow.
    return {channels, 48000, std::vector<float>(frames * size_t(channels), level)};
}
} // namespace

// Gives each test a sound of 1000 stereo frames at 0.5. The base class is built before these
// members and destroyed after them, so the system is there both when the sound is opened and when
// it is released.
struct MixTest : SoundKitTest
{
    // The body of a destructor runs before the base is taken down, so the sound is given back
    // while the system still exists.
    ~MixTest() { sound->Release(); }

    // Starts the constant level, looped so that it lasts for any number of blocks. A test that
    // needs an end turns the loop off again.
    Channel* PlayLevel(ChannelGroup* group = nullptr)
    {
        // It starts paused, so mode and group are settled before the first block is mixed.
        // Otherwise a block could begin in the wrong group.
        Channel* channel = Play(*sound, true);
        channel->SetMode(k2D | kLoopNormal);
        channel->SetChannelGroup(group);
        channel->SetPaused(false);
        return channel;
    }
    /// The level on the left, at the end of a block.
    float GetLevel()
    {
        Render(1); // changes take a block
        // Frames are pairs of left and right, so 2 * kBlock - 2 is the left sample of the last
        // frame. A call moves the clock and the playing channels on by two blocks, which tests
        // that compare positions have to count in.
        return Render(1)[2 * kBlock - 2];
    }

    // Has to stay above the sound: members are initialised in the order of their declaration, and
    // the sound is opened from this one.
    const std::string file = WriteWAV(MakeLevel(0.5F, 1000), 32);
    Sound* sound = Open(file, kCreateSample);
};

TEST_F(MixTest, ObeysTheClockToTheSample)
{
    // The clock moves only as blocks are rendered here, so the times set below count from the
    // first frame of the next Render.
    const uint64_t now = system.GetDSPClock();
    Channel* channel = PlayLevel();
    channel->SetDelay(kDSPClockStart, now + 300);
    channel->SetDelay(kDSPClockEnd, now + 1000);
    const std::vector<float> mix = Render(5);
    // The start is included and the end is not: frame 299 is silent, 300 to 999 have the full
    // level, and 1000 is silent again. Exact equality also rules out a fade at either edge.
    for (uint32_t frame = 0; frame < 5 * kBlock; ++frame)
        ASSERT_EQ(mix[2 * frame], frame >= 300 && frame < 1000 ? 0.5F : 0) << frame;
    // The clock counts frames, not samples, and goes on through the silence before and after the
    // sound.
    EXPECT_EQ(system.GetDSPClock(), now + 5 * kBlock);
    // The end time finishes the channel for good, and this shows without a call of Update.
    EXPECT_FALSE(channel->IsPlaying());

    // A pause by the clock keeps the channel. It stops at exactly frame 100, with 100 frames of
    // the sound used up.
    channel = PlayLevel();
    channel->SetDelay(kDSPClockPause, system.GetDSPClock() + 100);
    EXPECT_EQ(Render(1)[2 * 100], 0);
    EXPECT_EQ(channel->GetPosition(), 100u);
    // The time of the pause has passed by now, so it must not stop the channel a second time.
    channel->SetPaused(false);
    EXPECT_EQ(Render(1)[2 * 100], 0.5F);
}

TEST_F(MixTest, TellsOfEndsOnTheCallersThread)
{
    // A plain function pointer can't carry captures, but a lambda without them can still reach a
    // static variable. It is cleared because it would outlive a repeated run of the test.
    static std::vector<std::string> s_Ended;
    s_Ended.clear();
    const auto ended = [](Channel& channel) { s_Ended.push_back(static_cast<const char*>(channel.GetUserData())); };
    Channel* stopped = PlayLevel();
    stopped->SetUserData(const_cast<char*>("stopped"));
    stopped->SetCallback(ended);
    Channel* finished = PlayLevel();
    // Without the loop, the 1000 frames run out within the five blocks rendered below.
    finished->SetMode(kLoopOff);
    finished->SetUserData(const_cast<char*>("finished"));
    finished->SetCallback(ended);

    // Stop calls the callback before it returns.
    stopped->Stop();
    EXPECT_EQ(s_Ended, std::vector<std::string>{"stopped"});
    // An end that is reached while mixing is only noted. The callback waits for Update, so that it
    // runs on the thread of the caller.
    Render(5);
    EXPECT_EQ(s_Ended.size(), 1u);
    system.Update();
    EXPECT_EQ(s_Ended, (std::vector<std::string>{"stopped", "finished"}));
}

TEST_F(MixTest, GroupsShareVolumePitchAndEffects)
{
    ChannelGroup *outer, *inner;
    system.CreateChannelGroup("outer", &outer);
    system.CreateChannelGroup("inner", &inner);
    EXPECT_EQ(inner->GetParentGroup(), system.GetMasterChannelGroup());
    EXPECT_EQ(outer->AddGroup(*inner), kOk);
    // The inner group is already below the outer one, so this would close a ring. It has to be
    // refused, and the tree stays as it was.
    EXPECT_EQ(inner->AddGroup(*outer), kInvalidParameter);
    Channel* channel = PlayLevel(inner);

    outer->SetVolume(0.5F);
    inner->SetVolume(0.5F);
    // The gains multiply: 0.5 of the sound * 0.5 * 0.5 = 0.125. The audibility on the next line
    // leaves out the sound's own level, and is 0.25.
    EXPECT_FLOAT_EQ(GetLevel(), 0.125F);
    EXPECT_FLOAT_EQ(inner->GetAbsoluteAudibility(), 0.25F);
    outer->SetMute(true);
    EXPECT_EQ(GetLevel(), 0);
    outer->SetMute(false);
    // The old channel has to be gone before the group is muted, or its fading would be mixed into
    // the sample tested below.
    channel->Stop();
    Render(2);
    outer->SetMute(true);
    channel = PlayLevel(inner);
    EXPECT_EQ(Render(1)[0], 0) << "It begins in a group that is silent already.";
    outer->SetMute(false);

    // Pitches multiply like volumes: 0.5 * 0.5 = 0.25, so a block of output uses up a quarter of a
    // block of the sound.
    outer->SetPitch(0.5F);
    inner->SetPitch(0.5F);
    channel->SetPosition(0);
    Render(1);
    EXPECT_EQ(channel->GetPosition(), kBlock / 4);

    // Adding 1, then doubling, is not doubling, then adding 1.
    const auto makeUnit = [&](auto read)
    {
        // Stays null if the unit can't be made. The parameter is generic since every lambda has a
        // type of its own; it turns into a function pointer in the description.
        DSP* unit = nullptr;
        EXPECT_EQ(system.CreateDSP({.name = "unit", .read = read}, &unit), kOk);
        return unit;
    };
    DSP* addOne = makeUnit(
        [](DSPState&, float* in, float* out, uint32_t frames, int32_t channels, int32_t)
        {
            for (uint32_t i = 0; i < frames * uint32_t(channels); ++i)
                out[i] = in[i] + 1;
            return kOk;
        });
    DSP* twice = makeUnit(
        [](DSPState&, float* in, float* out, uint32_t frames, int32_t channels, int32_t)
        {
            for (uint32_t i = 0; i < frames * uint32_t(channels); ++i)
                out[i] = in[i] * 2;
            return kOk;
        });
    outer->SetVolume(1);
    inner->SetVolume(1);
    inner->AddDSP(*addOne);
    inner->AddDSP(*twice);
    // Units run in the order in which they were added: (0.5 + 1) * 2 = 3. The group volumes were
    // set back to 1 for this.
    EXPECT_FLOAT_EQ(GetLevel(), 3);
    // Adding a unit that is already there doesn't run it twice. The new order gives 0.5 * 2 + 1 =
    // 2.
    inner->AddDSP(*addOne); // moves behind the other
    EXPECT_FLOAT_EQ(GetLevel(), 2);
    // A bypassed unit hands its input on unchanged, which leaves 0.5 + 1 = 1.5.
    twice->SetBypass(true);
    EXPECT_FLOAT_EQ(GetLevel(), 1.5F);
    addOne->Remove();
    EXPECT_FLOAT_EQ(GetLevel(), 0.5F);
    // Unlike a bypassed unit, an inactive one hands nothing on, and silences all that comes
    // through it.
    twice->SetActive(false);
    EXPECT_EQ(GetLevel(), 0);
    twice->Release();
    addOne->Release();

    inner->Release();
    EXPECT_FLOAT_EQ(GetLevel(), 0.5F); // it plays on in the master group
    outer->Release();
}

/// An effect's wet and dry way begin at one unit and meet in another one.
TEST_F(MixTest, RunsEveryUnitOnceHoweverManyWaysLeadToIt)
{
    // Counts how often the effect is run, which is once for each block that is mixed.
    static int s_Runs;
    s_Runs = 0;
    PlayLevel();
    DSP *effect = nullptr, *meeting = nullptr;
    system.CreateDSP({.name = "counts",
                      .read =
                          [](DSPState&, float* in, float* out, uint32_t frames, int32_t channels, int32_t)
                      {
                          ++s_Runs;
                          std::copy_n(in, frames * uint32_t(channels), out);
                          return kOk;
                      }},
                     &effect);
    system.CreateDSPByType(kMixerUnit, &meeting);
    ChannelGroup& master = *system.GetMasterChannelGroup();
    // AddDSP puts the effect into the chain, so its first input and first output are the
    // neighbours between which the two ways are built below.
    master.AddDSP(*effect);

    DSP* input = effect->GetInput(0);
    DSP* output = effect->GetOutput(0);
    // From here on the chain is wired by hand. The dry way goes from the input straight to the
    // meeting unit, the wet way through the effect, and the meeting unit feeds the old output.
    effect->DisconnectFrom(*output);
    DSPConnection *dry, *wet;
    EXPECT_EQ(meeting->AddInput(*input, &dry), kOk);
    EXPECT_EQ(meeting->AddInput(*effect, &wet), kOk);
    // This unit is connected by hand and has to be switched on explicitly. Units that go in
    // through AddDSP are heard in these tests without this call.
    meeting->SetActive(true);
    EXPECT_EQ(output->AddInput(*meeting), kOk);
    EXPECT_EQ(input->AddInput(*meeting), kInvalidParameter); // a ring
    dry->SetMix(0.25F);
    wet->SetMix(0.5F);
    // Both ways carry 0.5: 0.5 * 0.25 + 0.5 * 0.5 = 0.375.
    EXPECT_FLOAT_EQ(GetLevel(), 0.375F);
    // GetLevel renders two blocks, so two runs mean one for each block.
    EXPECT_EQ(s_Runs, 2);
    dry->SetRelativeAudibility(0.25F);
    wet->SetRelativeAudibility(0.5F);
    // The audibilities of ways that meet are added: 0.25 + 0.5 = 0.75. The mixes set above don't
    // count here, or it would be 0.25 * 0.25 + 0.5 * 0.5 = 0.3125.
    EXPECT_FLOAT_EQ(master.GetAbsoluteAudibility(), 0.75F);
    meeting->Release();
    effect->Release();
    // The level went through the meeting unit, so the master group has to be joined up again when
    // that unit goes.
    EXPECT_NE(GetLevel(), 0);
}

TEST_F(MixTest, MixesTheMostImportantChannels)
{
    // Four channels compete for two places from here on.
    system.SetSoftwareChannels(2);
    Channel* channels[4];
    for (Channel*& channel : channels)
        channel = PlayLevel();
    // A larger number is less important. This channel is the loudest of the four, and still loses
    // its place, because priority counts before volume.
    channels[0]->SetPriority(200);
    channels[1]->SetVolume(0.1F);
    channels[2]->SetVolume(0.2F);
    channels[3]->SetVolume(0.3F);
    EXPECT_FLOAT_EQ(GetLevel(), 0.5F * (0.2F + 0.3F));
    EXPECT_TRUE(channels[0]->IsVirtual() && channels[1]->IsVirtual());
    const uint32_t position = channels[1]->GetPosition();
    channels[3]->Stop();
    // The place that came free goes to the next loudest, 0.1. GetLevel looks at the second block,
    // when the change of places is over.
    EXPECT_FLOAT_EQ(GetLevel(), 0.5F * (0.1F + 0.2F));
    // GetLevel took two blocks, and the sound repeats after 1000 frames, hence the remainder.
    EXPECT_EQ(channels[1]->GetPosition(), (position + 2 * kBlock) % 1000); // it went on unheard
    channels[0]->SetPriority(128);
    channels[0]->SetVolume(std::numeric_limits<float>::quiet_NaN()); // which is silent
    EXPECT_FLOAT_EQ(GetLevel(), 0.5F * (0.1F + 0.2F));
    channels[0]->SetPriority(0);
    EXPECT_FLOAT_EQ(GetLevel(), 0.5F * (0.1F + 0.2F)); // nor does silence take a place when it is important
    // Three of the four channels still play, and 61 more make 64. Unheard channels count as well,
    // so the next sound finds none free.
    for (int i = 0; i < 61; ++i)
        PlayLevel();
    Channel* none = nullptr;
    EXPECT_EQ(system.PlaySound(*sound, false, &none), kNoFreeChannel);
}

/// It doesn't matter which of several equal sounds are heard, but it must not change with every shot, nor with every
/// step among them.
TEST_F(MixTest, EqualSoundsDoNotTakeTurns)
{
    // Eight places for the thirteen equally loud channels that start below: one shot and twelve
    // voices.
    system.SetSoftwareChannels(8);
    std::vector<Channel*> voices;
    const auto getHeard = [&]
    {
        std::vector<bool> heard;
        for (const Channel* voice : voices)
            heard.push_back(!voice->IsVirtual());
        return heard;
    };
    std::vector<Channel*> shots = {PlayLevel()};
    for (int i = 0; i < 12; ++i)
        voices.push_back(PlayLevel());
    Render(1);
    // Which voices are heard is left open. This first choice is only what the later ones are
    // compared with.
    const std::vector<bool> before = getHeard();
    for (int i = 0; i < 10; ++i)
    {
        // Every new shot plays at 0.5, below the quietest voice at 0.96, so it must not push any
        // voice out.
        shots.push_back(PlayLevel());
        shots.back()->SetVolume(0.5F);
        // The volumes 1, 0.98 and 0.96 move on by one voice with each step. Voice 0 has 1, then
        // 0.98, then 0.96, so the exact order of loudness keeps changing, while the choice must
        // not follow such small steps.
        for (size_t voice = 0; voice < voices.size(); ++voice)
            voices[voice]->SetVolume(1 - 0.02F * float((voice + size_t(i)) % 3));
        Render(1);
        EXPECT_EQ(getHeard(), before) << i;
    }
    for (Channel* shot : shots)
    {
        // Stopping a shot may free a place, so a voice that was unheard may come in. The check
        // goes one way only: a voice that was heard has to stay.
        shot->Stop();
        Render(1);
        for (size_t i = 0; i < voices.size(); ++i)
            EXPECT_TRUE(!before[i] || getHeard()[i]) << i;
    }
}

/// Layers of music would drift apart otherwise.
TEST_F(MixTest, SoundsThatAreOftenUnheardDoNotFallBehind)
{
    system.SetSoftwareChannels(2);
    // The music has 44100 frames a second, so at another mixing rate its position moves by a
    // fraction of a frame for each frame mixed. Rounding that in unheard blocks would add up over
    // the 600 blocks below.
    Sound* const music = Open(WriteWAV(MakeTone(200, 44100, 1, 44100)), kCreateSample | k2D | kLoopNormal);
    Channel* const layers[] = {Play(*music), Play(*music)};
    // The first layer keeps its place throughout and serves as the measure for the second one.
    layers[0]->SetPriority(0);
    for (int i = 0; i < 100; ++i)
    {
        // With priority 0, the shot takes the second place, and the other layer is unheard until
        // the shot stops. That happens a hundred times.
        Channel* const shot = PlayLevel();
        shot->SetPriority(0);
        Render(3);
        EXPECT_TRUE(layers[1]->IsVirtual());
        shot->Stop();
        Render(3);
    }
    EXPECT_NEAR(layers[1]->GetPosition(), layers[0]->GetPosition(), 1);
    music->Release();
}

/// One that fell silent for others leaves no trace in the next sound on its channel.
TEST_F(MixTest, SoundsBeginAtOnceWhereOthersWereUnheard)
{
    // With a single place, the louder channel has to push the other one out.
    system.SetSoftwareChannels(1);
    Channel* unheard = PlayLevel();
    Render(1);
    Channel* louder = PlayLevel();
    // Now it is the quieter of the two, and three blocks are enough for it to fade out and become
    // virtual.
    unheard->SetVolume(0.5F);
    Render(3);
    EXPECT_TRUE(unheard->IsVirtual());
    louder->Stop();
    unheard->Stop();
    Render(1);
    // Both channels are free, and the one that was stopped last is used again. The test depends on
    // this: only on that channel could a leftover gain show.
    EXPECT_EQ(PlayLevel(), unheard);
    // The very first sample has the full level. A gain left at 0, a fade from it, or the old
    // volume of 0.5 would all make it smaller.
    EXPECT_EQ(Render(1)[0], 0.5F);
}

TEST_F(MixTest, PauseThatEndsAtOnceIsNotHeard)
{
    const std::string tone = WriteWAV(MakeTone(200, kRate, 2), 32);
    Sound* played = Open(tone, kCreateSample | k2D | kLoopNormal);
    // Plays the tone from its beginning and returns the three blocks that follow a number of
    // pauses. No block is rendered between pausing and going on, so the mixer may not act on any
    // of it.
    const auto listen = [&](int32_t pauses)
    {
        Channel* channel = Play(*played);
        Render(5);
        while (pauses-- > 0)
            for (const bool isPaused : {true, false})
                channel->SetPaused(isPaused);
        std::vector<float> mix = Render(3);
        channel->Stop();
        Render(1); // it fades away
        return mix;
    };
    // The samples have to be identical, not just close. Each run stops its channel and lets it
    // fade, so it doesn't matter which of the two is evaluated first.
    EXPECT_EQ(listen(2), listen(0));
    played->Release();
}

/// A wave that is cut off, or jumps, is heard as a click.
TEST_F(MixTest, ChangesDoNotClick)
{
    constexpr float kHertz = 200;
    const std::string tone = WriteWAV(MakeTone(kHertz, kRate, 2), 32);
    Sound* played = Open(tone, kCreateSample | k2D | kLoopNormal);
    ChannelGroup* group = nullptr;
    DSP* filter = nullptr;
    Reverb* zone = nullptr;
    system.CreateChannelGroup("group", &group);
    system.CreateDSPByType(kLowPassUnit, &filter);
    system.CreateReverb(&zone);
    // The zone has its full effect up to 10 from the origin and none beyond 20. Moving the
    // listener between 30 and 0 thus leaves and enters it completely.
    zone->Set3DAttributes({}, 10, 20);
    zone->SetProperties({.room = 0, .roomHF = 0, .decayTime = 1, .diffusion = 100, .density = 100});
    const auto moveTo = [&](float x)
    {
        system.Set3DListenerAttributes({x, 0, 0}, {}, {0, 0, 1}, {0, 1, 0});
        system.Update();
    };
    moveTo(30);
    group->AddDSP(*filter);
    filter->SetParameter(0, 300);
    Channel* channel = Play(*played, true);
    channel->SetChannelGroup(group);
    channel->SetPaused(false);
    // Lets the start of the tone and of the filter die away, since the check below holds only for
    // a steady tone.
    Render(21);

    const auto expectNoClick = [&](const char* name, auto change)
    {
        // Two blocks from before the change go in front, so the border at which it happens is
        // among the samples checked.
        std::vector<float> mix = Render(2);
        change();
        const std::vector<float> after = Render(50);
        mix.insert(mix.end(), after.begin(), after.end());
        // Each sample of a steady tone follows from the two before it.
        const float factor = 2 * std::cos(2 * 3.14159265F * kHertz / kRate);
        // For a sine, x[n] = 2 * cos(w) * x[n - 1] - x[n - 2], so the sum below is close to 0
        // while the tone is steady. Frames are pairs, which is why the same loudspeaker is 2 and 4
        // samples back. A tone of 0.5 cut off at its peak would give about 0.5, ten times the
        // limit.
        float jump = 0;
        for (size_t i = 4; i < mix.size(); ++i)
            jump = std::max(jump, std::abs(mix[i] - factor * mix[i - 2] + mix[i - 4]));
        EXPECT_LT(jump, 0.05F) << name;
    };
    expectNoClick("pause", [&] { channel->SetPaused(true); });
    expectNoClick("go on", [&] { channel->SetPaused(false); });
    expectNoClick("bypass the filter", [&] { filter->SetBypass(true); });
    expectNoClick("filter again", [&] { filter->SetBypass(false); });
    expectNoClick("open the filter", [&] { filter->SetParameter(0, 22000); });
    expectNoClick("nearly close it", [&] { filter->SetParameter(0, 100); });
    expectNoClick("enter a hall", [&] { moveTo(0); });
    expectNoClick("leave it", [&] { moveTo(30); });
    expectNoClick("switch the filter off", [&] { filter->SetActive(false); });
    // The filter is set while it is switched off, so it comes back wide open and the following
    // changes are tested on the full tone.
    filter->SetParameter(0, 22000);
    filter->SetActive(true);
    expectNoClick("put it elsewhere", [&] { channel->SetPosition(60); });
    // At frequency 0 the channel holds its last sample. A constant passes the check as well,
    // because the factor is almost 2.
    expectNoClick("stand still", [&] { channel->SetFrequency(0); });
    expectNoClick("go on from there", [&] { channel->SetFrequency(kRate); });
    expectNoClick("begin later", [&] { channel->SetDelay(kDSPClockStart, system.GetDSPClock() + 1000); });
    // A sine played backwards follows the same rule, so only the turning point could be heard.
    expectNoClick("turn round", [&] { channel->SetFrequency(-kRate); });
    // One setting for each effect that could make a jump if it took hold at once. Each effect is
    // new, with its other settings as they come.
    const struct
    {
        const char* name;
        DSPType effect;
        int32_t parameter;
        float value;
    } knobs[] = {
        {"more resonance", kHighPassUnit, 1, 4},          {"a longer echo", kEchoUnit, 0, 900},
        {"less of the echo", kEchoUnit, 4, 0.2F},         {"less distortion", kDistortionUnit, 0, 0.3F},
        {"a deeper chorus", kChorusUnit, 6, 0.1F},        {"less diffusion", kReverbUnit, kReverbDiffusion, 20},
        {"less density", kReverbUnit, kReverbDensity, 60}};
    for (const auto& knob : knobs)
    {
        DSP* effect = nullptr;
        system.CreateDSPByType(knob.effect, &effect);
        expectNoClick("an effect comes", [&] { group->AddDSP(*effect); });
        // Fills the echoes and the room first, so that the change of the setting meets an effect
        // in full use.
        Render(150);
        expectNoClick(knob.name, [&] { effect->SetParameter(knob.parameter, knob.value); });
        // The effect is released while it is still in the group and sounding, so the kit has to
        // take it out smoothly by itself.
        expectNoClick("it goes", [&] { effect->Release(); });
    }
    ChannelGroup* quiet = nullptr;
    system.CreateChannelGroup("quiet", &quiet);
    quiet->SetVolume(0.3F);
    expectNoClick("into a quiet group", [&] { quiet->AddGroup(*group); });
    expectNoClick("out of it, which goes into it",
                  [&]
                  {
                      // The group has to leave the quiet one first, otherwise putting the quiet
                      // one into it would be a ring. No block is rendered in between.
                      system.GetMasterChannelGroup()->AddGroup(*group);
                      EXPECT_EQ(group->AddGroup(*quiet), kOk);
                  });
    quiet->Release();
    expectNoClick("stop, and the group goes",
                  [&]
                  {
                      // The channel is still fading when its group goes away, and the rest of the
                      // fade must not be cut off.
                      channel->Stop();
                      group->Release();
                  });
    filter->Release();
    zone->Release();
    played->Release();
}

/// An echo that rang when an effect was switched off doesn't come back minutes later.
TEST_F(MixTest, EffectsBeginAnewWhenTheyAreSwitchedOn)
{
    // Both ways of switching off are tried on every effect that remembers sound.
    for (const DSPType type : {kEchoUnit, kChorusUnit, kReverbUnit})
        for (const bool isBypassed : {true, false})
        {
            DSP* effect = nullptr;
            system.CreateDSPByType(type, &effect);
            system.GetMasterChannelGroup()->AddDSP(*effect);
            Channel* channel = PlayLevel();
            Render(100);
            const auto switchOn = [&](bool isOn) { isBypassed ? effect->SetBypass(!isOn) : effect->SetActive(isOn); };
            switchOn(false);
            channel->Stop();
            // The channel fades while the effect is off. Nothing new can reach the effect when it
            // comes back, so anything heard then would be old.
            Render(5);
            switchOn(true);
            // 200 * kBlock samples are 100 stereo blocks, and each has to be exactly 0.
            EXPECT_EQ(Render(100), std::vector<float>(200 * kBlock)) << type << (isBypassed ? ", bypassed" : "");
            effect->Release();
        }
}

TEST_F(MixTest, EchoesOutliveChangesOfTheirGroup)
{
    ChannelGroup& master = *system.GetMasterChannelGroup();
    DSP *echo = nullptr, *filter = nullptr;
    system.CreateDSPByType(kEchoUnit, &echo);
    system.CreateDSPByType(kHighPassUnit, &filter);
    master.AddDSP(*echo);
    Channel* channel = PlayLevel();
    Render(5);
    // The echo is there already, so adding it again moves it behind the filter. What it has stored
    // must survive the move.
    for (DSP* unit : {filter, echo})
        master.AddDSP(*unit);
    Render(1);
    channel->Stop();
    Render(3);
    const std::vector<float> mix = Render(100);
    // The filter now stands before the echo and holds back a constant level. What is above 0.4 is
    // the 0.5 that the echo took in before it was moved.
    EXPECT_GT(*std::max_element(mix.begin(), mix.end()), 0.4F);
    echo->Release();
    filter->Release();
}

TEST_F(MixTest, PlaysWhatAUnitMakes)
{
    static int s_Released, s_Made;
    // The first counts calls of release, the second the samples made so far, so the ramp goes on
    // from one block to the next.
    s_Released = s_Made = 0;
    DSP* unit = nullptr;
    system.CreateDSP({.name = "ramp",
                      .channels = 1,
                      .release =
                          [](DSPState&)
                      {
                          ++s_Released;
                          return kOk;
                      },
                      .read =
                          [](DSPState&, float*, float* out, uint32_t frames, int32_t in, int32_t)
                      {
                          // The unit is asked for whole blocks even though the channel runs at
                          // half speed: the channel changes the rate, not the unit.
                          EXPECT_EQ(frames, kBlock);
                          EXPECT_EQ(in, 1);
                          for (uint32_t i = 0; i < frames; ++i)
                              out[i] = float(s_Made++) / 4096;
                          return kOk;
                      }},
                     &unit);
    Channel* channel = nullptr;
    EXPECT_EQ(system.PlayDSP(*unit, true, &channel), kOk);
    // Half of the mixing rate, so one sample of the unit lasts for two frames of the mix.
    channel->SetFrequency(24000);
    channel->SetPaused(false);
    const std::vector<float> mix = Render(4);
    // Frame 100 takes sample 50: 50 / 4096 * 0.7071 = 0.0086. The root of one half spreads a
    // single channel over two loudspeakers with equal power. The first four frames are left out,
    // as the start may differ a little.
    for (size_t i = 4; i < 4 * kBlock; ++i)
        ASSERT_NEAR(mix[2 * i], float(i) / 2 / 4096 * std::sqrt(0.5F), 1e-5) << i;
    // The unit is released while it plays. Its release function has to run once, and the channel
    // falls silent.
    unit->Release();
    EXPECT_EQ(s_Released, 1);
    EXPECT_EQ(GetLevel(), 0);

    // An error from the unit's own create function comes back as the result of CreateDSP.
    EXPECT_EQ(system.CreateDSP({.name = "no", .create = [](DSPState&) { return kUnsupported; }}, &unit), kUnsupported);
    EXPECT_EQ(system.CreateDSP({.name = "wide", .channels = 9}, &unit), kTooManyChannels);
}

TEST_F(MixTest, AnalysesGroups)
{
    const std::string tone = WriteWAV(MakeTone(3000, kRate), 32);
    Sound* played = Open(tone, kCreateSample | k2D);
    Play(*played);
    ChannelGroup& master = *system.GetMasterChannelGroup();
    std::vector<float> samples(1024), levels(1024);
    const std::vector<float> first = Render(1);
    EXPECT_EQ(master.GetWaveData(samples.data(), 1024, 0), kOk);
    // The newest sample comes last. The first request already gets the block just mixed, while
    // everything before it is 0.
    EXPECT_EQ(samples[1023], first[2 * kBlock - 2]);
    EXPECT_EQ(samples[1023 - kBlock], 0) << "nobody had asked yet";
    const std::vector<float> mix = Render(10);
    EXPECT_EQ(master.GetWaveData(samples.data(), 1024, 1), kOk);
    // The last 1024 frames of the ten blocks, from the right loudspeaker: the frame is 10 * kBlock
    // - 1024 + i, and + 1 picks the second sample of the pair.
    for (size_t i = 0; i < 1024; ++i)
        ASSERT_EQ(samples[i], mix[2 * (10 * kBlock - 1024 + i) + 1]);
    EXPECT_EQ(master.GetWaveData(samples.data(), 1024, 2), kInvalidParameter);

    for (int32_t window = 0; window <= 5; ++window)
    {
        EXPECT_EQ(master.GetSpectrum(levels.data(), 1024, 0, window), kOk);
        const auto loudest = std::max_element(levels.begin(), levels.end());
        // The 1024 levels reach from 0 to half the sample rate. At 48000, 3000 hertz falls exactly
        // on number 1024 * 3000 / 24000 = 128.
        EXPECT_EQ(loudest - levels.begin(), 1024 * 3000 / (kRate / 2));
        // The height has to be the amplitude of the tone with every window: 0.5, times the root of
        // one half for a single channel on two loudspeakers.
        EXPECT_NEAR(*loudest, 0.5F * std::sqrt(0.5F), 0.01);
    }
    played->Release();
}

// --- Space ---

TEST_F(MixTest, PlacesSoundsAroundTheListener)
{
    const std::string mono = WriteWAV(MakeLevel(1, 1000, 1), 32);
    Sound* played = Open(mono, kCreateSample | k3D | kLoopNormal);
    Channel* channel = Play(*played);
    system.Set3DListenerAttributes({10, 0, 0}, {}, {1, 0, 0}, {0, 1, 0}); // looks along x: right is -z
    // Distance is taken out of the account, so the samples show the direction alone.
    system.Set3DRolloffCallback([](Channel&, float) { return 1.0F; });
    const float half = std::sqrt(0.5F);
    // Places are in the world, with the listener at x = 10. {10, 0, -3} is right beside him, so
    // all goes to the right. With pan level 0 the place doesn't count, and a spread of 360 degrees
    // turns the sides round. Straight ahead, behind, above and on the spot all give the middle.
    struct
    {
        Vector place;
        float spread;
        float level;
        float left, right;
    } const cases[] = {{{15, 0, 0}, 0, 1, half, half}, {{10, 0, -3}, 0, 1, 0, 1},
                       {{10, 0, 3}, 0, 1, 1, 0},       {{5, 0, 0}, 0, 1, half, half},
                       {{10, 4, 0}, 0, 1, half, half}, {{10, 0, -3}, 0, 0, half, half},
                       {{10, 0, 0}, 0, 1, half, half}, {{15, 0, 0}, 180, 1, half, half},
                       {{15, 0, 0}, 1, 1, half, half}, {{10, 0, -3}, 360, 1, 1, 0}};
    for (const auto& c : cases)
    {
        channel->Set3DAttributes(c.place, {});
        channel->Set3DSpread(c.spread);
        channel->Set3DPanLevel(c.level);
        // This block carries the gains over from the case before; the next one is measured.
        Render(1);
        const std::vector<float> mix = Render(1);
        EXPECT_NEAR(mix[2 * kBlock - 2], c.left, 1e-5) << c.place.x << " " << c.place.y << " " << c.place.z;
        EXPECT_NEAR(mix[2 * kBlock - 1], c.right, 1e-5) << c.place.x << " " << c.place.y << " " << c.place.z;
    }

    system.Set3DRolloffCallback(nullptr);
    channel->Set3DSpread(0);
    channel->Set3DPanLevel(1);
    // Full volume up to 2, then in inverse proportion: at distance 8 that is 2 / 8 = 0.25, all of
    // it on the right.
    channel->Set3DMinMaxDistance(2, 100);
    channel->Set3DAttributes({10, 0, -8}, {0, 0, -34});
    EXPECT_NEAR(GetLevel(), 0, 1e-5);
    EXPECT_NEAR(Render(1)[1], 0.25F, 1e-5);
    const uint32_t position = channel->GetPosition();
    Render(1);
    // It moves away at 34, a tenth of the 340 that sound travels in a second, and so plays at 0.9
    // of its speed. Adding 1000 before the remainder keeps the unsigned difference from going
    // below 0 when the loop starts over.
    EXPECT_NEAR(float((channel->GetPosition() + 1000 - position) % 1000), kBlock * 0.9F, 1); // it moves away
    played->Release();
}

/// A block may be mixed between both moves.
TEST_F(MixTest, WhoHearsHimselfMovesWithHisSound)
{
    Sound* const hum = Open(WriteWAV(MakeLevel(1, 1000, 1), 32), kCreateSample | k3D | kLoopNormal);
    Channel* const channel = Play(*hum);
    const auto moveListener = [&](float x) { system.Set3DListenerAttributes({x, 0, 0}, {}, {0, 0, 1}, {0, 1, 0}); };
    // Right minus left in the last frame: 0 in the middle, negative when the sound is on the left.
    const auto getBalance = [&]
    {
        const std::vector<float> mix = Render(2);
        return mix[mix.size() - 1] - mix[mix.size() - 2];
    };
    for (const float x : {5.0F, 6.0F})
    {
        moveListener(x);
        // The listener has moved and the sound has not yet, and blocks are mixed meanwhile. The
        // balance must not show this, or every step would throw the sound to one side for a
        // moment.
        EXPECT_NEAR(getBalance(), 0, 1e-5) << x;
        channel->Set3DAttributes({x, 0, 0}, {});
        EXPECT_NEAR(getBalance(), 0, 1e-5) << x;
    }
    moveListener(7);
    // Update ends the wait: the sound is still at 6 and the listener at 7, so it is now heard on
    // his left.
    system.Update();
    EXPECT_LT(getBalance(), -0.5F); // it has stayed behind
    hum->Release();
}

TEST(PanningTest, KeepsThePowerOnAllLayouts)
{
    // The seed is fixed, so a failure can be repeated with the same directions.
    std::mt19937 random(1);
    std::uniform_real_distribution<float> number(-1, 1);
    for (const int32_t speakers : {2, 4, 5, 6, 8})
        for (int i = 0; i < 200; ++i)
        {
            GainMatrix gains;
            // The directions aren't brought to length 1, so the gains must not depend on the
            // length.
            PanToDirection(gains, 1, speakers, {number(random), number(random), number(random)}, 0);
            float power = 0;
            for (int32_t speaker = 0; speaker < speakers; ++speaker)
                power += gains[0][speaker] * gains[0][speaker];
            // Loudness goes with the sum of the squares: two loudspeakers at 0.7071 are as loud as
            // one at 1.
            EXPECT_NEAR(power, 1, 1e-4);
            EXPECT_TRUE(!HasBassSpeaker(speakers) || gains[0][kBassSpeaker] == 0) << "only for what was made for it";
        }
    // Six channels on two loudspeakers: the middle comes from both, what is behind from its side, bass not at all.
    GainMatrix gains;
    PanInPlane(gains, 6, 2, 0);
    EXPECT_NEAR(gains[2][0], gains[2][1], 1e-6);
    // The first index is the channel of the sound, the second the loudspeaker. Channel 4 is behind
    // on the left.
    EXPECT_GT(gains[4][0], 4 * gains[4][1]);
    EXPECT_EQ(gains[3][0], 0);
}

TEST_F(MixTest, ZonesReverberate)
{
    const std::string click = WriteWAV({1, 48000, {1, 0, 0, 0}}, 32);
    Sound* played = Open(click, kCreateSample | k2D);
    Reverb* zone = nullptr;
    ASSERT_EQ(system.CreateReverb(&zone), kOk);
    zone->Set3DAttributes({100, 0, 0}, 10, 20);
    zone->SetProperties({.room = 0, .roomHF = 0, .decayTime = 1, .diffusion = 100, .density = 100});
    const auto getEnergy = [&](const std::vector<float>& mix)
    {
        // The click file has four frames, which are eight samples in stereo. Leaving them out
        // drops the direct sound and counts only the room.
        double energy = 0;
        for (size_t i = 8; i < mix.size(); ++i)
            energy += mix[i] * mix[i];
        return energy;
    };
    double last = 0;
    for (const float x : {130.0F, 115.0F, 100.0F}) // outside, at the border, inside
    {
        SCOPED_TRACE(x);
        system.Set3DListenerAttributes({x, 0, 0}, {}, {0, 0, 1}, {0, 1, 0});
        system.Update();
        Play(*played);
        // About a second of sound, as long as the decay time of the zone.
        const double energy = getEnergy(Render(kRate / kBlock));
        EXPECT_GE(energy, last);
        // At 130 the listener is 30 away from the centre, beyond the zone, and the room has to be
        // exactly silent. At 115 he is between the two distances and hears part of it.
        EXPECT_EQ(energy > 0, x < 120);
        last = energy;
        const double tail = getEnergy(Render(kRate / kBlock));
        // Outside the zone both energies are 0, and 0 is not less than 0. The small lower bound
        // lets that case pass.
        EXPECT_LT(tail, std::max(energy * 1e-4, 1e-12)); // 60 decibels less, and more
        // Empties the room, so that the rest of this click isn't counted for the next place.
        Render(3 * kRate / kBlock);
    }

    ChannelGroup* group = nullptr;
    system.CreateChannelGroup("half as loud", &group);
    DSP* effect = nullptr;
    system.CreateDSPByType(kLowPassUnit, &effect);
    group->AddDSP(*effect);
    // An infinite value that got into the room would stay there and spoil the measurement below,
    // which is made after the effect has gone.
    effect->SetRelativeAudibility(INFINITY); // the room doesn't keep it
    Play(*played)->SetChannelGroup(group);
    Render(3 * kRate / kBlock);
    effect->Release();
    group->SetVolume(0.5F);
    group->GetDSPHead()->SetRelativeAudibility(0.5F); // says the same, as mixers of playables do
    Play(*played)->SetChannelGroup(group);
    // Half the volume is a quarter of the energy. The volume and the audibility of the head name
    // the same half; counted twice, they would leave a sixteenth.
    EXPECT_NEAR(getEnergy(Render(kRate / kBlock)), last / 4, last / 1000);
    group->Release();
    played->Release();
    zone->Release();
}

/// How loud the room is in each loudspeaker, after a click straight ahead.
static std::vector<double> MeasureRoom(int32_t speakerMode)
{
    // The speaker mode is chosen before Init, so each layout gets a system of its own. While
    // capturing, blocks are mixed only when Render asks, which makes the result independent of
    // time.
    System system;
    system.SetOutput(kNoSound);
    system.SetSampleRate(48000);
    system.SetSpeakerMode(speakerMode);
    system.SetDSPBufferSize(256, 4);
    system.Init(8);
    system.StartCapture();
    const std::string click = WriteWAV({1, 48000, {1, 0, 0, 0}}, 32);
    Sound* sound = nullptr;
    system.CreateSound(click.data(), kCreateSample | k3D | kOpenMemoryPoint, {.length = uint32_t(click.size())},
                       &sound);
    DSP* reverb = nullptr;
    system.CreateDSPByType(kReverbUnit, &reverb);
    reverb->SetParameter(0, -10000); // nothing but the room
    system.GetMasterChannelGroup()->AddDSP(*reverb);
    Channel* channel = nullptr;
    // Paused until it has its place, so that the click isn't spent before it is ahead of the
    // listener.
    system.PlaySound(*sound, true, &channel);
    channel->Set3DAttributes({0, 0, 1}, {});
    channel->SetPaused(false);

    const auto speakers = size_t(GetSpeakerCount(speakerMode));
    std::vector<double> energies(speakers);
    std::vector<float> mix(256 * speakers);
    // 200 blocks of 256 frames are 51200 frames, a little over a second at 48000.
    for (int block = 0; block < 200; ++block)
    {
        system.Render(mix.data());
        // Samples of a frame lie side by side, so the remainder tells which loudspeaker one
        // belongs to.
        for (size_t i = 0; i < mix.size(); ++i)
            energies[i % speakers] += mix[i] * mix[i];
    }
    reverb->Release();
    sound->Release();
    return energies;
}

TEST(SurroundTest, RoomsAreAsLoudWithAnyNumberOfLoudspeakers)
{
    const auto sum = [](const std::vector<double>& energies)
    { return std::accumulate(energies.begin(), energies.end(), 0.0); };
    const double stereo = sum(MeasureRoom(kStereo));
    EXPECT_GT(stereo, 0);
    for (const int32_t mode : {kQuad, kSurround, k5Point1, k7Point1})
    {
        const std::vector<double> energies = MeasureRoom(mode);
        // In decibels, against stereo: 3.1 either way allows from about half to twice the energy.
        EXPECT_NEAR(10 * std::log10(sum(energies) / stereo), 0, 3.1) << mode;
        // With 5.1 and 7.1, number 3 is the bass and has to be silent. With fewer loudspeakers it
        // is an ordinary one, and has to sound.
        EXPECT_EQ(energies[3] == 0, mode >= k5Point1) << "the bass has no room";
    }
}

// --- Effects ---

TEST_F(MixTest, HasEffects)
{
    // Sends a tone through one effect and returns how much of it is left: 1 is unchanged, 0 is
    // nothing.
    const auto measure = [&](int32_t type, std::vector<std::pair<int32_t, float>> values, float hertz)
    {
        const std::string file = WriteWAV(MakeTone(hertz, kRate, 2), 32);
        Sound* played = Open(file, kCreateSample | k2D);
        DSP* effect = nullptr;
        EXPECT_EQ(system.CreateDSPByType(type, &effect), kOk);
        for (const auto& [index, value] : values)
            EXPECT_EQ(effect->SetParameter(index, value), kOk);
        system.GetMasterChannelGroup()->AddDSP(*effect);
        Play(*played);
        // Lets the effect settle. The tone isn't looped, so these 40 blocks and the 75 measured
        // ones have to fit into its kRate frames.
        Render(40);
        const float level = MeasureTone(Render(75), 2, 0, hertz, kRate) / 0.5F; // whole waves
        played->Release();
        effect->Release();
        Render(1); // it fades
        return level;
    };
    EXPECT_NEAR(measure(kLowPassUnit, {{0, 1000}}, 200), 1, 0.02);
    // At its cutoff frequency such a filter leaves half the power, which is the root of one half
    // in level.
    EXPECT_NEAR(measure(kLowPassUnit, {{0, 1000}}, 1000), std::sqrt(0.5F), 0.02);
    EXPECT_LT(measure(kLowPassUnit, {{0, 1000}}, 5000), 0.05F);
    // More resonance lifts the tones around the cutoff: what was 0.7 a moment ago is now above 3.
    EXPECT_GT(measure(kLowPassUnit, {{0, 1000}, {1, 5}}, 1000), 3);
    EXPECT_NEAR(measure(kHighPassUnit, {{0, 1000}}, 5000), 1, 0.02);
    EXPECT_LT(measure(kHighPassUnit, {{0, 1000}}, 200), 0.05F);
    EXPECT_GT(measure(kDistortionUnit, {{0, 0.8F}}, 500), 1.5F);
    // With nothing but the dry part turned up, the effect has to be transparent. The same goes for
    // the reverb below with its room turned down.
    EXPECT_NEAR(measure(kChorusUnit, {{0, 1}, {1, 0}, {2, 0}, {3, 0}}, 500), 1, 0.001);
    EXPECT_NEAR(measure(kReverbUnit, {{1, -10000}}, 500), 1, 0.001);

    DSP* effect = nullptr;
    EXPECT_EQ(system.CreateDSPByType(99, &effect), kUnsupported);
    system.CreateDSPByType(kEchoUnit, &effect);
    EXPECT_EQ(effect->SetParameter(0, NAN), kInvalidNumber);
    // The echo's last parameter is number 4, used below, so 5 is the first that doesn't exist.
    EXPECT_EQ(effect->SetParameter(5, 1), kInvalidParameter);
    effect->SetParameter(0, 1);
    float value = 0;
    EXPECT_EQ(effect->GetParameter(0, &value), kOk);
    EXPECT_EQ(value, 10); // the nearest that it can
    effect->SetParameter(1, 0.5F);
    effect->SetParameter(4, 0.8F);
    system.GetMasterChannelGroup()->AddDSP(*effect);
    const std::string click = WriteWAV({2, 48000, {1, 1, 0, 0}}, 32);
    Sound* played = Open(click, kCreateSample | k2D);
    Play(*played);
    const std::vector<float> mix = Render(5);
    // 10 milliseconds are 480 frames at 48000. The first echo is 0.8, the second 0.8 * 0.5 = 0.4
    // at frame 960. A third one would come at 1440, after the five blocks.
    for (size_t frame = 0; frame < 5 * kBlock; ++frame)
        ASSERT_FLOAT_EQ(mix[2 * frame], frame == 0 ? 1 : frame == 480 ? 0.8F : frame == 960 ? 0.4F : 0) << frame;
    played->Release();
    effect->Release();
}

/// Such samples may come from a damaged file, or from a script that divides by zero.
TEST_F(MixTest, EffectsForgetWhatIsNoSound)
{
    DSP *broken = nullptr, *echo = nullptr;
    system.CreateDSP({.name = "broken",
                      .read =
                          [](DSPState&, float* in, float* out, uint32_t, int32_t, int32_t)
                      {
                          // Puts a NaN into the first sample of a block, as a faulty unit could.
                          // The echo behind it must not keep it.
                          out[0] = NAN;
                          out[1] = in[1];
                          return kOk;
                      }},
                     &broken);
    system.CreateDSPByType(kEchoUnit, &echo);
    echo->SetParameter(0, 10);
    for (DSP* unit : {broken, echo})
        system.GetMasterChannelGroup()->AddDSP(*unit);
    // The left side gets NaN and an infinity. The right side gets finite values near the limit of
    // a float, about 3.4e38, which overflow as soon as something is added or amplified.
    const std::string noise = WriteWAV({2, 48000, {NAN, 3e38F, -INFINITY, -3e38F}}, 32);
    Sound* played = Open(noise, kCreateSample | k2D);
    Play(*played);
    Render(1);
    // The second time the noise reaches the echo without the broken unit before it, so both
    // sources of bad samples are tried.
    broken->Release();
    Play(*played);
    PlayLevel();
    Render(40);
    // An echo feeds on its own output, so one NaN inside would come round again for ever. The
    // sound settles at 1.5: its own 0.5, and echoes of 0.5, 0.25, 0.125 and so on, which add up to
    // 1.
    for (const float sample : Render(2)) // as long as the echo
        ASSERT_NEAR(sample, 1.5F, 0.01F);
    played->Release();
    echo->Release();
}

// --- Outputs ---

TEST(OutputTest, KeepsTimeWithoutADevice)
{
    using Clock = std::chrono::steady_clock;
    const auto getSecondsSince = [](Clock::time_point time)
    { return std::chrono::duration<double>(Clock::now() - time).count(); };
    constexpr double kFewBlocks = 0.1; // seconds
    System system;
    system.SetOutput(kNoSound);
    EXPECT_EQ(system.GetNumDrivers(), 1);
    double before = 0; // it goes on where it stood
    // The second rate is half the first. The count of the clock has to be converted at Init: 48000
    // ticks at 48000 become 24000 at 24000, which is the same second.
    for (const int32_t rate : {48000, 24000})
    {
        SCOPED_TRACE(rate);
        system.SetSampleRate(rate);
        // Taken before Init, so the time that Init needs can't make the clock look ahead.
        const Clock::time_point begin = Clock::now();
        ASSERT_EQ(system.Init(8), kOk);
        const auto getTime = [&] { return double(system.GetDSPClock()) / rate; };
        EXPECT_GE(getTime(), before - 0.001);

        // It is never ahead, and as fast as time goes once nothing holds it up.
        double played, seconds;
        // A busy machine can hold the mixer up for a while, so spans of 400 milliseconds are tried
        // until one runs at full speed.
        do
        {
            const Clock::time_point start = Clock::now();
            // The start is stored as a negative number, and adding the end below turns it into the
            // time played.
            played = -getTime();
            std::this_thread::sleep_for(std::chrono::milliseconds(400));
            const double time = getTime();
            played += time;
            seconds = getSecondsSince(start);
            EXPECT_LE(time, before + getSecondsSince(begin) + kFewBlocks);
        } while (played < seconds - kFewBlocks);
        system.Close();
        // The clock can still be read after Close. It is kept in seconds, as the next round counts
        // at another rate.
        before = getTime();
    }
}

TEST(OutputTest, PlaysOnADevice)
{
    const TemporaryFolder folder;
    // Built before the system, which lives in the inner block. By the time the recording is read,
    // the system has gone and writes no more.
    const SoundDeviceRecorder device(folder / "output.raw");
    {
        System system;
        system.SetOutput(kAutomaticOutput);
        ASSERT_EQ(system.GetNumDrivers(), 1);
        system.SetSampleRate(48000);
        ASSERT_EQ(system.Init(8), kOk);
        const std::string file = WriteWAV(MakeTone(440, 9600, 2), 32);
        Sound* sound = nullptr;
        system.CreateSound(file.data(), kOpenMemoryPoint | kCreateSample | k2D, {.length = uint32_t(file.size())},
                           &sound);
        Channel* channel = nullptr;
        system.PlaySound(*sound, false, &channel);
        while (channel->IsPlaying())
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        const uint64_t later = system.GetDSPClock() + 9600; // then the device has it all
        while (system.GetDSPClock() < later)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        sound->Release();
    }
    std::vector<float> tone = device.ReadFromFirstSound();
    // Up to one frame may be missing: a sine begins at 0, which can't be told from the silence
    // before it.
    ASSERT_GT(tone.size(), 9600u * 2 - 2);
    // Cuts off whatever follows the tone. The 9600 frames hold 88 waves of 440 hertz, and 9598 are
    // near enough to that for the measurement.
    tone.resize(9598 * 2);
    EXPECT_NEAR(MeasureTone(tone, 2, 0, 440, 48000), 0.5F, 0.005);
}

/// The device is lost when the machine's sound server starts anew.
TEST(OutputTest, GoesOnWhenTheDeviceIsBack)
{
    const TemporaryFolder folder;
    const std::string output = folder / "output.raw";
    const SoundDeviceRecorder device(output);
    // Writing to a pipe that nobody reads raises this signal, which would end the whole test
    // program.
    std::signal(SIGPIPE, SIG_IGN);
    mkfifo(output.c_str(), 0600);
    // Opened for reading and writing, the pipe has a reader at once, and the call doesn't wait for
    // a writer.
    const int listener = open(output.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
    System system;
    system.SetOutput(kAutomaticOutput);
    ASSERT_EQ(system.GetNumDrivers(), 1);
    system.SetSampleRate(48000);
    ASSERT_EQ(system.Init(8), kOk);
    const std::string file = WriteWAV(MakeTone(440, 48000), 32);
    Sound* sound = nullptr;
    system.CreateSound(file.data(), kOpenMemoryPoint | kCreateSample | k2D | kLoopNormal,
                       {.length = uint32_t(file.size())}, &sound);
    Channel* channel = nullptr;
    system.PlaySound(*sound, false, &channel);

    // The device is lost, and can't be opened for a while.
    std::filesystem::remove(output);
    // A directory can't be opened for writing, so every attempt to open the device fails while it
    // is there. It has to be in place before the pipe loses its reader.
    std::filesystem::create_directory(output);
    // The last reader goes, and the next write to the pipe fails. To the system this is a lost
    // device.
    close(listener);
    const auto waitUntil = [](auto condition)
    {
        // The limit keeps a failure from hanging the test. It returns in either case, so the
        // condition is checked again after each call.
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        while (!condition() && std::chrono::steady_clock::now() < end)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    };
    // One second at 48000. The clock has to go on without any device.
    const uint64_t later = system.GetDSPClock() + 48000;
    waitUntil([&] { return system.GetDSPClock() > later; });
    EXPECT_GT(system.GetDSPClock(), later) << "time stands still";
    // The path is free again, and the output can be made as an ordinary file.
    std::filesystem::remove(output);
    // The first round waits for the system to find the device by itself. The second one follows a
    // SetDriver that was called while the device couldn't be opened.
    for (const bool isChosenAnew : {false, true})
    {
        SCOPED_TRACE(isChosenAnew);
        waitUntil([&] { return device.ReadFromFirstSound().size() > 9600; });
        EXPECT_GT(device.ReadFromFirstSound().size(), 9600);
        EXPECT_TRUE(channel->IsPlaying());
        std::filesystem::remove(output);
        std::filesystem::create_directory(output);
        // The first driver may be chosen even now: it gives kOk, and plays once the directory
        // below is gone.
        EXPECT_EQ(system.SetDriver(0), kOk);
        std::filesystem::remove(output);
    }
    sound->Release();
}

/// While it mixes, everything changes.
TEST(OutputTest, LeavesNothingBehind)
{
    System system;
    system.SetOutput(kNoSound);
    // Short blocks make the mixer thread run often, so that it meets the changes below at many
    // different points.
    system.SetDSPBufferSize(64, 2);
    system.SetSampleRate(48000);
    system.SetSoftwareChannels(5);
    // Twenty channels with five heard: both virtual channels and a lack of free ones can come up.
    ASSERT_EQ(system.Init(20), kOk);
    const std::string wav = WriteWAV(MakeTone(440, 3000, 2)), ogg = WriteSoundFile(MakeTone(440, 30000), "ogg");
    // A fixed seed gives the same numbers on each run, though the timing between the threads still
    // varies.
    std::mt19937 random(3);
    std::vector<Sound*> sounds;
    std::vector<ChannelGroup*> groups;
    std::vector<DSP*> units;
    // Releases one object, chosen at random, from any of the three lists, whatever it is being
    // used for at that moment. An empty list is left alone, since a remainder by 0 is undefined.
    const auto releaseOne = [&](auto& objects)
    {
        if (objects.empty())
            return;
        const size_t index = random() % objects.size();
        objects[index]->Release();
        objects.erase(objects.begin() + ptrdiff_t(index));
    };
    for (int step = 0; step < 3000; ++step)
    {
        Channel* channel = nullptr;
        switch (random() % 12)
        {
        case 0:
        {
            constexpr uint32_t kModes[] = {kCreateSample, kCreateCompressedSample, kCreateStream};
            const std::string& file = random() % 2 ? wav : ogg;
            Sound* sound = nullptr;
            system.CreateSound(file.data(),
                               kOpenMemoryPoint | kModes[random() % 3] | (random() % 2 ? kNonBlocking : Mode(0)) |
                                   (random() % 2 ? kLoopNormal : kLoopOff) | (random() % 2 ? k2D : k3D),
                               {.length = uint32_t(file.size()), .suggestedType = kBank}, &sound);
            sounds.push_back(sound);
            break;
        }
        case 1:
            // The new element is null until the call fills it in through its address. The limit
            // keeps the list short, so that groups and units are used again and again.
            if (groups.size() < 6)
                system.CreateChannelGroup("group", &groups.emplace_back());
            break;
        case 2:
            if (units.size() < 6)
                system.CreateDSPByType(std::vector{1, 3, 5, 6, 8, 12, 17}[random() % 7], &units.emplace_back());
            break;
        case 3:
            releaseOne(sounds);
            break;
        case 4:
            releaseOne(groups);
            break;
        case 5:
            releaseOne(units);
            break;
        case 6:
            // Both may be the same group, or the move may close a ring. Results are ignored here:
            // a refusal is as welcome as a success.
            if (!groups.empty())
                groups[random() % groups.size()]->AddGroup(*groups[random() % groups.size()]);
            break;
        case 7:
            if (!groups.empty() && !units.empty())
                groups[random() % groups.size()]->AddDSP(*units[random() % units.size()]);
            break;
        case 8:
            system.Update();
            break;
        // Three of the twelve numbers end up here, so playing is the most frequent step.
        default:
            if (!sounds.empty())
                system.PlaySound(*sounds[random() % sounds.size()], false, &channel);
            // The channel is still null if nothing was played, for instance because none was free.
            if (channel && !groups.empty())
                channel->SetChannelGroup(groups[random() % groups.size()]);
            // From -50000 to 149999: backwards, standing still and far above the usual speed.
            if (channel)
                channel->SetFrequency(float(random() % 200000) - 50000);
        }
    }
    for (auto* sound : sounds)
        sound->Release();
    for (auto* group : groups)
        group->Release();
    for (auto* unit : units)
        unit->Release();
    // The count covers sounds, groups, units and reverbs, so any that is kept alive by another one
    // would show here.
    EXPECT_EQ(system.GetNumObjects(), 0);
}
