/*
 * Plays VP8 films out of WebM files. OpenRange sets up the cursor that walks through the file, the
 * decoders for colours and alpha, and the description in m_Info. Reading takes a frame from the
 * cursor, decodes it and converts it to RGBA or copies its planes. m_NextTime follows the cursor
 * and tells where the next picture is expected; whatever moves the cursor after opening must set
 * it too, as SeekToTime decides by it. Sound tracks hang on the cursor and are told of seeks and
 * loops.
 */
#include "Modules/Video/WebM/VP8VideoMedia.h"

#include "Modules/Video/WebM/ConvertYUV420ToRGBA.h"
#include "Modules/Video/WebM/WebMBlockCursor.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Logging/LogEntry.h"

#include <algorithm>
#include <numeric>

namespace
{
constexpr uint64_t kMaxSize = 16383; // of a picture's side: VP8 has no more bits

/// Copies a plane into an image. If the image is larger, the rest becomes `ground`.
void CopyPlane(const vpx_image_t& picture, int plane, const ImageReference& image, uint8_t ground)
{
    // Colour planes have half the size, rounded up: a picture 33 wide has 17 columns of colour.
    const int shift = plane == VPX_PLANE_Y ? 0 : 1;
    const int width = int(picture.d_w + shift) >> shift;
    const int height = int(picture.d_h + shift) >> shift;
    if (width < image.GetWidth() || height < image.GetHeight())
        image.ClearImage(ColorRGBA32(0, 0, 0, ground), kClearAlphaChannel);
    image.BlitImage(0, 0,
                    ImageReference(width, height, picture.stride[plane], kFormatAlpha8_UNorm, picture.planes[plane]),
                    kBlitCopy);
}
} // namespace

VP8VideoMedia::VP8VideoMedia() = default;
VP8VideoMedia::~VP8VideoMedia() = default;

bool VP8VideoMedia::IsRemotePath(const core::string& path) const
{
    return core::BeginsWithCaseInsensitive(path, "http://") || core::BeginsWithCaseInsensitive(path, "https://");
}

// --- Opening ---

bool VP8VideoMedia::OpenRange(const core::string& path, uint64_t offset, uint64_t size,
                              const VideoMediaRequest& request)
{
    // Nothing of an earlier film may remain, nor of this one if ReadFile gives up halfway with the
    // cursor or a decoder already open.
    Close();
    if (ReadFile(path, offset, size, request))
        return true;
    Close();
    return false;
}

void VP8VideoMedia::Close()
{
    m_Decoder.Close();
    m_AlphaDecoder.Close();
    m_Cursor.reset();
    m_Info = {};
    // With -1 no target passes the range check of SeekToTime.
    m_FrameCount = -1;
    m_Error = kVideoNoError;
    m_HasDecoded = false;
    m_NextTime = 0;
}

/// The pictures, if they can be decoded. Null: the log tells why not.
static const webm::TrackEntry* FindVP8Track(const WebMBlockCursor& cursor, const core::string& path)
{
    const webm::TrackEntry* const track = cursor.GetVideoTrack();
    if (!track)
    {
        LogError("Error: No video tracks were found in %s", path.c_str());
        return nullptr;
    }
    const std::string& codec = track->codec_id.value();
    if (!codec.starts_with("V_VP8"))
    {
        // A name that is nothing but the prefix is shown whole, so that the message is never empty
        // for it.
        const bool hasPrefix = codec.size() > 2 && codec.starts_with("V_");
        LogError("Error: Unsupported video codec '%s' found in %s", codec.c_str() + (hasPrefix ? 2 : 0), path.c_str());
        return nullptr;
    }
    const webm::Video& video = track->video.value();
    // Checked while the sizes still have 64 bits, so the later casts to 32 bits lose nothing.
    const auto isFit = [](uint64_t size) { return size > 0 && size <= kMaxSize; };
    if (!isFit(video.pixel_width.value()) || !isFit(video.pixel_height.value()))
    {
        LogError("Error: The pictures of %s cannot have the size that it tells", path.c_str());
        return nullptr;
    }
    return track;
}

