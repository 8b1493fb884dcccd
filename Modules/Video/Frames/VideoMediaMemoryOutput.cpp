/*
 * Keeps a pool of decoded pictures in memory and uploads the one that is due. Jobs claim a free
 * frame, fill it and mark it ready; AcquireFrame picks by time, and UpdateTextures marks it shown,
 * uploads it and gives it back. Pictures go directly into a plain texture, or as three planes
 * through the video shaders into a render texture. The mutex guards the claiming, choosing and
 * dropping of frames as well as the order numbers and loop offsets, which tell pictures of
 * successive loops apart.
 */
#include "Modules/Video/Frames/VideoMediaMemoryOutput.h"

#include "Modules/Video/Frames/VideoShaders.h"
#include "Modules/Video/VideoMedia.h"
#include "Modules/Video/VideoPlayback.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Stavlex/Timer.h"

#include <algorithm>
#include <cmath>

namespace
{
/// Sizes of a picture's planes. What has transparency lies beside it, in planes that are twice as wide.
int GetPlaneWidth(uint32_t width, bool alpha, bool isColor)
{
    // A width of 5 gives 5 and 3 for the colours; with transparency it gives 10 and 5.
    const int whole = int(width) << int(alpha);
    return isColor ? (whole + 1) / 2 : whole;
}
int GetColorHeight(uint32_t height)
{
    return int(height + 1) / 2;
}
} // namespace

// Frames that are not planar get colour planes of width 0, as the whole picture is in the image.
VideoMediaMemoryFrame::VideoMediaMemoryFrame(const VideoMediaInfo& info, bool planar, bool alpha)
    : isPlanar(planar)
    , image(planar ? GetPlaneWidth(info.width, alpha, false) : int(info.width), int(info.height),
            planar ? kFormatAlpha8_UNorm : kFormatRGBA8_UNorm)
    , planeU(planar ? GetPlaneWidth(info.width, alpha, true) : 0, GetColorHeight(info.height), kFormatAlpha8_UNorm)
    , planeV(planar ? GetPlaneWidth(info.width, alpha, true) : 0, GetColorHeight(info.height), kFormatAlpha8_UNorm)
{
}

// --- Life ---

VideoMediaMemoryOutput::VideoMediaMemoryOutput(VideoMedia& media, bool textureOutput, uint32_t maxFrameCount)
    : VideoDecodingOutput(media), m_IsPlanar(textureOutput), m_HasAlpha(media.GetInfo().alphaLayout != kVideoNoAlpha)
{
    // Files may tell any size: of large pictures there are fewer.
    constexpr uint64_t kMostBytes = 1 << 30, kMostBytesPerPixel = 4, kFewest = 2;
    // Multiplied in 64 bits, since large sizes would overflow 32, and at least 1 because it is
    // divided by below.
    const uint64_t pixelCount = std::max<uint64_t>(uint64_t(media.GetInfo().width) * media.GetInfo().height, 1);
    // The budget is 2^30 / 4 = 268435456 pixels: at 3840 x 2160 that is 32 frames. Huge pictures
    // still get two, unless the film or maxFrameCount allows fewer.
    const uint64_t wanted = std::min({uint64_t(std::max<int64_t>(media.GetFrameCount(), 0)), uint64_t(maxFrameCount),
                                      std::max(kMostBytes / kMostBytesPerPixel / pixelCount, kFewest)});
    while (m_Frames.size() < wanted)
    {
        auto frame = std::make_unique<Frame>(media.GetInfo(), m_IsPlanar, m_HasAlpha);
        if (!frame->IsValid())
            break; // those that there is memory for will do
        m_Frames.push_back(std::move(frame));
    }
    // No frame although some were wanted means that memory ran out; none wanted means that there
    // is nothing to show.
    if (m_Frames.empty())
        m_Error = wanted > 0 ? kVideoOutOfMemory : kVideoNoData;
}

