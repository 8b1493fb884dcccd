/*
 * Connects the script classes for volumes, texture arrays, cubemap arrays and sparse textures to
 * the engine's objects. One class template holds the pixel calls that the first three share, and
 * its parameter pack says which layer numbers a call takes, so one body gives each class its own
 * signatures. Pixel calls hand the texture's own method to a helper together with the exception
 * slot, and a failure travels back as a TextureAccessResult. Creation hands the new object to a
 * lambda that sets it up. The function given to s_Calls at the end registers all of it by name.
 */
#include "Runtime/Graphics/CubemapArray.h"
#include "Runtime/Graphics/TextureAccess.h"
#include "Runtime/Graphics/Volumes/SparseTexture.h"
#include "Runtime/Graphics/Volumes/Texture2DArray.h"
#include "Runtime/Graphics/Volumes/Texture3D.h"
#include "Runtime/Logging/LogEntry.h"

// Macros and not constants, because only string literals that stand side by side are joined into
// one: CLASS "::Apply" would not compile with a variable.
#define TEXTURE3D "QuarnEngine.Texture3D"
#define TEXTURE2D_ARRAY "QuarnEngine.Texture2DArray"
#define CUBEMAP_ARRAY "QuarnEngine.CubemapArray"

// Volumes, arrays of textures and of cubes, and textures that come tile by tile.

namespace
{
/// The calls that all three classes have. A layer is named by a slice, by a face and a cube, or by nothing.
template <class T, class... Layer>
struct LayerCalls
{
    // The colour type chooses both the overload of the texture's method and the name in the error
    // text. The layer numbers come first and the level last, so an array is asked with slice and
    // mip, a volume with mip alone.
    template <class Color>
    static ScriptingArrayPtr GetPixels(T& self, Layer... layer, int32_t mip, ScriptingExceptionPtr* exception)
    {
        // Only a volume gets thinner from level to level. Level 1 of a 16 x 16 x 8 volume has 8 *
        // 8 * 4 = 256 pixels, while an array of 8 slices gives 8 * 8 * 1 = 64, since one call
        // reads a single slice.
        const uint64_t depth = self.GetDimension() == kTexDim3D ? GetLevelSide(self.GetSliceCount(), mip) : 1;
        const uint64_t count = GetLevelSide(self.GetDataWidth(), mip) * GetLevelSide(self.GetDataHeight(), mip) * depth;
        // The same count goes to the helper and to the texture as the room in `out`, so the two
        // must not be worked out separately.
        return ReadTexturePixels<Color>(
            GetName<Color>("GetPixels", "GetPixels32"), self, count,
            [&](Color* out) { return self.GetPixels(out, count, layer..., mip); }, exception);
    }

    // No count is computed here as it is for reading: the span brings its own length, and the
    // texture's method gets it beside the pointer.
    template <class Color>
    static void SetPixels(T& self, std::span<const Color> colors, Layer... layer, int32_t mip,
                          ScriptingExceptionPtr* exception)
    {
        WriteTexturePixels(
            GetName<Color>("SetPixels", "SetPixels32"), self,
            [&] { return self.SetPixels(colors.data(), colors.size(), layer..., mip); }, exception);
    }

