/*
 * Tells random stories about sources and checks that their outcome is the one a simpler account
 * predicts. The first test changes settings and lets events happen, then compares each source by
 * ear with its copy and with a fresh one given the same settings. The second plays one story
 * twice, with and without moves of the world's origin, and compares the mixes. The third keeps a
 * small model of the play position beside the source and compares the two after the steps. The
 * stories share one world, so each has to clear away its sources and put back what it moved.
 */
#include "Modules/Audio/Clip/AudioClip.h"
#include "Modules/Audio/Effects/AudioLowPassFilter.h"
#include "Modules/Audio/Tests/AudioSystem.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Player/TimeManager.h"
#include "Tests/Support/ToldStory.h"

#include <array>
#include <cmath>

namespace
{
// The first tone and the first pitch must match what MakeSource gives, because Listen reads a
// setting that was never chosen (-1) as choice 0.
constexpr float kTones[] = {1000, 3000, 2000};
constexpr float kPitches[] = {1, 0.5F, 2, 1.5F};

/// Tones without end, some of them far away, for ears that damp what is low.
struct SourceStoriesTest : testing::Test, AudioSystem
{
    SourceStoriesTest()
    {
        AddComponentByName(listener.GetGameObject(), "AudioHighPassFilter");
        for (int i = 0; i < 3; ++i)
            clips[i] = &MakeClip(kTones[i], kRate, i == 1 ? kCompressedInMemory : kDecompressOnLoad);
        // One block long, so a shot is over long before Listen begins to measure.
        shot = &MakeClip(5000, kBlock);
        // Not 1, so that a source which ignores the listener's volume sounds different from one
        // that obeys it. The event "all is silent" puts back this same value.
        manager.SetListenerVolume(0.5F);
    }

    // The common starting point: a source under test and the fresh one it is compared with both
    // begin here, so a default changed here changes for both. The low-pass filter has to be among
    // the components, as GetFilter dereferences it unchecked.
    AudioSource& MakeSource()
    {
        AudioSource& source = AddSource({"Transform", "AudioSource", "AudioLowPassFilter"});
        source.SetClip(clips[0]);
        source.SetLoop(true);
        source.SetSpatialBlend(1);
        source.GetTransform().SetPosition({2, 0, 1});
        return source;
    }

