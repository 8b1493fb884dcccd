/*
 * Drives a platform media reader through a film's life: it opens a file range or a network
 * address, describes the film, then hands out pictures and sound from a position that seeks set.
 * OpenForRead measures the frame rate before it counts frames and seeks to the start, since frame
 * numbers depend on that rate. ReadPicture moves m_FrameIndex and m_FrameTime on, and sound is
 * read as far as these say, so a picture has to be read before its sound. A successful seek clears
 * the error, and SeekToTime clears a cancellation.
 */
#include "Modules/Video/AVFoundation/AVFoundationVideoMedia.h"

#include "Modules/Video/AVFoundation/AVAssetReaderVFSResourceLoaderDelegate.h"
#include "Modules/Video/Playback/VideoDataProvider.h"
#include "Runtime/Core/Format.h"
#include "Runtime/Core/StringCompare.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Logging/LogStringOnce.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <span>

namespace
{
constexpr float kUsualFrameRate = 30;
// Added before a frame number is cut to an integer: 2.995 counts as frame 3, while 2.98 stays
// frame 2.
constexpr double kFrameTolerance = 0.01; // of a frame: times are rounded

// Registration happens during static initialization. Both kinds get the same class, whose GetKind
// reports kVideoMediaPlatform for either.
[[maybe_unused]] const bool s_IsRegistered = []
{
    for (const VideoMediaKind kind : {kVideoMediaPlatform, kVideoMediaPlatformAlternative})
        SetVideoMediaFactory(
            kind, []() -> std::unique_ptr<VideoMedia> { return std::make_unique<AVFoundationVideoMedia>(); });
    return true;
}();

bool IsNetworkAddress(const core::string& path)
{
    return core::HasURLScheme(path);
}

/// Replaces characters that must not stand in an address by "%" and two digits. Those that were replaced before stay.
core::string EscapeAddress(const core::string& address)
{
    core::string escaped(kMemTempAlloc);
    for (const char character : address)
    {
        // The percent sign isn't in the list, so "a b%20c" becomes "a%20b%20c" and isn't escaped
        // twice. Bytes beyond ASCII are caught whether char is signed or not: they are either
        // negative or above '~'.
        if (character <= ' ' || character > '~' || std::strchr("\"<>\\^`{|}", character))
            escaped += core::Format("%%%02X", uint8_t(character));
        else
            escaped += character;
    }
    return escaped;
}

/// The lowest row first, as images have them.
ImageReference GetPlane(const Host::MediaPicture& picture, int plane, GraphicsFormat format)
{
    // Planes 1 and 2 have half the size, rounded up, so a picture 53 wide has 27 colour columns.
    // Planes 0 and 3 have the full size.
    const bool isColor = plane == 1 || plane == 2;
    const int width = isColor ? (picture.width + 1) / 2 : picture.width;
    const int height = isColor ? (picture.height + 1) / 2 : picture.height;
    const auto& [pixels, rowBytes] = picture.planes[plane];
    // The view begins at the last row in memory and steps backwards by a negative row size, which
    // flips the picture without copying it.
    return {width, height, -rowBytes, format, const_cast<uint8_t*>(pixels) + ptrdiff_t(height - 1) * rowBytes};
}
} // namespace

AVFoundationVideoMedia::~AVFoundationVideoMedia()
{
    Close();
}

// --- Opening and closing ---

bool AVFoundationVideoMedia::OpenRange(const core::string& path, uint64_t offset, uint64_t size,
                                       const VideoMediaRequest& request)
{
    // A second opening without Close is refused, and the film that is already open stays usable.
    if (m_Reader || path.empty())
    {
        m_Error = kVideoBadParameters;
        return false;
    }
    const VideoError error = OpenForRead(path, offset, size, request);
    // Close undoes a partial opening. The error is stored after it, so that the caller can still
    // ask for the cause.
    if (error != kVideoNoError)
        Close();
    m_Error = error;
    return error == kVideoNoError;
}

