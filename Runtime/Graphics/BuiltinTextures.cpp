/*
 * Makes small textures in code, such as plain colors, lookup tables and dither patterns, and hands
 * them to the graphics device as what built-in shader slots show. InitializeBuiltinTextures clears
 * the old pointers, makes each texture into s_Textures, then builds the default bindings and fills
 * the device's slots; these two steps copy texture IDs, so they must come last. The getters only
 * read this shared state. Until it is filled, and after ResetBuiltinTextures, they return null or
 * kNoTextureID.
 */
#include "Runtime/Graphics/BuiltinTextures.h"

#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/GraphicsCaps.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/Cubemap.h"
#include "Runtime/Graphics/CubemapArray.h"
#include "Runtime/Graphics/Volumes/Texture2DArray.h"
#include "Runtime/Graphics/Volumes/Texture3D.h"
#include "Runtime/Lighting/LightFalloff.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Math/ColorSpace.h"
#include "Runtime/Math/HalfFloat.h"
#include "Runtime/Math/XorshiftRandom.h"
#include "Runtime/Player/Settings/PlayerSettings.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numbers>

namespace
{
// Sizes the tables that are indexed by dimension, so it counts on kTexDimCubeArray having the
// highest value of those in use.
constexpr int kDimensionCount = kTexDimCubeArray + 1;

// Textures that a device lacks are null.
struct BuiltinTextures
{
    Texture2D* white;
    Texture2D* black;
    Texture2D* red;
    Texture2D* grey;
    Texture2D* linearGrey;
    Texture2D* normal;
    Texture2D* randomRotation;
    Texture2D* grayscaleRamp;
    Texture2D* halo;
    Texture2D* attenuation;
    Texture2D* nhxRoughness;
    Texture2D* ditherMask;
    Texture2D* ditherMask2D;
    Texture* ditherMask3D;
    Cubemap* blackCube;
    // Indexed by TextureDimension. The entries for any dimension and for 2D share one texture, so
    // these pointers aren't all distinct.
    Texture* defaults[kDimensionCount];
};
BuiltinTextures s_Textures;

/// One for each dimension, then those for textures whose samples are read: flat ones, and arrays.
constexpr int kMultiSampled = kDimensionCount;
constexpr int kMultiSampledArray = kDimensionCount + 1;
// Holds copies of texture IDs, not pointers, so it must be filled anew when s_Textures changes.
TexturePropertyBinding s_DefaultTexEnvs[kDimensionCount + 2];

GraphicsFormat GetColorFormat()
{
    // With linear lighting, colors are stored as sRGB and decoded when sampled: a grey of 127 then
    // reads as about 0.21 instead of 0.5. Data that isn't color, such as normals, must not use
    // this format.
    return GetActiveColorSpace() == kLinearColorSpace ? kFormatRGBA8_SRGB : kFormatRGBA8_UNorm;
}

template <class T>
T* MakeTexture(const char* name)
{
    T* texture = CreateEngineObject<T>(kHiddenAndNeverSaved | kHideFlagIsResetting);
    texture->SetName(name);
    return texture;
}

/// `getPixel` is asked for each pixel, row by row, and writes it to where it is told.
template <class GetPixel>
Texture2D* MakeFlat(const char* name, int width, int height, GraphicsFormat format, GetPixel getPixel,
                    TextureWrapMode wrap = kTexWrapRepeat, uint32_t flags = 0)
{
    // getPixel must write exactly one pixel of the given format, as its size isn't checked: Fill,
    // for one, writes the bytes of a ColorRGBA32 and so suits only formats of four bytes.
    Texture2D* texture = MakeTexture<Texture2D>(name);
    texture->InitTextureFromGraphicsFormat(width, height, format, {.flags = flags});
    texture->SetAnisoLevel(0);
    texture->SetWrapMode(wrap);
    ImageReference image;
    // Without memory to write to, the pixels are skipped, but the texture is still returned, so
    // callers get no null from here.
    if (texture->GetWritableImageReference(image, 0, 0))
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x)
                getPixel(x, y, image.GetRowPtr(y) + x * GetBlockSize(format));
    // Only the first level is written above; the smaller ones, if asked for, are computed from it
    // here.
    if (flags & kTextureCreateMipChain)
        texture->UpdateImageDataAndMips();
    else
        texture->UpdateImageData();
    return texture;
}

