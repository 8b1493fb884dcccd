#pragma once

#include <cstdint>

class Texture;

/// Frames that a film has decoded into buffers of the platform, in a small queue, which it brings into textures by
/// itself. One thread at a time decodes; the main thread does the rest meanwhile.
class NativeVideoFrames
{
public:
    virtual bool CanDecodeNativeFrame() const = 0; ///< there is room for one more
    /// Decodes the next frame. Behind the end of a film that loops comes its beginning, which waits until the film is
    /// rewound.
    virtual bool DecodeNativeFrame(bool loops) = 0;
    virtual void FlushNativeFrames() = 0; ///< on the decoding thread

    virtual bool IsNativeFrameReady() const = 0;
    virtual uint32_t GetNativeFrameCount() const = 0;
    /// Tells when the oldest frame is due, in seconds since the film's beginning. Returns false without one.
    virtual bool PeekNativeFrameTime(double& seconds) const = 0;
    /// Finds the time of the newest frame that is due at `time`. Returns false when all come later.
    virtual bool FindDueNativeFrame(double time, double& seconds) const = 0;
    /// Shows the frame of that time in the texture, and tells its index. Returns false without one.
    virtual bool PresentNativeFrame(Texture* target, bool toLinear, double seconds, int64_t& frameIndex) = 0;
    virtual bool HasSplitAlpha() const = 0;

protected:
    ~NativeVideoFrames() = default;
};
