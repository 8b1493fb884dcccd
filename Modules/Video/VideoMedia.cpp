#include "Modules/Video/VideoMedia.h"

#include "Modules/Video/WebM/VP8VideoMedia.h"
#include "Runtime/Core/Format.h"

#include <iterator>

namespace
{
VideoMediaFactory s_Factories[kVideoMediaUnknown] = {};
}

double VideoMedia::GetDuration() const
{
    const float frameRate = GetInfo().frameRate;
    return frameRate > 0 ? double(GetFrameCount()) / frameRate : 0;
}

int64_t VideoMedia::TimeToFrame(double seconds) const
{
    return int64_t(GetInfo().frameRate * seconds + 0.5);
}

double VideoMedia::FrameToTime(int64_t frame) const
{
    const float frameRate = GetInfo().frameRate;
    return frameRate > 0 ? double(frame) / frameRate : 0;
}

std::unique_ptr<VideoMedia> CreateVideoMedia(VideoMediaKind kind)
{
    if (kind == kVideoMediaWebM)
        return std::make_unique<VP8VideoMedia>();
    return kind < std::size(s_Factories) && s_Factories[kind] ? s_Factories[kind]() : nullptr;
}

void SetVideoMediaFactory(VideoMediaKind kind, VideoMediaFactory factory)
{
    s_Factories[kind] = factory;
}

core::string GetVideoErrorText(VideoError error)
{
    switch (error)
    {
    case kVideoOutOfMemory:
        return "Out of memory.";
    case kVideoCannotReadFile:
        return "Cannot read file.";
    case kVideoBadParameters:
        return "Bad parameters.";
    case kVideoNoData:
        return "No data.";
    case kVideoBadPermissions:
        return "Bad permissions.";
    case kVideoDeviceNotAvailable:
        return "Device not available.";
    case kVideoResourceNotAvailable:
        return "Resource not available.";
    case kVideoNetworkError:
        return "Network error.";
    default:
        return core::Format("Unexpected error code (%u).", uint32_t(error));
    }
}
