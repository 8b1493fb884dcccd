/*
 * Copies what drawing needs from a texture into a plain struct, so that later readers need not
 * touch the object.
 */
#include "Runtime/Graphics/TextureBindingInfo.h"

#include "Runtime/Graphics/Texture.h"
#include "Runtime/Graphics/TextureDecodeValues.h"

void FillTextureBindingInfo(TextureBindingInfo& info, const Texture* texture)
{
    info.textureID = texture ? texture->GetTextureID() : kNoTextureID;
    // The other fields keep their earlier values, so readers have to check textureID first.
    if (!texture)
        return;
    info.dimension = texture->GetDimension();
    info.vrUsage = texture->GetVRUsage();
    info.isMultiSampled = texture->GetBindTextureMS();
    info.texelSize = Vector4f(texture->GetTexelSizeX(), texture->GetTexelSizeY(), float(texture->GetDataWidth()),
                              float(texture->GetDataHeight()));
    info.decodeValues = GetTextureDecodeValues(texture->GetUsageMode(), texture->GetActiveTextureColorSpace());
}
