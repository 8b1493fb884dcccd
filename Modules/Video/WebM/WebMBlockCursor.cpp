/*
 * Turns the parser's callbacks into a walk from picture to picture. m_Task decides what the
 * callbacks do, so the same code serves separate passes for headers, cues, key frames and
 * pictures. Open must come first: it makes up to three passes and leaves the cursor at the first
 * cluster. From there ReadFrame parses until BeginBlock meets the next picture and pauses.
 * Meanwhile OnFrame gathers the picture's bytes and hands sound packets to their tracks. StartAt
 * begins the passes after the headers and clears the old place.
 */
#include "Modules/Video/WebM/WebMBlockCursor.h"

#include <algorithm>

using webm::Action;
using webm::Status;

namespace
{
/// Returned to go on parsing later: the same call comes again.
constexpr Status kPause{Status::kWouldBlock};
constexpr Status kGoOn{Status::kOkCompleted};

// Appends a whole frame to the bytes. A part of one counts as the film's end: otherwise Parse
// would feed on, and OnFrame would begin again with the rest.
Status ReadAll(webm::Reader& reader, uint64_t& bytesLeft, dynamic_array<uint8_t>& bytes)
{
    const size_t begin = bytes.size();
    bytes.resize_uninitialized(begin + bytesLeft);
    uint64_t size = 0;
    const Status status = reader.Read(bytesLeft, bytes.data() + begin, &size);
    bytesLeft -= size;
    return status.code == Status::kOkPartial ? Status(Status::kEndOfFile) : status;
}
} // namespace

// --- Opening ---

WebMBlockCursor::OpenResult WebMBlockCursor::Open()
{
    // Ends with a pause at the first cluster, or at the end of the file. Neither is a parsing
    // error, so a film cut off early still opens if its segment was found.
    const Status status = Parse();
    if (!m_IsWebM)
        return kNoWebM;
    if (m_SegmentPosition == 0)
        return kNoSegment;
    if (status.is_parsing_error())
        return kDamaged;
    if (m_FirstCluster == 0)
        m_FirstCluster = m_Reader.GetSize();

    // Cues before the first cluster can be read along with the headers. Others are found by their
    // entry in the seek head.
    if (m_KeyFrames.empty() && m_CuesPosition != 0)
    {
        StartAt(m_SegmentPosition + m_CuesPosition, kReadCues);
        Parse();
    }
    // If there were cues, AddKeyFrame adds nothing from here on: the pass below then only finds
    // the last picture's time, for a file without a duration.
    m_HasCues = !m_KeyFrames.empty();
    if (!m_HasCues || m_Duration == 0)
    {
        StartAt(m_FirstCluster, kListKeyFrames);
        Parse();
    }
    std::stable_sort(m_KeyFrames.begin(), m_KeyFrames.end(),
                     [](const KeyFrame& a, const KeyFrame& b) { return a.time < b.time; });
    Rewind();
    return kOpen;
}

const webm::TrackEntry* WebMBlockCursor::GetVideoTrack() const
{
    const auto track = std::find_if(m_Tracks.begin(), m_Tracks.end(),
                                    [this](const webm::TrackEntry& track)
                                    { return track.track_number.value() == m_VideoTrackNumber; });
    return m_VideoTrackNumber != 0 ? &*track : nullptr;
}

// Runs until a callback pauses, the film ends or an error comes. Feeding again can't go on
// forever, because the reader calls a read partial only when it gave at least one byte.
Status WebMBlockCursor::Parse()
{
    Status status;
    do
        status = m_Parser.Feed(this, &m_Reader);
    while (status.code == Status::kOkPartial);
    return status;
}

void WebMBlockCursor::StartAt(uint64_t position, Task task)
{
    m_Task = task;
    m_Reader.SetEnd(m_Reader.GetSize());
    m_Reader.Seek(position);
    // The parser may still be inside elements of the old place and has to forget them.
    m_Parser.DidSeek();
    m_FirstTime = 0;
    m_HasEnded = false;
    m_FrameEnds.clear();
    m_NextFrame = 0;
}

Status WebMBlockCursor::OnElementBegin(const webm::ElementMetadata& element, Action* action)
{
    *action = Action::kRead;
    if (element.id == webm::Id::kCluster)
    {
        m_ClusterPosition = element.position;
        if (m_Task == kReadHeaders)
        {
            m_FirstCluster = element.position;
            return kPause;
        }
    }
    else if (element.id != webm::Id::kSegment)
    {
        // Parsers make room for all that an element claims to have. Films that were cut off end with their last block.
        const uint64_t contents = element.position + element.header_size;
        // With 1000 bytes in the file and contents at 900, a size of 200 is more than the 100
        // left. Clusters and segments aren't tested, since files written during recording may
        // leave their sizes open.
        if (element.size > m_Reader.GetSize() - contents)
            return Status(Status::kEndOfFile);
        if (m_Task == kReadCues && element.position == m_SegmentPosition + m_CuesPosition)
        {
            if (element.id != webm::Id::kCues)
                return Status(Status::kEndOfFile);
            // Parsing stops behind the cues instead of going on through all that follows. StartAt
            // lifts this limit.
            m_Reader.SetEnd(contents + element.size);
        }
    }
    return kGoOn;
}

