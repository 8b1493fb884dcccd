/*
 * Keeps playbacks from CreatePlayback until their background jobs have ended. Release closes a
 * playback and moves it to a list that all managers share, from which DeleteClosed frees it once
 * IsClosed holds. Update schedules the decoding first, then updates the playbacks that asked for
 * it, and at last deletes the closed ones. The last manager to go waits for those still closing
 * and clears the open lanes.
 */
#include "Modules/Video/Playback/VideoPlaybackMgr.h"

#include "Modules/Video/Playback/VideoOpenLanes.h"
#include "Runtime/Jobs/JobBatchDispatcher.h"

#include <algorithm>

namespace
{
constexpr uint32_t kFrameQueueSize = 16;

std::unique_ptr<VideoPlaybackMgr> s_Global;
int s_ManagerCount = 0;

/// Released, and not deleted yet. They may outlive their manager, and one may be in the middle of its Update.
struct Closing
{
    VideoMediaPlayback* playback;
    const VideoPlaybackMgr* manager;
};
dynamic_array<Closing> s_Closing(kMemVideo);
int s_UpdateDepth = 0; // callbacks may call managers again

void DeleteClosed()
{
    // When a callback updates another manager, the depth goes to 2 and back to 1, so the inner
    // Update deletes nothing. Only the outermost one, back at 0, may free a playback.
    if (s_UpdateDepth > 0)
        return;
    erase_if(s_Closing,
             [](const Closing& closing)
             {
                 const bool isClosed = closing.playback->IsClosed();
                 if (isClosed)
                     delete closing.playback;
                 return isClosed;
             });
}
} // namespace

VideoPlaybackMgr::VideoPlaybackMgr()
{
    ++s_ManagerCount;
}

VideoPlaybackMgr::~VideoPlaybackMgr()
{
    // Release erases the entry it is given, which is what ends this loop.
    while (!m_Playbacks.empty())
        Release(m_Playbacks.back().playback);
    // While other managers live, playbacks that are still closing stay in the shared list, and a
    // later Update of any manager deletes them.
    if (--s_ManagerCount > 0)
        return;
    for (const Closing& closing : s_Closing)
        closing.playback->WaitUntilClosed();
    DeleteClosed();
    // The list still has entries if a callback destroys the last manager during an Update, since
    // DeleteClosed then does nothing. That Update deletes them when it ends.
    if (s_Closing.empty())
        s_Closing.clear_dealloc();
    VideoOpenLanes::Clear();
}

VideoPlaybackMgr& VideoPlaybackMgr::GetGlobal()
{
    if (!s_Global)
        s_Global = std::make_unique<VideoPlaybackMgr>();
    return *s_Global;
}

VideoPlaybackMgr* VideoPlaybackMgr::GetGlobalPtr()
{
    return s_Global.get();
}

void VideoPlaybackMgr::DestroyGlobal()
{
    s_Global.reset();
}

VideoMediaPlayback* VideoPlaybackMgr::CreatePlayback(const VideoLocation& location, bool updatesPlayback,
                                                     VideoError& error)
{
    error = location.path.empty() ? kVideoCannotReadFile : kVideoNoError;
    if (error != kVideoNoError)
        return nullptr;
    auto playback = std::make_unique<VideoMediaPlayback>(location, kFrameQueueSize);
    if (!playback->HasMedia())
        return nullptr;
    m_Playbacks.push_back({playback.get(), updatesPlayback});
    return playback.release();
}

void VideoPlaybackMgr::Release(VideoPlayback* playback)
{
    const auto found = std::ranges::find(m_Playbacks, playback, &Entry::playback);
    if (found == m_Playbacks.end())
        return;
    VideoMediaPlayback* released = found->playback;
    m_Playbacks.erase(found);
    released->Close();
    // The manager is only compared, in GetPlaybackCount, and never followed: it may be gone before
    // the playback.
    s_Closing.push_back({released, this});
}

size_t VideoPlaybackMgr::GetPlaybackCount() const
{
    return m_Playbacks.size() + size_t(std::ranges::count(s_Closing, this, &Closing::manager));
}

/// Schedules the decoding. Films that play get the workers first.
void VideoPlaybackMgr::ScheduleDecodeWork()
{
    JobBatchDispatcher dispatcher;
    dynamic_array<JobFence> awaited(kMemTempAlloc);
    for (const bool isPlaying : {true, false})
    {
        for (const Entry& entry : m_Playbacks)
        {
            VideoMediaPlayback& playback = *entry.playback;
            if (playback.IsPlaying() != isPlaying || !playback.NeedsDecodeWork())
                continue;
            playback.ScheduleDecodeWork(dispatcher);
            if (playback.GetPresentationClock().IsSourceClockStepping())
                awaited.push_back(playback.GetDecodeFence());
        }
    }
    // Kick first, then wait: the awaited fences belong to jobs that the dispatcher has collected
    // above.
    dispatcher.KickJobs();
    SyncFences(awaited.data(), awaited.size());
}

void VideoPlaybackMgr::Update()
{
    for (const Entry& entry : m_Playbacks)
        if (entry.playback->GetPresentationClock().IsSourceClockStepping())
            entry.playback->WaitUntilRead();
    ScheduleDecodeWork();

    ++s_UpdateDepth;
    // A playback released by a callback is still in this copy and may get its Update after Close.
    // Its memory remains valid, because the raised depth holds back the deletion. One that is
    // added waits for the next Update.
    const dynamic_array<Entry> playbacks(m_Playbacks, kMemTempAlloc); // callbacks may add and release some
    for (const Entry& entry : playbacks)
        if (entry.updatesPlayback)
            entry.playback->Update();
    --s_UpdateDepth;
    DeleteClosed();
}

void VideoPlaybackMgr::SyncAllToExternalReference()
{
    for (const Entry& entry : m_Playbacks)
        entry.playback->SyncToExternalReference();
}
