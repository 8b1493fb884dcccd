/*
 * Keeps a list of video players and drives them through one global instance. In a frame, Update
 * advances the shared clock, updates the playback manager and then the players, and repeats the
 * last two steps for players that still wait for a frame; RenderAll draws later. Players are
 * walked through a copy of the list, because their callbacks may change it. GetVideoManager may
 * only be used between Create and Destroy.
 */
#include "Modules/Video/Player/VideoManager.h"

#include "Modules/Video/Frames/VideoShaders.h"
#include "Modules/Video/Playback/VideoPlaybackMgr.h"
#include "Modules/Video/Player/VideoPlayer.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/Graphics/Mesh.h"
#include "Runtime/Player/TimeManager.h"

static constexpr int kMostPasses = 10000; // while players wait for frames that they may not skip

static VideoManager* s_VideoManager = nullptr;

VideoManager& GetVideoManager()
{
    return *s_VideoManager;
}

static void RenderForPhotograph(Camera& camera)
{
    s_VideoManager->RenderForPhotograph(camera);
}

void VideoManager::Create()
{
    s_VideoManager = new VideoManager;
    GlobalCallbacks::Get().cameraWillRenderStandalone.Register(&::RenderForPhotograph);
}

void VideoManager::Destroy()
{
    // Unregistered first, since the callback uses the pointer that is cleared below.
    GlobalCallbacks::Get().cameraWillRenderStandalone.Unregister(&::RenderForPhotograph);
    VideoPlaybackMgr::DestroyGlobal();
    ReleaseVideoShaders();
    delete std::exchange(s_VideoManager, nullptr);
}

void VideoManager::AddVideoPlayer(VideoPlayer& player)
{
    // SetPaused only reaches players in the list, so one that comes during a pause learns of it
    // here.
    player.SetEngineWantsPlay(!m_IsPaused);
    m_Players.push_back(&player);
}

void VideoManager::RemoveVideoPlayer(VideoPlayer& player)
{
    erase(m_Players, &player);
}

/// Scripts that hear of one player may add others, and destroy any.
template <class Function>
void VideoManager::ForEachPlayer(Function function)
{
    // If A's callback destroys B and adds D, then B fails the check and is not touched, and D
    // waits for the next walk.
    const dynamic_array<VideoPlayer*> players(m_Players, kMemTempAlloc);
    for (VideoPlayer* player : players)
        if (contains(m_Players, player))
            function(*player);
}

void VideoManager::AdvanceClock()
{
    const double now = GetTimeManager().GetActiveTime().GetUnpausedTime();
    // The first update advances by 0, as there is no earlier time to measure from.
    m_Clock.Advance(m_LastTime < 0 ? 0 : now - m_LastTime);
    m_LastTime = now;
}

void VideoManager::Update()
{
    AdvanceClock();
    dynamic_array<VideoPlayer*> waiting(kMemTempAlloc);
    const auto update = [&](VideoPlayer& player)
    {
        if (player.UpdatePlayback())
            waiting.push_back(&player);
        player.InvokeScriptCallbacks();
    };
    VideoPlaybackMgr* playbacks = VideoPlaybackMgr::GetGlobalPtr();
    if (playbacks)
    {
        playbacks->SyncAllToExternalReference();
        playbacks->Update();
    }
    ForEachPlayer(update);
    for (int pass = 1; pass < kMostPasses && !waiting.empty(); ++pass)
    {
        // Emptied so that update can fill it anew: if A and B wait and B gets its frame, only A is
        // left for the next pass. A player destroyed meanwhile is only compared by address.
        const dynamic_array<VideoPlayer*> again = std::exchange(waiting, {});
        playbacks->SyncAllToExternalReference();
        playbacks->Update();
        ForEachPlayer(
            [&](VideoPlayer& player)
            {
                if (contains(again, &player))
                    update(player);
            });
    }
}

void VideoManager::RenderAll()
{
    ForEachPlayer([](VideoPlayer& player) { player.Render(); });
}

/// Called when a script has the camera render outside of the frame's own cameras.
void VideoManager::RenderForPhotograph(Camera& camera)
{
    ForEachPlayer([&](VideoPlayer& player) { player.RenderForPhotograph(camera); });
}

void VideoManager::SetPaused(bool isPaused)
{
    // Set before the walk, so that a player added during it starts with the new state.
    m_IsPaused = isPaused;
    ForEachPlayer(
        [&](VideoPlayer& player)
        {
            if (isPaused)
                player.Pause(VideoPlayer::kEngine);
            else
                player.Play(VideoPlayer::kEngine);
        });
}

Mesh& VideoManager::GetQuad()
{
    // Made on first use, and again if the mesh has gone.
    if (Mesh* quad = m_Quad)
        return *quad;
    Mesh& quad = *Mesh::Create();
    quad.SetHideFlags(kHiddenAndNeverSaved);
    // Texture coordinates equal positions, and both triangles share the diagonal from corner 0 to
    // 2.
    const Vector3f corners[] = {{0, 0, 0}, {0, 1, 0}, {1, 1, 0}, {1, 0, 0}};
    const float coordinates[] = {0, 0, 0, 1, 1, 1, 1, 0};
    const uint16_t triangles[] = {0, 1, 2, 0, 2, 3};
    quad.SetVertices(corners, 4);
    quad.SetUv(0, coordinates, 2, 4);
    quad.SetIndices(triangles, 6, 0, kPrimitiveTriangles);
    m_Quad = &quad;
    return quad;
}