VideoMediaMemoryOutput::~VideoMediaMemoryOutput()
{
    // The device may still read pictures.
    if (GfxDevice* const device = GetUncheckedGfxDevice())
        device->InvokeWithDevice(new FramePool(std::move(m_Frames)),
                                 [](GfxDevice*, uint32_t isRenderThread, void* frames)
                                 {
                                     if (isRenderThread)
                                         delete static_cast<FramePool*>(frames);
                                 });
    for (const PPtr<Texture2D>& texture : m_PlaneTextures)
        DeleteObjectInternal(static_cast<Texture2D*>(texture));
}

void VideoMediaMemoryOutput::Initialize()
{
    if (!m_IsPlanar || m_Error != kVideoNoError)
        return;
    if (!VideoShadersAvailable())
        m_Error = kVideoResourceNotAvailable;
    constexpr const char* kNames[] = {"VideoMediaMemoryOutput_YTex", "VideoMediaMemoryOutput_UTex",
                                      "VideoMediaMemoryOutput_VTex"};
    const VideoMediaInfo& info = m_Media.GetInfo();
    for (int plane = 0; plane < 3; ++plane)
    {
        Texture2D* const texture = Texture2D::Create();
        texture->SetHideFlags(kHiddenAndNeverSaved);
        texture->SetName(kNames[plane]);
        texture->InitTexture(GetPlaneWidth(info.width, m_HasAlpha, plane > 0),
                             plane > 0 ? GetColorHeight(info.height) : int(info.height), kTextureFormatAlpha8,
                             {.flags = kTextureCreateWithoutData});
        // Blending neighbours would mix picture and transparency where the two halves of a plane
        // meet.
        texture->SetFilterMode(kTexFilterPoint);
        m_PlaneTextures[plane] = PPtr<Texture2D>(texture);
    }
}

// --- Which frames there are ---

int32_t VideoMediaMemoryOutput::CountReadyFrames() const
{
    return int32_t(std::count_if(m_Frames.begin(), m_Frames.end(),
                                 [](const auto& frame) { return frame->state == Frame::kReady; }));
}

int32_t VideoMediaMemoryOutput::GetQueuedJobCount() const
{
    // Frames that are neither ready nor promised to a job: of 10 frames with 4 ready and 3 jobs
    // pending, 3 are left. ScheduleDecode adds a job even when none is, so the difference can fall
    // below 0.
    return std::max(int32_t(m_Frames.size()) - CountReadyFrames() - GetPendingJobs(), 0);
}

/// Half of what there is room for, or all that is left of the film.
bool VideoMediaMemoryOutput::HasFrameReady() const
{
    // With 10 frames, 5 have to be ready; if the first is number 58 of a film of 60, 2 will do.
    const Frame* const first = Select(0).first;
    return first &&
           CountReadyFrames() >= std::min(int64_t(m_Frames.size()) / 2, m_Media.GetFrameCount() - first->index);
}

bool VideoMediaMemoryOutput::GetNextFrameTime(double& seconds) const
{
    // The time given to Select does not matter here, as first depends on the order alone. Without
    // a ready frame, seconds stays as it was.
    const Frame* const first = Select(0).first;
    if (first)
        seconds = first->GetShownTime();
    return first != nullptr;
}

// First and last go by decoding order, while frame is the latest one shown before the given time.
// The pointers stay valid after the lock is released, but a job may change the state of a frame,
// so UpdateTextures checks it again.
VideoMediaMemoryOutput::Selection VideoMediaMemoryOutput::Select(double time, bool loops) const
{
    const Mutex::AutoLock lock(m_Mutex);
    Selection selection;
    for (const auto& frame : m_Frames)
    {
        if (frame->state != Frame::kReady)
            continue;
        if (!selection.first || frame->order < selection.first->order)
            selection.first = frame.get();
        if (!selection.last || frame->order > selection.last->order)
            selection.last = frame.get();
        const double shownTime = frame->GetShownTime();
        // Without looping, pictures already decoded for a later loop are passed over. They stay in
        // the pool in case looping is switched on again.
        const bool isWanted = loops || frame->loopOffset == 0;
        if (isWanted && shownTime < time && (!selection.frame || shownTime > selection.frame->GetShownTime()))
            selection.frame = frame.get();
    }
    return selection;
}