static void DescribePictures(const webm::Video& video, bool splitsAlpha, VideoMediaInfo& info)
{
    const uint64_t width = video.pixel_width.value();
    const uint64_t height = video.pixel_height.value();
    const bool hasAlpha = video.alpha_mode.value() != 0;
    // Alpha that the film has of its own goes before the request to split the picture.
    info.alphaLayout = hasAlpha ? kVideoOwnAlpha : splitsAlpha ? kVideoSplitAlpha : kVideoNoAlpha;
    // A film 128 wide has 64 columns of colours; one that is 1 wide keeps 1, so the width is never
    // 0.
    info.width = uint32_t(info.alphaLayout == kVideoSplitAlpha ? std::max<uint64_t>(width / 2, 1) : width);
    info.height = uint32_t(height);
    info.colorStandard = kVideoBT601; // the only one of VP8
    // With sides of at most 16383 the products below stay under 2^28 and fit into 32 bits.
    const uint64_t shownWidth = std::min(video.display_width.value(), kMaxSize);
    const uint64_t shownHeight = std::min(video.display_height.value(), kMaxSize);
    if (shownWidth == 0 || shownHeight == 0)
        return;
    // A pixel's aspect is (shownWidth / width) / (shownHeight / height). A film of 720 by 576
    // shown as 1024 by 576 gives 589824 / 414720, and divided by 9216 that is 64 / 45. The width
    // is that of the whole film, also where half of it is alpha.
    const uint64_t common = std::gcd(shownWidth * height, shownHeight * width);
    info.pixelAspectNumerator = uint32_t(shownWidth * height / common);
    info.pixelAspectDenominator = uint32_t(shownHeight * width / common);
}

bool VP8VideoMedia::ReadFile(const core::string& path, uint64_t offset, uint64_t size, const VideoMediaRequest& request)
{
    std::unique_ptr<VideoDataProvider> data = OpenVideoData(path, offset, size, m_IsDownloadCancelled);
    if (!data)
    {
        LogError("Error: Unable to open %s\n\nmkvparser::EBMLHeader::Parse() failed", path.c_str());
        return false;
    }
    m_Cursor = std::make_unique<WebMBlockCursor>(std::move(data));
    // kOpen has to be zero, since any other result is taken for a failure.
    if (const WebMBlockCursor::OpenResult result = m_Cursor->Open())
    {
        const char* const step = result == WebMBlockCursor::kNoWebM      ? "EBMLHeader::Parse"
                                 : result == WebMBlockCursor::kNoSegment ? "Segment::CreateInstance"
                                                                         : "Segment::Load";
        LogError("Error: Unable to read movie header for %s\n\nmkvparser::%s() failed", path.c_str(), step);
        return false;
    }
    const webm::TrackEntry* const track = FindVP8Track(*m_Cursor, path);
    if (!track)
        return false;
    const webm::Video& video = track->video.value();
    const auto width = unsigned(video.pixel_width.value()), height = unsigned(video.pixel_height.value());
    // The decoder for alpha is opened just for films with alpha of their own. Later code asks
    // IsOpen to learn whether that is so.
    if (!m_Decoder.Open(width, height) || (video.alpha_mode.value() != 0 && !m_AlphaDecoder.Open(width, height)))
        return false;
    DescribePictures(video, request.splitAlpha, m_Info);
    ReadSoundTracks(path);

    // The rate that the file tells comes first, then the default duration in nanoseconds: 33333333
    // gives 30.
    double frameRate = video.frame_rate.value();
    if (frameRate == 0 && track->default_duration.value() != 0)
        frameRate = 1e9 / double(track->default_duration.value());
    m_Info.frameRate = float(frameRate);
    // Written as a negation so that NaN, which fails every comparison, is measured as well, like
    // zero, negative and rates above 120.
    if (!(m_Info.frameRate > 0 && m_Info.frameRate <= 120))
        MeasureFrameRate();
    // Where nobody tells the duration, the last picture is seen as long as the others.
    const double duration = m_Cursor->GetDuration();
    // Needs the frame rate from above. At 30 per second a duration of 2 s gives 60; without one,
    // the last picture at 1.967 s has number 59, and one more makes 60.
    m_FrameCount = duration > 0 ? TimeToFrame(duration) : TimeToFrame(m_Cursor->GetLastFrameTime()) + 1;
    for (const auto& sound : m_Cursor->m_SoundTracks)
        if (sound)
            sound->SetFilmEnd(GetDuration());
    return true;
}

