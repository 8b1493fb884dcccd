/*
 * Brings the layers of a read-back texture into the caller's memory one after another, converting
 * the pixels only where the two formats differ by more than the sRGB curve.
 */
#include "Runtime/GfxDevice/ReadbackDelivery.h"

#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/Graphics/Image.h"

#include <cstring>

void DeliverTextureReadback(const AsyncReadbackRequest& request, GraphicsFormat format, const uint8_t* pixels)
{
    const int width = int(request.width), height = int(request.height);
    const size_t size = ComputeTextureSize(width, height, format);
    const size_t wantedSize = ComputeTextureSize(width, height, request.format);
    auto* wanted = static_cast<uint8_t*>(request.destination);
    for (uint32_t layer = 0; layer < request.depth; ++layer, pixels += size, wanted += wantedSize)
    {
        // Without the curve the formats are the same, so `size` equals `wantedSize` and the bytes
        // can go over unchanged.
        if (GetLinearFormat(format) == GetLinearFormat(request.format))
        {
            memcpy(wanted, pixels, size);
            continue;
        }
        // The bytes of a row follow from the layer's size: 32 bytes in 2 rows make 16.
        const ImageReference source(width, height, int(size / height), format, const_cast<uint8_t*>(pixels));
        ImageReference(width, height, int(wantedSize / height), request.format, wanted).SetImage(source);
    }
}
