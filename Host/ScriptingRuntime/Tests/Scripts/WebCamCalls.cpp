/*
 * Checks a webcam texture of 4 x 2 pixels in two steps. Begin makes and plays it, and Look reads
 * it once a picture has come, so Begin has to run first.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/WebCamTexture.h"

using namespace QuarnEngine;

namespace
{
WebCamTexture* s_Texture;

void Begin()
{
    Array<WebCamDevice>* devices = WebCamTexture::GetDevices();
    Expect(devices->Length() == 5 && (*devices)[1].name->Utf8() == "Eye 1" && (*devices)[1].IsFrontFacing());
    s_Texture = New<WebCamTexture>("", 4, 2, 30);
    Expect(s_Texture->GetDeviceName() == "Eye");
    Expect(s_Texture->GetPixel(0, 0).a == 1);
    ExpectThrows<System::ArgumentException>([] { s_Texture->GetPixels(0, 0, 1, 1); });
    s_Texture->Play();
    // Pixels can be read as soon as it plays, but until a picture comes their alpha is 0.
    Expect(s_Texture->IsPlaying() && (*s_Texture->GetPixels(0, 0, 2, 2))[3].a == 0);
}

void Look()
{
    Expect(s_Texture->GetWidth() == 4 && s_Texture->DidUpdateThisFrame());
    // The block covers x 1 to 2 and y 0 to 1, so index 3 is pixel (2, 1).
    Expect((*s_Texture->GetPixels(1, 0, 2, 2))[3].r == 1);
    ExpectThrows<System::ArgumentException>([] { s_Texture->GetPixels(0, 0, 0, 1); });
    Expect(s_Texture->GetPixels32()->Length() == 8);
    Array<Color32>* colors = Array<Color32>::New(8);
    Expect(s_Texture->GetPixels32(colors) == colors && (*colors)[7].g == 255);
    // 4 x 2 pixels need exactly 8 colors: one less or one more throws.
    for (const int32_t length : {7, 9})
        ExpectThrows<System::ArgumentException>([length] { s_Texture->GetPixels32(Array<Color32>::New(length)); });
}

const auto s_WebCamCalls = Class<void>("Game.WebCamCalls").StaticMethod("Begin", &Begin).StaticMethod("Look", &Look);
} // namespace
