#pragma once

#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/TextureFormat.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Serialize/TransferEnum.h"

/// Transfers the two fields that volume textures and arrays store alike. Files older than `version`, the class's
/// present one, hold a TextureFormat. After reading, the format is the one that the project's colour space asks for.
template <class TransferFunction>
void TransferColorSpaceAndFormat(TransferFunction& transfer, int16_t version, int32_t& colorSpace,
                                 GraphicsFormat& format)
{
    transfer.Transfer(colorSpace, "m_ColorSpace");
    colorSpace = colorSpace > 0;
    TransferEnum(transfer, format, "m_Format");
    if constexpr (TransferFunction::kIsReading)
    {
        if (transfer.IsVersionSmallerOrEqual(version - 1))
            format = GetGraphicsFormat(TextureFormat(format), colorSpace != 0);
        if (format >= kFormatDepthAuto && format <= kFormatVideoAuto)
            format = GetGraphicsCaps().GetDefaultGraphicsFormat(
                DefaultFormat(kDefaultFormatDepthStencil + (format - kFormatDepthAuto)));
        format = GetLinearOrSRGBFormat(format, colorSpace != 0 && GetActiveColorSpace() == kLinearColorSpace);
    }
}