/// Gives every pixel one colour.
auto Fill(const ColorRGBA32& color)
{
    // The color is copied into the lambda, which may therefore outlive the argument.
    return [=](int, int, uint8_t* pixel) { memcpy(pixel, &color, sizeof(color)); };
}

uint8_t ToByte(float value)
{
    // Rounds to the nearest step after clamping: 0.5 gives 127.5 + 0.5 = 128, and values above 1
    // give 255 instead of wrapping around.
    return uint8_t(std::clamp(value, 0.0F, 1.0F) * 255 + 0.5F);
}

void StoreShort(uint8_t* pixel, uint16_t value)
{
    // Copied bytewise, since a uint8_t pointer doesn't promise the alignment of a uint16_t.
    memcpy(pixel, &value, sizeof(value));
}

Texture2D* MakeRandomRotation()
{
    XorshiftRandom random;
    // The generator is captured by reference, so each pixel draws the next number and gets an
    // angle of its own.
    return MakeFlat("QuarnRandomRotation", 16, 16, kFormatRGBA8_UNorm,
                    [&](int, int, uint8_t* pixel)
                    {
                        // Turns 23 random bits into an angle from 0 up to, but not including, a
                        // full turn: 2^22 gives half a turn.
                        constexpr float kToAngle = 0x1p-23F * 2 * std::numbers::pi_v<float>;
                        const float angle = (random.Next() & 0x7FFFFF) * kToAngle;
                        const float c = std::cos(angle), s = std::sin(angle);
                        const uint8_t cosine = ToByte(c * 0.5F + 0.5F);
                        // The four channels are the 2 x 2 rotation matrix: cosine, minus sine,
                        // sine, cosine. Each is moved from -1..1 to 0..1 to fit a byte, so a
                        // reader must undo that. Angle 0 gives 255, 128, 128, 255.
                        Fill({cosine, ToByte(0.5F - s * 0.5F), ToByte(s * 0.5F + 0.5F), cosine})(0, 0, pixel);
                    });
}

Texture2D* MakeHalo()
{
    constexpr int kSize = 64;
    return MakeFlat(
        "QuarnHalo", kSize, kSize, kFormatAlpha8_UNorm,
        [](int x, int y, uint8_t* pixel)
        {
            constexpr int kRadius = kSize / 2;
            // Measured from the middles of pixels, which makes the disc symmetrical: columns 31
            // and 32 lie at -1/64 and 1/64. Brightness is 1 minus the squared distance. In the
            // corners that distance is nearly 2, so it is limited to 1 to give 0.
            const float u = (x - kRadius + 0.5F) / kRadius, v = (y - kRadius + 0.5F) / kRadius;
            *pixel = ToByte(1 - std::min(1.0F, u * u + v * v));
        },
        kTexWrapClamp);
}

// --- Light attenuation ---

GraphicsFormat ChooseAttenuationFormat()
{
    const GraphicsCaps& caps = GetGraphicsCaps();
    // The formats let through below are those that MakeAttenuation can write. One added here needs
    // a matching branch there.
    const GraphicsFormat format = caps.m_DefaultChannel16Format;
    switch (format)
    {
    case kFormatNone:
        // A device without a preferred format gets 16 bits if it can sample them, otherwise 8.
        return caps.IsFormatSupported(kFormatR16_UNorm, kUsageSample) ? kFormatR16_UNorm : kFormatR8_UNorm;
    case kFormatR8_UNorm:
    case kFormatAlpha8_UNorm:
    case kFormatR16_UNorm:
    case kFormatR16_SFloat:
    case kFormatRGBA16_SFloat:
        return format;
    default:
        LogWarning("TextureFormat %d is not supported as attenuation texture, falling back to Alpha8", format);
        return kFormatAlpha8_UNorm;
    }
}

Texture2D* MakeAttenuation()
{
    constexpr int kWidth = 1024;
    const GraphicsFormat format = ChooseAttenuationFormat();
    return MakeFlat(
        "QuarnAttenuation", kWidth, 1, format,
        [format](int x, int, uint8_t* pixel)
        {
            // Texel x stands for x/1024, so 512 stands for 0.5. The last one is forced to 0: with
            // clamping, it is repeated for everything beyond the range, where no light may be
            // left.
            const float value = x == kWidth - 1 ? 0 : LegacyLightAttenuation(float(x) / kWidth);
            // Chooses by size first, which covers both R8 and Alpha8. The 16-bit integer branch
            // counts on a value from 0 to 1, as only ToByte clamps. What remains are halves,
            // written to each component, so RGBA16 gets the same value four times.
            if (GetBlockSize(format) == 1)
                *pixel = ToByte(value);
            else if (format == kFormatR16_UNorm)
                StoreShort(pixel, uint16_t(value * 65535 + 0.5F));
            else
                for (int channel = 0; channel < GetComponentCount(format); ++channel)
                    StoreShort(pixel + channel * 2, FloatToHalf(value));
        },
        kTexWrapClamp);
}

