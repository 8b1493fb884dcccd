/*
 * Makes the textures for global illumination, each with format, colour space, filter and usage
 * mode chosen by its type. Describe turns the type into a description, and BuildSystemTexture
 * applies it and returns a black texture that is already uploaded. Irradiance is the one type
 * whose format depends on the device.
 */
#include "Modules/GlobalIllumination/Systems/GITextures.h"

#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Core/Format.h"
#include "Runtime/GameCode/ObjectDestruction.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Logging/LogEntry.h"

#include <cstring>

bool IsIrradianceFormatRGB9e5()
{
    return GetGraphicsCaps().IsFormatSupported(kFormatRGB9E5_UFloat, kUsageSample);
}

namespace
{
/// How textures of a type are made.
struct TypeDescription
{
    // A case in Describe names only what differs from these defaults: four bytes per texel, sRGB,
    // smooth filtering and no usage mode.
    const char* suffix = "";
    TextureFormat format = kTextureFormatRGBA32;
    bool isSRGB = true;
    bool isPoint = false; ///< texel by texel
    int32_t usageMode = 0;
};

TypeDescription Describe(GITextureType type)
{
    constexpr int32_t kLightmapRGBM = 9, kLightmapBaked = 2;
    switch (type)
    {
    case kGITextureCharting:
        return {.suffix = " Charting", .isPoint = true};
    case kGITextureAlbedo:
        return {.suffix = " Albedo", .isPoint = true};
    case kGITextureEmissive:
        return {.suffix = " Emissive fp16", .format = kTextureFormatRGBAHalf, .isSRGB = false, .isPoint = true};
    case kGITextureIrradiance:
        // Without RGB9e5, the light goes into plain RGBA32 as RGBM, and the usage mode has to say
        // so. Code that writes or reads these texels must make the same choice through
        // IsIrradianceFormatRGB9e5.
        if (IsIrradianceFormatRGB9e5())
            return {.suffix = " Irradiance RGB9e5", .format = kTextureFormatRGB9e5Float, .isSRGB = false};
        return {.suffix = " Irradiance RGBM", .isSRGB = false, .usageMode = kLightmapRGBM};
    case kGITextureDirectionality:
        return {.suffix = " Realtime Directionality", .isSRGB = false};
    case kGITextureBaked:
        return {.suffix = " Baked", .usageMode = kLightmapBaked};
    case kGITextureBakedDirectionality:
        return {.suffix = " Baked Dir", .isSRGB = false};
    case kGITextureInputWorkspace:
        return {.suffix = " Input Workspace", .isPoint = true};
    case kGITextureBakedAlbedo:
        return {.suffix = " Baked Albedo", .format = kTextureFormatARGB32, .isPoint = true};
    case kGITextureBakedEmissive:
        return {.suffix = " Baked Emissive fp16", .format = kTextureFormatRGBAHalf, .isSRGB = false, .isPoint = true};
    case kGITextureBakedCharting:
        return {.suffix = " Baked Charting", .isPoint = true};
    case kGITextureBakedTexelValidity:
        return {.suffix = " Baked Texel Validity", .isPoint = true};
    case kGITextureBakedUVOverlap:
        return {.suffix = " Baked UV Overlap", .isPoint = true};
    case kGITextureBakedLightmapCulling:
        return {.suffix = " Baked Lightmap Culling", .isPoint = true};
    }
    // The switch has no default, so that compilers can warn about a type without a case. Such a
    // type still gets a texture, made with the defaults and without a suffix.
    LogError("Explicitly handle all the GI texture types in BuildSystemTexture.");
    return {};
}
} // namespace

Texture2D* BuildSystemTexture(uint32_t width, uint32_t height, GITextureType type)
{
    const TypeDescription description = Describe(type);
    auto* texture = CreateEngineObject<Texture2D>(kHiddenAndNeverSaved);
    ImageReference pixels;
    // Both steps must succeed, since the pixels are cleared below. After a failure of either, the
    // object exists already and has to be destroyed.
    if (!texture->InitTexture(int(width), int(height), GetGraphicsFormat(description.format, false), description.isSRGB,
                              kTexturePlain, {}) ||
        !texture->GetWritableImageReference(pixels, 0, 0))
    {
        DestroyObjectHighLevel(texture);
        return nullptr;
    }
    texture->SetName(core::Format("Quarn GI (%dx%d)%s", width, height, description.suffix).c_str());
    texture->SetUsageMode(description.usageMode);
    texture->SetWrapMode(kTexWrapClamp);
    // Point filtering shows each texel as it is. The lightmaps keep the texture's own filter mode,
    // as their light should blend between texels.
    if (description.isPoint)
        texture->SetFilterMode(kTexFilterPoint);
    // Whole rows are cleared, by their size in bytes, so this fits every format: 64 RGBA32 texels
    // take 256 bytes, 64 half-float ones 512. Until something is written, the texture shows black
    // instead of leftover memory.
    std::memset(pixels.GetPixels(), 0, size_t(pixels.GetRowBytes()) * pixels.GetHeight());
    texture->Apply(false);
    return texture;
}
