/*
 * Splits interleaved float pixels into one plane per channel, turned upside down, and lets tinyexr
 * make a file of them in memory. Planes, channel names and pixel types share one index, so their
 * orders must agree. The header and image structs only point at these local arrays, which
 * therefore have to live until the save is done.
 */
#include "Modules/ImageConversion/ImageEncoders.h"
#include "Modules/ImageConversion/ImageWriters.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include <tinyexr.h>

bool WriteEXR(const ImageReference& image, uint32_t flags, dynamic_array<uint8_t>& out)
{
    constexpr int kMostChannels = 4;
    const int width = image.GetWidth(), height = image.GetHeight(), channelCount = GetComponentCount(image.GetFormat());
    const size_t planeSize = size_t(width) * height;

    // A plane for each channel, from the highest row down. Files have the channels in the order of their names.
    dynamic_array<float> planes(kMemImage);
    planes.resize_uninitialized(planeSize * channelCount);
    for (int y = 0; y < height; ++y)
    {
        const auto* pixels = reinterpret_cast<const float*>(image.GetRowPtr(height - 1 - y));
        for (int channel = 0; channel < channelCount; ++channel)
        {
            // With RGBA, red is channel 0 and goes to plane 3, while alpha goes to plane 0. Row 0
            // of a plane comes from the image's last row.
            float* row = &planes[planeSize * (channelCount - 1 - channel) + size_t(y) * width];
            for (int x = 0; x < width; ++x)
                row[x] = pixels[x * channelCount + channel];
        }
    }

    EXRChannelInfo channels[kMostChannels] = {};
    int inputTypes[kMostChannels], outputTypes[kMostChannels];
    unsigned char* images[kMostChannels];
    for (int i = 0; i < channelCount; ++i)
    {
        // Fewer channels start later in the string: with three, i = 0 reads index 1, so the names
        // are B, G, R. The rest of the name is still zero and ends it.
        channels[i].name[0] = channelCount == 1 ? 'Y' : "ABGR"[i + kMostChannels - channelCount];
        inputTypes[i] = TINYEXR_PIXELTYPE_FLOAT;
        outputTypes[i] = flags & kEXRFloats ? TINYEXR_PIXELTYPE_FLOAT : TINYEXR_PIXELTYPE_HALF;
        images[i] = reinterpret_cast<unsigned char*>(&planes[planeSize * i]);
    }
    EXRHeader header = {};
    header.channels = channels;
    header.num_channels = channelCount;
    header.pixel_types = inputTypes;
    header.requested_pixel_types = outputTypes;
    header.compression_type = flags & kEXRCompressZIP   ? TINYEXR_COMPRESSIONTYPE_ZIP
                              : flags & kEXRCompressRLE ? TINYEXR_COMPRESSIONTYPE_RLE
                              : flags & kEXRCompressPIZ ? TINYEXR_COMPRESSIONTYPE_PIZ
                                                        : TINYEXR_COMPRESSIONTYPE_NONE;
    EXRImage exr = {};
    exr.images = images;
    exr.width = width;
    exr.height = height;
    exr.num_channels = channelCount;

    unsigned char* file = nullptr;
    const char* error = nullptr;
    const size_t size = SaveEXRImageToMemory(&exr, &header, &file, &error);
    if (error)
        FreeEXRErrorMessage(error);
    // A failed save gives size 0, so nothing is appended and the result is false.
    out.insert(out.end(), file, file + size);
    free(file);
    return size != 0;
}
