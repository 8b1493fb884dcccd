#include "Modules/Video/Player/VideoPlayer.h"
#include "GameData/Film.h"
#include "GameData/Mesh.h"
#include "GameData/SceneComponents.h"
#include "GameData/ShaderSource.h"
#include "GameData/Video.h"
#include "Modules/Audio/AudioManager.h"
#include "Modules/Audio/Source/AudioSource.h"
#include "Modules/Video/Frames/VideoShaders.h"
#include "Modules/Video/Playback/VideoPlaybackMgr.h"
#include "Modules/Video/Player/VideoClipPlayable.h"
#include "Modules/Video/Player/VideoManager.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Camera/Camera.h"
#include "Runtime/Camera/RenderManager.h"
#include "Runtime/Director/DirectorManager.h"
#include "Runtime/Director/PlayableGraph.h"
#include "Runtime/Director/Textures/TexturePlayableOutput.h"
#include "Runtime/GameCode/GameObject.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GameCode/ObjectInstantiation.h"
#include "Runtime/Graphics/Mesh/MeshRenderer.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Jobs/BackgroundJobQueue.h"
#include "Runtime/Modules/AudioModuleInterface.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Profiler/TimeSinceStartup.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Transform/Transform.h"
#include "Tests/Support/AudioOutput.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/SceneObjects.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/ShowTexture.h"
#include "Tests/Support/SoundFiles.h"
#include "Tests/Support/StoredObjects.h"
#include "Tests/Support/StoryCast.h"

#include <chrono>
#include <cmath>
#include <gmock/gmock.h>
#include <numbers>
#include <optional>

namespace
{
constexpr int kFrameCount = 60;
constexpr int kFrameRate = 25;

constexpr char kScreenShader[] = R"(
#pragma shader Test/Screen
#pragma property _MainTex texture white
#pragma pass
#pragma vertex
uniform mat4 quarn_ObjectToWorld, quarn_MatrixVP;
in vec3 in_POSITION0;
in vec2 in_TEXCOORD0;
out vec2 uv;
void main()
{
    gl_Position = quarn_MatrixVP * (quarn_ObjectToWorld * vec4(in_POSITION0, 1));
    uv = in_TEXCOORD0;
}
#pragma fragment
uniform sampler2D _MainTex;
in vec2 uv;
out vec4 color;
void main()
{
    color = vec4(texture(_MainTex, uv).rgb, 1);
}
)";

/// Time goes on by a 25th of a second each frame, and waits for each picture.
struct VideoPlayerTest : testing::Test, RenderingSystem, TestScripts
{
    VideoPlayerTest() : RenderingSystem(160, 120)
    {
        for (const char* const name : {"VideoDecode", "VideoDecodeOSX", "VideoComposite"})
            AddEngineShader(name);
        GetTimeManager().ResetTime(true);
        GetTimeManager().SetCaptureDeltaTime(1.0F / kFrameRate);

        Camera& camera = Add<Camera>(MakeGameObject("eye", {0, 0, -4}));
        camera.SetClearFlags(kCameraClearSolidColor);
        camera.SetBackgroundColor({0.1F, 0.2F, 0.4F, 1});
        eye = &camera;
    }
    ~VideoPlayerTest()
    {
        for (VideoPlayer* player : FindAllObjects<VideoPlayer>())
            player->Stop();
        VideoPlaybackMgr::DestroyGlobal();
        ReleaseVideoShaders();
    }

    VideoClip& MakeClip(GameData::FilmDescription film = {.frameCount = kFrameCount, .frameRate = kFrameRate})
    {
        const std::string bytes = GameData::Film(film);
        folder.Write("film.webm", bytes);
        VideoClip& clip = *MakeObject<VideoClip>();
        ReadStored(clip, GameData::VideoClip("film", {.source = "film.webm",
                                                      .size = bytes.size(),
                                                      .width = film.width,
                                                      .height = film.height,
                                                      .frameCount = uint64_t(film.frameCount),
                                                      .channelCounts = std::vector<uint16_t>(film.sounds.size(), 1)}));
        return clip;
    }

    /// The same film of both kinds, if the machine has the libraries for the second one.
    std::vector<std::string> WriteFilms(const GameData::FilmDescription& description)
    {
        std::vector<std::string> films = {folder.Write("film.webm", GameData::Film(description))};
        if (const std::string film = GameData::PlatformFilm(description, "mp4", "libx264"); !film.empty())
            films.push_back(folder.Write("film.mp4", film));
        return films;
    }

    void AdvanceTime() { GetTimeManager().Update(now += 1.0 / kFrameRate); }
    void PlayFrame()
    {
        AdvanceTime();
        GetVideoManager().Update();
        GetVideoManager().RenderAll();
        RenderFrame();
    }

    /// Plays a frame with the graphs that are running. Games may leave out drawing in some frames.
    void PlayGraphFrame(bool draws = true)
    {
        PlayFrame();
        DirectorManager& director = GetDirectorManager();
        director.SampleTime();
        director.RunPhase(kDirectorUpdate);
        director.DeferredEvaluate();
        if (draws)
            director.RunPhase(kDirectorRenderImage);
    }

    /// Waits for the jobs of films whose pictures nobody waits for.
    static void WaitForJobs()
    {
        GetBackgroundJobQueue()->CompleteAllJobs();
        GetJobQueue()->CompleteAllJobs();
    }

    /// Films are opened and read meanwhile, which takes its time on a busy machine.
    template <class Condition>
    void PlayWhile(Condition condition)
    {
        const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
        while (condition() && std::chrono::steady_clock::now() < end)
            PlayFrame();
    }
    void PlayUntil(const VideoPlayer& player, int64_t frame)
    {
        PlayWhile([&] { return player.GetFrame() != frame; });
        ASSERT_EQ(player.GetFrame(), frame);
    }

    static RenderTexture& MakeTarget(int width, int height, TextureDimension dimension,
                                     GraphicsFormat format = kFormatRGBA8_UNorm)
    {
        RenderTextureDesc desc;
        desc.width = width;
        desc.height = height;
        desc.dimension = dimension;
        desc.colorFormat = format;
        desc.depthStencilFormat = kFormatNone;
        RenderTexture& texture = *MakeObject<RenderTexture>();
        texture.SetRenderTextureDesc(desc);
        return texture;
    }
    /// Shows a film on the texture, as a timeline does.
    static VideoClipPlayable& AddFilm(PlayableGraph& graph, RenderTexture& target, VideoClip& clip)
    {
        auto& output = graph.CreateOutput<TexturePlayableOutput>();
        auto& film = graph.CreatePlayable<VideoClipPlayable>();
        output.SetTarget(&target);
        output.SetSourcePlayable(&film, 0);
        film.SetClip(&clip);
        return film;
    }
    static int GetDueFrame(const VideoClipPlayable& film)
    {
        const int frame = int(std::floor(film.GetTime() * kFrameRate + 0.1)); // it is nearly due
        const int frameInLoop = (frame % kFrameCount + kFrameCount) % kFrameCount;
        return film.GetLooped() ? frameInLoop : std::clamp(frame, 0, kFrameCount - 1);
    }
    /// Reads the number of the picture that fills the window.
    int ReadNumber()
    {
        return GameData::ReadFilmNumber([&](double x, double y)
                                        { return window.GetPixel(int(x * 160), 119 - int(y * 120))[0] > 128; });
    }