VideoError AVFoundationVideoMedia::OpenForRead(const core::string& location, uint64_t offset, uint64_t size,
                                               const VideoMediaRequest& request)
{
    m_Error = kVideoNoError;
    m_Path = ResolveMediaPath(location);
    if (!OpenReader(offset, size))
        return kVideoCannotReadFile;
    Describe(request);
    // The planar request is dropped when hardware is allowed, because the frames then go through
    // the queue to a texture that takes RGBA.
    if (request.planar && !m_IsHardwareAllowed)
        m_Reader->SetPixels(Host::MediaPixels::kYUV420);
    // This uses up three pictures. StartReading(0) below goes back to the first one.
    MeasureFrameRate();
    m_Duration = m_Reader->GetDescription().duration;
    // A duration of 1.9999 s at 25 frames per second gives 49.9975, and with the tolerance 50
    // rather than 49. OnReadingEnded replaces this by the number that was really found.
    m_FrameCount = int64_t(m_Duration * m_Info.frameRate + kFrameTolerance);
    // The queue outlives Close, which merely empties it, so a film opened later with the same
    // object uses it again.
    if (m_IsHardwareAllowed && !m_FrameQueue)
        m_FrameQueue = std::make_unique<AVFDecodedFrameQueue>(*this);
    return StartReading(0) ? kVideoNoError : kVideoCannotReadFile;
}

bool AVFoundationVideoMedia::OpenReader(uint64_t offset, uint64_t size)
{
    Host::MediaError error;
    // For an address, offset and size are ignored. Opening it gets the cancel flag, so that
    // waiting for the network can be broken off.
    if (IsNetworkAddress(m_Path))
        m_Reader = Host::MediaReader::OpenAddress(EscapeAddress(m_Path).c_str(), m_IsCancelled, error);
    else if (auto loader = AVAssetReaderVFSResourceLoaderDelegate::Open(m_Path, offset, size))
        m_Reader = Host::MediaReader::Open(std::move(loader), error);
    else
        error = {ENOENT, "The file can't be opened"};
    // No reader together with error code 0 means that the source could be opened but has no
    // pictures.
    if (!m_Reader)
        ReportError(error.code != 0 ? "AVFoundationVideoMedia::OpenForRead asset initialization"
                                    : "AVFoundationVideoMedia::OpenForRead found no video tracks",
                    error);
    return m_Reader != nullptr;
}

void AVFoundationVideoMedia::Describe(const VideoMediaRequest& request)
{
    const Host::MediaDescription& film = m_Reader->GetDescription();
    // Transparency of the film's own wins over a request for the split layout. In the split layout
    // half of the columns are alpha, so a film 128 wide is reported as 64.
    m_Info.alphaLayout = film.hasAlpha ? kVideoOwnAlpha : request.splitAlpha ? kVideoSplitAlpha : kVideoNoAlpha;
    m_Info.width = uint32_t(film.width) / (m_Info.alphaLayout == kVideoSplitAlpha ? 2 : 1);
    m_Info.height = uint32_t(film.height);
    m_Info.pixelAspectNumerator = film.pixelAspectNumerator;
    m_Info.pixelAspectDenominator = film.pixelAspectDenominator;
    m_Info.frameRate = film.frameRate > 0 ? float(film.frameRate) : kUsualFrameRate;
    m_Info.colorStandard = FindColorStandard();
    for (const Host::MediaSoundTrack& track : film.soundTracks)
    {
        // The list's size before the insertion is the new track's index, which keeps the readers
        // and m_Info.audioTracks in the same order.
        m_AudioTracks.emplace_back(*m_Reader, m_AudioTracks.size());
        m_Info.audioTracks.push_back({track.channelCount, track.sampleRate, track.language.c_str()});
    }
}

