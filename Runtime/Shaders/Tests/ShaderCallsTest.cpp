/*
 * Runs scripts and the shader time code on a null device, then checks what arrived in its built-in
 * parameters or in the log. The fixture installs the device and a name registry globally, and
 * takes both away again once the objects are destroyed.
 */
#include "Runtime/GfxDevice/NullGfxDevice.h"
#include "Runtime/Player/TimeManager.h"
#include "Runtime/Shaders/Serialize/SerializedShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"
#include "Runtime/Shaders/TimeShaderParameters.h"
#include "Tests/Support/CapturedLog.h"
#include "Tests/Support/ScriptingSystem.h"

#include <gtest/gtest.h>

#include <cmath>

namespace
{
struct ShaderCallsTest : testing::Test, ScriptingSystem
{
    ShaderCallsTest()
    {
        SetGfxDevice(&device);
        SetManagerPtrInContext(kShaderNameRegistry, MakeObject<ShaderNameRegistry>());
    }
    ~ShaderCallsTest()
    {
        // The registry is one of these objects too, so the pointer to it is cleared right after.
        DestroyAllObjects();
        SetManagerPtrInContext(kShaderNameRegistry, nullptr);
        SetGfxDevice(nullptr);
    }

    NullGfxDevice device{kMemGfxDevice};
};

TEST_F(ShaderCallsTest, ScriptsSetValuesAndKeywordsForAllShaders)
{
    RunScript("Game.ShaderCalls", "CheckGlobalValues");
    EXPECT_EQ(device.GetBuiltinParams().vectors[kShaderVecTime].z, 3);
    RunScript("Game.ShaderCalls", "CheckGlobalKeywords");
}

TEST_F(ShaderCallsTest, WhatSwaysDoesSoAfterDays)
{
    // Brings the time to 1,000,000.01 seconds in two frames. Floats near a million are 0.0625
    // apart, so a sine taken from a float time would miss the last 0.01 and be off by about 0.009.
    GetTimeManager().SetCaptureDeltaTime(1'000'000);
    GetTimeManager().Update(0);
    GetTimeManager().SetCaptureDeltaTime(0.01F);
    GetTimeManager().Update(0);
    SetTimeShaderParameters(-1);
    EXPECT_NEAR(device.GetBuiltinParams().vectors[kShaderVecSinTime].w, std::sin(1'000'000.01), 1e-6);
}

TEST_F(ShaderCallsTest, KeywordsOfAShaderThatIsGoneAreNone)
{
    Shader& lamp = *MakeObject<Shader>();
    SerializedShader& stored = lamp.GetParsedForm();
    stored.m_Name = "Lamp";
    stored.m_KeywordNames.emplace_back("GLOW");
    stored.m_KeywordFlags = {SerializedShader::kKeywordNotOverridable | SerializedShader::kKeywordDynamic};
    stored.m_PropInfo.m_Props.resize(1);
    stored.m_PropInfo.m_Props[0].m_Name = "_Glow";
    // Names and flags belong together by position and must be filled in before this call, which
    // registers them in the keyword space.
    stored.RegisterDeclaredKeywords(lamp.GetKeywordSpace());
    GetShaderNameRegistry().AddShader(PPtr<Shader>(&lamp), "Lamp");

    CapturedLog log;
    RunScript("Game.ShaderCalls", "CheckShader");
    EXPECT_EQ(log.TakeText(), "");
    DeleteObjectInternal(&lamp);
    RunScript("Game.ShaderCalls", "CheckLostKeyword");
    EXPECT_EQ(log.GetText(), "LocalKeyword not initialized.\nLocalKeyword not initialized.\n");
}
} // namespace
