#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"

// Scripts that use what other platforms have.

using namespace QuarnEngine;

namespace
{
#define GAME_CENTER "QuarnEngine.SocialPlatforms.GameCenter.GameCenterPlatform"

std::string s_Answers;

/// What the player calls.
const auto s_GameCenterPlatform =
    Class<void>(GAME_CENTER, "QuarnEngine.GameCenterModule.dll")
        .StaticMethod("AuthenticateCallbackWrapper", [](int32_t success, std::string error)
                      { s_Answers += std::to_string(success) + " " + error + "\n"; })
        .StaticMethod("TriggerUsersCallbackWrapper",
                      [](String* callback) { s_Answers += callback->Utf8() + " called\n"; });

void AskGameCenter()
{
    s_Answers.clear();
    static InternalCall<void()> s_Authenticate(GAME_CENTER "::Authenticate");
    static InternalCall<bool()> s_IsAuthenticated(GAME_CENTER "::GetAuthenticated");
    static InternalCall<String*()> s_GetName(GAME_CENTER "::Internal_UserName");
    static InternalCall<void(Array<String*>*, System::Object*)> s_LoadUsers(GAME_CENTER "::Internal_LoadUsers");
    s_Authenticate();
    Expect(!s_IsAuthenticated() && s_GetName()->Length() == 0);
    s_LoadUsers(nullptr, String::New("first"));
    s_LoadUsers(Array<String*>::New({String::New("somebody")}), String::New("never"));
    s_LoadUsers(Array<String*>::New(0), String::New("second"));
}

std::string GetAnswers()
{
    return s_Answers;
}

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
}

const auto s_PlatformCalls = Class<void, System::Object>("Game.PlatformCalls")
                                 .StaticMethod("AskGameCenter", &AskGameCenter)
                                 .StaticMethod("GetAnswers", &GetAnswers)
                                 .StaticMethod("AskOtherPlatforms", &AskOtherPlatforms);
} // namespace
