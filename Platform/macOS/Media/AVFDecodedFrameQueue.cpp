/*
 * Holds decoded pictures in a ring between the side that decodes a video and the side that shows
 * it. DecodeNativeFrame adds a picture at the end; PresentNativeFrame takes out the one asked for,
 * drops those before it, uploads it to a texture that is used again, and draws that into the
 * target. The mutex guards the ring and the end mark, but not the texture.
 */
#include "Platform/macOS/Media/AVFDecodedFrameQueue.h"

#include "Modules/Video/Frames/VideoShaders.h"
#include "Platform/macOS/Media/AVFoundationVideoMedia.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/Image.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/Texture2D.h"

#include <utility>

AVFDecodedFrameQueue::~AVFDecodedFrameQueue()
{
    DeleteObjectInternal(static_cast<Texture2D*>(m_Texture));
}

// --- Decoding ---

bool AVFDecodedFrameQueue::CanDecodeNativeFrame() const
{
    return m_Media.GetError() == kVideoNoError && GetNativeFrameCount() < kCapacity;
}

bool AVFDecodedFrameQueue::DecodeNativeFrame()
{
    // Room is not checked again after the picture is read, so only one thread at a time may
    // decode. Taking frames out meanwhile only makes more room.
    if (GetNativeFrameCount() == kCapacity)
        return false;
    VideoFrameInfo info;
    Picture picture = m_Media.ReadPicture(info);
    // Locked only now, so that showing need not wait while a picture is read.
    const Mutex::AutoLock lock(m_Mutex);
    if (!picture)
    {
        // No picture and no error means the end of the video, which counts as success; after an
        // error the result is false.
        m_IsAtEnd = m_Media.GetError() == kVideoNoError;
        return m_IsAtEnd;
    }
    // The ring wraps: if kCapacity were 4, with m_First 3 and 2 frames held, the new one would go
    // into slot (3 + 2) % 4 = 1.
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
    // Waits for half a ring, except at the end, where no more pictures will fill it.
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
    // The search relies on pictures lying in order of time: with 0.00, 0.04 and 0.08 queued, time
    // 0.05 gives 0.04.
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
    // With 5, 6 and 8 queued and 7 asked for, 5 and 6 are removed, 8 stays, and the result is
    // false although frame holds 6.
    for (; m_Count > 0 && m_Frames[m_First].index <= index; --m_Count)
    {
        frame = std::exchange(m_Frames[m_First], {});
        m_First = (m_First + 1) % kCapacity;
    }
    return frame.picture && frame.index == index;
}

Texture2D* AVFDecodedFrameQueue::Upload(const Picture& picture)
{
    Texture2D* texture = m_Texture;
    if (!texture)
    {
        texture = Texture2D::Create();
        texture->SetHideFlags(kHiddenAndNeverSaved);
        texture->SetFilterMode(kTexFilterPoint);
        m_Texture = PPtr<Texture2D>(texture);
    }
    if ((texture->GetDataWidth() != picture->width || texture->GetDataHeight() != picture->height) &&
        !texture->InitTextureFromGraphicsFormat(picture->width, picture->height, kFormatRGBA8_UNorm,
                                                {.flags = kTextureCreateWithoutData}))
        return nullptr;

    // The device reads the picture later, and then lets go of it.
    const ImageReference image(picture->width, picture->height, picture->planes[0].rowBytes, kFormatRGBA8_UNorm,
                               const_cast<uint8_t*>(picture->planes[0].pixels));
    const bool isUploaded = texture->UpdateFromImage(image, kUploadReadable | kUploadTakeOverData);
    // The copy on the heap keeps the pixels alive after this method returns. It must be queued
    // after the upload, which still needs them.
    GetGfxDevice()->InvokeWithDevice(new Picture(picture),
                                     [](GfxDevice*, uint32_t isRenderThread, void* picture)
                                     {
                                         if (isRenderThread)
                                             delete static_cast<Picture*>(picture);
                                     });
    return isUploaded ? texture : nullptr;
}

bool AVFDecodedFrameQueue::PresentNativeFrame(Texture* target, bool toLinear, double seconds, int64_t& frameIndex)
{
    Frame frame;
    // TakeFrame is asked first, so the picture leaves the queue even when the target cannot be
    // drawn to.
    if (!TakeFrame(m_Media.TimeToFrame(seconds), frame) || !target || !target->IsRenderTexture())
        return false;
    const Texture2D* const texture = Upload(frame.picture);
    if (!texture || !video_YUV420_convert::Blit(HasSplitAlpha() ? kFlipRGBASplit : kFlipRGBA, {texture},
                                                *static_cast<RenderTexture*>(target), toLinear))
        return false;
    frameIndex = frame.index;
    return true;
}
