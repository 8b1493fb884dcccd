/*
 * Binds the image encoders and the loader to script methods. Scripts can have a texture, a managed
 * array or a bare pointer to pixels encoded; each of the three has a template that checks its
 * input, has the file written into temporary memory and copies it into something the script can
 * keep. Raw pixels go through RawImage, whose GetSize has to be asked before Encode.
 */
#include "Modules/ImageConversion/ImageDecoder.h"
#include "Modules/ImageConversion/ImageEncoders.h"
#include "Modules/ImageConversion/ImageLoading.h"
#include "Runtime/Allocator/Allocate.h"
#include "Runtime/Export/InternalCalls.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Modules/Module.h"
#include "Runtime/Modules/ModuleCallbacks.h"

#include <cstring>

namespace
{
using File = dynamic_array<uint8_t>;

ScriptingArrayPtr ToArray(const File& file)
{
    return StructArrayToScripting(file.data(), file.size(), GetScriptingClassOf<uint8_t>());
}

// Each has a last argument for files that have something to choose: see EncodeImage.

template <TextureEncodeFormat kFormat, class... Option>
ScriptingArrayPtr EncodeTextureForScript(const Texture2D* texture, Option... option, ScriptingExceptionPtr* exception)
{
    // Bad textures raise an exception, whereas a failed encoding below only returns null.
    if (!texture)
    {
        *exception = CreateArgumentException("Passed in texture is invalid (null).");
        return nullptr;
    }
    if (!texture->GetIsReadable())
    {
        *exception = CreateArgumentException(
            "Texture '%s' is not readable. For this reason, scripts cannot access the memory allocated to it. You can "
            "make this texture readable in the Texture Import Settings.",
            texture->GetName());
        return nullptr;
    }
    File file(kMemTempAlloc);
    // The fold adds 0 to the option, if there is one: TGA and PNG have none and pass 0, a JPG
    // quality of 75 passes 75.
    return EncodeTexture(*texture, kFormat, (option + ... + 0), file) ? ToArray(file) : nullptr;
}

// Counts bytes, not elements: 100 elements of 4 bytes give 400. The product is taken in 64 bits so
// that long arrays don't overflow it.
uint64_t GetByteLength(ScriptingArrayPtr array)
{
    const ScriptingClassPtr arrayClass = scripting_object_get_class(reinterpret_cast<ScriptingObjectPtr>(array));
    return uint64_t(GetScriptingArrayLength(array)) * scripting_array_element_size(arrayClass);
}

/// How scripts describe pixels of their own.
struct RawImage
{
    GraphicsFormat format;
    int32_t width, height;
    int32_t rowBytes; ///< 0: rows lie tightly