    // The pack may stand in the middle of the parameters because the class template has fixed it
    // already; nothing has to be deduced from the arguments. The result is false when the
    // exception has been set.
    static bool SetPixelData(T& self, const void* data, int32_t mip, Layer... layer, int32_t elementSize, int32_t count,
                             int32_t first, ScriptingExceptionPtr* exception)
    {
        return ReportTextureAccess(self.SetPixelData(data, mip, layer..., elementSize, count, first), "SetPixelData",
                                   self, exception);
    }
    // The elements are passed on as bytes whatever type the array has, so their real size has to
    // come in elementSize. Errors carry the name SetPixelData here too.
    static bool SetPixelDataArray(T& self, Required<ScriptingArrayPtr, "data"> data, int32_t mip, Layer... layer,
                                  int32_t elementSize, int32_t count, int32_t first, ScriptingExceptionPtr* exception)
    {
        return SetPixelData(self, GetScriptingArrayElements<uint8_t>(data), mip, layer..., elementSize, count, first,
                            exception);
    }

private:
    // Is settled by the type alone: ColorRGBA32 gives the second name, every other colour type the
    // first.
    template <class Color>
    static const char* GetName(const char* forFloats, const char* forBytes)
    {
        return std::is_same_v<Color, ColorRGBA32> ? forBytes : forFloats;
    }
};

// The fields are filled by position from NAMES. As all are plain strings, two that change places
// would still compile and bind calls under each other's names.
struct LayerCallNames
{
    const char *className, *getPixels, *getPixels32, *setPixels, *setPixels32, *setPixelData, *setPixelDataArray,
        *apply, *getImageData;
};
// Needs a literal or a macro for one. NAMES(TEXTURE3D) starts with "QuarnEngine.Texture3D" and
// "QuarnEngine.Texture3D::GetPixels"; the order is that of the fields in LayerCallNames.
#define NAMES(CLASS)                                                                                                   \
    {                                                                                                                  \
        CLASS, CLASS "::GetPixels", CLASS "::GetPixels32", CLASS "::SetPixels", CLASS "::SetPixels32",                 \
            CLASS "::SetPixelDataImpl", CLASS "::SetPixelDataImplArray", CLASS "::ApplyImpl",                          \
            CLASS "::GetImageDataPointer"                                                                              \
    }

template <class T, class... Layer>
void BindLayerCalls(const LayerCallNames& names)
{
    using Calls = LayerCalls<T, Layer...>;
    // The format that scripts see is worked out from the stored graphics format at each read.
    BindProperty<[](const T& self) { return GetTextureFormatFromDesc(self.GetStoredGraphicsFormat()); }>(
        names.className, "format");
    BindProperty<&T::GetIsReadable>(names.className, "isReadable");
    // The word `template` is needed because Calls depends on T; without it the compiler would take
    // the next < for a comparison.
    BindInternalCall<&Calls::template GetPixels<ColorRGBAf>>(names.getPixels);
    BindInternalCall<&Calls::template GetPixels<ColorRGBA32>>(names.getPixels32);
    BindInternalCall<&Calls::template SetPixels<ColorRGBAf>>(names.setPixels);
    BindInternalCall<&Calls::template SetPixels<ColorRGBA32>>(names.setPixels32);
    BindInternalCall<&Calls::SetPixelData>(names.setPixelData);
    BindInternalCall<&Calls::SetPixelDataArray>(names.setPixelDataArray);
    BindInternalCall(names.apply,
                     [](T& self, bool updateMipMaps, bool makeNoLongerReadable)
                     {
                         // A script gets no exception here: the error is logged against the
                         // object, and the call returns with nothing applied.
                         if (self.IsNativeTexture())
                             LogErrorObject(self.GetInstanceID(), "Apply not allowed on native textures.");
                         else
                             self.Apply(updateMipMaps, makeNoLongerReadable);
                     });
    // The caller gets a bare pointer to the start of element 0 and may write through it, so the
    // data is asked for with kToWrite.
    BindInternalCall(names.getImageData,
                     [](T& self) -> void* { return self.GetElementData(0, Texture::kToWrite).data; });
}

// Returns nothing, so the exception is the one sign of failure, unlike the Internal_CreateImpl
// calls below, which return their result.
void CreateSparseTexture(ScriptingObjectPtr wrapper, int32_t width, int32_t height, GraphicsFormat format,
                         int32_t colorSpace, int32_t mipCount, ScriptingExceptionPtr* exception)
{
    if (!CreateTextureForScript<SparseTexture>(wrapper, [&](SparseTexture& texture)
                                               { return texture.Create(width, height, format, colorSpace, mipCount); }))
        *exception = CreateQuarnException("Failed to create sparse texture because of invalid parameters.");
}

void BindSparseTexture()
{
    // Serves the properties, which take class and name apart. The calls need one joined name, and
    // a constexpr array cannot be joined to a literal.
    constexpr char kClass[] = "QuarnEngine.SparseTexture";
    BindProperty<&SparseTexture::GetTileWidth>(kClass, "tileWidth");
    BindProperty<&SparseTexture::GetTileHeight>(kClass, "tileHeight");
    BindProperty<&SparseTexture::IsCreated>(kClass, "isCreated");
    BindInternalCall<&CreateSparseTexture>("QuarnEngine.SparseTexture::Internal_Create");
    BindInternalCall<&SparseTexture::UpdateTile>("QuarnEngine.SparseTexture::UpdateTile");
    BindInternalCall<&SparseTexture::UpdateTileRaw>("QuarnEngine.SparseTexture::UpdateTileRaw");
}

const CoreInternalCalls s_Calls(
    []
    {
        // No layer type for a volume, one number for a slice, two for a face and a cube. SetPixels
        // of a cubemap array thus takes the colours, two numbers and then the level.
        BindLayerCalls<Texture3D>(NAMES(TEXTURE3D));
        BindLayerCalls<Texture2DArray, int32_t>(NAMES(TEXTURE2D_ARRAY));
        BindLayerCalls<CubemapArray, int32_t, int32_t>(NAMES(CUBEMAP_ARRAY));

        BindSparseTexture();

        constexpr bool kIsFormatFinal = true; // scripts choose it by the colour space
        // The unnamed int32_t is not used, but it keeps the later parameters in step with what the
        // script passes. Of the three creating calls, this one alone takes a native texture.
        BindInternalCall(TEXTURE3D "::Internal_CreateImpl",
                         [](ScriptingObjectPtr wrapper, int32_t width, int32_t height, int32_t depth, int32_t mipCount,
                            GraphicsFormat format, int32_t, uint32_t flags, void* nativeTexture)
                         {
                             return CreateTextureForScript<Texture3D>(wrapper,
                                                                      [&](Texture3D& texture) {
                                                                          return texture.InitTexture(
                                                                              width, height, depth, format, flags,
                                                                              mipCount, kIsFormatFinal, nativeTexture);
                                                                      });
                         });
        BindInternalCall(
            TEXTURE2D_ARRAY "::Internal_CreateImpl",
            [](ScriptingObjectPtr wrapper, int32_t width, int32_t height, int32_t sliceCount, int32_t mipCount,
               GraphicsFormat format, int32_t, uint32_t flags)
            {
                return CreateTextureForScript<Texture2DArray>(
                    wrapper, [&](Texture2DArray& array)
                    { return array.InitTexture(width, height, sliceCount, format, flags, mipCount, kIsFormatFinal); });
            });
        BindInternalCall(TEXTURE2D_ARRAY "::get_allSlices", [] { return -1; });
        // There is one side length for both width and height, as the faces of a cube are square.
        BindInternalCall(
            CUBEMAP_ARRAY "::Internal_CreateImpl",
            [](ScriptingObjectPtr wrapper, int32_t width, int32_t cubemapCount, int32_t mipCount, GraphicsFormat format,
               int32_t, uint32_t flags)
            {
                return CreateTextureForScript<CubemapArray>(
                    wrapper, [&](CubemapArray& array)
                    { return array.InitTexture(width, width, cubemapCount, format, flags, mipCount, kIsFormatFinal); });
            });
        BindProperty<&CubemapArray::GetCubemapCount>(CUBEMAP_ARRAY, "cubemapCount");
        // The same getter gives the layers of a volume and the slices of an array. Cubemap arrays
        // report cubes instead, through cubemapCount.
        for (const char* className : {TEXTURE3D, TEXTURE2D_ARRAY})
            BindProperty<&Texture::GetSliceCount>(className, "depth");

        BindInternalCall<&Texture3D::SetPixel>(TEXTURE3D "::SetPixelImpl_Injected");
        BindInternalCall<&Texture3D::GetPixel>(TEXTURE3D "::GetPixelImpl_Injected");
        BindInternalCall<&Texture3D::GetPixelBilinear>(TEXTURE3D "::GetPixelBilinearImpl_Injected");
        BindInternalCall<&UpdateExternalTexture>(TEXTURE3D "::UpdateExternalTexture");
    });
} // namespace