// --- Specular light ---

/// How bright it is, by the cosine between the normal and the half vector, and the roughness.
float GetSpecularPower(int x, int y, int width, int height)
{
    // The fourth root gives more columns to cosines near 1, where highlights change fastest:
    // column 128 of 256 already stands for about 0.84. Whoever samples the table must raise the
    // cosine to the fourth power first.
    const float cosine = std::pow(float(x) / (width - 1), 0.25F);
    // The last row stays just below 1: 63 / 63.5 is about 0.99.
    const float roughness = y / (height - 0.5F);
    // The argument stays between 0.03 and 0.998, so the logarithm is never 0 and can be divided
    // by. It is negative, but only the square of n is used. The exponent falls from about 3
    // million in the first row to about 1.1 in the last.
    const float n = 10 / std::log2((1 - roughness) * 0.968F + 0.03F);
    const float power = n * n * 0.25F;
    const float light = std::pow(cosine, power) * ((2 + power) / (2 * std::numbers::pi_v<float>)) / 445.72195F;
    // For smooth surfaces the peak goes far beyond 1 and is cut off. Storing it in gamma space
    // leaves more steps for dim values.
    const float value = LinearToGammaSpace(std::clamp(light, 0.0F, 1.0F));
    constexpr float kSmooth = 0.05F;
    // In the last column, where the cosine is 1, the peak fades out towards roughness 0. With 64
    // rows this touches rows 0 to 3: row 1 keeps about 0.31 of its value, row 4 all of it.
    return x == width - 1 && roughness <= kSmooth ? value * (roughness / kSmooth) : value;
}

Texture2D* MakeNHxRoughness()
{
    constexpr int kWidth = 256, kHeight = 64;
    // The format and the way pixels are written hang on this one flag, so that they can't
    // disagree.
    const bool isWide = GetGraphicsCaps().IsFormatSupported(kFormatR16_UNorm, kUsageSample);
    return MakeFlat(
        "QuarnNHxRoughness", kWidth, kHeight, isWide ? kFormatR16_UNorm : kFormatR8_UNorm,
        [isWide](int x, int y, uint8_t* pixel)
        {
            const float value = GetSpecularPower(x, y, kWidth, kHeight);
            if (isWide)
                StoreShort(pixel, uint16_t(value * 65535 + 0.5F));
            else
                *pixel = ToByte(value);
        },
        kTexWrapClamp);
}

// --- Dithering ---

/// Level by level, from none to all of 16 pixels: bit n is pixel n.
constexpr uint16_t kDitherLevels[] = {0x0000, 0x0001, 0x0401, 0x0501, 0x0505, 0x0525, 0x8525, 0xA525,
                                      0x5ADA, 0x7ADA, 0xFADA, 0xFAFA, 0xFAFE, 0xFBFE, 0xFFFE, 0xFFFF};

Texture2D* MakeDitherMask(const char* name, int height, uint8_t (*getPixel)(int index))
{
    constexpr int kWidth = 4;
    Texture2D* texture = MakeTexture<Texture2D>(name);
    // Pixels are then written through one running index, row by row, which relies on one byte a
    // pixel and no gaps between the rows of four.
    texture->InitTexture(kWidth, height, kTextureFormatAlpha8);
    texture->SetFilterMode(kTexFilterPoint);
    ImageReference image;
    if (texture->GetWritableImageReference(image, 0, 0))
        for (int i = 0; i < kWidth * height; ++i)
            image.GetPixels()[i] = getPixel(i);
    texture->UpdateImageData();
    return texture;
}

