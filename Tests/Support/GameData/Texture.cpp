#include "Tests/Support/GameData/Texture.h"

namespace GameData
{

StoredObject Texture2D(const Texture2DDescription& texture)
{
    Field settings =
        Struct("m_TextureSettings", "GLTextureSettings",
               {Int("m_FilterMode", texture.filterMode), Int("m_Aniso", 1), Float("m_MipBias", 0),
                Int("m_WrapU", texture.wrapMode), Int("m_WrapV", texture.wrapMode), Int("m_WrapW", texture.wrapMode)})
            .Version(2);
    return {.classID = 28,
            .className = "Texture2D",
            .fields = {String("m_Name", texture.name, 0x80001),
                       Int("m_ForcedFallbackFormat", 4),
                       Bool("m_DownscaleFallback", false),
                       Bool("m_IsAlphaChannelOptional", false).Align(),
                       Int("m_Width", texture.width, 0x10),
                       Int("m_Height", texture.height, 0x10),
                       UInt("m_CompleteImageSize", uint32_t(texture.pixels.size()), 0x10),
                       Int("m_MipsStripped", 0, 0x10),
                       Int("m_TextureFormat", texture.format, 1),
                       Int("m_MipCount", texture.mipCount, 0x10),
                       Bool("m_IsReadable", texture.isReadable),
                       Bool("m_IsPreProcessed", false, 1),
                       Bool("m_IgnoreMipmapLimit", false).Align(),
                       String("m_MipmapLimitGroupName", "").Align(),
                       Bool("m_StreamingMipmaps", false).Align(),
                       Int("m_StreamingMipmapsPriority", 0).Align(),
                       Int("m_ImageCount", 1, 0x10),
                       Int("m_TextureDimension", 2, 1),
                       std::move(settings),
                       Int("m_LightmapFormat", 0),
                       Int("m_ColorSpace", texture.isColor),
                       Bytes("m_PlatformBlob", "").Align(),
                       TypelessData("image data", texture.pixels, 1),
                       StreamingInfo("m_StreamData", 0, 0, "")},
            .version = 2};
}

} // namespace GameData
