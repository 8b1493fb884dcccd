/*
 * Binds what scripts can ask of any texture: global settings, the numbers of the streaming
 * manager, sampling, sizes and the native pointer. Small templates turn a member or a field into a
 * free function at compile time, so the bound functions carry no state, and the streaming manager
 * is fetched anew at each call. Two functions here also serve the bindings of single texture
 * classes: one turns a TextureAccessResult into a script exception, the other puts a new native
 * texture behind an existing object.
 */
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/TextureAccess.h"
#include "Runtime/Graphics/TextureStreamingManager.h"
#include "Runtime/Math/Vector2f.h"

#define TEXTURE "QuarnEngine.Texture"

// Does not throw in C++: it fills the exception slot and returns false, and the caller has to
// return by itself. The slot is left alone on success.
bool ReportTextureAccess(TextureAccessResult result, const char* operation, const Texture& texture,
                         ScriptingExceptionPtr* exception)
{
    // The result is the index, so the order must be that of TextureAccessResult:
    // kTextureAccessInvalidMip is 6 and finds "invalid mipmap level." Entry 0 is null because
    // success is not put into words.
    static constexpr const char* kMessages[] = {
        nullptr,
        "texture data is either not readable, corrupted or does not exist.",
        "size of data to be filled was larger than the size of data available in the source array.",
        "the size of data to be written to would result in writing outside the target buffer bounds.",
        "one of the arguments is not valid.",
        "texture uses an unsupported format.",
        "invalid mipmap level.",
        "texture dimension is invalid",
        "invalid cubemap face.",
        "invalid array element.",
        "texture is crunch compressed while this function does not support crunched textures. You can disable crunch "
        "compression in the Texture Import Settings.",
        "something went wrong while decompressing texture data.",
        "webcam is not running.",
        "webcam is not readable.",
        "not allowed on native textures.",
        "scripting array creation failed, array size or length is too large. Where possible, using API that relies on "
        "NativeArray instead of C# arrays may resolve this issue.",
    };
    // Notices a missing message but not two that were exchanged. It names the last result, so a
    // new one added behind that has to be named here instead.
    static_assert(std::size(kMessages) == kTextureAccessNoArray + 1);
    // For a texture called Fog, a wrong level in SetPixelData reads, after the class name:
    // .SetPixelData: invalid mipmap level. (Texture 'Fog')
    if (result != kTextureAccessOK)
        *exception = CreateArgumentException("%s.%s: %s (Texture '%s')", texture.GetType().className, operation,
                                             kMessages[result], texture.GetName());
    return result == kTextureAccessOK;
}

void UpdateExternalTexture(Texture& texture, void* native)
{
    const TextureDimension dimension = texture.GetDimension();
    // Only volumes pass their slices as depth; everything else passes 1. A cube tells its six
    // faces in a separate argument below.
    const uint32_t depth = dimension == kTexDim3D ? uint32_t(texture.GetSliceCount()) : 1;
    // Size, format and level count are those that the object already has; the native texture is
    // not asked for them. The TextureID stays the same, so holders of it need no update.
    GetGfxDevice()->UpdateNativeTexture(texture.GetTextureID(), native, dimension, texture.GetGraphicsFormat(),
                                        uint32_t(texture.GetMipmapCount()), uint32_t(texture.GetDataWidth()),
                                        uint32_t(texture.GetDataHeight()), depth, dimension == kTexDimCube ? 6 : 1, 0);
    // Comes after the exchange, so that the sampling settings reach the new native texture.
    texture.ApplySettings();
}