void MakeDitherMasks()
{
    s_Textures.ditherMask =
        MakeDitherMask("QuarnDitherMask", 4,
                       [](int index)
                       {
                           // Each of 0 to 15 occurs once, so the 16 pixels have 16 different
                           // thresholds, from 0 to 240 in steps of 16.
                           constexpr uint8_t kBayer[] = {0, 12, 3, 15, 8, 4, 11, 7, 2, 14, 1, 13, 10, 6, 9, 5};
                           return uint8_t(kBayer[index] * 16);
                       });
    // The 16 levels lie below one another, four rows each. Index 42 is pixel 10 of level 2, whose
    // mask 0x0401 has bit 10 set, so it becomes 0xFF.
    s_Textures.ditherMask2D =
        MakeDitherMask("QuarnDitherMask2D", 64,
                       [](int index) { return uint8_t(kDitherLevels[index / 16] >> index % 16 & 1 ? 0xFF : 0); });
    // The volume is left null here, and its slot on the device then gets no texture.
    if (!GetGraphicsCaps().m_Has3DTextures)
        return;
    // The same levels, one behind the other
    constexpr int kSize = 4, kLevels = 16;
    Texture3D* volume = MakeTexture<Texture3D>("QuarnDitherMask3D");
    volume->InitTexture(kSize, kSize, kLevels, kFormatAlpha8_UNorm, 0);
    volume->SetFilterMode(kTexFilterPoint);
    uint8_t* pixels = volume->GetElementData(0, Texture::kToWrite).data;
    // The same order as in the flat version, since 16 pixels make one layer. Without memory to
    // write to, the loop doesn't start.
    for (int i = 0; pixels && i < kSize * kSize * kLevels; ++i)
        pixels[i] = kDitherLevels[i / 16] >> i % 16 & 1 ? 0xFF : 0;
    volume->Apply(false);
    s_Textures.ditherMask3D = volume;
}

// --- By dimension ---

Cubemap* MakeCube(const char* name, const ColorRGBA32& color)
{
    Cubemap* cube = MakeTexture<Cubemap>(name);
    cube->InitTexture(1, 1, GetColorFormat());
    for (int face = 0; face < Cubemap::kFaceCount; ++face)
    {
        // Each face gets an image reference of its own and is skipped if it can't be written.
        ImageReference image;
        if (cube->GetWritableImageReference(image, face, 0))
            image.ClearImage(color);
    }
    cube->UpdateImageData();
    return cube;
}

CubemapArray* MakeCubeArray(const char* name, const ColorRGBA32& color)
{
    // Devices without cube arrays get null, which GetID later turns into kNoTextureID. MakeVolume
    // and MakeArray do the same for their kinds.
    if (!GetGraphicsCaps().HasShaderCapabilities(kShaderCapsCubeArray))
        return nullptr;
    CubemapArray* array = MakeTexture<CubemapArray>(name);
    array->InitTexture(1, 1, 1, GetColorFormat(), {});
    for (int face = 0; face < Cubemap::kFaceCount; ++face)
        array->SetPixels(&color, 1, face, 0, 0);
    array->Apply(false);
    return array;
}

Texture3D* MakeVolume(const char* name, const ColorRGBA32& color)
{
    if (!GetGraphicsCaps().m_Has3DTextures)
        return nullptr;
    Texture3D* volume = MakeTexture<Texture3D>(name);
    volume->InitTexture(1, 1, 1, GetColorFormat(), 0);
    volume->SetPixels(&color, 1, 0);
    volume->Apply(false);
    return volume;
}

Texture2DArray* MakeArray(const char* name, const ColorRGBA32& color)
{
    if (!GetGraphicsCaps().HasShaderCapabilities(kShaderCaps2DArray))
        return nullptr;
    Texture2DArray* array = MakeTexture<Texture2DArray>(name);
    array->InitTexture(1, 1, 1, GetColorFormat(), 0);
    array->SetPixels(&color, 1, 0, 0);
    array->Apply(false);
    return array;
}

void MakeDefaults()
{
    // One step brighter than the 127 of the textures named grey, so the two aren't interchangeable
    // byte for byte.
    constexpr ColorRGBA32 kGrey(128, 128, 128, 128);
    Texture** defaults = s_Textures.defaults;
    // Both places point to the same texture, since a flat one also serves where the dimension
    // isn't known.
    defaults[kTexDimAny] = defaults[kTexDim2D] = MakeFlat("QuarnDefault2D", 16, 16, GetColorFormat(), Fill(kGrey));
    defaults[kTexDim3D] = MakeVolume("QuarnDefault3D", kGrey);
    defaults[kTexDim2DArray] = MakeArray("QuarnDefault2DArray", kGrey);
    defaults[kTexDimCubeArray] = MakeCubeArray("QuarnDefaultCubeArray", kGrey);
    defaults[kTexDimCube] = MakeCube("QuarnDefaultCube", kGrey);
}