void VP8VideoMedia::ReadSoundTracks(const core::string& path)
{
    for (const webm::TrackEntry& track : m_Cursor->GetTracks())
    {
        if (track.track_type.value() != webm::TrackType::kAudio)
            continue;
        // This list and m_Info.audioTracks grow together, one entry for each sound track, so one
        // index serves both. A track that can't be decoded is null here and keeps the default info
        // there.
        auto& sounds = m_Cursor->m_SoundTracks;
        sounds.push_back(WebMVorbisTrack::Create(track, int(sounds.size()), path));
        VideoAudioTrackInfo& info = m_Info.audioTracks.emplace_back();
        if (const WebMVorbisTrack* const sound = sounds.back().get())
            info = {sound->GetChannelCount(), sound->GetSampleRate(), track.language.value().c_str()};
    }
}

/// Measures the frame rate by the first pictures.
void VP8VideoMedia::MeasureFrameRate()
{
    constexpr int kMaxCount = 50;
    constexpr double kMaxSeconds = 1;
    double firstTime = 0, lastTime = 0;
    int count = 0; // of frames after the first that does not come at 0
    // The pictures read here will come again after the rewind, so their sound must not be taken
    // now.
    m_Cursor->m_IsMuted = true;
    for (int i = 0; i < kMaxCount && lastTime < kMaxSeconds && m_Cursor->ReadFrame(); ++i)
    {
        lastTime = m_Cursor->GetTime();
        // Counts intervals, not pictures: times 0, 0.033, 0.067 and 0.1 start at 0.033 and give 2
        // intervals in 0.067 s, which is 30 per second.
        if (firstTime > 0)
            ++count;
        else
            firstTime = lastTime;
    }
    m_Cursor->m_IsMuted = false;
    // Without this the first picture to be read would be the one after those measured.
    m_Cursor->Rewind();
    constexpr float kUsual = 30;
    constexpr float kHighest = 1000;
    const double span = lastTime - firstTime;
    // A film with too few pictures, or whose times don't advance, gets the usual rate instead of a
    // division by zero.
    m_Info.frameRate = count > 0 && span > 0 ? std::min(float(count / span), kHighest) : kUsual;
}

// --- Reading ---

bool VP8VideoMedia::Decode(Picture& picture)
{
    // The result points into the decoder's own picture, so it holds until the next call of Decode.
    picture.colors = m_Decoder.Decode(m_Cursor->GetFrame());
    picture.alpha = nullptr;
    m_HasDecoded |= picture.colors != nullptr;
    // Goes on even if the colours failed: alpha pictures build on each other too, and leaving one
    // out would spoil those after it. A picture without alpha data leaves `alpha` null and still
    // counts as good.
    if (m_AlphaDecoder.IsOpen() && !m_Cursor->GetAlphaFrame().empty())
    {
        picture.alpha = m_AlphaDecoder.Decode(m_Cursor->GetAlphaFrame());
        if (!picture.alpha)
            return false;
    }
    return picture.colors != nullptr;
}

