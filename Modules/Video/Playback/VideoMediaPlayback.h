#pragma once

#include "Modules/Video/VideoJobChain.h"
#include "Modules/Video/VideoMedia.h"
#include "Modules/Video/VideoPlayback.h"

#include <optional>

/// The place of a film, and the wishes for how it is read.
struct VideoLocation
{
    core::string path; ///< or an address
    uint64_t offset = 0;
    uint64_t size = 0; ///< 0: up to the end
    VideoMediaKind kind = kVideoMediaUnknown;
    bool textureOutput = true; ///< frames go into render textures; else into plain ones
    bool splitAlpha = false;
};

/// Plays what a VideoMedia reads. A background job opens the film. Then each frame adds jobs, all in one chain, which
/// seek and decode ahead; the output hands out the frame that is due.
///
/// Belongs to a VideoPlaybackMgr, which calls ScheduleDecodeWork and destroys it step by step: Close, and when it is
/// closed, its end.
class VideoMediaPlayback final : public VideoPlayback
{
public:
    VideoMediaPlayback(const VideoLocation& location, uint32_t frameQueueSize);
    ~VideoMediaPlayback() override; ///< call it when the playback is closed

    /// Whether there is a reader for such films.
    bool HasMedia() const { return m_Media != nullptr; }

    void SetPreparedCallback(VideoCallback prepared) { m_Prepared = prepared; }
    /// Sets what is called when the film has come to its end, whether it loops or not.
    void SetLoopPointCallback(VideoCallback loopPoint) { m_LoopPoint = loopPoint; }
    /// Sets what is called in each update, once the film is open.
    void SetUpdatedCallback(VideoCallback updated) { m_Updated = updated; }
    VideoDelegate m_PreparedDelegate; ///< for those of scripts
    VideoDelegate m_LoopPointDelegate;
    VideoDelegate m_ErrorDelegate; ///< hears why the film can't be opened

    /// Waits until the film is read. Films in the network may take for ever, and are opened by the next Update instead.
    void WaitUntilRead();
    /// Called once a frame by the owner of the film.
    void Update();
    bool NeedsDecodeWork() const;
    void ScheduleDecodeWork(JobBatchDispatcher& dispatcher);
    const JobFence& GetDecodeFence() const { return m_Jobs.GetLast(); }

    /// Stops for ever. Nobody wants what its jobs still do.
    void Close();
    bool IsClosing() const { return m_IsClosing; }
    bool IsClosed() const { return m_IsClosed.load(std::memory_order_acquire); }
    void WaitUntilClosed();

    const VideoMediaInfo& GetInfo() const override;
    double GetDuration() const override { return m_IsOpen ? m_Media->GetDuration() : 0; }
    uint64_t GetFrameCount() const override;
    bool HasAlpha() const override { return m_IsOpen && m_Output->HasAlpha(); }
    VideoError GetStatus() const override { return m_Status; }
    bool IsPrepared() const override { return m_IsOpen; }
    bool IsReady() const override { return m_IsOpen && !m_Seek && m_Output->HasFrameReady(); }

    void Step() override;
    double GetTime() const override;
    void SeekAhead(double seconds) override;
    void SetPlaybackSpeed(float speed) override;
    bool GetLoop() const override { return m_Loop; }
    void SetLoop(bool loop) override;
    bool GetSkipOnDrop() const override { return m_SkipOnDrop; }
    void SetSkipOnDrop(bool skip) override;

private:
    struct Seek
    {
        double time;      // in the film
        double clockTime; // the clock's when it is done
        VideoCallback completed;
        bool isCatchUp = false; // the clock goes on meanwhile
        bool isNear = false;    // nothing is read again
        bool isShown = false;   // the frame is on show: the film goes on as if nobody had asked
        bool isScheduled = false;
        JobFence fence = {};
    };
    struct ReadJob;

    void SeekMedia(double seconds, VideoCallback completed) override;
    bool IsFrameNear(int64_t frame, double loopTime) const;
    void SetClockToLastFrame();
    void GoToNextFrame();
    void OnStop() override;
    bool IsSoundReady() const override { return !m_IsSoundWaiting; }
    void HoldSound();
    void FindSoundStart();
    void StartSound();
    bool GetTextureAtClockTime(Texture* target, int64_t& frameIndex) override;
    bool GetTextureForNextFrame(Texture* target, int64_t& frameIndex) override;
    bool HasFrameAfter(double time) const override;

    void Open();
    VideoError FinishOpen();
    void CompleteOpen();
    void CompleteSeek();
    void BeginSeek(const Seek& seek);
    void ScheduleSeek(JobBatchDispatcher& dispatcher);
    void UpdateSourceRate();
    bool TakeEnd();
    bool FetchFrame(double time, Texture* target, int64_t& frameIndex);
    double GetLastFrameTime() const;
    double GetPictureTime() const;
    void InvalidateJobs();

    const VideoLocation m_Location;
    const uint32_t m_FrameQueueSize;
    std::unique_ptr<VideoMedia> m_Media; // null when there is none, or it could not be opened
    std::unique_ptr<VideoMediaOutput> m_Output;
    VideoError m_Status = kVideoNoError;
    bool m_IsOpen = false;

    // The results of the job that opens the film
    JobFence m_OpenFence;
    VideoError m_OpenError = kVideoNoError;
    std::atomic<bool> m_IsOpenDone{false};

    VideoJobChain m_Jobs;
    std::optional<Seek> m_Seek;         // the newest, until it is done
    bool m_IsSoundWaiting = false;      // since the picture has jumped, until it is where the sound goes on
    std::optional<double> m_SoundStart; // that time, once it is known
    bool m_IsRewindWanted = false;
    JobFence m_RewindFence;

    VideoCallback m_Prepared;
    VideoCallback m_LoopPoint;
    VideoCallback m_Updated;
    bool m_Loop = false;
    bool m_SkipOnDrop = true;
    double m_SourceRate;
    double m_LastCheckTime = -1; // when the end was tested last; -1: not since the start or a seek
    double m_LastEndTime = -1;
    bool m_TakesTimeFromOutput = true; // and not from the frame that was shown last

    bool m_IsClosing = false;
    JobFence m_CloseFence;
    std::atomic<bool> m_IsClosed{false};
};
