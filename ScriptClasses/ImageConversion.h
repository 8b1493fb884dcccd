#pragma once

#include "ScriptClasses/Textures.h"

namespace QuarnEngine
{

/// Converts textures to picture files in memory, and back.
struct ImageConversion
{
    // These return null if the texture is compressed.
    static Array<uint8_t>* EncodeToPNG(Texture2D* texture)
    {
        return CallEngine<"QuarnEngine.ImageConversion::EncodeToPNG", Array<uint8_t>*>(texture);
    }
    static Array<uint8_t>* EncodeToJPG(Texture2D* texture, int32_t quality = 75)
    {
        return CallEngine<"QuarnEngine.ImageConversion::EncodeToJPG", Array<uint8_t>*>(texture, quality);
    }
    static Array<uint8_t>* EncodeToTGA(Texture2D* texture)
    {
        return CallEngine<"QuarnEngine.ImageConversion::EncodeToTGA", Array<uint8_t>*>(texture);
    }
    /// Writes an EXR file, in which colours brighter than white stay as they are.
    static Array<uint8_t>* EncodeToEXR(Texture2D* texture)
    {
        constexpr int32_t kCompressZIP = 2;
        return CallEngine<"QuarnEngine.ImageConversion::EncodeToEXR", Array<uint8_t>*>(texture, kCompressZIP);
    }

    /// Reads a PNG or a JPG file. For any other file, the texture gets a question mark.
    static bool LoadImage(Texture2D* texture, Array<uint8_t>* file, bool markNonReadable = false)
    {
        return CallEngine<"QuarnEngine.ImageConversion::LoadImage", bool>(texture, file, markNonReadable);
    }
};

} // namespace QuarnEngine
