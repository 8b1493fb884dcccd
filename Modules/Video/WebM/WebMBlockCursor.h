#pragma once

#include "Modules/Video/WebM/WebMByteReader.h"
#include "Modules/Video/WebM/WebMVorbisTrack.h"

#include <span>
#include <vector>
#include <webm/callback.h>
#include <webm/webm_parser.h>

/// Goes through a WebM film from picture to picture. On the way it decodes the sound:
///
///     WebMBlockCursor cursor(std::move(bytes));
///     if (cursor.Open() == WebMBlockCursor::kOpen)
///         while (cursor.ReadFrame())
///             Show(cursor.GetFrame(), cursor.GetTime());
///
/// Times are seconds. One thread at a time.
class WebMBlockCursor final : private webm::Callback
{
public:
    explicit WebMBlockCursor(std::unique_ptr<VideoDataProvider> source) : m_Reader(std::move(source)) {}

    enum OpenResult
    {
        kOpen,
        kNoWebM,
        kNoSegment, ///< which is where all films lie
        kDamaged
    };
    /// Reads what the file says about itself. If that is nothing, because the file was written while it was recorded,
    /// it looks through all of it.
    OpenResult Open();
    const std::vector<webm::TrackEntry>& GetTracks() const { return m_Tracks; }
    /// Describes the pictures. Returns null when there are none.
    const webm::TrackEntry* GetVideoTrack() const;
    double GetDuration() const { return m_Duration; }      ///< 0 when the file does not tell
    double GetLastFrameTime() const { return m_LastTime; } ///< known only when the duration isn't

    /// The sounds that can be played. All other sounds of the file are null.
    dynamic_array<std::unique_ptr<WebMVorbisTrack>> m_SoundTracks{kMemVideo};
    bool m_IsMuted = false; ///< sounds are left out

    /// Reads the next picture, and decodes the sounds that come before the one after it. Returns false at the film's
    /// end, or where the file is damaged or can't be read: from then on, until somebody seeks.
    bool ReadFrame();
    // These concern the last picture that was read.
    std::span<const uint8_t> GetFrame() const { return m_Frame; }
    std::span<const uint8_t> GetAlphaFrame() const { return m_Alpha; } ///< empty without any
    double GetTime() const { return m_Time; }

    struct KeyFrame
    {
        double time;
        uint64_t clusterPosition;
    };
    /// Finds the last known key frame up to that time. Returns null when there is none: then reading begins at the
    /// start.
    const KeyFrame* FindKeyFrame(double seconds) const;
    /// Goes to a key frame, which is read next.
    void Seek(const KeyFrame& keyFrame);
    void Rewind();

private:
    enum Task
    {
        kReadHeaders,
        kReadCues,
        kListKeyFrames,
        kReadFrames
    };

    // These implement webm::Callback.
    webm::Status OnElementBegin(const webm::ElementMetadata& element, webm::Action* action) override;
    webm::Status OnEbml(const webm::ElementMetadata& element, const webm::Ebml& header) override;
    webm::Status OnSegmentBegin(const webm::ElementMetadata& element, webm::Action* action) override;
    webm::Status OnSeek(const webm::ElementMetadata& element, const webm::Seek& seek) override;
    webm::Status OnInfo(const webm::ElementMetadata& element, const webm::Info& info) override;
    webm::Status OnTrackEntry(const webm::ElementMetadata& element, const webm::TrackEntry& track) override;
    webm::Status OnCuePoint(const webm::ElementMetadata& element, const webm::CuePoint& cue) override;
    webm::Status OnClusterBegin(const webm::ElementMetadata& element, const webm::Cluster& cluster,
                                webm::Action* action) override;
    webm::Status OnSimpleBlockBegin(const webm::ElementMetadata& element, const webm::SimpleBlock& block,
                                    webm::Action* action) override;
    webm::Status OnBlockBegin(const webm::ElementMetadata& element, const webm::Block& block,
                              webm::Action* action) override;
    webm::Status OnBlockGroupEnd(const webm::ElementMetadata& element, const webm::BlockGroup& group) override;
    webm::Status OnFrame(const webm::FrameMetadata& frame, webm::Reader* reader, uint64_t* bytesLeft) override;

    void StartAt(uint64_t position, Task task);
    webm::Status Parse();
    void AddKeyFrame(double time, uint64_t clusterPosition);
    double ToSeconds(double units) const;
    bool IsVideoBlock() const { return m_BlockTrack == m_VideoTrackNumber; }
    webm::Status BeginBlock(const webm::Block& block, webm::Action* action);
    WebMVorbisTrack* FindEnabledSound(uint64_t track) const;

    WebMByteReader m_Reader;
    webm::WebmParser m_Parser;
    Task m_Task = kReadHeaders;

    // The file's description of itself
    bool m_IsWebM = false;
    uint64_t m_SegmentPosition = 0; // of its contents; places in the file count from there
    uint64_t m_CuesPosition = 0;
    uint64_t m_FirstCluster = 0;
    double m_SecondsPerUnit = 0.001;
    double m_Duration = 0;
    double m_LastTime = 0;
    std::vector<webm::TrackEntry> m_Tracks;
    uint64_t m_VideoTrackNumber = 0;
    dynamic_array<KeyFrame> m_KeyFrames{kMemVideo}; // by time
    bool m_HasCues = false;                         // which told them

    // The present place
    uint64_t m_ClusterPosition = 0;
    double m_ClusterTime = 0;
    uint64_t m_BlockTrack = 0;
    double m_BlockTime = 0;
    double m_FirstTime = 0;      // pictures before are left out
    bool m_IsBlockTaken = false; // a picture's, by this ReadFrame
    bool m_HasEnded = false;     // there is no block to go on with

    // Memory for blocks, which may have several pictures. All of it is used again.
    dynamic_array<uint8_t> m_Block{kMemVideo};
    dynamic_array<size_t> m_FrameEnds{kMemVideo};
    size_t m_NextFrame = 0;
    std::span<const uint8_t> m_Frame;
    dynamic_array<uint8_t> m_Alpha{kMemVideo};
    double m_Time = 0;
    dynamic_array<uint8_t> m_Packet{kMemVideo}; // of a sound
    bool m_IsSoundDamaged = false;              // the rest of the block is left out
};
