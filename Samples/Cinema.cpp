/*
 * Makes a short film with a tune, stores it as a resource, and builds a scene that shows it on a
 * screen in front of a wall. The clip refers to the film by the resource's name and size. The
 * player draws on the screen's renderer and sends its sound to an audio source on the same object.
 * It doesn't start by itself; the script on the screen holds a reference to it.
 */
#include "Samples/Cinema.h"

#include "GameData/Film.h"
#include "GameData/Sound.h"
#include "GameData/Video.h"
#include "Samples/Scenery.h"

#include <cmath>
#include <numbers>

using namespace GameData;

namespace
{
constexpr float kFarAway = 600; // the street is still there
// 40 frames at 25 a second last 1.6 seconds. Film, clip and tune share both numbers, so that
// picture and sound end together.
constexpr int kFrameCount = 40;
constexpr double kFrameRate = 25;

/// A barrel organ.
FilmSound MakeTune()
{
    constexpr double kNotes[] = {392, 494, 587, 494, 523, 440, 370, 392};
    constexpr int kFrequency = 48000;
    constexpr double kSeconds = kFrameCount / kFrameRate;
    FilmSound tune{.frequency = kFrequency};
    double phase = 0;
    for (int i = 0; i < int(kSeconds * kFrequency); ++i)
    {
        // Each note gets 0.2 seconds, or 9600 samples: sample 9600 has place 1, the second note.
        // The last sample stays just below 8, which keeps the index in range.
        const double place = double(i) / kFrequency / kSeconds * std::size(kNotes);
        // Adding up the phase keeps the wave unbroken where the note changes; worked out from the
        // time, it would jump and click.
        phase += 2 * std::numbers::pi * kNotes[size_t(place)] / kFrequency;
        const double loudness = std::exp(-3 * (place - std::floor(place)));
        // At most 0.2 * 1.5 = 0.3, well within -1 to 1.
        tune.samples.push_back(float(0.2 * loudness * (std::sin(phase) + 0.5 * std::sin(2 * phase))));
    }
    return tune;
}
} // namespace

void AddCinema(DataFolder& data, ObjectRef litShader)
{
    const ObjectRef script = data.AddScript("Cinema", "Lanterns");
    const std::string film =
        Film({.width = 320, .height = 240, .frameCount = kFrameCount, .frameRate = kFrameRate, .sounds = {MakeTune()}});
    data.resources["film.resource"] = film;

    Scene& cinema = data.AddScene("Assets/Cinema.quarn");
    Scenery scenery(cinema, litShader);
    scenery.AddBox("ground", {}, {0, -0.5F, kFarAway}, {30, 1, 30}, {0.3F, 0.3F, 0.34F});
    scenery.AddBox("wall", {}, {0, 3, kFarAway + 5.3F}, {12, 6, 0.5F}, {0.5F, 0.3F, 0.25F});
    for (const float x : {-3.5F, 0.5F, 2.5F})
        scenery.AddBox("bench", {}, {x, 0.3F, kFarAway + 0.5F}, {1.6F, 0.6F, 0.5F}, {0.4F, 0.3F, 0.2F});
    scenery.AddLamp({}, {-5, 3.5F, kFarAway + 3}, {1, 0.8F, 0.45F}, 1);
    scenery.AddLamp({}, {0, 6, kFarAway - 1}, {1, 1, 1}, 4);
    scenery.AddCamera({0, 2.2F, kFarAway - 5}, {-2, 0, 0})["m_Depth"] = 1.0F; // over the street

    // It has the film's shape, 4 to 3. Its back is at 5.025 and the wall's front at 5.05, so they
    // don't cut into each other.
    const GameObjectRef screen = scenery.AddBox("screen", {}, {0, 3, kFarAway + 5}, {5.6F, 4.2F, 0.05F}, {1, 1, 1});
    const ObjectRef clip = cinema.sharedAssets.Add(VideoClip("Film", {.source = "film.resource",
                                                                      .size = film.size(),
                                                                      .width = 320,
                                                                      .height = 240,
                                                                      .frameRate = kFrameRate,
                                                                      .frameCount = kFrameCount,
                                                                      .channelCounts = {1}}));
    const ObjectRef speaker = AddBehaviour(cinema.objects, screen, AudioSource());
    constexpr int32_t kAudioSource = 1;
    StoredObject player = VideoPlayer(FromScene(clip), kVideoOnRenderer);
    player["m_PlayOnAwake"] = false;
    player["m_AudioOutputMode"] = kAudioSource;
    player["m_TargetAudioSources"] = std::vector{speaker};
    const ObjectRef projector = AddBehaviour(cinema.objects, screen, std::move(player));
    AddBehaviour(cinema.objects, AddGameObject(cinema.objects, "ears"), AudioListener());
    AddScriptComponent(cinema.objects, screen, script, {Reference("projector", "VideoPlayer", projector)});
}