Status WebMBlockCursor::OnEbml(const webm::ElementMetadata&, const webm::Ebml&)
{
    m_IsWebM = true;
    return kGoOn;
}

Status WebMBlockCursor::OnSegmentBegin(const webm::ElementMetadata& element, Action* action)
{
    // Of several films in one file, only the first is played.
    *action = m_SegmentPosition == 0 ? Action::kRead : Action::kSkip;
    if (m_SegmentPosition == 0)
        m_SegmentPosition = element.position + element.header_size;
    return kGoOn;
}

Status WebMBlockCursor::OnSeek(const webm::ElementMetadata&, const webm::Seek& seek)
{
    if (seek.id.value() == webm::Id::kCues)
        m_CuesPosition = seek.position.value();
    return kGoOn;
}

Status WebMBlockCursor::OnInfo(const webm::ElementMetadata&, const webm::Info& info)
{
    // A scale of 0 would put all pictures at the same time. With 1000000 nanoseconds per unit, a
    // duration of 5000 becomes 5 seconds.
    m_SecondsPerUnit = double(std::max<uint64_t>(info.timecode_scale.value(), 1)) / 1e9;
    const double duration = info.duration.value();
    m_Duration = duration > 0 ? ToSeconds(duration) : 0;
    return kGoOn;
}

double WebMBlockCursor::ToSeconds(double units) const
{
    constexpr double kLongest = 1e8; // three years; counts of frames stay far from overflow
    return std::clamp(units * m_SecondsPerUnit, 0.0, kLongest);
}

Status WebMBlockCursor::OnTrackEntry(const webm::ElementMetadata&, const webm::TrackEntry& track)
{
    if (m_Task != kReadHeaders)
        return kGoOn;
    if (m_VideoTrackNumber == 0 && track.track_type.value() == webm::TrackType::kVideo)
        m_VideoTrackNumber = track.track_number.value();
    m_Tracks.push_back(track);
    return kGoOn;
}

// --- Places to begin at ---

Status WebMBlockCursor::OnCuePoint(const webm::ElementMetadata&, const webm::CuePoint& cue)
{
    if (m_Task == kReadFrames || m_Task == kListKeyFrames)
        return kGoOn;
    for (const auto& place : cue.cue_track_positions)
        if (place.value().track.value() == m_VideoTrackNumber)
            AddKeyFrame(ToSeconds(double(cue.time.value())),
                        m_SegmentPosition + place.value().cluster_position.value());
    return kGoOn;
}

void WebMBlockCursor::AddKeyFrame(double time, uint64_t clusterPosition)
{
    if (!m_HasCues)
        m_KeyFrames.push_back({time, clusterPosition});
}

const WebMBlockCursor::KeyFrame* WebMBlockCursor::FindKeyFrame(double seconds) const
{
    // The first one later than the time. With key frames at 0, 2 and 4, a time of 2 or 3 finds the
    // one at 4, and the one before it is returned.
    const KeyFrame* const next =
        std::upper_bound(m_KeyFrames.begin(), m_KeyFrames.end(), seconds,
                         [](double seconds, const KeyFrame& keyFrame) { return seconds < keyFrame.time; });
    return next != m_KeyFrames.begin() ? next - 1 : nullptr;
}

void WebMBlockCursor::Seek(const KeyFrame& keyFrame)
{
    StartAt(keyFrame.clusterPosition, kReadFrames);
    // Set after StartAt, which resets it. The cluster may begin with pictures that need an earlier
    // key frame, so BeginBlock leaves them out.
    m_FirstTime = keyFrame.time;
}

void WebMBlockCursor::Rewind()
{
    StartAt(m_FirstCluster, kReadFrames);
}

// --- Reading ---

