/*
 * Makes render textures that shaders can write from the tile kit's description, and sums up such a
 * texture in the plain values that the tile kit's device takes.
 */
#include "Modules/VirtualTexturing/Gpu/TileRenderTexture.h"

#include "Modules/VirtualTexturing/Gpu/PixelFormats.h"
#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Graphics/RenderTexture.h"

RenderTexture* CreateTileRenderTexture(const TileKit::TextureDesc& desc, const char* name)
{
    auto* const texture = CreateEngineObject<RenderTexture>(kHiddenAndNeverSaved);
    texture->SetName(name);
    RenderTextureDesc description;
    description.width = int32_t(desc.width);
    description.height = int32_t(desc.height);
    description.mipCount = int32_t(desc.mipCount);
    description.colorFormat = GetGraphicsFormat(desc.format);
    description.depthStencilFormat = kFormatNone;
    // The mip flag is set only for more than one level. DescribePreparedTexture relies on that:
    // without the flag, it reports 1 mip.
    description.flags = kRTFlagAllowVerticalFlip | kRTFlagEnableRandomWrite | (desc.mipCount > 1 ? kRTFlagMipMap : 0U);
    texture->SetRenderTextureDesc(description);
    if (texture->Create())
        return texture;
    // The object exists even though Create has failed, so it is destroyed here.
    DeleteObjectInternal(texture);
    return nullptr;
}

PreparedTexture DescribePreparedTexture(const RenderTexture& texture)
{
    const RenderTextureDesc& desc = texture.GetDescriptor();
    return {texture.GetInstanceID(),
            texture.GetTextureID(),
            uint32_t(desc.width),
            uint32_t(desc.height),
            desc.HasFlag(kRTFlagMipMap) ? uint32_t(desc.mipCount) : 1,
            desc.colorFormat};
}