    Camera* eye;
    double now = 1000; // later than the time since the process started
};
} // namespace

TEST_F(VideoPlayerTest, EverythingIsStored)
{
    using namespace GameData;
    StoredObject clip = GameData::VideoClip("", {});
    clip["m_OriginalPath"] = "";
    for (const char* const field : {"m_ProxyWidth", "m_ProxyHeight", "Width", "Height", "m_FrameRate", "m_FrameCount"})
        clip[field] = 0;
    clip["m_Format"] = 8;
    ExpectStoredAs(*MakeObject<::VideoClip>(), clip);
    ExpectStoredAs(*MakeObject<::VideoPlayer>(), AsBehaviour(GameData::VideoPlayer()));
}

TEST_F(VideoPlayerTest, FilmsPlayOnABox)
{
    Material& material = *Material::CreateMaterial(AddShader(GameData::ReadShaderSource(kScreenShader)), 0);
    MeshRenderer& box = AddMeshObject(MakeMesh(GameData::CubeMesh()), material, {0, 0, 0}, {2.4F, 1.8F, 1});
    VideoPlayer& player = Add<VideoPlayer>(box.GetGameObject());
    EXPECT_EQ(player.GetRenderMode(), kVideoMaterialOverride);
    RunScript("Game.VideoCalls", "Listen");
    player.SetSendFrameReadyEvents(true);
    player.SetTimeUpdateMode(kVideoGameTime);
    player.SetLooping(true);
    player.SetClip(&MakeClip());

    PlayWhile([&] { return player.GetFrame() < 25; });
    EXPECT_TRUE(window.Shows("FilmOnABox"));
    for (int i = 0; i < 40; ++i)
        PlayFrame();
    std::string expected = "prepared\nstarted\n";
    for (int i = 0; i <= 65; ++i)
    {
        if (i == kFrameCount + 1)
            expected += "end\n";
        expected += "frame " + std::to_string(i % kFrameCount) + "\n";
    }
    EXPECT_EQ(log.TakeText(), expected);
}

TEST_F(VideoPlayerTest, FilmsTakeTheScreenFromEachOther)
{
    Material& material = *Material::CreateMaterial(AddShader(GameData::ReadShaderSource(kScreenShader)), 0);
    MeshRenderer& box = AddMeshObject(MakeMesh(GameData::CubeMesh()), material, {0, 0, 0}, {2.4F, 1.8F, 1});
    VideoClip& clip = MakeClip();
    const auto play = [&]() -> VideoPlayer&
    {
        VideoPlayer& player = Add<VideoPlayer>(box.GetGameObject());
        player.SetTimeUpdateMode(kVideoGameTime);
        player.SetClip(&clip);
        PlayUntil(player, 5);
        return player;
    };
    const auto getSeen = [&] { return box.GetWritableCustomProperties().GetTexture(FastPropertyName("_MainTex")); };
    VideoPlayer& first = play();
    VideoPlayer& second = play();
    EXPECT_EQ(getSeen(), second.GetTexture());
    first.Pause();
    second.Stop();
    PlayFrame();
    EXPECT_EQ(getSeen(), first.GetTexture());
    box.SetPropertyBlock(nullptr); // as by a script
    PlayFrame();
    EXPECT_EQ(getSeen(), first.GetTexture());
    second.Play();
    PlayUntil(second, 5);
    first.Stop();
    PlayFrame();
    EXPECT_EQ(getSeen(), second.GetTexture());
}

/// A camera with HDR would see it inverted otherwise.
TEST_F(VideoPlayerTest, FilmsThatFadeOutBelowZeroAreGone)
{
    RenderTexture& target = MakeTarget(64, 48, kTexDim2D, kFormatRGBA16_SFloat);
    eye->SetTargetTexture(&target);
    Add<Camera>(MakeGameObject("window", {}));
    VideoPlayer& player = Add<VideoPlayer>(eye->GetGameObject());
    player.SetRenderMode(kVideoCameraNearPlane);
    player.SetTimeUpdateMode(kVideoGameTime);
    player.SetClip(&MakeClip());
    const auto look = [&](float alpha, int frame)
    {
        player.SetTargetCameraAlpha(alpha);
        PlayUntil(player, frame);
        ShowTexture(target);
        return window.GetPixel(80, 60);
    };
    const auto gone = look(0, 5);
    EXPECT_EQ(look(-1, 6), gone);
    EXPECT_NE(look(1, 7), gone);
}

/// Cameras see it behind all else, or in front; textures of any size and shape take it.
TEST_F(VideoPlayerTest, FilmsAreSeenWhereverTheyAreWanted)
{
    Material& material = *Material::CreateMaterial(AddShader(GameData::ReadShaderSource(kScreenShader)), 0);
    AddMeshObject(MakeMesh(GameData::CubeMesh()), material, {-1, 0, 0}, {1, 1, 1});
    VideoPlayer& player = Add<VideoPlayer>(eye->GetGameObject());
    EXPECT_EQ(player.GetRenderMode(), kVideoCameraFarPlane);
    player.SetTimeUpdateMode(kVideoGameTime);
    player.SetClip(&MakeClip());
    PlayUntil(player, 7);
    EXPECT_TRUE(window.Shows("FilmBehindBox"));
    player.SetRenderMode(kVideoCameraNearPlane);
    player.SetAspectRatio(kVideoNoScaling);
    player.SetTargetCameraAlpha(0.5F);
    Matrix4x4f endless = eye->GetProjectionMatrix();
    endless.Get(2, 2) = -1;
    endless.Get(2, 3) = -2 * eye->m_NearClip;
    eye->SetProjectionMatrix(endless);
    PlayUntil(player, 8);
    EXPECT_TRUE(window.Shows("FilmBeforeBox"));
    eye->ResetProjectionMatrix();

    RenderTexture& flat = MakeTarget(120, 48, kTexDim2D);
    player.SetRenderMode(kVideoRenderTexture);
    player.SetAspectRatio(kVideoFitInside);
    player.SetTargetTexture(&flat);
    EXPECT_TRUE(player.IsPlaying());
    PlayUntil(player, 9);
    ShowTexture(flat);
    EXPECT_TRUE(window.Shows("FilmInWideTexture"));

    RenderTexture& exact = MakeTarget(64, 48, kTexDim2D);
    player.SetTargetTexture(&exact);
    PlayUntil(player, 10);
    EXPECT_EQ(player.GetTexture(), &exact); // without a detour
    ShowTexture(exact);
    EXPECT_EQ(ReadNumber(), 10);

    RenderTexture& cube = MakeTarget(64, 64, kTexDimCube);
    player.SetTargetTexture(&cube);
    PlayUntil(player, 11);
    // The frame is a lying cross, whose middle lies ahead.
    const auto describe = [&]
    {
        std::string rows;
        for (int y = 5; y < 120; y += 10)
            for (int x = 5; x < 160; x += 10)
                rows += window.GetPixel(x, y)[0] > 180 ? '#' : '.';
        return rows;
    };
    ShowTexture(*player.GetTexture(), "sampler2D", "texture(_MainTex, vec2(1 + uv.x, 1 + uv.y) / vec2(4, 3))");
    const std::string middle = describe();
    ShowTexture(cube, "samplerCube", "texture(_MainTex, vec3(uv * 2 - 1, 1))");
    EXPECT_EQ(describe(), middle);
    EXPECT_EQ(log.GetText(), "");
}