    AudioClip* clips[3];
    AudioClip* shot;
    // These are made before the constructor's body runs, but after the AudioSystem base, on which
    // MakeClip depends. Their lengths differ, 9000 and 24000 frames, so a change of clip also
    // moves the end that Watched reckons with.
    AudioClip* const shortClips[2] = {&MakeClip(1100, 9000), &MakeClip(1200, 24000, kCompressedInMemory)};
};
using World = SourceStoriesTest;

AudioLowPassFilter& GetFilter(AudioSource& source)
{
    return *source.GetGameObject().GetComponent<AudioLowPassFilter>();
}

// The curve runs from the first value at 0 to the second at 1.
AnimationCurve MakeSlope(float near, float far)
{
    AnimationCurve curve;
    curve.AddKeyWithTangents(0, near);
    curve.AddKeyWithTangents(1, far);
    return curve;
}

struct Setting
{
    const char* name;
    // The choice is from 0 to 3. FindDifference applies only the last choice of each setting, and
    // in the order of the table, so a setter has to replace what its earlier choices left: a plain
    // spatial blend, for example, must override the curve set by choice 3.
    void (*set)(AudioSource& source, const World& world, int choice);
};
// Clip and pitch must stay the first two entries, because Listen takes choices 0 and 1 for them to
// find the tone. The size of Choices follows the table, so a new setting needs no other change.
const Setting kSettings[] = {
    {"clip", [](AudioSource& source, const World& world, int choice) { source.SetClip(world.clips[choice % 3]); }},
    {"pitch", [](AudioSource& source, const World&, int choice) { source.SetPitch(kPitches[choice]); }},
    {"volume", [](AudioSource& source, const World&, int choice) { source.SetVolume(1 - 0.3F * float(choice)); }},
    {"mute", [](AudioSource& source, const World&, int choice) { source.SetMute(choice == 3); }},
    {"pan", [](AudioSource& source, const World&, int choice) { source.SetStereoPan(float(choice) / 2 - 1); }},
    {"spatial blend",
     [](AudioSource& source, const World&, int choice)
     {
         // Choices 0 to 2 give 0, 0.5 and 1; the last one sets a curve instead of a single value.
         if (choice < 3)
             return source.SetSpatialBlend(float(choice) / 2);
         source.SetCustomCurve(AudioSource::kSpatialBlendCurve, MakeSlope(0.2F, 1));
     }},
    {"spread",
     [](AudioSource& source, const World&, int choice)
     {
         // Choices 0 to 2 give 0, 90 and 180 degrees.
         if (choice < 3)
             return source.SetSpread(90 * float(choice));
         source.SetCustomCurve(AudioSource::kSpreadCurve, MakeSlope(0.5F, 0));
     }},
    {"doppler effect", [](AudioSource& source, const World&, int choice) { source.SetDopplerLevel(float(choice)); }},
    {"priority", [](AudioSource& source, const World&, int choice) { source.SetPriority(choice * 80); }},
    {"reverberation",
     [](AudioSource& source, const World&, int choice) { source.SetReverbZoneMix(float(choice) / 3); }},
    {"bypass reverb zones",
     [](AudioSource& source, const World&, int choice) { source.SetBypassReverbZones(choice % 2); }},
    {"ignore listener pause",
     [](AudioSource& source, const World&, int choice) { source.SetIgnoreListenerPause(choice % 2); }},
    {"place",
     [](AudioSource& source, const World&, int choice)
     {
         // With the ears at the origin these lie about 2, 3.2, 5.1 and 12.7 away. The last is
         // beyond the smallest maximum distance that can be chosen, 8, but within the next, 18.
         const Vector3f kPlaces[] = {{0, 0, 2}, {-3, 0, 1}, {5, 1, 0}, {0, -9, 9}};
         source.GetTransform().SetPosition(kPlaces[choice]);
     }},
    {"minimum distance",
     [](AudioSource& source, const World&, int choice) { source.SetMinDistance(0.5F * float(choice)); }},
    {"maximum distance",
     [](AudioSource& source, const World&, int choice) { source.SetMaxDistance(8 + 10 * float(choice)); }},
    {"rolloff", [](AudioSource& source, const World&, int choice) { source.SetRolloffMode(choice % 3); }},
    {"bypass effects", [](AudioSource& source, const World&, int choice) { source.SetBypassEffects(choice % 2); }},
    {"bypass listener effects",
     [](AudioSource& source, const World&, int choice) { source.SetBypassListenerEffects(choice % 2); }},
    {"ignore listener volume",
     [](AudioSource& source, const World&, int choice) { source.SetIgnoreListenerVolume(choice % 2); }},
    {"curve of its loudness", [](AudioSource& source, const World&, int choice)
     { source.SetCustomCurve(AudioSource::kRolloffCurve, MakeSlope(1, 0.3F * float(choice))); }},
    {"filter", [](AudioSource& source, const World&, int choice) { GetFilter(source).SetEnabled(choice % 2); }},
    {"cutoff",
     [](AudioSource& source, const World&, int choice)
     {
         // Gives 400, 1600 and 2800 Hz, so the tones of the clips fall on both sides of the
         // cutoff.
         if (choice < 3)
             return GetFilter(source).SetCutoffFrequency(400 * float(1 + 3 * choice));
         GetFilter(source).SetCustomLowpassLevelCurve(MakeSlope(0.5F, 0.01F));
     }},
};
using Choices = std::array<int, std::size(kSettings)>; // -1: as it was made

/// Something that leaves no trace once the source plays again.
struct Event
{
    const char* name;
    // Gets the whole world, since an event may touch the manager, the ears or other sources as
    // well as this source.
    void (*happen)(AudioSource& source, World& world);
};
// Events aren't recorded in Choices, so one that touches a setting, a place or a volume has to put
// it back. The state of playing may stay changed, because Listen starts the source anew.
const Event kEvents[] = {
    {"time passes", [](AudioSource&, World& world) { world.PlayFrames(3); }},
    {"plays", [](AudioSource& source, World&) { source.Play(); }},
    {"plays later", [](AudioSource& source, World&) { source.Play(-0.02); }},
    {"is to end soon",
     [](AudioSource& source, World& world) { source.SetScheduledEndTime(world.manager.GetDSPTime() + 0.05); }},
    {"is to begin soon",
     [](AudioSource& source, World& world) { source.SetScheduledStartTime(world.manager.GetDSPTime() + 0.05); }},
    {"stops", [](AudioSource& source, World&) { source.Stop(); }},
    {"pauses", [](AudioSource& source, World&) { source.Pause(); }},
    {"goes on", [](AudioSource& source, World&) { source.UnPause(); }},
    {"is put elsewhere", [](AudioSource& source, World&) { source.SetTime(0.3F); }},
    {"plays a shot", [](AudioSource& source, World& world) { source.PlayOneShot(*world.shot, 1); }},
    {"is off and on",
     [](AudioSource& source, World& world)
     {
         // The frame in between lets the output notice the change; without it, off and on would
         // fall into the same frame.
         source.SetEnabled(false);
         world.PlayFrames(1);
         source.SetEnabled(true);
     }},
    {"its object is off and on",
     [](AudioSource& source, World& world)
     {
         source.GetGameObject().SetActive(false);
         world.PlayFrames(1);
         source.GetGameObject().SetActive(true);
     }},
    {"is asked",
     [](AudioSource& source, World&)
     {
         // What is read is thrown away: asking must not disturb the sound. The length of 256 is a
         // power of two, as the spectrum needs.
         float samples[256];
         source.GetOutputData(samples, 256, 0);
         source.GetSpectrumData(samples, 256, 1, 0);
         source.GetTime();
         source.IsVirtual();
     }},
    {"is copied", [](AudioSource& source, World&) { DestroyObjectImmediate(CloneObject(source.GetGameObject())); }},
    {"its clip is unloaded",
     [](AudioSource& source, World&)
     {
         // The clip may be shared with the other source of the story, which then loses its data as
         // well. A later Play has to work all the same.
         source.Stop();
         source.GetClip()->UnloadAudioData();
     }},
    {"all pause",
     [](AudioSource&, World& world)
     {
         world.manager.SetListenerPause(true);
         world.PlayFrames(2);
         world.manager.SetListenerPause(false);
     }},
    {"all is silent",
     [](AudioSource&, World& world)
     {
         world.manager.SetListenerVolume(0);
         world.PlayFrames(2);
         world.manager.SetListenerVolume(0.5F);
     }},
    {"it passes a cave",
     [](AudioSource&, World& world)
     {
         GameObject& cave = *CreateActiveGameObjectWithComponents("cave", {"Transform", "AudioReverbZone"});
         world.PlayFrames(3);
         DestroyObjectImmediate(&cave);
     }},
    {"it is distorted",
     [](AudioSource& source, World& world)
     {
         // Comes on top of the low-pass filter that the source already has, so the chain of
         // effects grows and shrinks again while it may be playing.
         Component* const filter = AddComponentByName(source.GetGameObject(), "AudioDistortionFilter");
         world.PlayFrames(2);
         DestroyObjectImmediate(filter);
     }},
    {"the ears are off and on",
     [](AudioSource&, World& world)
     {
         world.listener.SetEnabled(false);
         world.PlayFrames(1);
         world.listener.SetEnabled(true);
     }},
    {"it flies by",
     [](AudioSource& source, World& world)
     {
         Transform& transform = source.GetTransform();
         // The place is one of the settings, so it is remembered here and restored after the
         // flight through x = -4, 0 and 4.
         const Vector3f place = transform.GetPosition();
         for (int i = 0; i < 3; ++i)
         {
             transform.SetPosition({float(i) * 4 - 4, 0, 1});
             world.PlayFrames(1);
         }
         transform.SetPosition(place);
     }},
    {"the ears are elsewhere",
     [](AudioSource&, World& world)
     {
         world.listener.GetTransform().SetPosition({9, 0, 0});
         world.PlayFrames(2);
         // The origin is where the ears are taken to be at the start of each story and comparison.
         world.listener.GetTransform().SetPosition(Vector3f::kZero);
     }},
    {"a crowd is louder",
     [](AudioSource&, World& world)
     {
         std::vector<AudioSource*> crowd;
         for (int i = 0; i < 40; ++i)
         {
             crowd.push_back(&world.MakeSource());
             // Priority 0 is the most important, so forty such sources can push the one under test
             // out of the voices that are really mixed. It has to come back unharmed when they are
             // gone.
             crowd.back()->SetPriority(0);
             crowd.back()->Play();
         }
         world.PlayFrames(2);
         for (AudioSource* each : crowd)
             DestroyObjectImmediate(&each->GetGameObject());
     }},
    {"the device changes",
     [](AudioSource&, World& world)
     {
         world.manager.ResetSoundSystem();
         world.manager.GetRenderer().Start();
     }},
};

/// How loud it is in both ears, at its own tone and as a whole.
std::array<float, 4> Listen(World& world, AudioSource& source, const Choices& choices)
{
    // Needs silence around it, as the whole mix is measured. That is why the source is stopped at
    // the end and given 12 frames to fade before the next one is heard.
    source.Play();
    world.PlayFrames(12); // all that fades has had its time
    const std::vector<float> mix = world.PlayFrames(10);
    // Pitch scales the tone: clip 1 at pitch choice 2 is looked for at 3000 * 2 = 6000 Hz. A
    // choice of -1 becomes 0, the clip and pitch of MakeSource.
    const float tone = kTones[std::max(choices[0], 0) % 3] * kPitches[std::max(choices[1], 0)];
    const auto [left, right] = World::MeasureStereo(mix, tone);
    float sums[2] = {};
    // The mix alternates left and right, so even indices belong to the left ear.
    for (size_t i = 0; i < mix.size(); ++i)
        sums[i % 2] += mix[i] * mix[i];
    source.Stop();
    world.PlayFrames(12);
    // Twice the mean square, under the root, is the amplitude of a sine: 0.5 has a mean square of
    // 0.125, doubled 0.25, and the root is 0.5 again. These two also catch sound at other pitches
    // than the expected tone.
    return {left, right, std::sqrt(2 * sums[0] / float(mix.size() / 2)),
            std::sqrt(2 * sums[1] / float(mix.size() / 2))};
}

std::string Compare(const char* what, const std::array<float, 4>& heard, const std::array<float, 4>& wanted)
{
    // Only the first difference is told. The order is that of Listen: left and right for the tone,
    // then left and right for the whole, so index 1 reads "on the right, its tone alone".
    for (size_t i = 0; i < heard.size(); ++i)
        if (std::abs(heard[i] - wanted[i]) > 0.002F)
            return std::string(what) + ": " + std::to_string(heard[i]) + " in place of " + std::to_string(wanted[i]) +
                   (i % 2 ? " on the right" : " on the left") + (i < 2 ? ", its tone alone" : "");
    return "";
}

/// Compares a source with its copy, and with one that is made with the same settings.
std::string FindDifference(World& world, AudioSource& source, const Choices& choices)
{
    // Copied before anything is listened to, so the copy takes over the state in which the story
    // left the source.
    GameObject& copied = *CloneObject(source.GetGameObject());
    AudioSource& copy = *copied.GetComponent<AudioSource>();
    // The copy may have begun to play by itself, which would be heard while the others are
    // measured.
    copy.Stop();
    copy.SetIgnoreListenerVolume(source.GetIgnoreListenerVolume()); // which isn't stored

    AudioSource& fresh = world.MakeSource();
    // Settings that the story never touched stay as MakeSource made them.
    for (size_t i = 0; i < choices.size(); ++i)
        if (choices[i] >= 0)
            kSettings[i].set(fresh, world, choices[i]);

    // The fresh source sets the standard for both comparisons. The copy is listened to only if the
    // source itself sounds right.
    const auto wanted = Listen(world, fresh, choices);
    std::string difference = Compare("changed", Listen(world, source, choices), wanted);
    if (difference.empty())
        difference = Compare("copied", Listen(world, copy, choices), wanted);
    for (AudioSource* each : {&copy, &fresh})
        DestroyObjectImmediate(&each->GetGameObject());
    return difference;
}

TEST_F(SourceStoriesTest, SoundAsThoseMadeAnew)
{
    TellStories({.count = 30, .length = 20},
                [&](ToldStory& story) -> std::string
                {
                    // Two sources share the world, so that what happens to one may also upset the
                    // other.
                    AudioSource* const sources[] = {&MakeSource(), &MakeSource()};
                    Choices choices[2];
                    for (Choices& each : choices)
                        each.fill(-1);
                    while (story.NextStep())
                    {
                        const int who = story.Pick(2);
                        if (story.Toss())
                        {
                            const auto& event = story.Pick(kEvents);
                            story.Tell("%d: %s", who, event.name);
                            event.happen(*sources[who], *this);
                            // An event leaves the choices as they are, for it should make no
                            // lasting difference.
                            continue;
                        }
                        const int i = story.Pick(int(std::size(kSettings)));
                        // The choice is stored as it is made, so a later one for the same setting
                        // replaces it.
                        const int choice = choices[who][size_t(i)] = story.Pick(4);
                        story.Tell("%d: %s %d", who, kSettings[i].name, choice);
                        kSettings[i].set(*sources[who], *this, choice);
                    }
                    for (AudioSource* source : sources)
                        source->Stop();
                    // Both sources fade out before the comparison, or their rest would be measured
                    // with the first one heard.
                    PlayFrames(12);
                    std::string difference;
                    for (int who = 0; who < 2 && difference.empty(); ++who)
                        difference = FindDifference(*this, *sources[who], choices[who]);
                    for (AudioSource* source : sources)
                        DestroyObjectImmediate(&source->GetGameObject());
                    // What the events log is dropped, so that it doesn't pile up from story to
                    // story; only the sound is judged.
                    log.TakeText();
                    return difference;
                });
}

// --- On its way ---

/// Somebody plays while he and the ears move about; the world's origin may move with them at times.
std::vector<float> ListenOnTheWay(World& world, ToldStory& story, bool originMoves)
{
    AudioSource& source = world.MakeSource();
    source.SetRolloffMode(-1); // always as loud
    source.Play();
    Transform* const travellers[] = {source.GetGameObject().GetTransform(),
                                     world.listener.GetGameObject().GetTransform()};
    Vector3f speeds[2] = {}, origin;
    std::vector<float> mix;
    while (story.NextStep())
    {
        // The picks don't depend on originMoves, so both runs draw the same journey from the same
        // steps. Speeds are from -0.2 to 0.2 a frame on each axis, and the origin is at 0, 1024 or
        // 2048.
        const int who = story.Pick(2);
        const Vector3f speed = Vector3f(float(story.Pick(5)) - 2, 0, float(story.Pick(5)) - 2) * 0.1F;
        const Vector3f next(float(story.Pick(3)) * 1024, 0, 0);
        const int frames = 2 + story.Pick(6);
        story.Tell("%s by %g %g a frame, for %d frames; the origin is at %g", who ? "the ears go" : "he goes", speed.x,
                   speed.z, frames, next.x);
        for (int frame = 0; frame < frames; ++frame)
        {
            // Game time moves on by 0.01 s for each frame, and the fixed steps that fall due are
            // made before anybody moves.
            GetTimeManager().Update(GetTimeManager().GetCurTime() + 0.01);
            while (GetTimeManager().StepFixedTime())
                world.manager.FixedUpdate();
            // When the origin goes from 0 to 1024, both travellers are moved by -1024, once, in
            // the first frame of the step. Their distance from each other stays the same, so
            // nothing should be heard of it.
            const Vector3f jump = originMoves && frame == 0 ? origin - next : Vector3f::kZero;
            for (int i = 0; i < 2; ++i)
                travellers[i]->SetPosition(travellers[i]->GetPosition() + speeds[i] + jump);
            const std::vector<float> heard = world.PlayFrames(1);
            mix.insert(mix.end(), heard.begin(), heard.end());
            speeds[who] = speed; // whoever jumps keeps the speed that he had
        }
        origin = next;
    }
    DestroyObjectImmediate(&source.GetGameObject());
    // The second run has to begin where the first did, and in silence.
    travellers[1]->SetPosition(Vector3f::kZero);
    world.PlayFrames(12);
    return mix;
}

TEST_F(SourceStoriesTest, TheWorldMovesUnheard)
{
    TellStories({.count = 40, .length = 10},
                [&](const Story& steps) -> std::string
                {
                    // Two tellings of the same steps make the same picks, so both mixes also have
                    // the same length and can be compared sample by sample.
                    ToldStory story(steps), again(steps);
                    const std::vector<float> expected = ListenOnTheWay(*this, story, false);
                    const std::vector<float> heard = ListenOnTheWay(*this, again, true);
                    float difference = 0;
                    for (size_t i = 0; i < heard.size(); ++i)
                        difference = std::max(difference, std::abs(heard[i] - expected[i]));
                    // Some difference is allowed, because positions are rounded: beyond 1024 a
                    // float moves in steps of about 0.0001.
                    return difference < 0.05F ? "" : story.GetText() + "differs by " + std::to_string(difference);
                });
}

// --- Where it is in its clip ---

/// A source, and what a listener with a watch and the scripts' notes would say of it.
struct Watched
{
    AudioSource& source;
    // Zero until SetClip is called, which must happen before time passes: wrapping a loop by a
    // length of 0 gives no number.
    double length = 0; // of the clip, in frames
    double place = 0;  // there
    // Survives stops and new starts, unlike the place, which moves on with time.
    double wanted = 0; // for the next start
    double pitch = 1;
    bool loops = false;
    bool plays = false; // or is paused
    bool isPaused = false;
    double delay = 0;   // until it begins, in frames
    bool isNew = false; // no time has passed since it was told to play

