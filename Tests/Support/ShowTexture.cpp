#include "Tests/Support/ShowTexture.h"

#include "GameData/Shader.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Tests/Support/ObjectSystem.h"
#include "Tests/Support/StoredObjects.h"

#include <gtest/gtest.h>

void ShowTexture(Texture& texture, const std::string& sampler, const std::string& sample,
                 RenderTextureSubElement element)
{
    const std::string code = R"(#ifdef VERTEX
#version 150
out vec2 uv;
void main() { uv = vec2(gl_VertexID == 2 ? 2 : 0, gl_VertexID == 1 ? 2 : 0); gl_Position = vec4(uv * 2 - 1, 0, 1); }
#endif
#ifdef FRAGMENT
#version 150
uniform )" + sampler + R"( _MainTex;
in vec2 uv;
out vec4 color;
void main() { color = )" + sample +
                             "; }\n#endif\n";
    Shader& shader = *MakeObject<Shader>();
    ReadStored(shader,
               GameData::Shader({.name = "Show",
                                 .properties = {{.name = "_MainTex",
                                                 .kind = GameData::ShaderProperty::Texture,
                                                 .dimension = texture.GetDimension()}},
                                 .passes = {{.name = "Main", .state = {{"culling", {0}}}, .variants = {{{}, code}}}}}));
    shader.AwakeFromLoadThreaded();
    shader.AwakeFromLoad(kAwakeFromFile);
    Material& material = *Material::CreateMaterial(shader, 0);
    if (texture.IsRenderTexture())
        material.SetRenderTexture(FastPropertyName("_MainTex"), static_cast<RenderTexture*>(&texture), element);
    else
        material.SetTexture(FastPropertyName("_MainTex"), &texture);
    EXPECT_NE(material.SetPass(0), Material::kCannotBeSet);
    GetGfxDevice()->DrawProcedural(kPrimitiveTriangles, 3, 1);
}