bool WebMBlockCursor::ReadFrame()
{
    if (m_NextFrame == m_FrameEnds.size())
    {
        // Lets in the block at which the last call paused: its callback comes again now and takes
        // it.
        m_IsBlockTaken = false;
        m_FrameEnds.clear();
        m_NextFrame = 0;
        // A pause means that another picture waits. After any other result, the block just read is
        // still given out, and then nothing more until a seek.
        if (!m_HasEnded)
            m_HasEnded = Parse().code != kPause.code;
        if (m_FrameEnds.empty())
            return false;
    }
    // Ends of 100 and 250 make the second picture bytes 100 to 249. The span is made only after
    // parsing, because m_Block can move while it grows.
    const size_t begin = m_NextFrame > 0 ? m_FrameEnds[m_NextFrame - 1] : 0;
    m_Frame = {m_Block.begin() + begin, m_Block.begin() + m_FrameEnds[m_NextFrame]};
    ++m_NextFrame;
    return true;
}

Status WebMBlockCursor::OnClusterBegin(const webm::ElementMetadata&, const webm::Cluster& cluster, Action* action)
{
    m_ClusterTime = double(cluster.timecode.value());
    *action = Action::kRead;
    return kGoOn;
}

Status WebMBlockCursor::OnSimpleBlockBegin(const webm::ElementMetadata&, const webm::SimpleBlock& block, Action* action)
{
    const Status status = BeginBlock(block, action);
    if (m_Task == kListKeyFrames && IsVideoBlock() && block.is_key_frame)
        AddKeyFrame(m_BlockTime, m_ClusterPosition);
    return status;
}

Status WebMBlockCursor::OnBlockBegin(const webm::ElementMetadata&, const webm::Block& block, Action* action)
{
    return BeginBlock(block, action);
}

Status WebMBlockCursor::BeginBlock(const webm::Block& block, Action* action)
{
    m_BlockTrack = block.track_number;
    // In units of a millisecond, a cluster at 5000 and a block at 40 give 5.04 seconds.
    m_BlockTime = ToSeconds(m_ClusterTime + block.timecode);
    m_IsSoundDamaged = false;
    *action = Action::kSkip;
    if (m_Task != kReadFrames)
    {
        if (IsVideoBlock())
            m_LastTime = std::max(m_LastTime, m_BlockTime);
        return kGoOn;
    }
    if (!IsVideoBlock())
    {
        if (FindEnabledSound(m_BlockTrack))
            *action = Action::kRead;
        return kGoOn;
    }
    // The next picture has come. Pausing before anything is cleared keeps the present one whole.
    if (m_IsBlockTaken)
        return kPause;
    if (m_BlockTime < m_FirstTime)
        return kGoOn;
    m_IsBlockTaken = true;
    m_Time = m_BlockTime;
    m_Block.clear();
    // A picture without transparency must not keep that of the one before.
    m_Alpha.clear();
    *action = Action::kRead;
    return kGoOn;
}

Status WebMBlockCursor::OnFrame(const webm::FrameMetadata&, webm::Reader* reader, uint64_t* bytesLeft)
{
    if (IsVideoBlock())
    {
        const Status status = ReadAll(*reader, *bytesLeft, m_Block);
        if (status.completed_ok())
            m_FrameEnds.push_back(m_Block.size());
        return status;
    }
    m_Packet.clear();
    const Status status = ReadAll(*reader, *bytesLeft, m_Packet);
    // The packet was read even after damage, so that the parser can go on behind it. The track is
    // found here, because BeginBlock skips the sound blocks that have none.
    if (status.completed_ok() && !m_IsSoundDamaged)
        m_IsSoundDamaged = !FindEnabledSound(m_BlockTrack)->Decode(m_Packet, m_BlockTime);
    return status;
}

/// Called at the end of a group. Only now is it known what belongs to the block.
Status WebMBlockCursor::OnBlockGroupEnd(const webm::ElementMetadata&, const webm::BlockGroup& group)
{
    if (!IsVideoBlock())
        return kGoOn;
    // Blocks in groups have no key frame flag. One that refers to no other block is a key frame.
    if (m_Task == kListKeyFrames && group.references.empty())
        AddKeyFrame(m_BlockTime, m_ClusterPosition);
    constexpr uint64_t kAlphaAddition = 1;
    // A picture left out for its time has not set m_IsBlockTaken, so its transparency is left out,
    // too.
    if (m_Task == kReadFrames && m_IsBlockTaken)
        for (const auto& addition : group.additions.value().block_mores)
            if (addition.value().id.value() == kAlphaAddition)
                m_Alpha.assign(addition.value().data.value().begin(), addition.value().data.value().end());
    return kGoOn;
}

WebMVorbisTrack* WebMBlockCursor::FindEnabledSound(uint64_t track) const
{
    if (m_IsMuted)
        return nullptr;
    for (const auto& sound : m_SoundTracks)
        if (sound && sound->GetNumber() == track && sound->IsEnabled())
            return sound.get();
    return nullptr;
}
