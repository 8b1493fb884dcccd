/*
 * Exercises video playback on two levels. The first functions work on VideoPlayer components, with
 * listeners that write to the log, so that the test can read there what happened and in which
 * order. Open, OpenDamaged, UpdateFilm and Close use the playback manager beneath, without a
 * component, and share s_Manager and s_Playback: Open comes first, UpdateFilm runs repeatedly
 * until the film has ended, and Close comes last. Projectionist is a behaviour that watches a
 * looping film and quits the game.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Video.h"

using namespace QuarnEngine;

namespace
{
// Takes the first player found, without a check: the scene must hold at least one.
VideoPlayer* FindPlayer()
{
    return (*Object::FindObjectsOfType<VideoPlayer>())[0];
}

/// Everything that scripts hear goes into the log.
void Listen()
{
    VideoPlayer* player = FindPlayer();
    player->prepareCompleted = [] { Debug::Log("prepared"); };
    player->started = [] { Debug::Log("started"); };
    player->frameReady = [](int64_t frame) { Debug::Log("frame " + std::to_string(frame)); };
    player->loopPointReached = [] { Debug::Log("end"); };
    player->seekCompleted = [] { Debug::Log("there"); };
    player->frameDropped = [] { Debug::Log("dropped"); };
    player->errorReceived = [](System::String* message) { Debug::Log(message->Utf8()); };
}

/// Listeners may do anything, also to the players that are told next.
void PlayWhenPrepared()
{
    VideoPlayer* player = FindPlayer();
    // Captures the pointer by value, because the listener runs long after this function and its
    // local variable are gone.
    player->prepareCompleted = [=]
    {
        Debug::Log("prepared");
        player->Play();
    };
    player->started = [=]
    {
        Debug::Log("started");
        // Removes the player from within its own event, while the engine is still busy telling of
        // the start.
        Object::DestroyImmediate(player->GetGameObject());
    };
    // Without this the film could start by itself; now it starts through Play in the listener
    // above.
    player->SetPlayOnAwake(false);
    player->Prepare();
}

void CheckPlayer()
{
    // Fetched before "cinema" exists, as FindPlayer could otherwise return the new player, which
    // has no clip.
    VideoClip* film = FindPlayer()->GetClip();
    VideoPlayer* player = New<GameObject>("cinema")->AddComponent<VideoPlayer>();
    Expect(player->GetFrame() == -1 && player->GetTime() == 0 && player->GetLength() == 0 && !player->GetClip());
    Expect(player->GetRenderMode() == VideoRenderMode::RenderTexture);
    Expect(player->GetAudioOutputMode() == VideoAudioOutputMode::Direct);
    player->SetAudioOutputMode(VideoAudioOutputMode::None);
    // Negative speeds end up as 0 and throw nothing.
    player->SetPlaybackSpeed(-1);
    Expect(player->GetPlaybackSpeed() == 0);
    player->SetUrl(" \t");
    Expect(player->GetUrl() == "");
    player->SetUrl(" nothing.webm ");
    Expect(player->GetUrl() == "nothing.webm");
    // A clip takes the place of the URL, which becomes empty. The film has 60 frames in 2.4
    // seconds, so 25 a second.
    player->SetClip(film);
    Expect(player->GetUrl() == "" && player->GetFrameCount() == 60 && player->GetLength() == 2.4);

    Expect(CallEngine<"QuarnEngine.Video.VideoPlayer::get_controlledAudioTrackMaxCount", uint16_t>() == 64);
    VideoPlayer* none = nullptr;
    ExpectThrows<System::NullReferenceException>([=] { none->Play(); });
    player->SetEnabled(false);
    player->Play(); // is logged
    Object::DestroyImmediate(player->GetGameObject());
}

// --- Without a player ---

QuarnEngineInternal::VideoPlaybackMgr* s_Manager;
QuarnEngineInternal::VideoPlayback* s_Playback;

void Open()
{
    s_Manager = New<QuarnEngineInternal::VideoPlaybackMgr>();
    Expect(!s_Manager->CreateVideoPlayback(""));
    auto* prepared = New<QuarnEngineInternal::VideoDelegate>([] { Debug::Log("prepared"); });
    auto* end = New<QuarnEngineInternal::VideoDelegate>(
        []
        {
            Debug::Log("end");
            s_Manager->ReleaseVideoPlayback(s_Playback);
            s_Manager->ReleaseVideoPlayback(s_Playback); // means nothing any more
        });
    s_Playback = s_Manager->CreateVideoPlayback("film.webm", prepared, end);
    Expect(s_Playback && s_Manager->GetVideoPlaybackCount() == 1);
    s_Playback->SeekToFrame(3, nullptr); // too early
}

void OpenDamaged()
{
    auto* failed =
        New<QuarnEngineInternal::VideoMessageDelegate>([](System::String* message) { Debug::Log(message->Utf8()); });
    // Creation succeeds even for a damaged file; the failure arrives through the message delegate.
    Expect(s_Manager->CreateVideoPlayback("damaged.webm", nullptr, nullptr, failed));
}

void UpdateFilm()
{
    s_Manager->Update();
    // Update may have reached the end of the film, whose delegate releases the playback and leaves
    // m_Ptr null. The pointer must therefore be tested first and after Update, since IsReady
    // throws on a released playback.
    if (s_Playback->m_Ptr && s_Playback->IsReady())
        s_Playback->StartPlayback();
}

void Close()
{
    // Expects that the end delegate has already released the playback; nothing here does so.
    ExpectThrows<System::ArgumentNullException>([] { s_Playback->IsReady(); });
    s_Manager->Dispose();
    ExpectThrows<System::ArgumentNullException>([] { s_Manager->Update(); });
}

/// Tells of its film, and ends the game with the second loop, or the next one of which a slow machine shows something.
struct Projectionist : MonoBehaviour
{
    void Awake()
    {
        // Has to come first: the assignments below replace two of the listeners it sets, and the
        // others stay as they are.
        Listen();
        auto* player = GetComponent<VideoPlayer>();
        player->SetSendFrameReadyEvents(true);
        player->frameReady = [this](int64_t frame)
        {
            Debug::Log("frame " + std::to_string(frame));
            // A frame number that falls means a new loop: after 58 and 59 comes 0, and 0 < 59 sets
            // the flag for good. The comparison must precede the update of lastFrame. The end of
            // the first loop thus only logs, and a later one quits with code 7.
            hasBegunAnew |= frame < lastFrame;
            lastFrame = frame;
        };
        player->loopPointReached = [this]
        {
            Debug::Log("end");
            if (hasBegunAnew)
                Application::Quit(7);
        };
    }

    int64_t lastFrame = 0;
    bool hasBegunAnew = false;
};
const auto s_Projectionist = Class<Projectionist, MonoBehaviour>("Game.Projectionist");

const auto s_VideoCalls = Class<void>("Game.VideoCalls")
                              .StaticMethod("Listen", &Listen)
                              .StaticMethod("PlayWhenPrepared", &PlayWhenPrepared)
                              .StaticMethod("CheckPlayer", &CheckPlayer)
                              .StaticMethod("Open", &Open)
                              .StaticMethod("OpenDamaged", &OpenDamaged)
                              .StaticMethod("UpdateFilm", &UpdateFilm)
                              .StaticMethod("Close", &Close);
} // namespace