TextureID GetID(const Texture* texture)
{
    // Lets callers pass textures that the device lacks without checking first.
    return texture ? texture->GetTextureID() : kNoTextureID;
}

void FillDefaultTexEnvs()
{
    const FastPropertyName name("default TexEnvs");
    const auto fill = [&](int place, int dimension, bool isMultiSampled)
    {
        // The dimension is set even if its texture is missing, so a binding can have kNoTextureID
        // and still tell its kind.
        s_DefaultTexEnvs[place] = {.textureID = GetID(s_Textures.defaults[dimension]),
                                   .dimension = TextureDimension(dimension),
                                   .declaredDimension = TextureDimension(dimension),
                                   .isMultiSampled = isMultiSampled,
                                   .defaultTexture = name};
    };
    for (int dimension = 0; dimension < kDimensionCount; ++dimension)
        fill(dimension, dimension, false);
    // These bind the ordinary flat and array textures again; only the flag says that samples are
    // read.
    fill(kMultiSampled, kTexDim2D, true);
    fill(kMultiSampledArray, kTexDim2DArray, true);
}

void SetBuiltinTexturesOnDevice()
{
    GfxDevice* device = GetUncheckedGfxDevice();
    // Without a device the textures remain usable through the getters, but no slots are filled.
    if (!device)
        return;
    // Starts out null, so slots that no call of set names are cleared on the device rather than
    // left as they were.
    const Texture* textures[kShaderTexEnvCount] = {};
    const auto set = [&](std::initializer_list<BuiltinShaderTexEnv> places, const Texture* texture)
    {
        for (const BuiltinShaderTexEnv place : places)
            textures[place] = texture;
    };
    // Slots whose names differ only in spelling, such as Gray and Grey, must get the same texture.
    const BuiltinTextures& all = s_Textures;
    set({kShaderTexEnvWhite, kShaderTexEnvShadowMask}, all.white);
    set({kShaderTexEnvBlack, kShaderTexEnvDefaultLightmap, kShaderTexEnvLightmap, kShaderTexEnvLightmapInd,
         kShaderTexEnvDynamicLightmap, kShaderTexEnvDynamicDirectionality, kShaderTexEnvDynamicNormal},
        all.black);
    set({kShaderTexEnvRed}, all.red);
    set({kShaderTexEnvGray, kShaderTexEnvGrey}, all.grey);
    set({kShaderTexEnvLinearGray, kShaderTexEnvLinearGrey}, all.linearGrey);
    set({kShaderTexEnvGrayscaleRamp, kShaderTexEnvGreyscaleRamp}, all.grayscaleRamp);
    set({kShaderTexEnvBump}, all.normal);
    set({kShaderTexEnvBlackCube, kShaderTexEnvSpecCube0}, all.blackCube);
    set({kShaderTexEnvDitherMask}, all.ditherMask);
    set({kShaderTexEnvDitherMaskLOD}, all.ditherMask3D);
    set({kShaderTexEnvDitherMaskLOD2D}, all.ditherMask2D);
    set({kShaderTexEnvRandomRotation16}, all.randomRotation);
    set({kShaderTexEnvNHxRoughness}, all.nhxRoughness);

    BuiltinShaderParams& params = device->GetBuiltinParams();
    // Goes up to and including kShaderTexEnvSpecCube0, so slots numbered after it are not touched.
    // A new built-in slot must come before it to be published.
    for (uint32_t i = 0; i <= kShaderTexEnvSpecCube0; ++i)
    {
        // ID and dimension are set together: a slot without a texture gets kNoTextureID and
        // kTexDimNone, never a dimension left over from before.
        params.texEnvs[i].textureID = GetID(textures[i]);
        params.texEnvs[i].dimension = textures[i] ? textures[i]->GetDimension() : kTexDimNone;
    }
    params.changed = true;
}
} // namespace