/// A script has the camera render at any time, such as for the picture of a saved game.
TEST_F(VideoPlayerTest, PhotographsShowTheFilmOnTheirCamera)
{
    VideoPlayer& player = Add<VideoPlayer>(eye->GetGameObject());
    player.SetTimeUpdateMode(kVideoGameTime);
    player.SetAspectRatio(kVideoStretch);
    player.SetClip(&MakeClip());
    PlayUntil(player, 7);
    GetRenderManager().DiscardCameraIntermediateRenderers(); // the frame is over
    RenderTexture& photograph = MakeTarget(160, 60, kTexDim2D);
    eye->SetTargetTexture(&photograph);
    eye->StandaloneRender(kRenderFlagSetRenderTarget, nullptr, "");
    eye->SetTargetTexture(nullptr);
    ShowTexture(photograph);
    EXPECT_EQ(ReadNumber(), 7);
}

TEST_F(VideoPlayerTest, ListenersMayDoAnything)
{
    VideoPlayer& player = Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
    player.SetPlayOnAwake(false);
    player.SetClip(&MakeClip());
    const int32_t instanceID = player.GetInstanceID();
    RunScript("Game.VideoCalls", "PlayWhenPrepared");
    PlayWhile([&] { return Object::FindLoaded(instanceID); });
    EXPECT_EQ(log.GetText(), "prepared\nstarted\n");
    PlayFrame();
    EXPECT_LE(VideoPlaybackMgr::GetGlobal().GetPlaybackCount(), 1u);
}

TEST_F(VideoPlayerTest, ScriptsAskAndCommand)
{
    VideoPlayer& player = Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
    player.SetClip(&MakeClip());
    RunScript("Game.VideoCalls", "CheckPlayer");
    EXPECT_THAT(log.TakeText(), testing::HasSubstr("Cannot Play a disabled VideoPlayer\n"));

    RunScript("Game.VideoCalls", "Listen");
    folder.Write("damaged.webm", "This is no film.");
    player.SetAudioOutputMode(kVideoAudioNone);
    player.SetURL("damaged.webm");
    PlayWhile([&] { return player.GetPlayback(); });
    EXPECT_THAT(log.TakeText(), testing::EndsWith("VideoPlayer cannot play url : damaged.webm\n\nCannot read file.\n"));
    player.SetURL("moon");
    player.Play();
    PlayFrame();
    EXPECT_EQ(log.TakeText(), "VideoPlayer cannot play url : moon\n") << "told once";
}

TEST_F(VideoPlayerTest, PlaysWhileScriptsWantItAndTheGameRuns)
{
    VideoPlayer& player = Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
    player.SetTimeUpdateMode(kVideoGameTime);
    GetVideoManager().SetPaused(true);
    player.SetClip(&MakeClip());
    player.SetTime(1);
    PlayWhile([&] { return !player.IsPrepared(); });
    for (int i = 0; i < 10; ++i)
        PlayFrame();
    EXPECT_TRUE(player.IsPaused());
    EXPECT_EQ(player.GetFrame(), 25);
    GetVideoManager().SetPaused(false);
    EXPECT_TRUE(player.IsPlaying());

    // It ends once, and begins anew.
    PlayWhile([&] { return player.IsPlaying(); });
    EXPECT_EQ(player.GetFrame(), kFrameCount - 1);
    player.Play();
    PlayUntil(player, 3);
    player.StepForward();
    PlayFrame();
    EXPECT_TRUE(player.IsPaused());
    EXPECT_EQ(player.GetFrame(), 4);
    player.SetFrame(30);
    for (int i = 0; i < 10; ++i)
        PlayFrame();
    EXPECT_EQ(player.GetFrame(), 30);
    GetVideoManager().SetPaused(true);
    GetVideoManager().SetPaused(false);
    EXPECT_TRUE(player.IsPaused());

    // A pause from before there was a film counts only once, and the last of several requests.
    player.Stop();
    player.Pause();
    player.Play();
    player.Pause();
    PlayWhile([&] { return !player.IsPrepared(); });
    PlayFrame();
    EXPECT_FALSE(player.IsPlaying());
    GetVideoManager().SetPaused(true);
    player.Play();
    PlayFrame();
    GetVideoManager().SetPaused(false);
    EXPECT_TRUE(player.IsPlaying());
}

TEST_F(VideoPlayerTest, FilmsGoOnWhereAPauseFoundThem)
{
    constexpr double kPause = 0.6;
    VideoClip& clip = MakeClip();
    VideoPlayer* players[2];
    for (const VideoTimeReference reference : {kVideoFreeRun, kVideoInternalTime})
    {
        VideoPlayer& player = Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
        player.SetTimeReference(reference);
        player.SetClip(&clip);
        player.Play();
        players[reference] = &player;
    }
    const auto runUntil = [&](double time)
    {
        while (players[0]->GetClockTime() < time || players[1]->GetClockTime() < time)
        {
            GetTimeManager().Update(GetTimeSinceStartup());
            GetVideoManager().Update();
        }
    };
    const auto setPaused = [](bool isPaused)
    {
        GetTimeManager().ResetDeltaAfterPause();
        GetVideoManager().SetPaused(isPaused);
    };
    runUntil(0.1);
    const double before = std::max(players[0]->GetClockTime(), players[1]->GetClockTime());
    setPaused(true);
    std::this_thread::sleep_for(std::chrono::duration<double>(kPause));
    setPaused(false);
    const double resumed = GetTimeSinceStartup();
    runUntil(before + 0.2);
    for (const VideoPlayer* player : players)
        EXPECT_LT(player->GetClockTime(), before + GetTimeSinceStartup() - resumed + kPause / 2);
}

TEST_F(VideoPlayerTest, FilmsEndAlikeWhetherOrNotTheySkipFrames)
{
    constexpr int kShort = 20;
    VideoPlayer& player = Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
    RunScript("Game.VideoCalls", "Listen");
    player.SetTimeUpdateMode(kVideoGameTime);
    player.SetClip(&MakeClip({.frameCount = kShort, .frameRate = kFrameRate}));
    for (const bool skips : {true, false})
    {
        SCOPED_TRACE(skips);
        player.SetSkipOnDrop(skips);
        player.SetLooping(false);
        PlayWhile([&] { return player.GetFrame() < kShort - 1 || player.IsPlaying(); });
        player.Play();
        PlayUntil(player, 5);
        PlayWhile([&] { return player.IsPlaying(); });
        player.SetFrame(10);
        player.Play();
        PlayWhile([&] { return player.GetFrame() == kShort - 1; });
        EXPECT_NEAR(player.GetFrame(), 10, 1);

        player.SetLooping(true);
        log.TakeText();
        for (int i = 0; i < 2 * kShort; ++i)
            PlayFrame();
        EXPECT_EQ(log.TakeText(), "end\nend\n");
    }
}

