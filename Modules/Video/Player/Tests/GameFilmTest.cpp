/*
 * Builds a small game around a video player, runs it as a process of its own, and judges it by
 * what it leaves behind: its exit code, the lines it prints and the sound it plays. The film comes
 * from a resource file beside the game's data or from a local web server. The printed lines are
 * boiled down to a few events, which must show that the film was prepared, started and looped.
 */
#include "GameData/Film.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "GameData/Sound.h"
#include "GameData/Video.h"
#include "Modules/Video/VideoMediaInfo.h"
#include "TestFolders.h"
#include "Tests/Support/DisplayServer.h"
#include "Tests/Support/GameBundle.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/WebServer/WebServer.h"

#include <fstream>
#include <gmock/gmock.h>
#include <sstream>

// One way to run the game; each becomes a test of its own.
struct Show
{
    VideoMediaKind kind;
    bool hasWindow; ///< which a render thread draws
    bool isInNetwork = false;
};

struct GameFilmTest : testing::TestWithParam<Show>
{
};

/// A whole game with a film of a second, whose sound goes into a file.
TEST_P(GameFilmTest, PlaysInAGame)
{
    if (GetParam().hasWindow && !StartDisplayServer())
        GTEST_SKIP() << "no Xvfb";
    GameBundle game(TEST_BUILD_FOLDER "/TestScripts/GameAssembly.dylib");
    const GameData::ObjectRef script = game.data.AddScript("Projectionist", "Game");
    for (const char* const name : {"VideoDecode", "VideoDecodeOSX", "VideoComposite"})
        game.data.AddShader(GameData::ReadShaderFile(std::string(SHADER_FOLDER "/") + name + ".shader"));
    const GameData::FilmDescription description{.sounds = {{.samples = MakeTone(1000, 48000).samples}}};
    const std::string film = GetParam().kind == kVideoMediaWebM ? GameData::Film(description)
                                                                : GameData::PlatformFilm(description, "mp4", "libx264");
    if (film.empty())
        GTEST_SKIP() << "the libraries are missing";

    GameData::SerializedFile& scene = game.data.AddScene("Assets/Cinema.quarn").objects;
    // The size must be that of the bytes which the function passed to Play writes into
    // film.resource.
    GameData::StoredObject clipData =
        GameData::VideoClip("Film", {.source = "film.resource", .size = film.size(), .channelCounts = {1}});
    clipData["m_Format"] = int(GetParam().kind);
    const GameData::ObjectRef clip = scene.Add(std::move(clipData));
    const GameData::GameObjectRef screen = AddGameObject(scene, "Screen");
    AddScriptComponent(scene, screen, script, {});
    const GameData::ObjectRef speaker = AddBehaviour(scene, screen, GameData::AudioSource());
    GameData::StoredObject player = GameData::VideoPlayer(clip);
    player["m_Looping"] = true;
    player["m_AudioOutputMode"] = 1;
    player["m_TargetAudioSources"] = std::vector{speaker};
    // Answers every request with the film, whatever the path. It holds the film by reference, so
    // it must be declared after it and thus be destroyed before it.
    const WebServer server([&](const WebServer::Request&) { return WebServer::Answer{.body = film}; });
    if (GetParam().isInNetwork)
    {
        // The player now reads from the address and not from the clip, so the sound track is
        // counted and enabled here by hand.
        player["m_DataSource"] = 1;
        player["m_Url"] = server.GetURL(GetParam().kind == kVideoMediaWebM ? "/film.webm" : "/film.mp4");
        player["m_ControlledAudioTrackCount"] = 1;
        player["m_EnabledAudioTracks"] = std::vector{1};
    }
    AddBehaviour(scene, screen, std::move(player));
    AddBehaviour(scene, AddGameObject(scene, "Ears"), GameData::AudioListener());

    if (GetParam().hasWindow)
        game.data.bootConfig = {{"force-gfx-mt", ""}};
    // The same rate as that of the tone in the film and of the measurement at the end.
    game.data.Manager("AudioManager")["m_SampleRate"] = 48000;
    const SoundDeviceRecorder device(game.folder / "output.raw");
    // The log goes to the standard output, where the lines parsed below are found.
    const int exitCode = game.Play("-logfile - -screen-fullscreen 0 -screen-width 64 -screen-height 64",
                                   [&](const std::filesystem::path& data)
                                   { std::ofstream(data / "film.resource", std::ios::binary) << film; });
    ASSERT_EQ(exitCode, 7) << game.output;

    // Time passes for real, so that some frames may be left out.
    std::vector<std::string> events;
    // Below any frame number, so that the first frame never counts as a step back.
    int lastFrame = -1;
    std::istringstream lines(game.output);
    for (std::string line; std::getline(lines, line);)
    {
        if (line.starts_with("frame "))
        {
            const int frame = std::stoi(line.substr(6));
            // A smaller number means that the film has begun again. Frames 0, 12, 24, 3 add one
            // "again"; a second loop, say 20 to 1, adds none, as the last event is already
            // "again". So the number of loops doesn't matter.
            if (frame < lastFrame && events.back() != "again")
                events.push_back("again");
            lastFrame = frame;
        }
        else if (line == "prepared" || line == "started" || line.starts_with("VideoPlayer cannot"))
        {
            events.push_back(line);
        }
    }
    // The match is exact: a line that starts with "VideoPlayer cannot" would be one more event and
    // fail the test.
    EXPECT_THAT(events, testing::ElementsAre("prepared", "started", "again"));

    std::vector<float> heard = device.ReadFromFirstSound();
    ASSERT_GT(heard.size(), 48000U);
    // Cut to a fixed length, so that the measurement doesn't depend on how long the game ran.
    heard.resize(48000);
    EXPECT_NEAR(MeasureTone(heard, 2, 0, 1000, 48000), 0.35F, 0.02F);
}

// Three of the five shows have no window, and so still run where no display server can be started.
INSTANTIATE_TEST_SUITE_P(Shows, GameFilmTest,
                         testing::Values(Show{kVideoMediaWebM, false}, Show{kVideoMediaWebM, true},
                                         Show{kVideoMediaPlatform, true}, Show{kVideoMediaWebM, false, true},
                                         Show{kVideoMediaPlatform, false, true}));
