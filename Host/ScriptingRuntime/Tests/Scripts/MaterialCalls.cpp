#include "Host/ScriptingRuntime/Tests/Scripts/Expect.h"
#include "ScriptClasses/Materials.h"
#include "ScriptClasses/Renderers.h"
#include "ScriptClasses/Script.h"
#include "ScriptClasses/Textures.h"

#include <cstring>

using namespace QuarnEngine;

namespace
{
void CheckMaterials()
{
    auto* stored = New<Material>(Shader::Find("Sprites/Default"));
    const int32_t color = Shader::PropertyToID("_Color"), nothing = Shader::PropertyToID("_Nothing");
    auto* material = New<Material>(stored->GetShader());
    material->SetColor(color, {1, 0.5F, 0, 1});
    Expect(material->GetColor(color).g == 0.5F && stored->GetColor(color).g == 1);
    Expect(material->HasProperty(color) && !material->HasProperty(nothing) && material->GetFloat(nothing) == 0);
    auto* copy = New<Material>(material);
    copy->SetColor(color, {0, 0, 1, 1});
    CallEngine<"QuarnEngine.Material::Lerp">(stored, material, copy, 0.5F);
    Expect(material->GetColor(color).r == 1 && stored->GetColor(color).g == 0.25F);
    ExpectThrows<System::NullReferenceException>(
        [&] { CallEngine<"QuarnEngine.Material::Lerp">(stored, material, static_cast<Material*>(nullptr), 0.5F); });
    ExpectThrows<System::ArgumentNullException>([] { New<Material>(static_cast<Shader*>(nullptr)); });

    using Colors = Array<Color>;
    const int32_t list = Shader::PropertyToID("_Colors");
    Colors* colors = Colors::New(3);
    (*colors)[2].b = 7;
    CallEngine<"QuarnEngine.Material::SetColorArrayImpl">(material, list, colors, 3);
    Expect((*CallEngine<"QuarnEngine.Material::GetColorArrayImpl", Colors*>(material, list))[2].b == 7);
    Expect(CallEngine<"QuarnEngine.Material::GetVectorArrayCountImpl", int32_t>(material, list) == 3);

    material->EnableKeyword("PIXELSNAP_ON");
    Expect(material->IsKeywordEnabled("PIXELSNAP_ON") && !copy->IsKeywordEnabled("PIXELSNAP_ON"));
    using Texts = Array<String*>;
    CallEngine<"QuarnEngine.Material::SetShaderKeywords">(copy, Texts::New({String::New("PIXELSNAP_ON")}));
    CallEngine<"QuarnEngine.Material::SetShaderKeywords">(material, static_cast<Texts*>(nullptr));
    Expect(copy->IsKeywordEnabled("PIXELSNAP_ON") && !material->IsKeywordEnabled("PIXELSNAP_ON"));
    CallEngine<"QuarnEngine.Material::set_shader">(copy, static_cast<Shader*>(nullptr));
    Expect(CallEngine<"QuarnEngine.Material::GetEnabledKeywords", TrenoxArray*>(copy)->Length() == 0);
    constexpr int32_t kNoPropertyType = 99;
    Expect(CallEngine<"QuarnEngine.Material::GetPropertyNamesImpl", Texts*>(material, kNoPropertyType)->Length() == 0);
    material->SetRenderQueue(2000);
    Expect(material->GetRenderQueue() == 2000);
    material->SetRenderQueue(-1);
    Expect(material->GetRenderQueue() == 3000 && !material->SetPass(99));

    auto* block = New<MaterialPropertyBlock>();
    Expect(block->IsEmpty());
    block->SetFloat(color, 3);
    Expect(block->GetFloat(color) == 3 && block->GetFloat(nothing) == 0);
    block->Clear();
    Expect(block->IsEmpty());
}

/// Sets an array for a shader's property, and gets it in each way.
template <class T, CallName kSet, CallName kGet, CallName kExtract, CallName kCount, class... Owner>
void CheckArray(std::initializer_list<T> values, Owner*... owner)
{
    const int32_t property = Shader::PropertyToID(kSet.text);
    const auto count = int32_t(values.size());
    CallEngine<kSet>(owner..., property, Array<T>::New(values), count);
    Expect(CallEngine<kCount, int32_t>(owner..., property) == count);
    auto* copy = Array<T>::New(values.size());
    CallEngine<kExtract>(owner..., property, copy);
    for (Array<T>* found : {copy, CallEngine<kGet, Array<T>*>(owner..., property)})
        Expect(found->Length() == values.size() && memcmp(found->begin(), values.begin(), sizeof(T) * count) == 0);
}
#define ARRAY(owner, kind)                                                                                             \
    "QuarnEngine." owner "::Set" kind "ArrayImpl", "QuarnEngine." owner "::Get" kind "ArrayImpl",                      \
        "QuarnEngine." owner "::Extract" kind "ArrayImpl", "QuarnEngine." owner "::Get" kind "ArrayCountImpl"

void CheckArrays()
{
    Matrix4x4 moved;
    moved.m[12] = 3;
    auto* material = New<Material>(Shader::Find("Sprites/Default"));
    CheckArray<float, ARRAY("Material", "Float")>({1, 2, 3}, material);
    CheckArray<Vector4, ARRAY("Material", "Vector")>({{1, 2, 3, 4}, {5, 6, 7, 8}}, material);
    CheckArray<Matrix4x4, ARRAY("Material", "Matrix")>({{}, moved}, material);
    auto* block = New<MaterialPropertyBlock>();
    CheckArray<float, ARRAY("MaterialPropertyBlock", "Float")>({1, 2, 3}, block);
    CheckArray<Vector4, ARRAY("MaterialPropertyBlock", "Vector")>({{1, 2, 3, 4}, {5, 6, 7, 8}}, block);
    CheckArray<Matrix4x4, ARRAY("MaterialPropertyBlock", "Matrix")>({{}, moved}, block);
    CheckArray<float, ARRAY("Shader", "GlobalFloat")>({1, 2, 3});
    CheckArray<Vector4, ARRAY("Shader", "GlobalVector")>({{1, 2, 3, 4}, {5, 6, 7, 8}});
    CheckArray<Matrix4x4, ARRAY("Shader", "GlobalMatrix")>({{}, moved});
}

MaterialPropertyBlock* s_Block;
void FillBlock()
{
    s_Block = New<MaterialPropertyBlock>();
    auto* picture = New<Texture2D>(1, 1);
    picture->SetName("picture");
    picture->Apply();
    CallEngine<"QuarnEngine.MaterialPropertyBlock::SetTextureImpl">(s_Block, Shader::PropertyToID("_MainTex"), picture);
}

void CheckSizesInBlocks()
{
    auto* picture = New<Texture2D>(2, 2);
    picture->Apply();
    auto* material = New<Material>(Shader::Find("Sprites/Default"));
    auto* block = New<MaterialPropertyBlock>();
    CallEngine<"QuarnEngine.MaterialPropertyBlock::SetTextureImpl">(block, Shader::PropertyToID("_MainTex"), picture);
    Expect(CallEngine<"QuarnEngine.Texture2D::ReinitializeImpl", bool>(picture, 8, 4));
    picture->Apply();
    material->SetPass(0);
    const auto size = CallEngine<"QuarnEngine.MaterialPropertyBlock::GetVectorImpl_Injected", Vector4>(
        block, Shader::PropertyToID("_MainTex_TexelSize"));
    Expect(size.z == 8 && size.w == 4);
}

/// They draw their asset's, and have no slots.
void CheckMaterialsOfBillboards()
{
    auto* material = New<Material>(Shader::Find("Sprites/Default"));
    auto* asset = New<BillboardAsset>();
    CallEngine<"QuarnEngine.BillboardAsset::set_material">(asset, material);
    auto* fir = New<GameObject>("Fir")->AddComponent<BillboardRenderer>();
    fir->SetBillboard(asset);
    Expect(fir->GetSharedMaterial() == material);

    const int32_t cutoff = Shader::PropertyToID("_Cutoff");
    auto* block = New<MaterialPropertyBlock>();
    block->SetFloat(cutoff, 3);
    CallEngine<"QuarnEngine.Renderer::Internal_SetPropertyBlockMaterialIndex">(fir, block, 0);
    block->Clear();
    CallEngine<"QuarnEngine.Renderer::Internal_GetPropertyBlockMaterialIndex">(fir, block, 0);
    Expect(block->GetFloat(cutoff) == 3);

    Material* const copy = fir->GetMaterial();
    Expect(copy != material && copy == fir->GetMaterial());
}

const auto s_MaterialCalls = Class<void>("Game.MaterialCalls")
                                 .StaticMethod("CheckMaterials", &CheckMaterials)
                                 .StaticMethod("CheckArrays", &CheckArrays)
                                 .StaticMethod("FillBlock", &FillBlock)
                                 .StaticMethod("CheckSizesInBlocks", &CheckSizesInBlocks)
                                 .StaticMethod("CheckMaterialsOfBillboards", &CheckMaterialsOfBillboards);
} // namespace
