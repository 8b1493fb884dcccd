/*
 * Lets scripts drive compute and ray tracing shaders through their bindings. The first test stores
 * a shader with a plain and a BRIGHT variant, loads it, runs the script and then checks a pixel of
 * the picture; the second only runs its script.
 */
#include "GameData/ComputeShader.h"
#include "Runtime/BaseClasses/FindAllObjects.h"
#include "Runtime/Shaders/Compute/ComputeShader.h"
#include "Runtime/Shaders/RayTracing/RayTracingShader.h"
#include "Tests/Support/RenderingSystem.h"
#include "Tests/Support/ScriptingSystem.h"
#include "Tests/Support/ShowTexture.h"
#include "Tests/Support/StoredObjects.h"

namespace
{
// Ends inside the call of imageStore, so each variant has to close it: "); }" writes the colour as
// it is, " * 2.0); }" twice as bright.
const std::string kBegin = R"(#version 430
layout(local_size_x = 4, local_size_y = 2) in;
layout(std140, binding = 0) uniform Settings { vec4 _Color; };
layout(rgba8, binding = 0) writeonly uniform image2D _Picture;
void main() { imageStore(_Picture, ivec2(gl_GlobalInvocationID.xy), _Color)";

struct ComputeShaderCallsTest : testing::Test, OffscreenCompute, RenderingSystem, TestScripts
{
};
} // namespace

TEST_F(ComputeShaderCallsTest, ScriptsComputePictures)
{
    auto& shader = *MakeObject<ComputeShader>();
    ReadStored(shader,
               GameData::ComputeShader(
                   "Painter", {{"Paint", {{"", kBegin + "); }"}, {"BRIGHT", kBegin + " * 2.0); }"}}, {"BRIGHT"}}}));
    shader.AwakeFromLoad(kAwakeFromFile);
    RunScript("Game.ComputeShaderCalls", "CheckKernels");

    ShowTexture(*FindAllObjects<RenderTexture>().back());
    EXPECT_EQ(window.GetPixel(32, 32), (OffscreenDevice::Pixel{0, 255, 0, 255}));
}

TEST_F(ComputeShaderCallsTest, ScriptsLearnThatNobodyTracesRays)
{
    MakeObject<RayTracingShader>()->AwakeFromLoad(kAwakeFromFile);
    RunScript("Game.RayTracingCalls", "CheckRays");
}
