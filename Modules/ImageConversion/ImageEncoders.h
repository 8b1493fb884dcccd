#pragma once

#include "Runtime/Core/DynamicArray.h"
#include "Runtime/Graphics/Image.h"

class Texture2D;

/// The kinds of image files that can be written. Numbers are the scripts' own.
enum TextureEncodeFormat : int32_t
{
    kEncodePNG = 0,
    kEncodeJPG = 1,
    kEncodeEXR = 2,
    kEncodeTGA = 3
};

enum EXRFlags : uint32_t
{
    kEXRFloats = 1, ///< of 32 bits, not of 16
    // The first of these counts; without any the file is not compressed.
    kEXRCompressZIP = 2,
    kEXRCompressRLE = 4,
    kEXRCompressPIZ = 8
};

/// Appends the file to `out`. The image is converted as the kind of file demands: PNG has 8 bits a channel, or 16 of
/// grey, and JPG 8; EXR has floats. `option` is the quality of a JPG, from 0 to 100, or EXRFlags. Returns false, with
/// nothing appended, when that is impossible. Any thread may call it.
///
///     dynamic_array<uint8_t> file;
///     if (EncodeImage(image, kEncodeJPG, 75, file))
///         WriteBytesToFile(file.data(), file.size(), path);
bool EncodeImage(const ImageReference& image, TextureEncodeFormat format, int32_t option, dynamic_array<uint8_t>& out);

bool EncodeImageToPNGFile(const ImageReference& image, core::string_ref path);

/// Encodes the texture's largest level, if it is in memory. If that fails, the log says why.
bool EncodeTexture(const Texture2D& texture, TextureEncodeFormat format, int32_t option, dynamic_array<uint8_t>& out);