TEST_F(VideoPlayerTest, RecordedFilmsShowTheFrameOfTheirTimeAtAnySpeed)
{
    constexpr int kShort = 12;
    const GameData::FilmDescription description{.frameCount = kShort, .frameRate = kFrameRate};
    for (const std::string& film : WriteFilms(description))
        for (const int speed : {3, 5, 7})
            for (const bool loops : {false, true})
            {
                SCOPED_TRACE(film + ", " + std::to_string(speed) + (loops ? ", loops" : ""));
                VideoPlayer& player = Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
                player.SetTimeUpdateMode(kVideoGameTime);
                player.SetLooping(loops);
                player.SetURL(film.c_str());
                player.Play();
                PlayUntil(player, 1);
                player.SetPlaybackSpeed(float(speed));
                for (int frame = 1 + speed; frame < 5 * kShort; frame += speed)
                {
                    PlayFrame();
                    ASSERT_EQ(player.GetFrame(), loops ? frame % kShort : std::min(frame, kShort - 1));
                }
                EXPECT_EQ(player.IsPlaying(), loops);
                DestroyObjectImmediate(&player.GetGameObject());
            }
}

/// As by a script that divides by 0.
TEST_F(VideoPlayerTest, FilmsGoOnAfterAnEndlessTime)
{
    VideoPlayer& player = Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
    player.SetTimeUpdateMode(kVideoGameTime);
    player.SetLooping(true);
    player.SetClip(&MakeClip());
    PlayUntil(player, 5);
    for (const float number : {NAN, INFINITY, 1e30F})
    {
        player.SetPlaybackSpeed(number);
        PlayFrame();
        player.SetPlaybackSpeed(1);
        for (int i = 0; i < 3; ++i)
            PlayFrame();
        const int64_t frame = player.GetFrame();
        PlayFrame();
        EXPECT_NE(player.GetFrame(), frame) << number;
    }
    player.SetTime(NAN);
    PlayUntil(player, 5);
}

TEST_F(VideoPlayerTest, WhoLoopsAfterTheLastFrameIsPutWhereItIsTold)
{
    constexpr int kShort = 12;
    const GameData::FilmDescription description{.frameCount = kShort, .frameRate = kFrameRate};
    const std::string film = GameData::PlatformFilm(description, "mp4", "libx264");
    if (film.empty())
        GTEST_SKIP() << "the machine lacks the libraries";
    const std::string path = folder.Write("film.mp4", film);
    for (const float speed : {1.0F, 7.0F}) // the last step leads far beyond the end
        for (const int frame : {0, 2})
        {
            VideoPlayer& player = Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
            player.SetTimeUpdateMode(kVideoGameTime);
            player.SetURL(path.c_str());
            player.SetPlaybackSpeed(speed);
            player.Play();
            PlayWhile([&] { return player.GetFrame() < 1; });
            for (int i = 0; i < kShort + 3; ++i)
                PlayFrame();
            player.SetPlaybackSpeed(1);
            player.SetLooping(true);
            player.SetFrame(frame);
            PlayFrame();
            PlayFrame();
            EXPECT_LT(player.GetFrame(), kShort - 1) << speed << ", " << frame;
            player.Stop();
        }
}

TEST_F(VideoPlayerTest, WhoIsPutAtTheLastFrameAgainBeginsAnew)
{
    constexpr int kShort = 12;
    const GameData::FilmDescription description{.frameCount = kShort, .frameRate = kFrameRate};
    for (const std::string& film : WriteFilms(description))
        for (const bool loops : {false, true})
        {
            SCOPED_TRACE(film + (loops ? ", looping" : ""));
            VideoPlayer& player = Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
            player.SetTimeUpdateMode(kVideoGameTime);
            player.SetSkipOnDrop(false);
            player.SetURL(film.c_str());
            PlayWhile([&] { return player.GetFrame() < kShort - 1 || player.IsPlaying(); });
            player.SetLooping(loops);
            player.SetFrame(kShort - 1);
            for (int i = 0; i < 3; ++i)
                PlayFrame();
            player.Play();
            PlayWhile([&] { return player.GetFrame() == kShort - 1; });
            EXPECT_EQ(player.GetFrame(), 0);
            player.Stop();
        }
}

TEST_F(VideoPlayerTest, WhoMaySkipAtLastGoesOnWhereItIsPut)
{
    constexpr int kShort = 12, kShown = 6, kSpeed = 7; // by the clock, the same frame is due some loops later
    const GameData::FilmDescription description{.frameCount = kShort, .frameRate = kFrameRate};
    for (const std::string& film : WriteFilms(description))
    {
        VideoPlayer& player = Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
        player.SetTimeUpdateMode(kVideoGameTime);
        player.SetSkipOnDrop(false);
        player.SetLooping(true);
        player.SetPlaybackSpeed(kSpeed);
        player.SetURL(film.c_str());
        PlayWhile([&] { return player.GetFrame() < kShown; });
        player.SetPlaybackSpeed(1);
        player.SetSkipOnDrop(true);
        player.SetFrame(kShown);
        PlayWhile([&] { return player.GetFrame() == kShown; });
        EXPECT_EQ(player.GetFrame(), kShown + 1) << film;

        // Also while it is catching up
        for (int frame = 0; frame + 1 < kShort; ++frame)
        {
            player.SetSkipOnDrop(false);
            player.SetPlaybackSpeed(kSpeed);
            for (int i = 0; i < 15; ++i)
                PlayFrame();
            player.SetSkipOnDrop(true);
            for (int i = 0; i < 9; ++i)
                PlayFrame();
            player.SetPlaybackSpeed(1);
            player.SetFrame(frame);
            const int64_t before = player.GetFrame();
            PlayWhile([&] { return player.GetFrame() == before; });
            EXPECT_EQ(player.GetFrame(), before == frame ? frame + 1 : frame) << film;
        }
        player.Stop();
    }
}

/// As by a slider that somebody holds.
TEST_F(VideoPlayerTest, PausedFilmsStandWhereTheyArePutOnceMore)
{
    const GameData::FilmDescription description{.frameCount = 30, .frameRate = kFrameRate};
    for (const std::string& film : WriteFilms(description))
    {
        VideoPlayer& player = Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
        player.SetTimeUpdateMode(kVideoGameTime);
        player.SetSkipOnDrop(false);
        player.SetURL(film.c_str());
        PlayWhile([&] { return player.GetFrame() < 5; });
        player.Pause();
        PlayFrame();
        for (const int64_t frame : {player.GetFrame(), int64_t(20), int64_t(20), int64_t(29), int64_t(29)})
        {
            player.SetFrame(frame);
            for (int i = 0; i < 5; ++i)
                PlayFrame();
            EXPECT_EQ(player.GetFrame(), frame) << film;
        }
        player.Stop();
    }
}

TEST_F(VideoPlayerTest, PausedFilmsStandWhetherOrNotTheySkipFrames)
{
    const GameData::FilmDescription description{.frameCount = 30, .frameRate = kFrameRate};
    for (const std::string& film : WriteFilms(description))
    {
        VideoPlayer& player = Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
        player.SetTimeUpdateMode(kVideoGameTime);
        player.SetURL(film.c_str());
        PlayWhile([&] { return player.GetFrame() < 5; });
        player.StepForward();
        for (const bool skips : {true, false, true, false})
        {
            player.SetSkipOnDrop(skips);
            for (int i = 0; i < 3; ++i)
                PlayFrame();
            EXPECT_EQ(player.GetFrame(), 6) << film << (skips ? ", skips" : "");
        }
        player.Stop();
    }
}

