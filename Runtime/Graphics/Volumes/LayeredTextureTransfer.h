/*
 * Moves a layered texture's settings and pixels between the object and serialized data, one
 * template serving both directions. Writing passes on the bytes in memory. Reading takes the bytes
 * into a new allocation, measures them against size, format and levels, and only then hands them
 * to the texture or frees them.
 */
#pragma once

#include "Runtime/GfxDevice/MipChain.h"
#include "Runtime/Graphics/SharedTextureData.h"
#include "Runtime/Graphics/TransferColorSpaceAndFormat.h"
#include "Runtime/Graphics/Volumes/LayeredTexture.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Serialize/ObjectTransfer.h"

#include <algorithm>

// The classes' own Transfer functions call these.

template <class TransferFunction>
void LayeredTexture::TransferPixels(TransferFunction& transfer)
{
    transfer.Transfer(m_TextureSettings, "m_TextureSettings");
    transfer.Transfer(m_UsageMode, "m_UsageMode");
    transfer.Transfer(m_IsReadable, "m_IsReadable");
    transfer.Align();

    uint32_t byteCount = m_ImageData ? uint32_t(m_DataSize) : 0;
    transfer.TransferTypelessData(byteCount, "image data");
    if constexpr (TransferFunction::kIsReading)
    {
        uint8_t* data = SharedTextureData::AllocatePixels(byteCount, GetMemoryLabel());
        transfer.TransferTypelessDataData(byteCount, data);
        const int depth = GetDimension() == kTexDim3D ? m_Depth : 1;
        // An array's slices don't add levels, so only a volume passes its depth. An 8 by 8 array
        // has 4 levels at most, and a stored 9 becomes 4. The outer max keeps the upper bound from
        // falling below the lower one, which std::clamp forbids.
        m_MipCount = std::clamp(m_MipCount, 1, std::max(CalculateMipMapCount3D(m_Width, m_Height, depth), 1));
        // Files are not to be trusted: a texture whose data don't hold all elements has none.
        const bool hasSize = m_Width > 0 && m_Height > 0 && m_Depth > 0 && GetElementCount() > 0;
        m_ElementSize = hasSize ? ComputeElementSize({m_Width, m_Height, m_Depth, m_Format}, m_MipCount) : 0;
        // Dividing avoids a product that could overflow: 1000 bytes for 6 elements leave 166 for
        // each. hasSize comes first, as it rules out a division by zero.
        const bool isWhole = hasSize && m_ElementSize <= byteCount / uint32_t(GetElementCount());
        if (data && !isWhole)
        {
            LogErrorObject(GetInstanceID(), "Texture '%s' has less data than its size, format and mip levels ask for.",
                           GetName());
            FreeWithLabel(data, GetMemoryLabel());
        }
        ReleaseDeviceTexture(); // when the object is read again
        SetImageData(isWhole ? data : nullptr, isWhole ? byteCount : 0);
        m_TexelSizeX = m_Width > 0 ? 1.0F / m_Width : 1.0F;
        m_TexelSizeY = m_Height > 0 ? 1.0F / m_Height : 1.0F;
    }
    else
    {
        transfer.TransferTypelessDataData(byteCount, m_ImageData);
    }
    transfer.Transfer(m_StreamData, "m_StreamData");
}
