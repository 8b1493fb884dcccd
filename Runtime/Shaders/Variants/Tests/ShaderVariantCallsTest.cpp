/*
 * Checks that scripts can make shader variants ready, by counting the GPU programs that one shader
 * has after each of two script calls.
 */
#include "GameData/ShaderSource.h"
#include "Runtime/Shaders/Programs/ShaderProgram.h"
#include "Runtime/Shaders/RuntimeShader/RuntimeShader.h"
#include "Runtime/Shaders/Shader.h"
#include "Tests/Support/EngineShaders.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"

#include <algorithm>

namespace
{
struct ShaderVariantCallsTest : testing::Test, RenderingSystem, TestScripts
{
};
} // namespace

TEST_F(ShaderVariantCallsTest, ScriptsMakeVariantsReady)
{
    const Shader& lamp = AddShader(GameData::ReadShaderSource(R"(
#pragma shader Lamp
#pragma pass
#pragma keywords _ BRIGHT
#pragma keywords _ WARM
#pragma vertex
in vec3 in_POSITION0;
in vec4 in_COLOR0;
in vec2 in_TEXCOORD0;
out vec4 tint;
void main()
{
    gl_Position = vec4(in_POSITION0, 1);
    tint = in_COLOR0 + in_TEXCOORD0.xyxy;
}
#pragma fragment
in vec4 tint;
out vec4 color;
void main() { color = tint; }
)"));
    // Looks at the variants anew each time. One without a GPU program has not been made ready yet.
    const auto countReady = [&]
    {
        const ShaderPass& pass = lamp.GetRuntimeShader()->GetSubShader(0).GetPass(0);
        const auto& variants = pass.GetState().GetProgram(kShaderVertex)->GetVariants();
        return std::count_if(variants.begin(), variants.end(),
                             [](const ShaderSubProgram* variant) { return variant->GetGpuProgram() != nullptr; });
    };
    // The other three variants must stay without a program, or the count would be higher.
    RunScript("Game.ShaderVariantCalls", "WarmUpTheBrightOne");
    EXPECT_EQ(countReady(), 1);
    RunScript("Game.ShaderVariantCalls", "WarmUpAll");
    // Two keywords that can each be on or off give 2 * 2 = 4 variants, the earlier one included.
    EXPECT_EQ(countReady(), 4);
    EXPECT_EQ(log.TakeText(), "");
}