VideoColorStandard AVFoundationVideoMedia::FindColorStandard() const
{
    const std::string& name = m_Reader->GetDescription().colorPrimaries;
    if (name == "ITU_R_709_2")
        return kVideoBT709;
    if (name == "SMPTE_C")
        return kVideoBT601;
    if (name == "ITU_R_2020")
        return kVideoBT2020;
    LogStringOnce(core::Format("Color primaries %s%sis unknown or unsupported by AVFoundationVideoMedia. Falling back "
                               "to default may result in color shift. %s",
                               name.c_str(), name.empty() ? "" : " ", m_Path.c_str()),
                  kWarning);
    return kVideoColorStandardUnknown;
}

/// Measures the frame rate by the pictures' times, which are more exact than what the file says.
void AVFoundationVideoMedia::MeasureFrameRate()
{
    // The first picture is skipped, and the rate comes from the gap between the second and third:
    // 0.04 s gives 25. Without a third picture, or with times that don't rise, the described rate
    // stays.
    m_Reader->ReadPicture();
    const auto second = m_Reader->ReadPicture();
    const auto third = m_Reader->ReadPicture();
    if (third && third->time > second->time)
        m_Info.frameRate = float(1 / (third->time - second->time));
}

void AVFoundationVideoMedia::Close()
{
    // Waiting frames are dropped first, and the sound readers, which were built on m_Reader, go
    // before it. m_Error is left alone, since OpenRange reports it afterwards.
    if (m_FrameQueue)
        m_FrameQueue->FlushNativeFrames();
    m_AudioTracks.clear();
    m_Reader.reset();
    m_Path.clear();
    m_Info = {};
    m_Duration = 0;
    m_FrameCount = 0;
    m_FrameIndex = -1;
    m_FrameTime = 0;
    m_IsRead = false;
}

void AVFoundationVideoMedia::ReportError(const char* context, const Host::MediaError& error) const
{
    // The reader's own error comes first, then the stored status, and a placeholder when neither
    // says anything.
    const core::string details =
        error.code != 0            ? core::Format("NSError code: %lld\ndomain: %s\ndesc: %s\nreason: %s\n",
                                                  static_cast<long long>(error.code), "MediaReader", error.description.c_str(), "")
        : m_Error != kVideoNoError ? core::Format("Internal status: %d", int(m_Error.load()))
                                   : core::string("<Empty>");
    LogError("AVFoundationVideoMedia error while %s %s\nContext: %s\nError details: %s", "reading", m_Path.c_str(),
             context, details.c_str());
}

// --- Pictures ---

std::shared_ptr<const Host::MediaPicture> AVFoundationVideoMedia::ReadPicture(VideoFrameInfo& frame)
{
    if (!m_Reader)
        return nullptr;
    auto picture = m_Reader->ReadPicture();
    if (picture)
    {
        m_FrameTime = picture->time;
        m_FrameIndex = TimeToFrame(m_FrameTime);
        m_IsRead = true;
        frame = {m_FrameIndex, m_FrameTime};
    }
    else if (m_Error == kVideoNoError && !m_IsCancelled)
    {
        // After an error or a cancellation the end isn't examined, and frame stays untouched.
        // Otherwise it gets the end of the last picture: at 25 frames per second, a last time of
        // 2.36 s gives 2.4 s.
        OnReadingEnded();
        frame = {m_FrameIndex, m_FrameTime + 1 / double(m_Info.frameRate)};
    }
    return picture;
}