bool VP8VideoMedia::ReadPicture(Picture& picture, VideoFrameInfo& frame)
{
    if (!m_Cursor)
        return false;
    const bool isRead = m_Cursor->ReadFrame();
    // At the end the cursor still tells the time of the last picture, which the branch below uses.
    const double time = m_Cursor->GetTime();
    const int64_t index = TimeToFrame(time);
    if (!isRead)
    {
        // The film has shown where it really ends, so the count is corrected: a last index of 59
        // makes 60.
        m_FrameCount = index + 1;
        m_Error = m_HasDecoded ? kVideoNoError : kVideoNoData; // else one would wait for it for ever
        frame = {index, time};
        return false;
    }
    // Set before decoding, because the cursor has moved on even if this picture turns out to be
    // damaged.
    m_NextTime = time + GetFrameDuration();
    if (!Decode(picture))
        return false;
    frame = {index, time};
    return true;
}

bool VP8VideoMedia::ReadVideoFrame(Image& image, VideoFrameInfo& frame)
{
    Picture picture;
    if (!ReadPicture(picture, frame))
        return false;
    const vpx_image_t& colors = *picture.colors;
    YUV420PlaneSet planes = {colors.planes[0], colors.planes[1], colors.planes[2], nullptr,
                             colors.stride[0], colors.stride[1], colors.stride[2], 0};
    // Files may tell a size that their pictures don't have.
    int width = std::min(int(colors.d_w), image.GetWidth());
    // The width and height are cut to what the image and the planes both have; ConvertYUV420ToRGBA
    // relies on planes at least as large as its image.
    int height = std::min(int(colors.d_h), image.GetHeight());
    if (picture.alpha)
    {
        // Alpha is stored as the luma of a picture of its own, which may have yet another size.
        planes.planeA = picture.alpha->planes[0];
        planes.strideA = picture.alpha->stride[0];
        width = std::min(width, int(picture.alpha->d_w));
        height = std::min(height, int(picture.alpha->d_h));
    }
    else if (m_Info.alphaLayout == kVideoSplitAlpha)
    {
        // Alpha begins one image width to the right in the same luma plane, so it shares the
        // stride.
        planes.planeA = planes.planeY + image.GetWidth();
        planes.strideA = planes.strideY;
        // As many columns as have alpha beside them: a picture 100 wide gives an image of 64 just
        // 36, and one narrower than the image gives none.
        width = std::clamp(int(colors.d_w) - image.GetWidth(), 0, width);
    }
    // Opaque black for what the picture doesn't reach, or old pixels would stay there.
    if (width < image.GetWidth() || height < image.GetHeight())
        image.ClearImage(ColorRGBA32(0, 0, 0, 255));
    ConvertYUV420ToRGBA(planes, image.ClipImage(0, 0, width, height));
    return true;
}

bool VP8VideoMedia::ReadVideoFramePlanes(Image& y, Image& u, Image& v, VideoFrameInfo& frame)
{
    Picture picture;
    if (!ReadPicture(picture, frame))
        return false;
    constexpr uint8_t kBlack = 16, kGrey = 128, kOpaque = 255;
    const int height = y.GetHeight();
    // With alpha of its own, the film fills the left half of `y` with brightness and the right
    // half with alpha. A film whose pictures already hold alpha on the right is copied as it is,
    // over the whole width.
    const int width = m_AlphaDecoder.IsOpen() ? y.GetWidth() / 2 : y.GetWidth();
    CopyPlane(*picture.colors, VPX_PLANE_Y, y.ClipImage(0, 0, width, height), kBlack);
    CopyPlane(*picture.colors, VPX_PLANE_U, u, kGrey);
    CopyPlane(*picture.colors, VPX_PLANE_V, v, kGrey);
    if (!m_AlphaDecoder.IsOpen())
        return true;
    // Takes the remainder, so an odd width leaves no column out: 129 is split into 64 and 65.
    const ImageReference right = y.ClipImage(width, 0, y.GetWidth() - width, height);
    // A picture that came without alpha data must overwrite the alpha of the one before.
    if (picture.alpha)
        CopyPlane(*picture.alpha, VPX_PLANE_Y, right, kOpaque);
    else
        right.ClearImage(ColorRGBA32(0, 0, 0, kOpaque), kClearAlphaChannel);
    return true;
}