// Takes the given frame along if it is ready. One that is being shown or decoded keeps its state,
// so its owner is not disturbed.
void VideoMediaMemoryOutput::DropFramesUpTo(const Frame& frame)
{
    const Mutex::AutoLock lock(m_Mutex);
    for (const auto& other : m_Frames)
        if (other->state == Frame::kReady && other->order <= frame.order)
            other->state = Frame::kFree;
}

// --- Decoding, on job threads ---

VideoMediaMemoryFrame* VideoMediaMemoryOutput::ClaimFrame(bool loops)
{
    // Finding and marking happen under one lock, so that a dropped or shown frame is not taken
    // half way through a change. Select ignores the frame until it is ready.
    const Mutex::AutoLock lock(m_Mutex);
    if (!loops && m_LoopOffset > 0)
        return nullptr; // it looped before, and its end was read already
    const auto frame =
        std::find_if(m_Frames.begin(), m_Frames.end(), [](const auto& frame) { return frame->state == Frame::kFree; });
    if (frame == m_Frames.end())
        return nullptr;
    (*frame)->state = Frame::kDecoding;
    return frame->get();
}

void VideoMediaMemoryOutput::DecodeNextFrame(const Batch& batch)
{
    // A batch holds at least one job even when the pool is full, so finding no frame is an
    // ordinary case.
    Frame* const frame = ClaimFrame(batch.loops);
    if (!frame)
        return;
    const uint64_t start = Stavlex_Timer_GetHighPrecisionTimerTicks();
    VideoFrameInfo info;
    const bool isRead = m_IsPlanar ? m_Media.ReadVideoFramePlanes(frame->image, frame->planeU, frame->planeV, info)
                                   : m_Media.ReadVideoFrame(frame->image, info);
    if (isRead)
        QueueAudio(batch);

    {
        // The frame becomes ready only now, with its planes filled and its numbers set, so Select
        // cannot find a half-written one. After a failed read it goes back to the free ones.
        const Mutex::AutoLock lock(m_Mutex);
        frame->index = info.index;
        frame->time = info.time;
        frame->loopOffset = m_LoopOffset;
        frame->order = m_NextOrder++;
        frame->state = isRead ? Frame::kReady : Frame::kFree;
    }
    if (isRead)
        m_Media.m_DecodeTime.AddSample(Stavlex_Timer_GetHighPrecisionTimerTicks() - start);
    // The last picture starts the next loop at once, so that its frames are ready before the clock
    // gets there. Those decoded from now on carry an offset that is larger by the film's duration.
    if (batch.loops && info.index >= m_Media.GetFrameCount() - 1)
    {
        m_Media.Rewind();
        BeginLoop(m_Media.GetDuration());
    }
}

void VideoMediaMemoryOutput::DropAllFrames()
{
    const Mutex::AutoLock lock(m_Mutex);
    for (const auto& frame : m_Frames)
        if (frame->state == Frame::kReady)
            frame->state = Frame::kFree;
    // A frame that is being shown cannot be freed here. Its order lies below this mark, so
    // KeepFrame frees it instead of making it ready again: with the mark at 40, a frame of order
    // 39 goes.
    m_FirstOrder = m_NextOrder;
    m_LoopOffset = 0;
    m_ShownLoopOffset = 0;
}

// --- Showing ---

double VideoMediaMemoryOutput::GetTolerance() const
{
    // A tenth of a frame, 0.004 s at 25 frames a second. It lets a clock that is a rounding error
    // short of a frame still find it.
    const float frameRate = m_Media.GetInfo().frameRate;
    return frameRate > 0 ? 0.1 / frameRate : 0;
}

double VideoMediaMemoryOutput::GetDecodeLeadFrames() const
{
    // Frame rate times decoding time is how many frames pass while one is decoded, here taken for
    // the whole pool: 25 * 0.02 s * 20 frames = 10. The result is kept between 5 and 50.
    const double frames =
        m_Media.GetInfo().frameRate * m_Media.m_DecodeTime.Get() * double(m_Frames.size()) * m_LeadMultiplier;
    return std::clamp(frames, 5.0, 50.0);
}

