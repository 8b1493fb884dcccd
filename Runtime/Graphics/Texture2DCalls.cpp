/*
 * Gives scripts the native side of the classes Texture2D and Cubemap, by binding functions and
 * properties to the names under which scripts know them. The object at the end holds one lambda,
 * which runs the Bind functions of the sections above it. Most of the functions are thin: they
 * turn script arguments into what the native texture takes, call it, and turn its
 * TextureAccessResult into a report or an exception. Bulk reads first work out how many pixels the
 * new array needs and then let a callback fill it. Questions about streamed mip levels go on to
 * the texture streaming manager, so nothing about them is kept here.
 */
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/Graphics/BuiltinTextures.h"
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Graphics/Packing/TextureAtlas.h"
#include "Runtime/Graphics/TextureAccess.h"
#include "Runtime/Graphics/TextureStreamingManager.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Player/Settings/QualitySettings.h"

// The class names are macros because the compiler joins neighbouring string literals: TEXTURE2D
// "::Compress" becomes one name. A constant pointer could not be joined that way.
#define TEXTURE2D "QuarnEngine.Texture2D"
#define CUBEMAP "QuarnEngine.Cubemap"

// Flat textures, and cubes, which are six of them.

namespace
{
// --- Making them ---

constexpr uint32_t kCreateCrunched = 1 << 6; // as scripts say it

// Scripts pack the crunch request into the creation flags, while InitTexture wants it as a
// separate argument, so the bit is split off here. Size, level count and format are checked by
// InitTexture, whose refusal comes back as false from the callback.
bool CreateTexture2D(ScriptingObjectPtr wrapper, int32_t width, int32_t height, int32_t mipCount, GraphicsFormat format,
                     int32_t colorSpace, uint32_t flags, void* nativeTexture, const core::string& mipmapLimitGroup)
{
    const auto initialize = [&](Texture2D& texture)
    {
        // With flags of 65, which is 64 + 1, the texture is crunched and InitTexture gets 1. The
        // bit must not travel on, because native flags have their own meaning for the bits.
        const TextureCrunchKind crunchKind = flags & kCreateCrunched ? kTextureCrunched : kTexturePlain;
        // An unknown group is no reason to fail: the warning is logged, the name is stored all the
        // same, and creation goes on. Without a name there is nothing to look up.
        if (!mipmapLimitGroup.empty() && !GetQualitySettings().HasMipmapLimitGroup(mipmapLimitGroup))
            LogWarning("Mipmap Limit Group '%s' was not known when texture '%s' was created", mipmapLimitGroup.c_str(),
                       texture.GetName());
        // The name is set before InitTexture, so that it is already there when the texture is
        // made.
        texture.SetMipmapLimitGroupName(mipmapLimitGroup);
        // Format and colour space travel apart in this overload, so the format passes through
        // GetLinearFormat and colorSpace alone carries the choice. Options not named here keep
        // their defaults: one image, and the dimension of a flat texture.
        return texture.InitTexture(
            width, height, GetLinearFormat(format), colorSpace, crunchKind,
            {.flags = flags & ~kCreateCrunched, .mipCount = mipCount, .nativeTexture = nativeTexture});
    };
    return CreateTextureForScript<Texture2D>(wrapper, initialize);
}

// The common end of the three ways to reinitialize. The mip chain is the one creation flag that
// can be passed on; other flags from the texture's creation are not repeated here.
bool Reinitialize(Texture2D& self, int32_t width, int32_t height, GraphicsFormat format, int32_t colorSpace,
                  bool isCrunched, bool hasMipMap)
{
    return self.Reinitialize(width, height, GetLinearFormat(format), colorSpace,
                             isCrunched ? kTextureCrunched : kTexturePlain,
                             hasMipMap ? uint32_t(kTextureCreateMipChain) : 0);
}

bool IsCrunched(const Texture2D& self)
{
    // The answer comes from the pixels in memory, so a texture that has none answers false.
    const SharedTextureData* data = self.GetSharedTextureData();
    return data && data->IsCrunched();
}

TextureFormat GetFormat(const Texture2D& self)
{
    // The graphics format does not tell whether the data is crunched, so both facts are needed to
    // find the script's format.
    return GetTextureFormat(self.GetStoredGraphicsFormat(), IsCrunched(self));
}

// Everything but the size is read from the texture before it is remade. The colour space must be
// handed over too, since Reinitialize takes it apart from the format.
bool ReinitializeWithSize(Texture2D& self, int32_t width, int32_t height)
{
    return Reinitialize(self, width, height, self.GetStoredGraphicsFormat(), self.GetStoredColorSpace(),
                        IsCrunched(self), self.HasMipMap());
}

// A TextureFormat says whether the data is crunched but not which colour space it is in. So the
// first comes from the new format and the second is kept from the texture as it is.
bool ReinitializeWithTextureFormat(Texture2D& self, int32_t width, int32_t height, TextureFormat format, bool hasMipMap)
{
    return Reinitialize(self, width, height, GetGraphicsFormat(format, false), self.GetActiveTextureColorSpace(),
                        IsCrunchedTextureFormat(format), hasMipMap);
}

void BindCreation()
{
    BindInternalCall<&CreateTexture2D>(TEXTURE2D "::Internal_CreateImpl");
    BindInternalCall<&ReinitializeWithSize>(TEXTURE2D "::ReinitializeImpl");
    // Here the format itself tells the colour space, which is read before the shared function
    // makes the format linear. A GraphicsFormat cannot ask for crunching, hence the fixed false.
    BindInternalCall(TEXTURE2D "::ReinitializeWithFormatImpl",
                     [](Texture2D& self, int32_t width, int32_t height, GraphicsFormat format, bool hasMipMap)
                     { return Reinitialize(self, width, height, format, IsSRGBFormat(format), false, hasMipMap); });
    BindInternalCall<&ReinitializeWithTextureFormat>(TEXTURE2D "::ReinitializeWithTextureFormatImpl");
    BindProperty<&GetBuiltinWhiteTexture>(TEXTURE2D, "whiteTexture");
    BindProperty<&GetBuiltinBlackTexture>(TEXTURE2D, "blackTexture");
    BindProperty<&GetBuiltinRedTexture>(TEXTURE2D, "redTexture");
    BindProperty<&GetBuiltinGreyTexture>(TEXTURE2D, "grayTexture");
    BindProperty<&GetBuiltinLinearGreyTexture>(TEXTURE2D, "linearGrayTexture");
    BindProperty<&GetBuiltinNormalTexture>(TEXTURE2D, "normalTexture");
}

// --- Pixels ---

void BindSinglePixels()
{
    // Cubemap derives from Texture2D, so one member function serves both classes. For a flat
    // texture the image is 0, for a cube it is the face.
    for (const char* name : {TEXTURE2D "::SetPixelImpl_Injected", CUBEMAP "::SetPixelImpl_Injected"})
        BindInternalCall<&Texture2D::SetPixel>(name);
    for (const char* name : {TEXTURE2D "::GetPixelImpl_Injected", CUBEMAP "::GetPixelImpl_Injected"})
        BindInternalCall<&Texture2D::GetPixel>(name);
    BindInternalCall<&Texture2D::GetPixelBilinear>(TEXTURE2D "::GetPixelBilinearImpl_Injected");
}

/// How many pixels the array must have.
uint64_t CountPixels(int32_t width, int32_t height)
{
    // Negative sides count as 0: without that, -1 would turn into a huge unsigned number. The
    // product is made in 64 bits, so 65536 by 65536 gives 4294967296 instead of wrapping to 0.
    return uint64_t(std::max(width, 0)) * uint32_t(std::max(height, 0));
}

// The array is sized from the rectangle alone. Whether the rectangle and the level fit the texture
// is decided by the member function, which the callback runs and whose result is then reported.
ScriptingArrayPtr GetPixels(Texture2D& self, int32_t x, int32_t y, int32_t width, int32_t height, int32_t mip,
                            ScriptingExceptionPtr* exception)
{
    return ReadTexturePixels<ColorRGBAf>(
        "GetPixels", self, CountPixels(width, height),
        [&](ColorRGBAf* out) {
            return self.GetPixels({x, y, width, height}, mip, out);
        },
        exception);
}

ScriptingArrayPtr GetPixels32(Texture2D& self, int32_t mip, ScriptingExceptionPtr* exception)
{
    constexpr char kName[] = "GetPixels32";
    // The level has to be valid before the sizes below are computed from it. As an unsigned number
    // -1 becomes 4294967295, so one comparison refuses negative levels as well as those past the
    // end.
    if (self.GetIsReadable() && uint32_t(mip) >= uint32_t(self.GetMipmapCount()))
    {
        ReportTextureAccess(kTextureAccessInvalidMip, kName, self, exception);
        return nullptr;
    }
    // Block formats unpack whole blocks, even where the level is smaller than one. With blocks of
    // 4 by 4, a level of 2 by 1 needs 4 * 4 = 16 colours, not 2. The same count goes to the member
    // function as the room it has.
    const auto least = uint64_t(GetDecompressionBlockDimension(self.GetStoredGraphicsFormat()));
    const uint64_t count = std::max(GetLevelSide(self.GetDataWidth(), mip), least) *
                           std::max(GetLevelSide(self.GetDataHeight(), mip), least);
    return ReadTexturePixels<ColorRGBA32>(
        kName, self, count, [&](ColorRGBA32* out) { return self.GetPixels32(mip, out, count); }, exception);
}

ScriptingArrayPtr GetRawTextureData(Texture2D& self, ScriptingExceptionPtr* exception)
{
    const TextureElementData image = self.GetElementData(0, Texture::kToRead);
    // This case is logged and gives null without an exception. A readable texture does not stop
    // here.
    if (!image.data && !self.GetIsReadable())
    {
        LogError("Texture needs to be marked as Read/Write to be able to GetRawTextureData in player");
        return nullptr;
    }
    // Script arrays are limited to INT32_MAX elements. A larger image is not even tried and leaves
    // the array null, so it is reported in the same way as an array that could not be made.
    const ScriptingArrayPtr array =
        image.size <= INT32_MAX ? scripting_array_new(GetScriptingClassOf<uint8_t>(), image.size) : nullptr;
    if (!ReportTextureAccess(array ? kTextureAccessOK : kTextureAccessNoArray, "GetRawTextureData", self, exception))
        return nullptr;
    // An empty image may have a null address, which memcpy must not get even for zero bytes.
    if (image.size > 0)
        memcpy(GetScriptingArrayElements<uint8_t>(array), image.data, image.size);
    return array;
}

void SetPixels(Texture2D& self, int32_t x, int32_t y, int32_t width, int32_t height, std::span<const ColorRGBAf> colors,
               int32_t mip, int32_t image, ScriptingExceptionPtr* exception)
{
    // The number of colours goes along with them, so the member function can compare it with the
    // rectangle and no check is needed here.
    ReportTextureAccess(self.SetPixels({x, y, width, height}, colors.size(), colors.data(), mip, image), "SetPixels",
                        self, exception);
}

void SetAllPixels32(Texture2D& self, std::span<const ColorRGBA32> colors, int32_t mip, ScriptingExceptionPtr* exception)
{
    // Errors name SetPixels32, as they do for the block version below.
    WriteTexturePixels(
        "SetPixels32", self, [&] { return self.SetAllPixels32(mip, colors.data(), colors.size()); }, exception);
}

void SetBlockOfPixels32(Texture2D& self, int32_t x, int32_t y, int32_t width, int32_t height,
                        std::span<const ColorRGBA32> colors, int32_t mip, ScriptingExceptionPtr* exception)
{
    const auto write = [&]
    {
        // The member function gets a bare pointer and cannot know where the colours end, so they
        // are counted here first. A rectangle of 4 by 4 with 15 colours is refused; with 20, the
        // last 4 are left over.
        return CountPixels(width, height) > colors.size()
                   ? kTextureAccessSourceTooSmall
                   : self.SetBlockOfPixels32({x, y, width, height}, mip, colors.data());
    };
    WriteTexturePixels("SetPixels32", self, write, exception);
}

// For data given by address. Nothing here knows its length, so the caller answers for count and
// first, which are in elements of elementSize bytes. Returns true when the pixels were written.
bool SetPixelData(Texture2D& self, const void* data, int32_t mip, int32_t elementSize, int32_t count, int32_t first,
                  ScriptingExceptionPtr* exception)
{
    return ReportTextureAccess(self.SetPixelData(data, mip, elementSize, count, first), "SetPixelData", self,
                               exception);
}

bool SetPixelDataFromArray(Texture2D& self, Required<ScriptingArrayPtr, "data"> data, int32_t mip, int32_t elementSize,
                           int32_t count, int32_t first, ScriptingExceptionPtr* exception)
{
    // The array's elements may be of another type: it is treated as bytes, and elementSize tells
    // how large they are.
    const void* bytes = GetScriptingArrayElements<uint8_t>(data);
    return ReportTextureAccess(self.SetPixelData(bytes, mip, elementSize, count, first), "SetPixelData", self,
                               exception);
}

void ReadPixels(Texture2D& self, const Rectf& rect, int32_t x, int32_t y, bool recalculateMipMaps)
{
    constexpr int kImage = 0;
    // The conversion to int drops fractions, so an x of 10.7 reads from column 10. Whether the
    // rows must be flipped is asked of the device, and scripts have no say in it.
    self.ReadPixels(kImage, int(rect.x), int(rect.y), int(rect.width), int(rect.height), x, y,
                    GetGfxDevice()->GetInvertProjectionMatrix(), recalculateMipMaps);
}

void BindPixels()
{
    BindInternalCall<&SetPixels>(TEXTURE2D "::SetPixelsImpl");
    BindInternalCall<&SetAllPixels32>(TEXTURE2D "::SetAllPixels32");
    BindInternalCall<&SetBlockOfPixels32>(TEXTURE2D "::SetBlockOfPixels32");
    BindInternalCall<&GetPixels>(TEXTURE2D "::GetPixels");
    BindInternalCall<&GetPixels32>(TEXTURE2D "::GetPixels32");
    // Pixel data, like the raw data further down, has two entries: one for an address and one for
    // a script array.
    BindInternalCall<&SetPixelData>(TEXTURE2D "::SetPixelDataImpl");
    BindInternalCall<&SetPixelDataFromArray>(TEXTURE2D "::SetPixelDataImplArray");
    BindInternalCall<&GetRawTextureData>(TEXTURE2D "::GetRawTextureData");
    BindInternalCall(TEXTURE2D "::LoadRawTextureDataImpl", [](Texture2D& self, const void* data, uint64_t size)
                     { return self.LoadRawTextureData(data, size); });
    // The span brings its own length, so the size cannot disagree with the array.
    BindInternalCall(TEXTURE2D "::LoadRawTextureDataImplArray", [](Texture2D& self, std::span<const uint8_t> data)
                     { return self.LoadRawTextureData(data.data(), data.size()); });
    BindInternalCall<&ReadPixels>(TEXTURE2D "::ReadPixelsImpl_Injected");
}

// --- Atlases ---

bool GenerateAtlas(std::span<const Vector2f> sizes, int32_t padding, int32_t maximumSize, std::span<Rectf> results)
{
    // The packer gets a copy, and the results take their sizes from that copy after packing, not
    // from the script's input.
    dynamic_array<Vector2f> packedSizes(kMemTempAlloc);
    packedSizes.assign(sizes.data(), sizes.data() + sizes.size());
    PackedRects packed;
    // The result has no place for a page number, so sizes that need a second page count as a
    // failure, and the results stay untouched.
    if (!PackRectsIntoPages(packedSizes, maximumSize, maximumSize, float(padding), packed) || packed.pageCount != 1)
        return false;
    // The script chooses the length of both arrays. With 5 sizes and room for 3 results, the first
    // 3 are written.
    for (size_t i = 0; i < std::min(packedSizes.size(), results.size()); ++i)
        results[i] = {packed.positions[i].x, packed.positions[i].y, packedSizes[i].x, packedSizes[i].y};
    return true;
}

// Packs the textures into this one and returns their rectangles in the order of the input, or null
// when packing fails.
ScriptingArrayPtr PackTextures(Texture2D& self, ScriptingArrayPtr textures, int32_t padding, int32_t maximumSize,
                               bool makeNoLongerReadable)
{
    const uint32_t count = GetScriptingArrayLength(textures);
    dynamic_array<Texture2D*> sources(kMemTempAlloc);
    for (uint32_t i = 0; i < count; ++i)
    {
        auto* texture =
            static_cast<Texture2D*>(GetCachedPtrFromScriptingWrapper(GetScriptingArrayElement(textures, i)));
        // An unreadable texture is logged but does not end the packing; it is just left out.
        if (texture && !texture->GetIsReadable())
            LogError("Texture atlas needs textures to have Readable flag set!");
        const bool isUsable =
            texture && texture->GetIsReadable() && texture->GetDataWidth() > 0 && texture->GetDataHeight() > 0;
        // Unusable textures leave a null in their place, because sources and rectangles are
        // matched by index. If the second of three is missing, the third still finds its rectangle
        // at index 2.
        sources.push_back(isUsable ? texture : nullptr);
    }
    // Made before packing, since PackTextureAtlas writes the rectangles straight into its
    // elements. Its length is that of the input, with unusable textures counted.
    const ScriptingArrayPtr rects = scripting_array_new(GetScriptingClassOf<Rectf>(), count);
    // The device has the last word: a request for 16384 becomes 8192 where that is the largest
    // texture.
    const int most = std::min(maximumSize, int(GetGraphicsCaps().m_MaxTextureSize));
    if (!PackTextureAtlas(self, most, int(count), sources.data(), GetScriptingArrayElements<Rectf>(rects), padding))
        return nullptr;
    // The atlas has been put together in memory by now, and Apply brings it to the device with its
    // smaller levels. It comes last because makeNoLongerReadable gives up the pixels in memory.
    self.Apply(true, makeNoLongerReadable);
    return rects;
}

// --- Mip levels, for both classes ---

template <auto kFunction>
auto Ask(const Texture2D& self)
{
    // The manager's function is a template argument, so each use makes a free function of its own
    // that can be bound like the others. The manager is looked up at the call, not at binding
    // time.
    return (GetTextureStreamingManager().*kFunction)(self);
}
// Like Ask, but for functions that change something and return nothing.
template <auto kFunction>
void Tell(Texture2D& self)
{
    (GetTextureStreamingManager().*kFunction)(self);
}
// Value has to be written out where this is bound, because taking the address offers no argument
// from which to deduce it.
template <auto kFunction, class Value>
void Set(Texture2D& self, Value value)
{
    (GetTextureStreamingManager().*kFunction)(self, value);
}

// The two function names arrive complete: className is a parameter here, not a literal, so the
// compiler could not join them.
void BindMipLevels(const char* className, const char* clear, const char* isLoaded)
{
    using M = TextureStreamingManager;
    // These three are read from the texture itself; those after them ask the streaming manager.
    // Where two functions are given, the second is the setter.
    BindProperty<&Texture2D::IsPreProcessed>(className, "isPreProcessed");
    BindProperty<&Texture2D::GetStreamingMipmaps>(className, "streamingMipmaps");
    BindProperty<&Texture2D::GetStreamingMipmapsPriority>(className, "streamingMipmapsPriority");
    BindProperty<&Ask<&M::GetRequestedMipmapLevel>, &Set<&M::SetRequestedMipmapLevel, int32_t>>(className,
                                                                                                "requestedMipmapLevel");
    BindProperty<&Ask<&M::GetLoadAllMips>, &Set<&M::SetLoadAllMips, bool>>(className, "loadAllMips");
    BindProperty<&Ask<&M::GetDesiredMipmapLevel>>(className, "desiredMipmapLevel");
    BindProperty<&Ask<&M::GetLoadingMipmapLevel>>(className, "loadingMipmapLevel");
    BindProperty<&Ask<&M::GetLoadedMipmapLevel>>(className, "loadedMipmapLevel");
    BindInternalCall<&Tell<&M::ClearRequestedMipmapLevel>>(clear);
    BindInternalCall<&Ask<&M::IsRequestedMipmapLevelLoaded>>(isLoaded);
}

void BindMipLevels()
{
    using M = TextureStreamingManager;
    BindMipLevels(TEXTURE2D, TEXTURE2D "::ClearRequestedMipmapLevel", TEXTURE2D "::IsRequestedMipmapLevelLoaded");
    BindMipLevels(CUBEMAP, CUBEMAP "::ClearRequestedMipmapLevel", CUBEMAP "::IsRequestedMipmapLevelLoaded");
    // From here on the properties are for flat textures alone.
    BindProperty<&Ask<&M::GetMinimumMipmapLevel>, &Set<&M::SetMinimumMipmapLevel, int32_t>>(TEXTURE2D,
                                                                                            "minimumMipmapLevel");
    BindProperty<&Ask<&M::GetCalculatedMipmapLevel>>(TEXTURE2D, "calculatedMipmapLevel");
    BindInternalCall<&Tell<&M::ClearMinimumMipmapLevel>>(TEXTURE2D "::ClearMinimumMipmapLevel");
    // The setter is ChangeIgnoreMipmapLimit and not SetIgnoreMipmapLimit, which just stores the
    // flag and would leave the device with its present levels.
    BindProperty<&Texture2D::IgnoreMipmapLimit, &Texture2D::ChangeIgnoreMipmapLimit>(TEXTURE2D, "ignoreMipmapLimit");
    BindProperty<&Texture2D::GetMipmapLimitGroupName>(TEXTURE2D, "mipmapLimitGroup");
    BindProperty<&Texture2D::GetMipmapLimitSkipCount>(TEXTURE2D, "activeMipmapLimit");
}

// --- Cubemaps ---

bool CreateCubemap(ScriptingObjectPtr wrapper, int32_t width, int32_t mipCount, GraphicsFormat format,
                   int32_t colorSpace, uint32_t flags, void* nativeTexture)
{
    return CreateTextureForScript<Cubemap>(
        wrapper,
        [&](Cubemap& cube)
        {
            // Cubes are initialized without a separate colour space, so it is folded into the
            // format here. Any value but 0 means sRGB.
            const GraphicsFormat stored = GetLinearOrSRGBFormat(format, colorSpace != 0);
            // Faces are square, so the width serves as the height too.
            return cube.InitTexture(width, width, stored,
                                    {.flags = flags, .mipCount = mipCount, .nativeTexture = nativeTexture});
        });
}

ScriptingArrayPtr GetFacePixels(Cubemap& self, int32_t face, int32_t mip, ScriptingExceptionPtr* exception)
{
    // A face is read as a whole level. For a cube 256 wide, level 2 has a side of 64, and the
    // array gets 64 * 64 = 4096 colours.
    const auto side = int(GetLevelSide(self.GetDataWidth(), mip));
    return ReadTexturePixels<ColorRGBAf>(
        "GetPixels", self, CountPixels(side, side),
        [&](ColorRGBAf* out) {
            return self.GetPixels({0, 0, side, side}, mip, out, face);
        },
        exception);
}

void SetFacePixels(Cubemap& self, std::span<const ColorRGBAf> colors, int32_t face, int32_t mip,
                   ScriptingExceptionPtr* exception)
{
    // The rectangle is always the whole level of the face; the number of colours is passed on to
    // be compared with it.
    const auto side = int(GetLevelSide(self.GetDataWidth(), mip));
    WriteTexturePixels(
        "SetPixels", self,
        [&] {
            return self.SetPixels({0, 0, side, side}, colors.size(), colors.data(), mip, face);
        },
        exception);
}

bool SetFacePixelData(Cubemap& self, const void* data, int32_t mip, int32_t face, int32_t elementSize, int32_t count,
                      int32_t first, ScriptingExceptionPtr* exception)
{
    // The face comes after the level, as in the script's call. All these arguments are integers,
    // so swapping two of them would still compile.
    return ReportTextureAccess(self.SetPixelData(data, mip, face, elementSize, count, first), "SetPixelData", self,
                               exception);
}

bool SetFacePixelDataFromArray(Cubemap& self, Required<ScriptingArrayPtr, "data"> data, int32_t mip, int32_t face,
                               int32_t elementSize, int32_t count, int32_t first, ScriptingExceptionPtr* exception)
{
    const void* bytes = GetScriptingArrayElements<uint8_t>(data);
    return ReportTextureAccess(self.SetPixelData(bytes, mip, face, elementSize, count, first), "SetPixelData", self,
                               exception);
}

void BindCubemap()
{
    BindInternalCall<&CreateCubemap>(CUBEMAP "::Internal_CreateImpl");
    BindInternalCall<&Cubemap::SmoothEdges>(CUBEMAP "::SmoothEdges");
    BindInternalCall<&GetFacePixels>(CUBEMAP "::GetPixels");
    BindInternalCall<&SetFacePixels>(CUBEMAP "::SetPixels");
    BindInternalCall<&SetFacePixelData>(CUBEMAP "::SetPixelDataImpl");
    BindInternalCall<&SetFacePixelDataFromArray>(CUBEMAP "::SetPixelDataImplArray");
}

// --- The rest ---

void Apply(Texture2D& self, bool updateMipMaps, bool makeNoLongerReadable)
{
    self.Apply(updateMipMaps, makeNoLongerReadable);
}

// The size of one image in bytes, as far as it is in memory; 0 when the pixels are not there.
int64_t GetRawImageDataSize(const Texture2D& self)
{
    const SharedTextureData* data = self.GetSharedTextureData();
    return data ? int64_t(data->GetImageSize()) : 0;
}

// Defining this object is what registers the section's calls, so nothing else refers to it. A new
// Bind function has to be called from this lambda to have an effect.
const CoreInternalCalls s_Calls(
    []
    {
        BindCreation();
        BindSinglePixels();
        BindPixels();
        BindMipLevels();
        BindCubemap();
        for (const char* className : {TEXTURE2D, CUBEMAP})
        {
            BindProperty<&GetFormat>(className, "format");
            BindProperty<&Texture2D::GetIsReadable>(className, "isReadable");
        }
        for (const char* name : {TEXTURE2D "::ApplyImpl", CUBEMAP "::ApplyImpl"})
            BindInternalCall<&Apply>(name);
        for (const char* name : {TEXTURE2D "::UpdateExternalTexture", CUBEMAP "::UpdateExternalTexture"})
            BindInternalCall<&UpdateExternalTexture>(name);
        // Scripts get the address of the pixels themselves, not a copy. What they write there
        // reaches the device with Apply.
        for (const char* name : {TEXTURE2D "::GetWritableImageData", CUBEMAP "::GetWritableImageData"})
            BindInternalCall<&Texture2D::LendImageData>(name);
        BindInternalCall<&GetRawImageDataSize>(TEXTURE2D "::GetRawImageDataSize");
        // Takes the script object as it is, so no native texture is looked up for an answer that
        // is the same for all.
        BindInternalCall(TEXTURE2D "::get_vtOnly", [](ScriptingObjectPtr) { return false; });
        BindInternalCall<&Texture2D::Compress>(TEXTURE2D "::Compress");
        BindInternalCall<&GenerateAtlas>(TEXTURE2D "::GenerateAtlasImpl");
        BindInternalCall<&PackTextures>(TEXTURE2D "::PackTextures");
    });
} // namespace