bool VP8VideoMedia::SeekToTime(double seconds, double earlyStop)
{
    const int64_t target = TimeToFrame(seconds);
    if (!m_Cursor || target < 0 || target >= m_FrameCount)
        return false;
    // Already there: nothing moves, and sound that is waiting is kept.
    const int64_t next = TimeToFrame(m_NextTime);
    if (next == target)
        return true;

    // Times in files are rounded: the key frame's own may be a little later than that of its number.
    const double targetEnd = FrameToTime(target) + 0.49 * GetFrameDuration();
    // Just under half a frame of tolerance: for picture 20 at 30 per second this looks up to 0.683
    // s, which finds a key frame stored at 0.667 but not picture 21 at 0.7.
    const WebMBlockCursor::KeyFrame* const keyFrame = m_Cursor->FindKeyFrame(targetEnd);
    // Jumps when going back or when the key frame lies ahead. Otherwise reading on is shorter:
    // from 22 to 25 with a key frame at 20, jumping would decode 20 and 21 again.
    if (keyFrame && (target < next || keyFrame->time > m_NextTime))
    {
        m_Cursor->Seek(*keyFrame);
        m_NextTime = keyFrame->time;
    }
    else if (target < next)
    {
        // Going back without a known key frame means starting from the first picture.
        m_Cursor->Rewind();
        m_NextTime = 0;
    }

    m_Cursor->m_IsMuted = true;
    // How early it may stop: the sign of earlyStop makes no difference, and 0 means exactly the
    // target.
    const int64_t firstGood = TimeToFrame(seconds - std::abs(earlyStop));
    Picture unseen;
    // The time is tested before reading, as ReadFrame would already consume the picture that the
    // caller wants next. The pictures on the way must be decoded although nobody sees them,
    // because later ones build on them.
    while (TimeToFrame(m_NextTime) < firstGood && m_Cursor->ReadFrame())
    {
        Decode(unseen);
        m_NextTime = m_Cursor->GetTime() + GetFrameDuration();
    }
    m_Cursor->m_IsMuted = false;
    for (const auto& sound : m_Cursor->m_SoundTracks)
        if (sound)
            sound->Restart(m_NextTime);
    return true;
}

bool VP8VideoMedia::Rewind()
{
    if (!m_Cursor)
        return false;
    m_Cursor->Rewind();
    m_NextTime = 0;
    // Unlike a seek, this carries the sound on into the next round, so that looping stays in step
    // with the pictures.
    for (const auto& sound : m_Cursor->m_SoundTracks)
        if (sound)
            sound->BeginLoop(GetDuration());
    return true;
}

// --- Sound ---

WebMVorbisTrack* VP8VideoMedia::FindSound(uint16_t track) const
{
    // Null when no film is open, when the number is too high, and when the track can't be decoded;
    // callers treat the three alike.
    return m_Cursor && track < m_Cursor->m_SoundTracks.size() ? m_Cursor->m_SoundTracks[track].get() : nullptr;
}

void VP8VideoMedia::SetAudioTrackEnabled(uint16_t track, bool enable)
{
    if (WebMVorbisTrack* const sound = FindSound(track))
        sound->SetEnabled(enable);
}

bool VP8VideoMedia::ReadAudioSamples(uint16_t track, size_t maxSampleCount, dynamic_array<float>& samples)
{
    WebMVorbisTrack* const sound = FindSound(track);
    if (sound)
        sound->TakeSamples(maxSampleCount, samples);
    // True with no samples means that none are ready; false means that there is no such sound, and
    // `samples` is left as it was.
    return sound != nullptr;
}
