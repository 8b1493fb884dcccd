/*
 * Runs a script through the life of one compute kernel: find it, read its group size, bind a
 * texture, a vector and a keyword, then dispatch it. Wrong arguments are tried along the way, and
 * each must throw without spoiling the later steps. The shader has to be loaded already, as it is
 * looked up among the existing objects.
 */
#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/RenderTextures.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/Shaders.h"

using namespace QuarnEngine;

namespace
{
/// Expects one shader. Its only kernel, "Paint", has the keyword "BRIGHT".
void CheckKernels()
{
    auto* shaders = CallEngine<"QuarnEngine.ResourcesAPIInternal::FindObjectsOfTypeAll", Array<Object*>*>(
        Type::Of<ComputeShader>());
    // The search was for this type only, which is what makes the cast valid.
    auto* shader = static_cast<ComputeShader*>((*shaders)[0]);
    const int32_t paint = shader->FindKernel("Paint");
    Expect(paint == 0);
    ExpectThrows<System::ArgumentException>([=] { shader->FindKernel("Sing"); });

    uint32_t x = 1, y = 1, z = 1;
    CallEngine<"QuarnEngine.ComputeShader::GetKernelThreadGroupSizes">(shader, paint, &x, &y, &z);
    Expect(x == 4 && y == 2 && z == 1);
    ExpectThrows<System::IndexOutOfRangeException>(
        [&] { CallEngine<"QuarnEngine.ComputeShader::GetKernelThreadGroupSizes">(shader, 3, &x, &y, &z); });

    constexpr uint32_t kEnableRandomWrite = 0x10;
    // The kernel paints into the texture, which needs random write access.
    auto* texture = New<RenderTexture>(RenderTextureDescriptor{.width = 4, .height = 4, .flags = kEnableRandomWrite});
    const int32_t picture = Shader::PropertyToID("_Picture");
    shader->SetTexture(paint, picture, texture);
    // Differs from the call before only in the last argument, so that alone is refused.
    ExpectThrows<System::IndexOutOfRangeException>([=] { shader->SetTexture(paint, picture, texture, 7); });
    ExpectThrows<System::IndexOutOfRangeException>([=] { shader->SetTexture(5, picture, texture); });
    ExpectThrows<System::ArgumentNullException>([=] { shader->SetTexture(paint, picture, nullptr); });
    shader->SetVector(Shader::PropertyToID("_Color"), {0, 0.5F, 0, 1});
    shader->EnableKeyword("BRIGHT");
    Expect(shader->IsKeywordEnabled("BRIGHT") && !shader->IsKeywordEnabled("DARK"));
    auto* names = CallEngine<"QuarnEngine.ComputeShader::GetShaderKeywords", Array<String*>*>(shader);
    Expect(names->Length() == 1);
    // Groups of 4 by 2 threads, 1 across and 2 down, cover the 4 by 4 texture exactly.
    shader->Dispatch(paint, 1, 2, 1);
}

const auto s_ComputeShaderCalls = Class<void>("Game.ComputeShaderCalls").StaticMethod("CheckKernels", &CheckKernels);
} // namespace