// Picks the frame for a time and decides whether decoding keeps up. The frame may be late and
// still be returned, while a seek for the following ones is already under way.
bool VideoMediaMemoryOutput::AcquireFrame(double time, VideoPlayback& playback, VideoFrame*& frame)
{
    constexpr uint64_t kFewFrames = 20;
    const Selection selection = Select(time + GetTolerance(), playback.GetLoop());
    Frame* const chosen = selection.frame;
    frame = chosen;
    if (!selection.first)
        return false;

    // Films of up to 20 frames, and those that stand still, are shown as they come, without
    // skipping.
    if (playback.GetSkipOnDrop() && playback.GetFrameCount() > kFewFrames && playback.GetPlaybackSpeed() != 0 &&
        playback.IsPlaying())
    {
        const double behind = GetWindow(playback, kVideoToleratedFrames);
        // Nothing follows the last picture of a film that does not loop, so it may stay however
        // late it is.
        const bool isLast = chosen && !playback.GetLoop() && chosen->index == m_Media.GetFrameCount() - 1;
        // A chosen frame may lag by the tolerated window. If none is due yet, the first must be
        // near enough to wait for, and the newest must not lie too far back.
        const bool isInTime =
            chosen ? isLast || time - chosen->GetShownTime() <= behind
                   : selection.first->GetShownTime() - time <= GetWindow(playback, GetDecodeLeadFrames()) &&
                         time - selection.last->GetShownTime() <= behind;
        // With a stepping clock there is no seek: late frames make room, and the null frame tells
        // the caller that the wanted one is still to come.
        if (!isInTime && playback.GetPresentationClock().IsSourceClockStepping())
        {
            if (chosen)
                DropFramesUpTo(*chosen);
            frame = nullptr;
            return false;
        }
        if (!isInTime)
        {
            SeekAhead(playback, time, GetDecodeLeadFrames());
            // Each miss in a row without a frame to show aims further ahead: 1.25, then 1.56 times
            // the lead. A chosen frame sets it back to 1 below.
            m_LeadMultiplier *= 1.25;
        }
    }
    if (!chosen)
        return false;
    m_LeadMultiplier = 1;
    return true;
}

bool VideoMediaMemoryOutput::UpdateTextures(double, Texture* target, VideoFrame* videoFrame, VideoPlayback& playback,
                                            bool, int64_t& frameIndex)
{
    if (!videoFrame)
        return false;
    auto& frame = *static_cast<Frame*>(videoFrame);
    {
        // From here on no job touches it.
        const Mutex::AutoLock lock(m_Mutex);
        // A job may have dropped the frame since it was acquired. The index is then left alone,
        // which tells the caller that nothing was uploaded.
        if (frame.state != Frame::kReady)
            return true;
        // In this state the frame is out of reach for ClaimFrame, DropAllFrames and
        // DropFramesUpTo.
        frame.state = Frame::kShown;
        m_ShownLoopOffset = frame.loopOffset;
    }
    // While the film stands, the frame is uploaded again, and may be dropped meanwhile: the device gets a copy.
    const bool isPlaying = playback.IsPlaying();
    const uint32_t flags = isPlaying ? kUploadReadable | kUploadTakeOverData : kUploadReadable;
    const bool isUploaded = Upload(frame, target, playback.GetAdjustToLinearSpace(), flags);
    if (isUploaded)
        frameIndex = frame.index;
    if (!isPlaying)
    {
        KeepFrame(frame);
        return true;
    }
    // A reused frame would have a higher order, and all ready frames up to that one would be
    // dropped.
    DropFramesUpTo(frame); // before it is free: then a job may make it the newest one
    const auto setFree = [](GfxDevice*, uint32_t isRenderThread, void* frame)
    {
        if (isRenderThread)
            static_cast<Frame*>(frame)->state = Frame::kFree;
    };
    // The callback is queued behind the upload, and only its call on the render thread sets the
    // frame free. Earlier, a job could overwrite pixels that are still being read.
    if (isUploaded)
        GetGfxDevice()->InvokeWithDevice(&frame, setFree); // the device may still read the frame
    else
        frame.state = Frame::kFree;
    return true;
}