    void Play(double framesLater = 0)
    {
        // A negative argument is a delay, in seconds.
        source.Play(-framesLater / AudioOutput::kRate);
        HasBegun(framesLater);
    }
    void SwitchOffAndOn(bool playsOnAwake)
    {
        source.SetPlayOnAwake(playsOnAwake);
        source.SetEnabled(false);
        source.SetEnabled(true);
        // Switching off ends the playing, even if it was paused. Only a source that plays on awake
        // begins again, from the wanted place.
        plays = false;
        if (playsOnAwake)
            HasBegun(0);
    }
    void HasBegun(double framesLater)
    {
        // Only a source that was paused after some time had passed goes on from where it was. Any
        // other start goes back to the wanted place, or to 0 if that lies beyond the clip.
        if (!plays || !isPaused || isNew)
        {
            place = wanted < length ? wanted : 0;
            delay = framesLater;
            isNew = true;
        }
        plays = true;
        isPaused = false;
    }
    void Stop()
    {
        source.Stop();
        plays = false;
    }
    void SetPaused(bool pauses)
    {
        pauses ? source.Pause() : source.UnPause();
        // Kept even when nothing plays; the next start clears it.
        isPaused = pauses;
    }
    void MoveTo(double frame)
    {
        source.SetTimeSamples(uint32_t(frame));
        // Moves both what plays now and where the next start begins.
        place = wanted = frame;
    }
    void SetClip(AudioClip& clip)
    {
        // Another clip ends the playing, while setting the same one again doesn't. It has to be
        // compared before the source gets the new clip.
        plays &= source.GetClip() == &clip;
        source.SetClip(&clip);
        length = clip.GetSampleCount();
    }
    void SetPitch(double newPitch) { source.SetPitch(float(pitch = newPitch)); }
    void SetLoop(bool newLoop) { source.SetLoop(loops = newLoop); }
    void Pass(double frames)
    {
        isNew = false;
        // After the end, the place stays at or past the length until the next call, so that
        // IsNearEnd still holds just after the sound has ended.
        if (!plays)
            place = 0;
        if (!plays || isPaused)
            return;
        // The delay is used up first, at no pitch: 300 frames with a delay of 100 and a pitch of 2
        // move the place by 400. While paused, the delay stands still too.
        const double waited = std::min(frames, delay);
        delay -= waited;
        place += (frames - waited) * pitch;
        // A loop wraps: 9100 in a clip of 9000 becomes 100. Without a loop, reaching the length
        // ends the playing.
        if (loops)
            place = std::fmod(place, length);
        else
            plays = place < length;
    }
    /// Whether the sound is about to end, or has just ended.
    bool IsNearEnd() const { return length - place < 2 * AudioOutput::kBlock; }

