/*
 * Encodes the one loaded texture and some raw pixels to image files, and checks sizes, first bytes
 * and refusals. The texture part runs in a fixed order: it is encoded, loaded back from its own
 * PNG, and last made unreadable. The raw part needs no texture and tests how much pixel data must
 * be there.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/ImageConversion.h"
#include "ScriptClasses/Script.h"

using namespace QuarnEngine;

namespace
{
constexpr int32_t kRGBA8 = int32_t(GraphicsFormat::kRGBA8_UNorm), kBC1 = 97;

/// Expects one texture of 2 x 1 pixels.
void CheckFiles()
{
    auto* textures =
        CallEngine<"QuarnEngine.ResourcesAPIInternal::FindObjectsOfTypeAll", Array<Object*>*>(Type::Of<Texture>());
    auto* texture = static_cast<Texture2D*>((*textures)[0]);
    Array<uint8_t>* file = ImageConversion::EncodeToPNG(texture);
    Expect((*file)[1] == 'P' && (*ImageConversion::EncodeToJPG(texture))[0] == 0xFF);
    // An 18-byte header, then two pixels of 4 bytes.
    Expect(ImageConversion::EncodeToTGA(texture)->Length() == 18 + 8);
    Expect((*ImageConversion::EncodeToEXR(texture))[0] == 0x76); // with a warning
    Expect(ImageConversion::LoadImage(texture, file));
    Expect(!ImageConversion::LoadImage(texture, nullptr));
    ExpectThrows<System::ArgumentNullException>([=] { ImageConversion::LoadImage(nullptr, file); });
    ExpectThrows<System::ArgumentException>([] { ImageConversion::EncodeToPNG(nullptr); });
    // With true, the texture's pixels can no longer be read, so the next encoding throws. This
    // must stay the last use of the texture.
    Expect(ImageConversion::LoadImage(texture, file, true));
    ExpectThrows<System::ArgumentException>([=] { ImageConversion::EncodeToPNG(texture); });

    // Pixels of their own: all must be there.
    static InternalCall<Array<uint8_t>*(Array<uint32_t>*, int32_t, int32_t, int32_t, int32_t)> s_EncodeArrayToTGA(
        "QuarnEngine.ImageConversion::EncodeArrayToTGA");
    auto* pixels = Array<uint32_t>::New({1, 2, 3, 4});
    Expect(s_EncodeArrayToTGA(pixels, kRGBA8, 2, 2, 0)->Length() == 18 + 16);
    // Rows are 12 bytes apart but the last needs just its 4, so 12 + 4 = 16 bytes suffice. With 13
    // it would be 17, and 2 x 3 pixels need 24. The gaps are not written to the file.
    Expect(s_EncodeArrayToTGA(pixels, kRGBA8, 1, 2, 12)->Length() == 18 + 8);
    Expect(!s_EncodeArrayToTGA(pixels, kRGBA8, 1, 2, 13) && !s_EncodeArrayToTGA(pixels, kRGBA8, 2, 3, 0));
    Expect(!s_EncodeArrayToTGA(pixels, kBC1, 4, 4, 0) && !s_EncodeArrayToTGA(nullptr, kRGBA8, 1, 1, 0));

    static InternalCall<void*(const void*, int32_t*, int32_t, int32_t, int32_t, int32_t)> s_EncodeNativeArrayToTGA(
        "QuarnEngine.ImageConversion::UnsafeEncodeNativeArrayToTGA");
    static InternalCall<void(void*, int32_t)> s_Free("Quarn.Collections.LowLevel.Unsafe.UnsafeUtility::Free");
    constexpr int32_t kPersistent = 4;
    int32_t size = 7;
    // On refusal the result is null and the size keeps its old value.
    Expect(!s_EncodeNativeArrayToTGA(pixels->begin(), &size, kBC1, 4, 4, 0) && size == 7);
    // The caller owns the returned memory and frees it with the matching allocator.
    s_Free(s_EncodeNativeArrayToTGA(pixels->begin(), &size, kRGBA8, 2, 2, 0), kPersistent);
    Expect(size == 18 + 16);
}
const auto s_ImageConversionCalls = Class<void>("Game.ImageConversionCalls").StaticMethod("CheckFiles", &CheckFiles);
} // namespace
