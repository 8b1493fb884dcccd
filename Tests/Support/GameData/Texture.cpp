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
                       Int("m_Width", texture.width),
                       Int("m_Height", texture.height),
                       UInt("m_CompleteImageSize", uint32_t(texture.pixels.size())),
                       Int("m_MipsStripped", 0),
                       Int("m_TextureFormat", texture.format),
                       Int("m_MipCount", texture.mipCount),
                       Bool("m_IsReadable", texture.isReadable),
                       Bool("m_IsPreProcessed", false),
                       Bool("m_IgnoreMipmapLimit", false).Align(),
                       String("m_MipmapLimitGroupName", ""),
                       Bool("m_StreamingMipmaps", false).Align(),
                       Int("m_StreamingMipmapsPriority", 0),
                       Int("m_ImageCount", 1),
                       Int("m_TextureDimension", 2),
                       std::move(settings),
                       Int("m_LightmapFormat", 0),
                       Int("m_ColorSpace", texture.isColor),
                       Bytes("m_PlatformBlob", ""),
                       TypelessData("image data", texture.pixels),
                       StreamingInfo("m_StreamData", 0, 0, "")},
            .version = 2};
}

} // namespace GameData
