#pragma once

#include "Modules/Video/Playback/VideoMediaPlayback.h"

/// Makes films play, decodes them ahead, and ends them when their jobs are done:
///
///     VideoError error;
///     VideoMediaPlayback* playback = manager.CreatePlayback(location, true, error);
///     manager.Update();                  // once a frame
///     manager.Release(playback);
///
/// Video players and playables share the global one; scripts may have others. Main thread only.
class VideoPlaybackMgr
{
public:
    VideoPlaybackMgr();
    VideoPlaybackMgr(const VideoPlaybackMgr&) = delete;
    ~VideoPlaybackMgr();

    static VideoPlaybackMgr& GetGlobal(); ///< made by the first call
    static VideoPlaybackMgr* GetGlobalPtr();
    static void DestroyGlobal();

    /// Makes a playback. Returns null without an error when there is no reader for such films. With `updatesPlayback`
    /// the manager also calls its Update.
    VideoMediaPlayback* CreatePlayback(const VideoLocation& location, bool updatesPlayback, VideoError& error);
    void Release(VideoPlayback* playback); ///< ignores null, and playbacks of other managers
    size_t GetPlaybackCount() const;       ///< with those that are not closed yet

    void Update();
    void SyncAllToExternalReference();

private:
    struct Entry
    {
        VideoMediaPlayback* playback;
        bool updatesPlayback;
    };

    void ScheduleDecodeWork();

    dynamic_array<Entry> m_Playbacks{kMemVideo};
};
