#pragma once

#include "Modules/Video/AVFoundation/AVFTextureOutput.h"
#include "Modules/Video/NativeVideoFrames.h"
#include "Runtime/Threads/Mutex.h"

class AVFoundationVideoMedia;

/// Keeps some frames that were decoded ahead. The one that is due is shown, and those before it are left out. It is
/// destroyed on the main thread.
class AVFDecodedFrameQueue final : public NativeVideoFrames
{
public:
    explicit AVFDecodedFrameQueue(AVFoundationVideoMedia& media) : m_Media(media) {}
    AVFDecodedFrameQueue(const AVFDecodedFrameQueue&) = delete;

    bool CanDecodeNativeFrame() const override;
    bool DecodeNativeFrame(bool loops) override;
    void FlushNativeFrames() override;
    /// Replaces all frames by those of the next loop. Returns false when none was begun.
    bool BeginNextLoop();

    /// Whether there are enough frames to begin, or no more will come.
    bool IsNativeFrameReady() const override;
    uint32_t GetNativeFrameCount() const override;
    bool PeekNativeFrameTime(double& seconds) const override;
    bool FindDueNativeFrame(double time, double& seconds) const override;
    bool PresentNativeFrame(Texture* target, bool toLinear, double seconds, int64_t& frameIndex) override;
    bool HasSplitAlpha() const override;

private:
    struct Frame
    {
        std::shared_ptr<const Host::MediaPicture> picture;
        int64_t index;
    };

    uint32_t CountPresentFrames() const { return m_Count - m_NextLoopCount; }
    void DropFirstFrame();
    bool TakeFrame(int64_t index, Frame& frame);

    static constexpr uint32_t kCapacity = 8;

    AVFoundationVideoMedia& m_Media;
    AVFTextureOutput m_Output;

    mutable Mutex m_Mutex; // guards all below
    Frame m_Frames[kCapacity];
    uint32_t m_First = 0;
    uint32_t m_Count = 0;
    bool m_IsAtEnd = false; // of the film

    // The next loop, which is read ahead so that neither picture nor sound has a gap
    bool m_HasNextLoop = false;
    uint32_t m_NextLoopCount = 0; // of m_Count: the last ones
    bool m_IsNextLoopAtEnd = false;
};