void InitializeBuiltinTextures()
{
    // Clears first, so that a texture which can't be made this time is null and not a pointer from
    // an earlier call.
    ResetBuiltinTextures();
    const GraphicsFormat color = GetColorFormat();
    BuiltinTextures& all = s_Textures;
    // Stored without sRGB in either color space, since these are directions: 127, 127, 255 points
    // almost exactly along z.
    all.normal = MakeFlat("QuarnNormalMap", 4, 4, kFormatRGBA8_UNorm, Fill({127, 127, 255, 255}));
    all.white = MakeFlat("QuarnWhite", 4, 4, color, Fill({255, 255, 255, 255}));
    all.black = MakeFlat("QuarnBlack", 4, 4, color, Fill({0, 0, 0, 0}));
    all.randomRotation = MakeRandomRotation();
    all.red = MakeFlat("QuarnRed", 4, 4, color, Fill({255, 0, 0, 0}), kTexWrapRepeat, kTextureCreateMipChain);
    all.grey = MakeFlat("QuarnGrey", 4, 4, color, Fill({127, 127, 127, 127}));
    // Has the same bytes as grey, but a format that isn't decoded, so shaders read about 0.5 in
    // either color space.
    all.linearGrey = MakeFlat("QuarnLinearGrey", 4, 4, kFormatRGBA8_UNorm, Fill({127, 127, 127, 127}));
    // The width must stay 256: the column number itself is stored in all four bytes, from 0 to
    // 255. Both rows are alike.
    all.grayscaleRamp = MakeFlat(
        "QuarnGrayscaleRamp", 256, 2, kFormatRGBA8_UNorm, [](int x, int, uint8_t* pixel) { memset(pixel, x, 4); },
        kTexWrapClamp);
    all.halo = MakeHalo();
    all.attenuation = MakeAttenuation();
    all.blackCube = MakeCube("QuarnBlackCube", ColorRGBA32(0, 0, 0, 0));
    MakeDefaults();
    MakeDitherMasks();
    all.nhxRoughness = MakeNHxRoughness();
    // Needs the IDs from MakeDefaults, so it can't move further up.
    FillDefaultTexEnvs();
    SetBuiltinTexturesOnDevice();
}

void ResetBuiltinTextures()
{
    // Only forgets the pointers: the texture objects aren't destroyed here, and the device's slots
    // keep their IDs until they are set again.
    s_Textures = BuiltinTextures();
    std::fill(std::begin(s_DefaultTexEnvs), std::end(s_DefaultTexEnvs), TexturePropertyBinding());
}

Texture2D* GetBuiltinWhiteTexture()
{
    return s_Textures.white;
}
Texture2D* GetBuiltinBlackTexture()
{
    return s_Textures.black;
}
Texture2D* GetBuiltinRedTexture()
{
    return s_Textures.red;
}
Texture2D* GetBuiltinGreyTexture()
{
    return s_Textures.grey;
}
Texture2D* GetBuiltinLinearGreyTexture()
{
    return s_Textures.linearGrey;
}
Texture2D* GetBuiltinNormalTexture()
{
    return s_Textures.normal;
}
Texture2D* GetBuiltinAttenuationTexture()
{
    return s_Textures.attenuation;
}
Texture2D* GetBuiltinHaloTexture()
{
    return s_Textures.halo;
}
Cubemap* GetBuiltinBlackCubeTexture()
{
    return s_Textures.blackCube;
}
TextureID GetBuiltinBlackTextureID()
{
    return GetID(s_Textures.black);
}
TextureID GetBuiltinBlackCubeTextureID()
{
    return GetID(s_Textures.blackCube);
}

Texture* GetDefaultTextureForDimension(TextureDimension dimension)
{
    // The cast turns negative values into huge ones, so one comparison catches both ends of the
    // range.
    return uint32_t(dimension) < kDimensionCount ? s_Textures.defaults[dimension] : nullptr;
}

TextureID GetDefaultTextureIDForDimension(TextureDimension dimension)
{
    return GetID(GetDefaultTextureForDimension(dimension));
}

const TexturePropertyBinding& GetDefaultTexEnv(TextureDimension dimension, bool isMultiSampled)
{
    // Only 2D arrays have a multisampled binding of their own; any other dimension gets the flat
    // one.
    if (isMultiSampled)
        return s_DefaultTexEnvs[dimension == kTexDim2DArray ? kMultiSampledArray : kMultiSampled];
    // A dimension out of range falls back to the entry of kTexDimNone. The reference points into
    // the shared table, so it stays valid, but what it shows changes with the next initialization
    // or reset.
    return s_DefaultTexEnvs[uint32_t(dimension) < kDimensionCount ? dimension : kTexDimNone];
}
