/*
 * Holds decoded pictures in a ring between the media that reads them and the output that shows
 * them. Frames of the present loop come first, and those of the next loop, read ahead, follow. The
 * showing side sees only the first group until BeginNextLoop drops its rest and moves on to the
 * second. A mutex guards the ring, but pictures are read and shown outside it, so neither side
 * holds up the other for long.
 */
#include "Modules/Video/AVFoundation/AVFDecodedFrameQueue.h"

#include "Modules/Video/AVFoundation/AVFoundationVideoMedia.h"

#include <utility>

// --- Decoding ---

bool AVFDecodedFrameQueue::CanDecodeNativeFrame() const
{
    return m_Media.GetError() == kVideoNoError && GetNativeFrameCount() < kCapacity;
}

bool AVFDecodedFrameQueue::DecodeNativeFrame(bool loops)
{
    if (GetNativeFrameCount() == kCapacity)
        return false;
    // Reading ahead starts at most once per loop, and only after the present loop's last picture
    // was read.
    if (loops && m_IsAtEnd && !m_HasNextLoop)
        m_HasNextLoop = m_Media.BeginAhead();
    VideoFrameInfo info;
    std::shared_ptr<const Host::MediaPicture> picture = m_Media.ReadPicture(info);
    const Mutex::AutoLock lock(m_Mutex);
    if (!picture)
    {
        // No picture and no error means the end, which belongs to whichever loop is being read. An
        // error returns false and leaves that loop open.
        const bool isAtEnd = m_Media.GetError() == kVideoNoError;
        (m_HasNextLoop ? m_IsNextLoopAtEnd : m_IsAtEnd) = isAtEnd;
        return isAtEnd;
    }
    // Were the capacity 4, with m_First 3 and m_Count 2, the picture would go into slot 1.
    m_Frames[(m_First + m_Count++) % kCapacity] = {std::move(picture), info.index};
    m_NextLoopCount += m_HasNextLoop;
    return true;
}

void AVFDecodedFrameQueue::FlushNativeFrames()
{
    const Mutex::AutoLock lock(m_Mutex);
    while (m_Count > 0)
        DropFirstFrame();
    m_IsAtEnd = false;
    m_HasNextLoop = false;
    m_NextLoopCount = 0;
    m_IsNextLoopAtEnd = false;
}

bool AVFDecodedFrameQueue::BeginNextLoop()
{
    const Mutex::AutoLock lock(m_Mutex);
    // If nothing was begun ahead, the queue stays as it is.
    if (!std::exchange(m_HasNextLoop, false))
        return false;
    while (CountPresentFrames() > 0)
        DropFirstFrame();
    m_NextLoopCount = 0;
    // A short film's next loop may already have been read to its end, so that mark moves along
    // with its frames.
    m_IsAtEnd = std::exchange(m_IsNextLoopAtEnd, false);
    return true;
}

void AVFDecodedFrameQueue::DropFirstFrame()
{
    // Emptying the slot gives up its picture now, not when the slot is used again. Callers hold
    // the mutex and make sure that there is a frame.
    m_Frames[m_First] = {};
    m_First = (m_First + 1) % kCapacity;
    --m_Count;
}

// --- Showing ---

bool AVFDecodedFrameQueue::IsNativeFrameReady() const
{
    const Mutex::AutoLock lock(m_Mutex);
    const uint32_t count = CountPresentFrames();
    // Near the film's end half a ring may never come together, so a single frame is then enough.
    return count >= kCapacity / 2 || (count > 0 && m_IsAtEnd);
}

uint32_t AVFDecodedFrameQueue::GetNativeFrameCount() const
{
    const Mutex::AutoLock lock(m_Mutex);
    return m_Count;
}

bool AVFDecodedFrameQueue::PeekNativeFrameTime(double& seconds) const
{
    const Mutex::AutoLock lock(m_Mutex);
    const bool isAny = CountPresentFrames() > 0;
    if (isAny)
        seconds = m_Frames[m_First].picture->time;
    return isAny;
}

bool AVFDecodedFrameQueue::FindDueNativeFrame(double time, double& seconds) const
{
    const Mutex::AutoLock lock(m_Mutex);
    bool isAnyDue = false;
    // Frames lie in order of time. For times 0, 0.04 and 0.08, asking for 0.05 gives 0.04.
    for (uint32_t i = 0; i < CountPresentFrames(); ++i)
    {
        const double frameTime = m_Frames[(m_First + i) % kCapacity].picture->time;
        if (frameTime > time)
            break;
        seconds = frameTime;
        isAnyDue = true;
    }
    return isAnyDue;
}

bool AVFDecodedFrameQueue::HasSplitAlpha() const
{
    return m_Media.GetInfo().alphaLayout == kVideoSplitAlpha;
}

/// Takes the newest frame up to that one, and leaves out those before it. Returns false while a newer one may be on its
/// way.
bool AVFDecodedFrameQueue::TakeFrame(int64_t index, Frame& frame)
{
    const Mutex::AutoLock lock(m_Mutex);
    while (CountPresentFrames() > 1 && m_Frames[(m_First + 1) % kCapacity].index <= index)
        DropFirstFrame();
    const uint32_t count = CountPresentFrames();
    const Frame& first = m_Frames[m_First];
    // Suppose frame 5 is wanted. With 3 and 7 queued, 3 is taken, as 7 shows that nothing comes
    // between. With 3 alone it waits, unless the film has ended, because 4 or 5 may still come.
    const bool isNewest = first.index == index || count > 1 || m_IsAtEnd;
    if (count == 0 || first.index > index || !isNewest)
        return false;
    frame = std::move(m_Frames[m_First]);
    DropFirstFrame();
    return true;
}

bool AVFDecodedFrameQueue::PresentNativeFrame(Texture* target, bool toLinear, double seconds, int64_t& frameIndex)
{
    Frame frame;
    // The frame has left the queue before it is shown, so it is gone even if Show fails;
    // frameIndex then keeps its value.
    if (!TakeFrame(m_Media.TimeToFrame(seconds), frame) ||
        !m_Output.Show(frame.picture, HasSplitAlpha(), target, toLinear))
        return false;
    frameIndex = frame.index;
    return true;
}