/// As on a slow machine.
TEST_F(VideoPlayerTest, FilmsThatAreBehindStepFrameByFrame)
{
    VideoPlayer& player = Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
    player.SetTimeUpdateMode(kVideoGameTime);
    player.SetSkipOnDrop(false);
    player.SetPlaybackSpeed(3);
    player.SetClip(&MakeClip());
    PlayWhile([&] { return player.GetFrame() < 1; });
    GetTimeManager().SetCaptureDeltaTime(0); // no frame waits for it
    const auto playFrames = [&](int count)
    {
        for (int i = 0; i < count; ++i)
        {
            PlayFrame();
            WaitForJobs();
        }
    };
    playFrames(10);
    player.Pause();
    playFrames(4);
    const int64_t first = player.GetFrame();
    for (int i = 1; i < 4; ++i)
    {
        player.StepForward();
        playFrames(4);
        EXPECT_EQ(player.GetFrame(), first + i);
    }
}

TEST_F(VideoPlayerTest, PausedFilmsThatWereBehindGoOnFromTheirFrame)
{
    for (const int count : {12, 60}) // the short one is loops behind
        for (const std::string& film : WriteFilms({.frameCount = count, .frameRate = kFrameRate}))
            for (const bool loops : {false, true})
                for (const bool steps : {false, true})
                {
                    SCOPED_TRACE(film + ", " + std::to_string(count) + (loops ? ", loops" : "") +
                                 (steps ? ", steps" : ""));
                    VideoPlayer& player = Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
                    player.SetTimeUpdateMode(kVideoGameTime);
                    player.SetSkipOnDrop(false);
                    player.SetLooping(loops);
                    player.SetPlaybackSpeed(7);
                    player.SetURL(film.c_str());
                    PlayWhile([&] { return player.GetFrame() < 6; });
                    player.Pause();
                    PlayFrame();
                    int64_t frame = player.GetFrame();
                    const auto expectNext = [&](int next)
                    {
                        PlayFrame();
                        EXPECT_EQ(player.GetFrame(), frame += next);
                    };
                    for (int i = 0; steps && i < 2; ++i)
                    {
                        player.StepForward();
                        expectNext(1);
                    }
                    player.SetSkipOnDrop(true);
                    expectNext(0);
                    player.SetPlaybackSpeed(1);
                    player.Play();
                    expectNext(1);
                    expectNext(1);
                    player.Stop();
                }
}

TEST_F(VideoPlayerTest, StandsWhereItIsPutBeforeItsFirstFrameIsSeen)
{
    const GameData::FilmDescription description{.frameCount = 12, .frameRate = kFrameRate};
    const std::string film = GameData::PlatformFilm(description, "mp4", "libx264");
    if (film.empty())
        GTEST_SKIP() << "the machine lacks the libraries";
    VideoPlayer& player = Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
    player.SetTimeUpdateMode(kVideoGameTime);
    player.SetPlayOnAwake(false);
    player.SetSkipOnDrop(false);
    player.SetURL(folder.Write("film.mp4", film).c_str());
    player.Prepare();
    PlayWhile([&] { return !player.IsPrepared(); });
    player.SetFrame(1);
    player.Pause();
    PlayWhile([&] { return player.GetFrame() < 0; });
    EXPECT_EQ(player.GetFrame(), 1);
}

/// Wherever a film is sent, whatever came before, it goes on from there, and leaves out no frame. It ends when it
/// doesn't loop at its last one.
TEST_F(VideoPlayerTest, PlaysEveryFrameFromWhereItIsPut)
{
    constexpr int kShort = 12;
    static constexpr float kSpeeds[] = {0, 0.5F, 2, 7};
    const struct
    {
        const char* name;
        void (*happen)(VideoPlayer& player, ToldStory& story);
    } events[] = {
        {"plays", [](VideoPlayer& player, ToldStory&) { player.Play(); }},
        {"pauses", [](VideoPlayer& player, ToldStory&) { player.Pause(); }},
        {"stops", [](VideoPlayer& player, ToldStory&) { player.Stop(); }},
        {"steps", [](VideoPlayer& player, ToldStory&) { player.StepForward(); }},
        {"is put at a frame", [](VideoPlayer& player, ToldStory& story) { player.SetFrame(story.Pick(kShort)); }},
        {"is put at a time",
         [](VideoPlayer& player, ToldStory& story) { player.SetTime(double(story.Pick(kShort)) / kFrameRate); }},
        {"loops or not", [](VideoPlayer& player, ToldStory&) { player.SetLooping(!player.IsLooping()); }},
        {"skips or not", [](VideoPlayer& player, ToldStory&) { player.SetSkipOnDrop(!player.GetSkipOnDrop()); }},
        {"changes its speed",
         [](VideoPlayer& player, ToldStory& story) { player.SetPlaybackSpeed(story.Pick(kSpeeds)); }},
        {"is seen elsewhere",
         [](VideoPlayer& player, ToldStory& story) {
             player.SetRenderMode(story.Pick({kVideoCameraFarPlane, kVideoMaterialOverride, kVideoAPIOnly}));
         }},
        {"is opened again",
         [](VideoPlayer& player, ToldStory&)
         {
             const core::string film = player.GetURL();
             player.SetURL("");
             player.SetURL(film);
         }},
        {"stands while the game does",
         [](VideoPlayer&, ToldStory&)
         {
             GetVideoManager().SetPaused(true);
             GetVideoManager().SetPaused(false);
         }},
        {"is off and on",
         [](VideoPlayer& player, ToldStory&)
         {
             player.SetEnabled(false);
             player.SetEnabled(true);
         }},
        {"has another time scale",
         [](VideoPlayer&, ToldStory& story) { GetTimeManager().SetTimeScale(0.5F * float(story.Pick(3))); }},
    };
    const GameData::FilmDescription description{.frameCount = kShort, .frameRate = kFrameRate};
    const auto tellOf = [&](const std::string& film)
    {
        const auto tell = [&](ToldStory& story) -> std::string
        {
            VideoPlayer& player = Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
            player.SetTimeUpdateMode(kVideoGameTime);
            player.SetURL(film.c_str());
            player.Play();
            PlayWhile([&] { return player.GetFrame() < 1; });
            int target = 0;
            int lastLoop = 3 * kShort; // when looping ends
            while (story.NextStep())
            {
                const auto& event = story.Pick(events);
                const int frames = story.Pick(4) * story.Pick(6);
                story.Tell("%s, and %d frames pass", event.name, frames);
                event.happen(player, story);
                for (int i = 0; i < frames; ++i)
                    PlayFrame();
                target = story.Pick(kShort);
                lastLoop = story.Pick(3 * kShort);
            }
            GetTimeManager().SetTimeScale(1);
            player.SetPlaybackSpeed(1);
            player.SetLooping(true);
            player.SetFrame(target);
            player.Play();
            const int64_t before = player.GetFrame();
            PlayWhile([&] { return player.GetFrame() == before; });
            std::string seen, wanted;
            int frame = before == target ? (target + 1) % kShort : target;
            for (int i = 0; i < 3 * kShort; ++i)
            {
                seen += " " + std::to_string(player.GetFrame());
                wanted += " " + std::to_string(frame);
                if (i == lastLoop)
                    player.SetLooping(false);
                frame = frame + 1 < kShort ? frame + 1 : i < lastLoop ? 0 : frame;
                PlayFrame();
            }
            const bool isPlaying = player.IsPlaying();
            DestroyObjectImmediate(&player.GetGameObject());
            if (seen != wanted)
                return "loops up to frame " + std::to_string(lastLoop) + " and shows" + seen + " in place of" + wanted;
            return isPlaying && frame == kShort - 1 && lastLoop < kShort ? "never ends" : "";
        };
        TellStories({.count = 12, .length = 8}, tell);
    };
    for (const std::string& film : WriteFilms(description))
        tellOf(film);
}

