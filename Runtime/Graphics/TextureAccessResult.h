#pragma once

#include <cstdint>

/// How reading or writing a texture's pixels has ended. The calls of scripts put it into words.
enum TextureAccessResult : int32_t
{
    kTextureAccessOK = 0, ///< or there was nothing to do
    kTextureAccessNoData = 1,
    kTextureAccessSourceTooSmall = 2,
    kTextureAccessOutOfBounds = 3,
    kTextureAccessInvalidArgument = 4,
    kTextureAccessUnsupportedFormat = 5,
    kTextureAccessInvalidMip = 6,
    kTextureAccessInvalidDimension = 7,
    kTextureAccessInvalidFace = 8, ///< or another image that is not there
    kTextureAccessInvalidElement = 9,
    kTextureAccessCrunched = 10,
    kTextureAccessDecompressionFailed = 11,
    kTextureAccessWebCamNotRunning = 12,
    kTextureAccessWebCamNotReadable = 13,
    kTextureAccessNativeTexture = 14,
    kTextureAccessNoArray = 15 ///< there is none for the results
};