void VideoMediaMemoryOutput::KeepFrame(Frame& frame)
{
    const Mutex::AutoLock lock(m_Mutex);
    // While the film stands, the same frame must be there for the next call, unless DropAllFrames
    // ran during the upload.
    frame.state = frame.order >= m_FirstOrder ? Frame::kReady : Frame::kFree;
}

bool VideoMediaMemoryOutput::Upload(const Frame& frame, Texture* target, bool toLinear, uint32_t flags)
{
    // Planar output needs a render texture to draw into, the other kind a texture that takes the
    // pixels directly.
    if (!target || target->IsRenderTexture() != m_IsPlanar)
        return false;
    if (!m_IsPlanar)
        return target->Is<Texture2D>() && static_cast<Texture2D*>(target)->UpdateFromImage(frame.image, flags);

    const Image* const images[] = {&frame.image, &frame.planeU, &frame.planeV};
    Texture2D* planes[3];
    for (int i = 0; i < 3; ++i)
    {
        // The reference gives null once the texture has been destroyed, and the upload then fails.
        planes[i] = m_PlaneTextures[i];
        if (!planes[i] || !planes[i]->UpdateFromImage(*images[i], flags))
            return false;
    }
    const VideoMediaKind kind = m_Media.GetKind();
    // The passes differ in how they read transparency: kYCbCrAToRGBAFull takes the values as they
    // are, kYCbCrAToRGBA stretches them from the range of luma.
    const VideoDecodePass pass = !m_HasAlpha                              ? kYCbCrToRGB
                                 : kind == kVideoMediaPlatformAlternative ? kYCbCrAToRGBA
                                                                          : kYCbCrAToRGBAFull;
    return video_YUV420_convert::Blit(pass, {planes[0], planes[1], planes[2]}, *static_cast<RenderTexture*>(target),
                                      toLinear, m_Media.GetInfo().colorStandard);
}

void VideoMediaMemoryOutput::PrepareStep(double fromTime, double toTime, VideoPlayback& playback)
{
    const Selection selection = Select(fromTime + GetTolerance(), playback.GetLoop());
    // The shown frame goes only if the step leads past it; then the next selection cannot return
    // it again.
    if (selection.frame && toTime > selection.frame->GetShownTime())
        DropFramesUpTo(*selection.frame);
}

// --- Looping ---

void VideoMediaMemoryOutput::BeginLoop(double seconds)
{
    const Mutex::AutoLock lock(m_Mutex);
    m_LoopOffset += seconds;
}

// Moves the offsets back by the loops that the clock has completed, and returns the seconds taken
// off. For a film of 2.4 s and a time of 2.5, present is 2.4: ready frames with offset 0 are
// freed, those with 2.4 get 0 and those with 4.8 get 2.4.
double VideoMediaMemoryOutput::DropWrappedFrames(double time)
{
    const Mutex::AutoLock lock(m_Mutex);
    const double duration = m_Media.GetDuration(), tolerance = GetTolerance();
    double present = m_ShownLoopOffset;
    // The tolerance counts a loop as complete when the time is a rounding error short of its end.
    if (duration > 0 && time > present)
        present += duration * std::floor((time - present + tolerance) / duration);
    // Small remainders become exactly 0, because Select compares an offset with 0 and ClaimFrame
    // takes anything above 0 for a later loop.
    const auto withoutLoops = [&](double offset) { return offset - present > tolerance ? offset - present : 0; };
    for (const auto& frame : m_Frames)
    {
        if (frame->state == Frame::kReady && frame->loopOffset < present - tolerance)
            frame->state = Frame::kFree; // the clock has left it behind
        frame->loopOffset = withoutLoops(frame->loopOffset);
    }
    // A frame still being decoded gets its offset from this value when it is done, so both have to
    // move under the same lock.
    m_LoopOffset = withoutLoops(m_LoopOffset); // more than 0 when the film was rewound since
    m_ShownLoopOffset = 0;
    return present;
}