TEST_F(VideoPlayerTest, PlayablesFollowTheirTime)
{
    PlayableGraph& graph = *PlayableGraph::Create().Get();
    RenderTexture& target = MakeTarget(64, 48, kTexDim2D);
    VideoClipPlayable& film = AddFilm(graph, target, MakeClip());
    film.SetLooped(true);
    film.SetStartDelay(0.2);
    const auto playFrames = [&](int count)
    {
        for (int i = 0; i < count; ++i)
        {
            PlayFrame();
            graph.Evaluate(0, 0, 1.0 / kFrameRate);
            WaitForJobs();
        }
        ShowTexture(target);
        return ReadNumber();
    };
    /// How late the picture is.
    const auto getDelay = [&](int count)
    {
        const int number = playFrames(count);
        return (int(film.GetTime() * kFrameRate + 0.5) - number + kFrameCount) % kFrameCount;
    };

    playFrames(4);
    EXPECT_TRUE(film.GetTime() == 0 && !film.IsPlaying());
    EXPECT_LE(getDelay(20), 1);
    film.SetSpeed(2);
    EXPECT_LE(getDelay(20), 2);
    film.SetSpeed(0);
    const int number = playFrames(10);
    EXPECT_EQ(playFrames(10), number);
    film.SetSpeed(1);
    EXPECT_LE(getDelay(20), 1);
    film.SetTime(film.GetTime() + 1); // it jumps
    EXPECT_LE(getDelay(20), 1);

    film.Pause();
    playFrames(1);
    film.SetTime(0.4);
    film.SetTime(0.8);
    EXPECT_EQ(playFrames(10), 20);
    film.Play();
    film.SetPauseDelay(0.2);
    playFrames(10);
    EXPECT_TRUE(!film.IsPlaying() && film.GetPlayState() == kPlayStatePaused);
    graph.Destroy();
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(VideoPlayerTest, RecordedPlayablesHaveEachPicture)
{
    PlayableGraph& graph = *PlayableGraph::Create().Get();
    RenderTexture& target = MakeTarget(64, 48, kTexDim2D);
    VideoClipPlayable& film = AddFilm(graph, target, MakeClip());
    const auto expectPicture = [&]
    {
        PlayFrame();
        graph.Evaluate(0, 0, 1.0 / kFrameRate);
        ShowTexture(target);
        EXPECT_EQ(ReadNumber(), GetDueFrame(film));
    };
    expectPicture();
    for (const double time : {0.8, 0.16, 1.2})
    {
        film.SetTime(time);
        for (int i = 0; i < 3; ++i)
            expectPicture();
    }
    graph.Destroy();
}

TEST_F(VideoPlayerTest, PlayablesAreInStepInSlowMotion)
{
    constexpr float kSpeed = 0.3F;
    GetTimeManager().SetTimeScale(kSpeed);
    PlayableGraph& graph = *PlayableGraph::Create().Get();
    graph.SetTimeUpdateMode(kGameTime);
    RenderTexture& target = MakeTarget(64, 48, kTexDim2D);
    VideoClipPlayable& film = AddFilm(graph, target, MakeClip());
    for (int i = 0; i < 100; ++i)
    {
        if (i == 60)
            film.SetSpeed(-1);
        PlayFrame();
        graph.Evaluate(0, 0, kSpeed / kFrameRate);
        WaitForJobs();
        if (i < 10) // it is opened
            continue;
        ShowTexture(target);
        EXPECT_NEAR(ReadNumber(), film.GetTime() * kFrameRate, 1.5) << i;
    }
    graph.Destroy();
    GetTimeManager().SetTimeScale(1);
    EXPECT_EQ(log.GetText(), "");
}

TEST_F(VideoPlayerTest, PlayablesThatBeginToLoopAreElsewhere)
{
    GetTimeManager().SetCaptureDeltaTime(0);
    PlayableGraph& graph = *PlayableGraph::Create().Get();
    graph.SetTimeUpdateMode(kGameTime);
    RenderTexture& target = MakeTarget(64, 48, kTexDim2D);
    VideoClipPlayable& film = AddFilm(graph, target, MakeClip());
    graph.Play();
    const auto playFrames = [&](int count)
    {
        for (int i = 0; i < count; ++i)
        {
            PlayGraphFrame();
            WaitForJobs();
        }
    };
    playFrames(10); // it is opened
    GetTimeManager().SetTimeScale(0);
    film.SetTime(3.12); // beyond its end
    PlayGraphFrame();
    film.SetLooped(true);
    playFrames(8);
    ShowTexture(target);
    EXPECT_EQ(ReadNumber(), GetDueFrame(film));
    graph.Destroy();
    GetTimeManager().SetTimeScale(1);
}

/// Whatever has happened before: in step while it plays, and at the very frame once it stands.
TEST_F(VideoPlayerTest, PlayablesShowTheFrameOfTheirTime)
{
    const struct
    {
        const char* name;
        void (*happen)(VideoClipPlayable& film, ToldStory& story);
    } events[] = {
        {"another speed",
         [](VideoClipPlayable& film, ToldStory& story)
         {
             constexpr double kSpeeds[] = {0, 0.1, 0.5, 1, 2, 4, -0.5, -1, -3};
             film.SetSpeed(story.Pick(kSpeeds));
         }},
        {"slow motion",
         [](VideoClipPlayable&, ToldStory& story) { GetTimeManager().SetTimeScale(0.5F * float(story.Pick(3))); }},
        {"another time", [](VideoClipPlayable& film, ToldStory& story) { film.SetTime(0.19 * story.Pick(20) - 0.3); }},
        {"away and back",
         [](VideoClipPlayable& film, ToldStory&)
         {
             const double time = film.GetTime();
             film.SetTime(time + 1);
             film.SetTime(time);
         }},
        {"pause", [](VideoClipPlayable& film, ToldStory&) { film.Pause(); }},
        {"play", [](VideoClipPlayable& film, ToldStory&) { film.Play(); }},
        {"the whole graph stops", [](VideoClipPlayable& film, ToldStory&) { film.GetGraph()->Stop(); }},
        {"the whole graph plays", [](VideoClipPlayable& film, ToldStory&) { film.GetGraph()->Play(); }},
        {"evaluated by hand", [](VideoClipPlayable& film, ToldStory& story)
         { GetDirectorManager().EvaluateNow(*film.GetGraph(), 0.1 * story.Pick(4)); }},
        {"loops or not", [](VideoClipPlayable& film, ToldStory&) { film.SetLooped(!film.GetLooped()); }},
    };
    VideoClip& clip = MakeClip();
    const auto tell = [&](ToldStory& story) -> std::string
    {
        if (!story.NextStep())
            return "";
        const bool isRecorded = story.Toss();
        int interval = 1 + 2 * story.Pick(2);
        story.Tell("%s, every frame of %d is drawn", isRecorded ? "recorded" : "as it comes", interval);
        GetTimeManager().SetCaptureDeltaTime(isRecorded ? 1.0F / kFrameRate : 0);
        RenderTexture& target = MakeTarget(64, 48, kTexDim2D);
        PlayableGraph& graph = *PlayableGraph::Create().Get();
        VideoClipPlayable& film = AddFilm(graph, target, clip);
        graph.SetTimeUpdateMode(kGameTime);
        graph.Play();
        const auto playFrames = [&](int count)
        {
            for (int i = 0; i < count; ++i)
            {
                PlayGraphFrame(i % interval == 0);
                WaitForJobs();
            }
        };
        playFrames(10); // it is opened
        while (story.NextStep())
        {
            const auto& event = story.Pick(events);
            event.happen(film, story);
            const int count = story.Pick(3) * story.Pick(8);
            playFrames(count);
            story.Tell("%s, and %d frames pass: %g", event.name, count, film.GetTime());
        }

        interval = 1;
        std::string difference;
        const auto compare = [&](const char* when, int tolerance)
        {
            ShowTexture(target);
            const int shown = ReadNumber(), wanted = GetDueFrame(film), distance = std::abs(shown - wanted);
            if (difference.empty() && std::min(distance, kFrameCount - distance) > tolerance)
                difference =
                    std::string(when) + " it shows " + std::to_string(shown) + " in place of " + std::to_string(wanted);
        };
        playFrames(8);
        if (film.GetSpeed() * GetTimeManager().GetTimeScale() == 0)
            compare("standing", 0);
        GetTimeManager().SetTimeScale(1);
        film.SetSpeed(1);
        film.Play();
        graph.Play();
        playFrames(10);
        for (int i = 0; i < 5; ++i)
        {
            playFrames(1);
            compare("playing", 1);
        }
        film.Pause();
        playFrames(5);
        compare("paused", 0);
        graph.Destroy();
        GetDirectorManager().ProcessCommands();
        DestroyObjectImmediate(&target);
        return difference;
    };
    TellStories({.count = 20, .length = 10}, tell);
}

TEST_F(VideoPlayerTest, ScriptsPlayFilmsByThemselves)
{
    MakeClip({.frameCount = 5});
    folder.Write("damaged.webm", "This is no film.");
    const auto updateUntil = [&](const char* expected)
    {
        for (int i = 0; i < 200 && !log.GetText().ends_with(expected); ++i)
        {
            AdvanceTime();
            RunScript("Game.VideoCalls", "UpdateFilm");
            WaitForJobs();
        }
        EXPECT_THAT(log.TakeText(), testing::EndsWith(expected));
    };
    RunScript("Game.VideoCalls", "Open");
    updateUntil("prepared\nend\n");
    RunScript("Game.VideoCalls", "OpenDamaged");
    updateUntil("Cannot read file.\n");
    RunScript("Game.VideoCalls", "Close");
}

namespace
{
struct FilmSoundTest : VideoPlayerTest, AudioOutput
{
    ~FilmSoundTest() { DestroyAllObjects(); }

    /// Three seconds, of which the first is silent.
    VideoClip& MakeClipWithTone()
    {
        std::vector<float> samples = MakeTone(1000, 3 * kRate).samples;
        std::fill_n(samples.begin(), kRate, 0.0F);
        return MakeClip({.frameCount = 75, .sounds = {{.samples = samples}}});
    }
    /// Plays a frame, and tells how loud it is.
    float ListenToFrame()
    {
        WaitForJobs();
        PlayFrame();
        return MeasureStereo(PlayFrames(4), 1000).first;
    }
};
} // namespace

TEST_F(FilmSoundTest, SoundIsInStep)
{
    for (const bool hasSource : {true, false})
    {
        SCOPED_TRACE(hasSource);
        GameObject& object = MakeGameObject("film", {0, 0, 0});
        AudioSource* source = hasSource ? &Add<AudioSource>(object) : nullptr;
        VideoPlayer& player = Add<VideoPlayer>(object);
        EXPECT_EQ(player.GetAudioOutputMode(), hasSource ? kVideoAudioSource : kVideoAudioDirect);
        player.SetTimeUpdateMode(kVideoDSPTime);
        player.SetClip(&MakeClipWithTone());
        player.SetTargetAudioSource(0, source);

        float volume = 0;
        while (volume < 0.1F && player.GetFrame() < 60)
            volume = ListenToFrame();
        EXPECT_NEAR(player.GetFrame(), 25, 1);
        ListenToFrame();
        const float full = ListenToFrame();
        EXPECT_GT(full, 0.3F);

        player.Pause();
        ListenToFrame();
        EXPECT_LT(ListenToFrame(), 0.001F);
        player.Play();
        ListenToFrame();
        if (hasSource)
            source->SetVolume(0.5F);
        else
            player.SetDirectAudioVolume(0, 0.5F);
        ListenToFrame();
        EXPECT_NEAR(ListenToFrame(), full / 2, 0.02F);
        player.Stop();
        ListenToFrame();
        EXPECT_LT(ListenToFrame(), 0.001F);
    }
    EXPECT_EQ(log.GetText(), "");
}

namespace
{
/// The pitch tells the time.
constexpr double kFirstPitch = 400, kPitchesPerSecond = 100;

std::vector<float> MakeRisingTone(int seconds)
{
    std::vector<float> samples(size_t(seconds) * AudioOutput::kRate);
    double phase = 0;
    for (size_t i = 0; i < samples.size(); ++i)
    {
        const double pitch = kFirstPitch + kPitchesPerSecond * double(i) / AudioOutput::kRate;
        phase += 2 * std::numbers::pi * pitch / AudioOutput::kRate;
        samples[i] = 0.4F * float(std::sin(phase));
    }
    return samples;
}

/// The time in the film at which these stereo samples begin, or nothing in silence.
std::optional<double> HearTime(const std::vector<float>& samples)
{
    std::vector<double> crossings;
    for (size_t i = 2; i + 2 < samples.size(); i += 2)
        if (samples[i] < 0 && samples[i + 2] >= 0)
            crossings.push_back((double(i) / 2 + samples[i] / (samples[i] - samples[i + 2])) / AudioOutput::kRate);
    if (crossings.size() < 10)
        return std::nullopt;
    const double first = crossings.front(), last = crossings.back();
    const double pitch = double(crossings.size() - 1) / (last - first);
    return (pitch - kFirstPitch) / kPitchesPerSecond - (first + last) / 2;
}
} // namespace

/// Small losses add up: each deed is done fifteen times.
TEST_F(FilmSoundTest, SoundStaysInStepWhateverIsDoneAgainAndAgain)
{
    struct Deed
    {
        const char* name;
        void (*act)(VideoPlayer& player);
    };
    constexpr Deed kAgain[] = {
        {"pauses", [](VideoPlayer& player) { player.Pause(); }},
        {"stands", [](VideoPlayer& player) { player.SetPlaybackSpeed(0); }},
        {"steps", [](VideoPlayer& player) { player.StepForward(); }},
        {"stays", [](VideoPlayer& player) { player.SetFrame(player.GetFrame()); }},
        {"is put a frame on", [](VideoPlayer& player) { player.SetFrame(player.GetFrame() + 1); }},
        {"is put back", [](VideoPlayer& player) { player.SetFrame(player.GetFrame() - 4); }},
        {"is put ahead", [](VideoPlayer& player) { player.SetFrame(player.GetFrame() + 7); }}};
    constexpr int kLength = 10;
    GetTimeManager().SetCaptureDeltaTime(0);
    for (const std::string& film :
         WriteFilms({.frameCount = kLength * kFrameRate, .sounds = {{.samples = MakeRisingTone(kLength)}}}))
        for (const Deed& deed : kAgain)
        {
            SCOPED_TRACE(film + " " + deed.name);
            VideoPlayer& player = Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
            player.SetControlledAudioTrackCount(1);
            player.SetURL(film.c_str());
            const auto listen = [&]
            {
                WaitForJobs();
                PlayFrame();
                WaitForJobs();
                return HearTime(PlayFrames(4));
            };
            for (int i = 0; i < 1000 && player.GetFrame() < 8; ++i)
                listen();
            for (int time = 0; time < 15; ++time)
            {
                deed.act(player);
                for (int i = 0; i < 4; ++i)
                    listen();
                player.SetPlaybackSpeed(1);
                player.Play();
                for (int i = 0; i < 4; ++i)
                    listen();
            }
            const std::optional<double> heard = listen();
            ASSERT_TRUE(heard);
            EXPECT_NEAR(*heard, player.GetTime(), film.ends_with("mp4") ? 0.022 : 0.004); // MP4 is read by packets
            player.Stop();
        }
}

/// Where the film itself is silent at its end, its beginning must not be heard too early.
TEST_F(FilmSoundTest, LoopsHaveNoGap)
{
    for (const bool isMP4 : {false, true})
        for (const bool isHalfSilent : {false, true})
        {
            SCOPED_TRACE(testing::Message() << isMP4 << isHalfSilent);
            const GameData::FilmDescription description{
                .sounds = {{.samples = MakeTone(1000, isHalfSilent ? kRate / 2 : kRate).samples}}};
            const std::string film =
                isMP4 ? GameData::PlatformFilm(description, "mp4", "libx264") : GameData::Film(description);
            if (film.empty())
                GTEST_SKIP() << "the machine lacks the libraries";
            VideoPlayer& player = Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
            player.SetTimeUpdateMode(kVideoDSPTime);
            player.SetControlledAudioTrackCount(1);
            player.SetLooping(true);
            player.SetURL(folder.Write(isMP4 ? "film.mp4" : "film.webm", film).c_str());
            PlayWhile([&] { return player.GetFrame() < 0; });
            for (int i = 0; i < 5; ++i)
                ListenToFrame();
            for (int i = 0; i < 60; ++i)
            {
                const float volume = ListenToFrame();
                const bool isInSilence = player.GetFrame() > 16 && player.GetFrame() < 23;
                if (!isHalfSilent || isInSilence)
                {
                    EXPECT_NEAR(volume, isHalfSilent ? 0 : 0.35F, 0.03F);
                }
            }
            player.Stop();
        }
}

namespace
{
const StorySetting<VideoPlayer> kDeeds[] = {
    {"play", [](VideoPlayer& player, int) { player.Play(); }},
    {"pause", [](VideoPlayer& player, int) { player.Pause(); }},
    {"end", [](VideoPlayer& player, int) { player.Stop(); }},
    {"step", [](VideoPlayer& player, int) { player.StepForward(); }},
    {"frame", [](VideoPlayer& player, int value) { player.SetFrame(15 * value); }},
    {"speed", [](VideoPlayer& player, int value) { player.SetPlaybackSpeed(float(value)); }},
    {"loop", [](VideoPlayer& player, int value) { player.SetLooping(value % 2); }},
    {"patience", [](VideoPlayer& player, int value) { player.SetSkipOnDrop(value % 2); }},
    {"clock", [](VideoPlayer& player, int value) { player.SetTimeUpdateMode(VideoTimeUpdateMode(value % 3)); }},
    {"screen", [](VideoPlayer& player, int value) { player.SetRenderMode(VideoRenderMode(value)); }},
    {"sound", [](VideoPlayer& player, int value) { player.SetAudioOutputMode(VideoAudioOutputMode(value)); }},
    {"loudspeaker", [](VideoPlayer& player, int) { GameObjectSystem::Add<AudioSource>(player.GetGameObject()); }},
    {"switch", [](VideoPlayer& player, int value) { player.SetEnabled(value != 0); }},
    {"clone", [](VideoPlayer& player, int value) { value ? nullptr : CloneObject(player.GetGameObject()); }},
    {"last hour", [](VideoPlayer& player, int) { DestroyObjectHighLevel(&player.GetGameObject()); }},
};
} // namespace

/// While jobs decode films, and the mixer's own thread plays their sound, scripts destroy whatever these may be using.
TEST_F(FilmSoundTest, NobodyReadsWhatIsGone)
{
    manager.GetRenderer().Stop(); // the device takes over
    VideoClip& original = MakeClipWithTone();
    const auto change = [&](ToldStory& story)
    {
        VideoPlayer* const player = FindAny<VideoPlayer>(story);
        VideoClip* const clip = FindAny<VideoClip>(story);
        auto* const target = FindAny<RenderTexture>(story);
        auto* const source = FindAny<AudioSource>(story);
        const int kind = story.Pick(12);
        if (player && kind > 4)
            return ChangeOneOf(kDeeds, *player, story);
        story.Tell("world: %d", kind);
        if (kind == 0 && clip != &original)
            return DestroyObjectHighLevel(clip);
        if (kind == 1 && target && target->GetName() == std::string("target"))
            return DestroyObjectHighLevel(target);
        if (kind == 2 && source)
            return DestroyObjectHighLevel(source);
        VideoPlayer& changed = player && kind == 3 ? *player : Add<VideoPlayer>(MakeGameObject("film", {0, 0, 0}));
        RenderTexture& screen = MakeTarget(64, 48, kTexDim2D);
        screen.SetName("target");
        changed.SetRenderMode(kVideoRenderTexture);
        changed.SetTargetTexture(&screen);
        changed.SetClip(CloneObject(original));
        changed.Play();
    };
    const auto tell = [&](ToldStory& story) -> std::string
    {
        while (story.NextStep())
        {
            change(story);
            GetTimeManager().SetCaptureDeltaTime(story.Toss() ? 1.0F / kFrameRate : 0); // or nobody waits for pictures
            for (int i = story.Pick(5); i > 0; --i)
            {
                PlayFrame();
                GetAudioModuleInterface()->Update();
            }
        }
        while (VideoPlayer* player = FindAny<VideoPlayer>(story))
            DestroyObjectHighLevel(&player->GetGameObject());
        for (int i = 0; i < 2; ++i)
        {
            WaitForJobs();
            PlayFrame();
        }
        log.TakeText();
        return VideoPlaybackMgr::GetGlobal().GetPlaybackCount() == 0 ? "" : "films are left";
    };
    TellStories({.count = 10, .length = 40}, tell);
}
