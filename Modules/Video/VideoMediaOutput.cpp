#include "Modules/Video/VideoMediaOutput.h"

#include "Modules/Video/Frames/VideoMediaMemoryOutput.h"
#include "Modules/Video/Frames/VideoMediaNativeOutput.h"
#include "Modules/Video/VideoMedia.h"

std::unique_ptr<VideoMediaOutput> CreateVideoMediaOutput(VideoMedia& media, bool textureOutput, uint32_t frameCount)
{
    if (NativeVideoFrames* const frames = textureOutput ? media.GetNativeFrames() : nullptr)
        return std::make_unique<VideoMediaNativeOutput>(media, *frames);
    return std::make_unique<VideoMediaMemoryOutput>(media, textureOutput, frameCount);
}