    /// The size in bytes, up to the end of the last pixel. It is 0 when there can't be such an image.
    uint64_t GetSize() const
    {
        // Reckoned in 64 bits, because width and height come unchecked from the script.
        const int64_t pixelsOfRow = int64_t(GetBlockSize(format)) * width;
        const int64_t stride = rowBytes != 0 ? rowBytes : pixelsOfRow;
        const bool isImage =
            width > 0 && height > 0 && stride > 0 && stride <= INT32_MAX && !IsCompressedFormat(format);
        // The last row counts without its padding. With 3 bytes a pixel, 10 x 4 pixels and
        // rowBytes 32, that is 32 * 3 + 30 = 126; with rowBytes 0 it is 30 * 3 + 30 = 120.
        return isImage ? uint64_t(stride * (height - 1) + pixelsOfRow) : 0;
    }
    bool Encode(const void* pixels, TextureEncodeFormat fileFormat, int32_t option, File& file) const
    {
        // This product can't overflow once GetSize has returned something other than 0, since that
        // bounds the stride by INT32_MAX.
        const int32_t stride = rowBytes != 0 ? rowBytes : GetBlockSize(format) * width;
        return EncodeImage({width, height, stride, format, const_cast<void*>(pixels)}, fileFormat, option, file);
    }
};

template <TextureEncodeFormat kFormat, class... Option>
ScriptingArrayPtr EncodeArray(ScriptingArrayPtr array, GraphicsFormat format, int32_t width, int32_t height,
                              int32_t rowBytes, Option... option)
{
    const RawImage image = {format, width, height, rowBytes};
    const uint64_t size = image.GetSize();
    // The order matters: the length is only asked for when there is an array. Arrays longer than
    // the image are accepted.
    if (!array || size == 0 || size > GetByteLength(array))
        return nullptr;
    File file(kMemTempAlloc);
    return image.Encode(GetScriptingArrayElements<uint8_t>(array), kFormat, (option + ... + 0), file) ? ToArray(file)
                                                                                                      : nullptr;
}

/// The script frees what it gets.
template <TextureEncodeFormat kFormat, class... Option>
void* EncodeNativeArray(const void* pixels, int32_t* size, GraphicsFormat format, int32_t width, int32_t height,
                        int32_t rowBytes, Option... option)
{
    const RawImage image = {format, width, height, rowBytes};
    File file(kMemTempAlloc);
    // A bare pointer tells no length, so GetSize only rules out impossible images here. The caller
    // must see to it that enough bytes can be read.
    if (!pixels || image.GetSize() == 0 || !image.Encode(pixels, kFormat, (option + ... + 0), file))
        return nullptr;
    // The temporary file goes away on return, so the script gets a copy. The size is set only on
    // success; after null it is what the caller left there.
    void* result = AllocateWithLabel(file.size(), alignof(std::max_align_t), kMemNativeArray);
    if (!result)
        return nullptr;
    memcpy(result, file.data(), file.size());
    *size = int32_t(file.size());
    return result;
}

#define CLASS "QuarnEngine.ImageConversion"
void BindCalls()
{
    BindInternalCall<&GetEnableLegacyPngGammaRuntimeLoadBehavior>(CLASS "::GetEnableLegacyPngGammaRuntimeLoadBehavior");
    BindInternalCall<&SetEnableLegacyPngGammaRuntimeLoadBehavior>(CLASS "::SetEnableLegacyPngGammaRuntimeLoadBehavior");

    // Formats with a choice name int32_t as their Option, which gives the bound function one more
    // parameter.
    BindInternalCall<&EncodeTextureForScript<kEncodeTGA>>(CLASS "::EncodeToTGA");
    BindInternalCall<&EncodeTextureForScript<kEncodePNG>>(CLASS "::EncodeToPNG");
    BindInternalCall<&EncodeTextureForScript<kEncodeJPG, int32_t>>(CLASS "::EncodeToJPG");
    BindInternalCall<&EncodeTextureForScript<kEncodeEXR, int32_t>>(CLASS "::EncodeToEXR");

    BindInternalCall(CLASS "::LoadImage",
                     [](Required<Texture2D, "tex"> texture, std::span<const uint8_t> file, bool markNonReadable)
                     { return LoadImageIntoTexture(texture, file, markNonReadable); });

    BindInternalCall<&EncodeArray<kEncodeTGA>>(CLASS "::EncodeArrayToTGA");
    BindInternalCall<&EncodeArray<kEncodePNG>>(CLASS "::EncodeArrayToPNG");
    BindInternalCall<&EncodeArray<kEncodeJPG, int32_t>>(CLASS "::EncodeArrayToJPG");
    BindInternalCall<&EncodeArray<kEncodeEXR, int32_t>>(CLASS "::EncodeArrayToEXR");

    BindInternalCall<&EncodeNativeArray<kEncodeTGA>>(CLASS "::UnsafeEncodeNativeArrayToTGA");
    BindInternalCall<&EncodeNativeArray<kEncodePNG>>(CLASS "::UnsafeEncodeNativeArrayToPNG");
    BindInternalCall<&EncodeNativeArray<kEncodeJPG, int32_t>>(CLASS "::UnsafeEncodeNativeArrayToJPG");
    BindInternalCall<&EncodeNativeArray<kEncodeEXR, int32_t>>(CLASS "::UnsafeEncodeNativeArrayToEXR");
}
#undef CLASS
} // namespace

void RegisterModule_ImageConversion()
{
    // Static, so the module outlives this call.
    static Module module{.registerInternalCalls = &BindCalls};
    ModuleCallbacks::Get().AddModule(module);
}
