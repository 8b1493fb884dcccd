/*
 * Sets global shader values and keywords and reads them back, then looks up the properties and
 * keywords of one shader. Global state outlives the function that sets it, so the first two checks
 * count on names that nobody has used before. CheckShader leaves a keyword in s_Glow for
 * CheckLostKeyword, which has to run later, once the shader has been unloaded.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/Shaders.h"

// What scripts see of shaders, and what they set for all of them.

using namespace QuarnEngine;

namespace
{

void CheckGlobalValues()
{
    const int32_t wind = Shader::PropertyToID("_Wind");
    // A value that was never set reads as 0.
    Expect(Shader::GetGlobalFloat(wind) == 0);
    Shader::SetGlobalFloat(wind, 0.5F);
    Expect(Shader::GetGlobalFloat(wind) == 0.5F);

    // This one belongs to the engine, and goes to the device.
    const int32_t time = Shader::PropertyToID("_Time");
    Shader::SetGlobalVector(time, {1, 2, 3, 4});
    // Values are kept apart by type: "_Wind" is 0.5 as a float, but as a vector it was never set
    // and reads 0.
    Expect(Shader::GetGlobalVector(time).z == 3 && Shader::GetGlobalVector(wind).x == 0);

    static InternalCall<void(int32_t, Array<float>*, int32_t)> s_SetArray(
        "QuarnEngine.Shader::SetGlobalFloatArrayImpl");
    static InternalCall<Array<float>*(int32_t)> s_GetArray("QuarnEngine.Shader::GetGlobalFloatArrayImpl");
    static InternalCall<void(int32_t, Array<float>*)> s_Extract("QuarnEngine.Shader::ExtractGlobalFloatArrayImpl");
    const int32_t gusts = Shader::PropertyToID("_Gusts");
    // An array that was never set comes back empty, not null.
    Expect(s_GetArray(gusts)->Length() == 0);
    s_SetArray(gusts, Array<float>::New({1, 2, 3}), 10); // more than there are
    Expect(s_GetArray(gusts)->Length() == 3);
    // Shorter than the three stored values, so only the first two are copied: index 1 gets 2.
    Array<float>* first = Array<float>::New({0, 0});
    s_Extract(gusts, first);
    Expect((*first)[1] == 2);
}

void CheckGlobalKeywords()
{
    static InternalCall<int32_t()> s_GetCount("QuarnEngine.Rendering.GlobalKeyword::GetGlobalKeywordCount");
    static InternalCall<int32_t(String*)> s_Find("QuarnEngine.Rendering.GlobalKeyword::GetGlobalKeywordIndex");
    static InternalCall<int32_t(int32_t)> s_GetType("QuarnEngine.Rendering.ShaderKeyword::GetGlobalShaderKeywordType");
    static InternalCall<void(const GlobalKeyword*, bool)> s_Set("QuarnEngine.Shader::SetKeywordFast_Injected");
    static InternalCall<Array<GlobalKeyword>*()> s_GetEnabled("QuarnEngine.Shader::GetEnabledGlobalKeywords");
    static InternalCall<Array<GlobalKeyword>*()> s_GetAll("QuarnEngine.Shader::GetAllGlobalKeywords");

    const int32_t count = s_GetCount();
    // Disabling or asking about an unknown keyword does not register it, so the count stays the
    // same. Enabling does, and the new keyword goes to the end, where its index equals the old
    // count.
    Shader::DisableKeyword("RAINY");
    Expect(!Shader::IsKeywordEnabled("RAINY") && s_Find(String::New("RAINY")) == -1 && s_GetCount() == count);
    Shader::EnableKeyword("RAINY");
    Expect(Shader::IsKeywordEnabled("RAINY") && s_Find(String::New("RAINY")) == count);
    Expect(s_GetType(50) == 2 && s_GetType(51) == 16);

    const GlobalKeyword spot = (*s_GetAll())[0];
    Expect(spot.name->Utf8() == "SPOT" && spot.index == 0);
    s_Set(&spot, true);
    Array<GlobalKeyword>* enabled = s_GetEnabled();
    // The enabled keywords come in order of index, not of enabling: "SPOT" was switched on last
    // but stands first. No other keyword may be enabled at this point.
    Expect(enabled->Length() == 2 && (*enabled)[0].index == 0 && (*enabled)[1].name->Utf8() == "RAINY");
    // Keywords are global, so both are switched off again for whatever runs next.
    s_Set(&spot, false);
    Shader::DisableKeyword("RAINY");
}

LocalKeyword s_Glow;

void CheckShader()
{
    Shader* shader = Shader::Find("Lamp");
    Expect(shader->GetPropertyCount() == 1 && shader->GetPropertyName(0) == "_Glow");
    // Names are matched by case, and a property index past the end gives an empty name.
    Expect(shader->FindPropertyIndex("_glow") == -1 && shader->GetPropertyName(7).empty());
    static InternalCall<int32_t(Shader*, int32_t)> s_GetPassCount("QuarnEngine.Shader::GetPassCountInSubshader");
    Expect(s_GetPassCount(shader, -1) == -1);
    static InternalCall<int32_t(Shader*, int32_t)> s_GetFlags("QuarnEngine.Shader::GetPropertyFlags");
    // Unlike a renderer's methods, this call reports a null shader as a null argument.
    ExpectThrows<System::ArgumentNullException>([] { s_GetFlags(nullptr, 0); });

    s_Glow = LocalKeyword(shader, "GLOW");
    Expect(s_Glow.IsValid() && !s_Glow.IsOverridable() && s_Glow.IsDynamic() && s_Glow.GetName()->Utf8() == "GLOW");
    // A keyword the shader lacks can still be constructed; it just answers false to every
    // question.
    const LocalKeyword unknown(shader, "GLOOM");
    Expect(!unknown.IsValid() && !unknown.IsOverridable() && !unknown.IsDynamic());
}

/// The shader is gone by now.
void CheckLostKeyword()
{
    // s_Glow still holds what CheckShader put there, but with its shader gone it must answer false
    // and not throw.
    Expect(!s_Glow.IsValid() && !s_Glow.IsDynamic());
}

const auto s_ShaderCalls = Class<void>("Game.ShaderCalls")
                               .StaticMethod("CheckGlobalValues", &CheckGlobalValues)
                               .StaticMethod("CheckGlobalKeywords", &CheckGlobalKeywords)
                               .StaticMethod("CheckShader", &CheckShader)
                               .StaticMethod("CheckLostKeyword", &CheckLostKeyword);

} // namespace
