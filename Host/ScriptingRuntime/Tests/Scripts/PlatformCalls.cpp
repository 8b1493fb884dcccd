/*
 * Calls engine functions of platforms other than the host's and checks their neutral answers:
 * empty strings instead of null, zeros, false, a null class, or NotSupportedException for the
 * coverage reset. Scripts can thus make such calls without asking first where they run.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"

// Scripts that use what other platforms have.

using namespace QuarnEngine;

namespace
{
void AskOtherPlatforms()
{
    static InternalCall<String*(void*)> s_GetText("QuarnEngine.AndroidJNI::GetStringUTFChars");
    static InternalCall<void*(String*)> s_FindClass("QuarnEngine.AndroidJNI::FindClass");
    static InternalCall<float(void*, void*)> s_GetFloat("QuarnEngine.AndroidJNI::GetFloatField");
    Expect(s_GetText(nullptr)->Length() == 0 && !s_FindClass(String::New("java/lang/Object")));
    Expect(s_GetFloat(nullptr, nullptr) == 0);

    static InternalCall<void()> s_ResetCoverage("QuarnEngine.TestTools.Coverage::ResetAll");
    ExpectThrows<System::NotSupportedException>([] { s_ResetCoverage(); });
    static InternalCall<uint64_t()> s_GetBytesRead("QuarnEngine.IO.File::GetTotalBytesRead");
    Expect(s_GetBytesRead() == 0);

    void* const device = nullptr;
    // The text is accepted and dropped: reading it back yields an empty string.
    CallEngine<"QuarnEngine.TouchScreenKeyboard::set_text">(device, std::string("typed"));
    Expect(CallEngine<"QuarnEngine.TouchScreenKeyboard::get_text", String*>(device)->Length() == 0);
    // Filled beforehand, so the zeros below prove that the call writes to the area.
    Rect area{1, 2, 3, 4};
    CallEngine<"QuarnEngine.TouchScreenKeyboard::get_area_Injected">(&area);
    Expect(area.x == 0 && area.height == 0);
    Expect(!CallEngine<"QuarnEngine.Windows.WebCam.VideoCapture::get_IsRecording", bool>(device));
}

const auto s_PlatformCalls =
    Class<void, System::Object>("Game.PlatformCalls").StaticMethod("AskOtherPlatforms", &AskOtherPlatforms);
} // namespace
