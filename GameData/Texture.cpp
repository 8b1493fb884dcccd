#include "GameData/Texture.h"

namespace GameData
{

static Field TextureSettings(int32_t filterMode, int32_t wrapMode)
{
    return Struct("m_TextureSettings", "GLTextureSettings",
                  {Int("m_FilterMode", filterMode), Int("m_Aniso", 1), Float("m_MipBias", 0), Int("m_WrapU", wrapMode),
                   Int("m_WrapV", wrapMode), Int("m_WrapW", wrapMode)})
        .Version(2);
}

/// Adds the fields with which all textures begin.
static std::vector<Field> WithTextureFields(std::string name, std::vector<Field> own)
{
    std::vector<Field> fields = {String("m_Name", std::move(name), 0x80001), Int("m_ForcedFallbackFormat", 4),
                                 Bool("m_DownscaleFallback", false), Bool("m_IsAlphaChannelOptional", false).Align()};
    fields.insert(fields.end(), std::make_move_iterator(own.begin()), std::make_move_iterator(own.end()));
    return fields;
}

StoredObject Texture2D(const Texture2DDescription& texture)
{
    return {.classID = 28,
            .className = "Texture2D",
            .fields =
                WithTextureFields(texture.name, {Int("m_Width", texture.width, 0x10),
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
                                                 TextureSettings(texture.filterMode, texture.wrapMode),
                                                 Int("m_LightmapFormat", 0),
                                                 Int("m_ColorSpace", texture.isColor),
                                                 Bytes("m_PlatformBlob", "").Align(),
                                                 TypelessData("image data", texture.pixels, 1),
                                                 StreamingInfo("m_StreamData", 0, 0, "")}),
            .version = 2};
}

StoredObject RenderTexture(std::string name, int32_t width, int32_t height)
{
    constexpr int32_t kRGBA8 = 8, kDepth24Stencil8 = 92;
    return {.classID = 84,
            .className = "RenderTexture",
            .fields = WithTextureFields(
                std::move(name),
                {Int("m_Width", width), Int("m_Height", height), Int("m_AntiAliasing", 1), Int("m_MipCount", -1),
                 Int("m_DepthStencilFormat", kDepth24Stencil8), Int("m_ColorFormat", kRGBA8), Bool("m_MipMap", false),
                 Bool("m_GenerateMips", true), Bool("m_SRGB", false), Bool("m_UseDynamicScale", false),
                 Bool("m_BindMS", false), Bool("m_EnableCompatibleFormat", true),
                 Bool("m_EnableRandomWrite", false).Align(), TextureSettings(1, 1), Int("m_Dimension", 2),
                 Int("m_VolumeDepth", 1), Int("m_ShadowSamplingMode", 2)}),
            .version = 5};
}

} // namespace GameData
