#include "Modules/Video/AVFoundation/AVFDecodedFrameQueue.h"

#include "Modules/Video/AVFoundation/AVFoundationVideoMedia.h"

#include <utility>

// --- Decoding ---

bool AVFDecodedFrameQueue::CanDecodeNativeFrame() const
{
    return m_Media.GetError() == kVideoNoError && GetNativeFrameCount() < kCapacity;
}

bool AVFDecodedFrameQueue::DecodeNativeFrame()
{
    if (GetNativeFrameCount() == kCapacity)
        return false;
    VideoFrameInfo info;
    std::shared_ptr<const Host::MediaPicture> picture = m_Media.ReadPicture(info);
    const Mutex::AutoLock lock(m_Mutex);
    if (!picture)
    {
        m_IsAtEnd = m_Media.GetError() == kVideoNoError;
        return m_IsAtEnd;
    }
    m_Frames[(m_First + m_Count++) % kCapacity] = {std::move(picture), info.index};
    return true;
}

void AVFDecodedFrameQueue::FlushNativeFrames()
{
    const Mutex::AutoLock lock(m_Mutex);
    for (Frame& frame : m_Frames)
        frame.picture.reset();
    m_Count = 0;
    m_IsAtEnd = false;
}

// --- Showing ---

bool AVFDecodedFrameQueue::IsNativeFrameReady() const
{
    const Mutex::AutoLock lock(m_Mutex);
    return m_Count >= kCapacity / 2 || (m_Count > 0 && m_IsAtEnd);
}

uint32_t AVFDecodedFrameQueue::GetNativeFrameCount() const
{
    const Mutex::AutoLock lock(m_Mutex);
    return m_Count;
}

bool AVFDecodedFrameQueue::PeekNativeFrameTime(double& seconds) const
{
    const Mutex::AutoLock lock(m_Mutex);
    if (m_Count > 0)
        seconds = m_Frames[m_First].picture->time;
    return m_Count > 0;
}

bool AVFDecodedFrameQueue::FindDueNativeFrame(double time, double& seconds) const
{
    const Mutex::AutoLock lock(m_Mutex);
    bool isAnyDue = false;
    for (uint32_t i = 0; i < m_Count; ++i)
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

/// Those before it are left out. False when it is not among them.
bool AVFDecodedFrameQueue::TakeFrame(int64_t index, Frame& frame)
{
    const Mutex::AutoLock lock(m_Mutex);
    for (; m_Count > 0 && m_Frames[m_First].index <= index; --m_Count)
    {
        frame = std::exchange(m_Frames[m_First], {});
        m_First = (m_First + 1) % kCapacity;
    }
    return frame.picture && frame.index == index;
}

bool AVFDecodedFrameQueue::PresentNativeFrame(Texture* target, bool toLinear, double seconds, int64_t& frameIndex)
{
    Frame frame;
    if (!TakeFrame(m_Media.TimeToFrame(seconds), frame) ||
        !m_Output.Show(frame.picture, HasSplitAlpha(), target, toLinear))
        return false;
    frameIndex = frame.index;
    return true;
}