namespace
{
void BindGlobalSettings()
{
    // Two names for one value: what is set through either is read through both.
    for (const char* name : {"masterTextureLimit", "globalMipmapLimit"})
        BindProperty<&Texture::GetGlobalMipmapLimit, &Texture::SetGlobalMipmapLimit>(TEXTURE, name);
    BindProperty<&Texture::GetAnisotropicFiltering, [](AnisotropicFiltering mode)
                 { Texture::SetAnisotropicFiltering(mode); }>(TEXTURE, "anisotropicFiltering");
    BindInternalCall<&Texture::SetGlobalAnisotropicFilteringLimits>(TEXTURE "::SetGlobalAnisotropicFilteringLimits");
    // No device makes textures on other threads.
    BindProperty<[] { return false; }, [](bool) {}>(TEXTURE, "allowThreadedTextureCreation");
}

// The setter is a pack so that it can be left out. With none, the expansion below yields no second
// function and the property can only be read.
template <auto kGetter, auto... kSetter>
void BindManagerProperty(const char* name)
{
    // The members are template arguments, so the lambdas capture nothing. The setting lambda takes
    // a bool, which fits both properties that have a setter.
    BindProperty<[] { return (GetTextureStreamingManager().*kGetter)(); },
                 [](bool value) { (GetTextureStreamingManager().*kSetter)(value); }...>(TEXTURE, name);
}

void BindStreaming()
{
    using M = TextureStreamingManager;
    BindManagerProperty<&M::GetTotalTextureMemory>("totalTextureMemory");
    BindManagerProperty<&M::GetDesiredTextureMemory>("desiredTextureMemory");
    BindManagerProperty<&M::GetTargetTextureMemory>("targetTextureMemory");
    BindManagerProperty<&M::GetCurrentTextureMemory>("currentTextureMemory");
    BindManagerProperty<&M::GetNonStreamingTextureMemory>("nonStreamingTextureMemory");
    BindManagerProperty<&M::GetMipmapUploadCount>("streamingMipmapUploadCount");
    BindManagerProperty<&M::GetRendererCount>("streamingRendererCount");
    BindManagerProperty<&M::GetStreamingTextureCount>("streamingTextureCount");
    BindManagerProperty<&M::GetNonStreamingTextureCount>("nonStreamingTextureCount");
    BindManagerProperty<&M::GetPendingLoadCount>("streamingTexturePendingLoadCount");
    BindManagerProperty<&M::GetLoadingCount>("streamingTextureLoadingCount");
    BindManagerProperty<&M::GetForceLoadAll, &M::SetForceLoadAll>("streamingTextureForceLoadAll");
    BindManagerProperty<&M::GetDiscardUnusedMips, &M::SetDiscardUnusedMips>("streamingTextureDiscardUnusedMips");
    // Needs no texture: it goes through all renderers that the manager knows and writes into their
    // materials.
    BindInternalCall(TEXTURE "::SetStreamingTextureMaterialDebugProperties",
                     [] { GetTextureStreamingManager().SetMaterialDebugProperties(); });
}

// Makes one getter for each field of the settings. The plain `auto` returns a copy, not a
// reference into the texture.
template <auto kMember>
auto GetSetting(const Texture& self)
{
    return self.GetSettings().*kMember;
}

void BindSampling()
{
    using S = GLTextureSettings;
    // Reading gives the mode along U alone. When U clamps and V repeats, wrapMode says clamp, and
    // the three properties below tell them apart.
    BindProperty<&GetSetting<&S::m_WrapU>, &Texture::SetWrapMode>(TEXTURE, "wrapMode");
    BindProperty<&GetSetting<&S::m_WrapU>, &Texture::SetWrapModeU>(TEXTURE, "wrapModeU");
    BindProperty<&GetSetting<&S::m_WrapV>, &Texture::SetWrapModeV>(TEXTURE, "wrapModeV");
    BindProperty<&GetSetting<&S::m_WrapW>, &Texture::SetWrapModeW>(TEXTURE, "wrapModeW");
    BindProperty<&GetSetting<&S::m_FilterMode>, &Texture::SetFilterMode>(TEXTURE, "filterMode");
    BindProperty<&GetSetting<&S::m_Aniso>, &Texture::SetAnisoLevel>(TEXTURE, "anisoLevel");
    BindProperty<&GetSetting<&S::m_MipBias>, &Texture::SetMipMapBias>(TEXTURE, "mipMapBias");
}

const CoreInternalCalls s_Calls(
    []
    {
        BindGlobalSettings();
        BindStreaming();
        BindSampling();
        BindProperty<&Texture::GetMipmapCount>(TEXTURE, "mipmapCount");
        BindInternalCall<&Texture::GetDataWidth>(TEXTURE "::GetDataWidth");
        BindInternalCall<&Texture::GetDataHeight>(TEXTURE "::GetDataHeight");
        BindInternalCall<&Texture::GetDimension>(TEXTURE "::GetDimension");
        BindProperty<&Texture::IsNativeTexture>(TEXTURE, "isNativeTexture");
        BindProperty<&Texture::GetIsReadable>(TEXTURE, "isReadable");
        // Scripts get both sides as one vector, put together at each read.
        BindProperty<[](const Texture& self) { return Vector2f(self.GetTexelSizeX(), self.GetTexelSizeY()); }>(
            TEXTURE, "texelSize");
        BindInternalCall<&Texture::GetNativeTexturePtr>(TEXTURE "::GetNativeTexturePtr");
        BindProperty<&Texture::GetUpdateCount>(TEXTURE, "updateCount");
        BindInternalCall<&Texture::IncrementUpdateCount>(TEXTURE "::IncrementUpdateCount");
        BindInternalCall<&Texture::GetActiveTextureColorSpace>(TEXTURE "::Internal_GetActiveTextureColorSpace");
        BindInternalCall<&Texture::GetStoredColorSpace>(TEXTURE "::Internal_GetStoredColorSpace");
        // The cast fixes the result at a signed 64-bit number, whatever integer type the member
        // returns.
        BindInternalCall(TEXTURE "::GetPixelDataSize", [](const Texture& self, int32_t mip, int32_t element)
                         { return int64_t(self.GetPixelDataSize(mip, element)); });
        BindInternalCall(TEXTURE "::GetPixelDataOffset", [](const Texture& self, int32_t mip, int32_t element)
                         { return int64_t(self.GetPixelDataOffset(mip, element)); });
    });
} // namespace