/// Finds out whether that was the film's end.
void AVFoundationVideoMedia::OnReadingEnded()
{
    constexpr double kMissedSeconds = 0.4;
    const Host::MediaError& error = m_Reader->GetError();
    // A broken connection can look like a plain end, so a film with sound that stops over 0.4 s
    // early counts as a network failure, even when the reader names no error. A film of 10 s that
    // stops at 5 s is such a case.
    if (IsNetworkAddress(m_Path) && !m_AudioTracks.empty() && m_Duration - m_FrameTime > kMissedSeconds)
    {
        ReportError(
            core::Format("Problem reading video track from %s. Possible network issues.", m_Path.c_str()).c_str(),
            error);
        m_Error = kVideoNetworkError;
    }
    else if (error.code != 0)
    {
        ReportError("GetNextSampleBuffer (reader failure)", error);
        m_Error = kVideoCannotReadFile;
    }
    else
    {
        // The count from the duration may be an estimate. Now it is exact: a last index of 59
        // makes 60 frames.
        m_FrameCount = m_FrameIndex + 1;
    }
}

bool AVFoundationVideoMedia::ReadVideoFrame(Image& image, VideoFrameInfo& frame)
{
    const auto picture = ReadPicture(frame);
    if (!picture || picture->format != Host::MediaPixels::kRGBA)
        return false;
    const ImageReference colors = GetPlane(*picture, 0, kFormatRGBA8_UNorm);
    image.BlitImage(0, 0, colors, kBlitCopy);
    if (m_Info.alphaLayout != kVideoSplitAlpha)
        return true;
    // Both loops are limited by the smaller image, so a destination smaller than the film isn't
    // overrun.
    const int width = std::min(image.GetWidth(), int(m_Info.width));
    for (int y = 0; y < std::min(image.GetHeight(), colors.GetHeight()); ++y)
    {
        // The right half begins m_Info.width pixels further on, at byte 256 for a width of 64. Its
        // first channel becomes the alpha of the pixel on the left.
        const uint8_t* const alpha = colors.GetRowPtr(y) + size_t(m_Info.width) * 4;
        for (int x = 0; x < width; ++x)
            image.GetRowPtr(y)[x * 4 + 3] = alpha[x * 4];
    }
    return true;
}

bool AVFoundationVideoMedia::ReadVideoFramePlanes(Image& y, Image& u, Image& v, VideoFrameInfo& frame)
{
    const auto picture = ReadPicture(frame);
    if (!picture || picture->format != Host::MediaPixels::kYUV420)
        return false;
    y.BlitImage(0, 0, GetPlane(*picture, 0, kFormatAlpha8_UNorm), kBlitCopy);
    u.BlitImage(0, 0, GetPlane(*picture, 1, kFormatAlpha8_UNorm), kBlitCopy);
    v.BlitImage(0, 0, GetPlane(*picture, 2, kFormatAlpha8_UNorm), kBlitCopy);
    const auto width = int(m_Info.width);
    // Both alpha layouts end up with brightness on the left of y and alpha on the right, so y has
    // to be twice as wide as the film. A plane of its own is copied there. Split alpha has arrived
    // with plane 0 and is only stretched to the full range: 16 gives 0, 126 gives 128 and 235
    // gives 255.
    if (m_Info.alphaLayout == kVideoOwnAlpha)
        y.BlitImage(width, 0, GetPlane(*picture, 3, kFormatAlpha8_UNorm), kBlitCopy);
    else if (m_Info.alphaLayout == kVideoSplitAlpha)
        // In the split layout, alpha is stored as brightness, from 16 to 235.
        for (int row = 0; row < y.GetHeight(); ++row)
            for (uint8_t& alpha : std::span(y.GetRowPtr(row), size_t(y.GetWidth())).subspan(size_t(width)))
                alpha = uint8_t(std::clamp((alpha - 16) * 255 / 219, 0, 255));
    return true;
}

// --- Sound ---

void AVFoundationVideoMedia::SetAudioTrackEnabled(uint16_t track, bool enable)
{
    if (track >= m_AudioTracks.size())
        return;
    // The track starts again at the present picture's time, so that sound switched on halfway is
    // in step with what is seen.
    m_Reader->SetSoundWanted(track, enable);
    m_AudioTracks[track].Restart(m_FrameTime);
}

