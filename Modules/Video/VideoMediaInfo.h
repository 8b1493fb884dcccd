#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Core/String.h"

/// The readers of films. The numbers are stored in clips.
enum VideoMediaKind : uint32_t
{
    kVideoMediaPlatform = 0, ///< the platform's own kit: MP4 and its like
    kVideoMediaPlatformAlternative = 1,
    kVideoMediaOgg = 3, ///< nobody reads it
    kVideoMediaWebM = 4,
    kVideoMediaUnknown = 8 ///< the name tells
};

/// The errors of films. Scripts know the numbers.
enum VideoError : uint32_t
{
    kVideoNoError = 0,
    kVideoOutOfMemory = 1,
    kVideoCannotReadFile = 2,
    kVideoBadParameters = 4,
    kVideoNoData = 5,
    kVideoBadPermissions = 6,
    kVideoDeviceNotAvailable = 7,
    kVideoResourceNotAvailable = 8,
    kVideoNetworkError = 9
};
core::string GetVideoErrorText(VideoError error); ///< a sentence

/// The place where a film has its transparency.
enum VideoAlphaLayout : uint32_t
{
    kVideoNoAlpha,
    kVideoOwnAlpha,  ///< the file has it beside the colours
    kVideoSplitAlpha ///< the pictures are twice as wide, and show it in their right half
};

/// The index of the matrix that turns luma and chroma into colours.
enum VideoColorStandard : uint32_t
{
    kVideoBT709 = 0,
    kVideoBT601 = 1,
    kVideoBT2020 = 2,
    kVideoColorStandardUnknown = 0xFFFFFFFF
};

struct VideoAudioTrackInfo
{
    uint16_t channelCount = 0; ///< 0 when the track can't be played
    uint32_t sampleRate = 0;
    core::string language;
};

/// Describes an open film.
struct VideoMediaInfo
{
    uint32_t width = 0; ///< of what is seen: half a picture with split alpha
    uint32_t height = 0;
    uint32_t pixelAspectNumerator = 1; ///< a pixel's width by its height, reduced
    uint32_t pixelAspectDenominator = 1;
    float frameRate = 0;
    VideoAlphaLayout alphaLayout = kVideoNoAlpha;
    VideoColorStandard colorStandard = kVideoColorStandardUnknown;
    dynamic_array<VideoAudioTrackInfo> audioTracks;
};