    std::string FindDifference() const
    {
        constexpr double kRounded = 4;
        if (source.IsPlaying() != (plays && !isPaused))
            return source.IsPlaying() ? "it says that it plays" : "it says that it doesn't play";
        // When nothing plays, the source is expected to tell the place wanted for the next start.
        const double expected = plays ? place : wanted, told = source.GetTimeSamples();
        const double distance = std::abs(told - expected);
        // In a loop, the two may lie on either side of the seam: 8999 and 1 in a clip of 9000 are
        // 8998 apart, but only 2 the short way round.
        if (std::min(distance, loops ? std::abs(distance - length) : distance) > kRounded)
            return "it is at " + std::to_string(told) + " in place of " + std::to_string(expected);
        return "";
    }
};

struct Step
{
    const char* name;
    // Has to do the same to the source and to the model; the value is from 0 to 3.
    void (*take)(Watched& watched, World& world, int value);
};
// Time passing must stay first, because the test picks entry 0 on purpose.
const Step kSteps[] = {
    {"time passes",
     [](Watched& watched, World& world, int value)
     {
         // Lasts 1, 4, 7 or 10 blocks. The model follows block by block, so an end in the middle
         // is noticed as it comes.
         for (int i = 0; i < 1 + value * 3; ++i)
         {
             world.PlayFrames(1);
             watched.Pass(World::kBlock);
         }
     }},
    {"plays", [](Watched& watched, World&, int) { watched.Play(); }},
    {"plays later", [](Watched& watched, World&, int value) { watched.Play(World::kBlock * value); }},
    {"stops", [](Watched& watched, World&, int) { watched.Stop(); }},
    {"pauses", [](Watched& watched, World&, int) { watched.SetPaused(true); }},
    {"goes on", [](Watched& watched, World&, int) { watched.SetPaused(false); }},
    {"is put to", [](Watched& watched, World&, int value) { watched.MoveTo(2000 * value); }},
    {"clip", [](Watched& watched, World& world, int value) { watched.SetClip(*world.shortClips[value % 2]); }},
    {"pitch", [](Watched& watched, World&, int value) { watched.SetPitch(kPitches[value]); }},
    {"loops", [](Watched& watched, World&, int value) { watched.SetLoop(value % 2); }},
    {"is off and on", [](Watched& watched, World&, int value) { watched.SwitchOffAndOn(value % 2); }},
    {"all pause",
     [](Watched& watched, World& world, int value)
     {
         world.manager.SetListenerPause(true);
         world.PlayFrames(value);
         world.manager.SetListenerPause(false);
         // The model's time stands still while all pause, but frames did go by, so the start no
         // longer counts as new.
         watched.isNew &= value == 0;
     }},
};

TEST_F(SourceStoriesTest, PlaysWhereScriptsPutIt)
{
    TellStories({.count = 100, .length = 30},
                [&](ToldStory& story) -> std::string
                {
                    Watched watched{AddSource()};
                    watched.SetClip(*shortClips[0]);
                    std::string difference;
                    // Stops at the first difference, so the last step told is the one that showed
                    // it.
                    while (difference.empty() && story.NextStep())
                    {
                        const int value = story.Pick(4);
                        // At least a third of the steps let time pass; otherwise the place would
                        // hardly move between commands.
                        const Step& step = story.Pick(3) == 0 ? kSteps[0] : story.Pick(kSteps);
                        story.Tell("%s %d", step.name, value);
                        step.take(watched, *this, value);
                        // Close to the end, a block more or less decides whether it still plays,
                        // so nothing is compared there.
                        if (!watched.IsNearEnd())
                            difference = watched.FindDifference();
                    }
                    DestroyObjectImmediate(&watched.source.GetGameObject());
                    return difference;
                });
}
} // namespace