/// How far the sound may be read: up to the present picture. With the last picture it is read up to the film's end, so
/// that a film that loops has no gap.
double AVFoundationVideoMedia::GetSoundEnd() const
{
    return m_FrameIndex >= m_FrameCount - 1 ? std::max(m_Duration, m_FrameTime + 1 / double(m_Info.frameRate))
                                            : m_FrameTime;
}

bool AVFoundationVideoMedia::ReadAudioSamples(uint16_t track, size_t maxSampleCount, dynamic_array<float>& samples)
{
    if (track >= m_AudioTracks.size() || !m_AudioTracks[track].IsPlayable())
        return false;
    // True means that the track can be played, even if no samples were due.
    m_AudioTracks[track].Read(GetSoundEnd(), maxSampleCount, samples);
    return true;
}

// --- Seeking ---

bool AVFoundationVideoMedia::SeekToTime(double seconds, double earlyStop)
{
    // Written as a negated condition so that NaN is refused too. Zero is accepted even when the
    // duration is unknown, but the duration itself is already out of range.
    if (!m_Reader || !(seconds == 0 || (seconds > 0 && seconds < m_Duration)))
        return false;
    // A cancelled reader has to be sought again even when the place is right, so the early return
    // below needs the former value of the flag.
    const bool wasCancelled = m_IsCancelled.exchange(false);
    // Nothing was read since the last seek and the place is near enough, so the reader is already
    // where it should be.
    if (!m_IsRead && !wasCancelled && std::abs(seconds - m_FrameTime) <= earlyStop)
        return true;
    return StartReading(seconds);
}

bool AVFoundationVideoMedia::Rewind()
{
    // The queue may already hold the beginning. If it doesn't, or after a cancellation, an
    // ordinary seek to zero follows.
    return (!m_IsCancelled && m_FrameQueue && m_FrameQueue->BeginNextLoop()) || SeekToTime(0, 0);
}

bool AVFoundationVideoMedia::BeginAhead()
{
    // The sound has to be checked before the seek, which moves the one reader that sound and
    // pictures share. A film without sound passes.
    const bool isSoundRead = std::ranges::all_of(m_AudioTracks, &AVFAudioTrackReader::IsInTime);
    if (!isSoundRead || m_IsCancelled || m_Error != kVideoNoError || !SeekReader(0))
        return false;
    // The tracks begin a loop instead of restarting, and the queue isn't emptied, because the end
    // of the present loop is still to be played.
    for (AVFAudioTrackReader& track : m_AudioTracks)
        track.BeginLoop();
    return true;
}

bool AVFoundationVideoMedia::StartReading(double seconds)
{
    if (m_FrameQueue)
        m_FrameQueue->FlushNativeFrames();
    if (!SeekReader(seconds))
        return false;
    // m_FrameTime is the start of the frame that SeekReader chose, not the time asked for, so
    // sound and picture begin together.
    for (AVFAudioTrackReader& track : m_AudioTracks)
        track.Restart(m_FrameTime);
    return true;
}

/// Seeks to the picture that is seen at that time.
bool AVFoundationVideoMedia::SeekReader(double seconds)
{
    // The time is brought down to a frame: 0.41 s at 25 frames per second is 10.25, hence frame
    // 10.
    const auto frame = int64_t(seconds * m_Info.frameRate + kFrameTolerance);
    const double time = FrameToTime(frame);
    if (!m_Reader->Seek(time))
    {
        // A seek that fails because it was cancelled is neither logged nor kept as an error.
        if (!m_IsCancelled)
        {
            ReportError("AVFoundationVideoMedia::StartReadingAsset", m_Reader->GetError());
            m_Error = kVideoCannotReadFile;
        }
        return false;
    }
    // The position changes only after success. m_IsRead is cleared to tell that this frame was
    // sought but not yet read.
    m_FrameIndex = frame;
    m_FrameTime = time;
    m_IsRead = false;
    m_Error = kVideoNoError;
    return true;
}
