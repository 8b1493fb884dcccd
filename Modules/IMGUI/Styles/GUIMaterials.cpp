/*
 * Makes the GUI's materials on demand and keeps them in a table indexed by kind. GetGUIMaterial
 * returns the kept one or builds it from a built-in shader. On that second path it also makes the
 * small clip texture, once, and publishes it as a global shader property, so that no material has
 * to be given it. ForgetGUIMaterials empties both stores.
 */
#include "Modules/IMGUI/Styles/GUIMaterials.h"

#include "Runtime/BaseClasses/CreateEngineObject.h"
#include "Runtime/Camera/Blits/BuiltinShaderMaterial.h"
#include "Runtime/Graphics/Texture2D.h"
#include "Runtime/Player/Settings/PlayerSettings.h"
#include "Runtime/Shaders/GlobalShaderProperties.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"

#include <algorithm>
#include <iterator>

static PPtr<Material> s_Materials[kGUIMaterialCount];
static PPtr<Texture2D> s_ClipTexture;

// In the order of GUIMaterialKind, which is the index. The rounded rectangle's shader stands here
// twice, since the premultiplied kind differs from the plain one in its blending alone.
static constexpr const char* kShaderNames[kGUIMaterialCount] = {"Hidden/Internal-GUITextureBlit",
                                                                "Hidden/Internal-GUITextureClip",
                                                                "Hidden/Internal-GUITextureClipText",
                                                                "Hidden/Internal-GUIRoundedRect",
                                                                "Hidden/Internal-GUIRoundedRectWithColorPerBorder",
                                                                "Hidden/Internal-GUIRoundedRect"};

/// Clear at its edge: the shaders map the clip to what is inside, and beyond it they find the edge again.
static void CreateClipTexture()
{
    constexpr int kSize = 16;
    if (!s_ClipTexture.IsNull())
        return;
    Texture2D* texture = CreateEngineObject<Texture2D>(kHiddenAndNeverSaved | kHideFlagIsResetting);
    texture->InitTextureFromGraphicsFormat(kSize, kSize, kFormatAlpha8_UNorm, {.mipCount = 1});
    texture->SetName("QuarnGUIClip");
    // The outermost texels become 0, the inner 14 by 14 become 255.
    if (ImageReference image; texture->GetWritableImageReference(image, 0, 0))
        for (int y = 0; y < kSize; ++y)
            for (int x = 0; x < kSize; ++x)
                image.GetRowPtr(y)[x] = x == 0 || y == 0 || x == kSize - 1 || y == kSize - 1 ? 0 : 255;
    texture->Apply(false);
    // Point filtering keeps the step from 0 to 255 sharp, and clamping makes coordinates beyond
    // the texture read its clear edge.
    texture->SetFilterMode(kTexFilterPoint);
    texture->SetWrapMode(kTexWrapClamp);
    s_ClipTexture = texture;
    static const FastPropertyName s_GUIClipTexture("_GUIClipTexture");
    GetGlobalShaderProperties().sheet.SetTexture(s_GUIClipTexture, texture);
}

Material* GetGUIMaterial(GUIMaterialKind kind)
{
    static const FastPropertyName s_ManualTex2SRGB("_ManualTex2SRGB"), s_SrcBlend("_SrcBlend"), s_DstBlend("_DstBlend");
    constexpr float kBlendOne = 1.0F;
    constexpr float kBlendOneMinusSrcAlpha = 10.0F;
    if (Material* material = s_Materials[kind])
        return material;
    Shader* shader = FindBuiltinShaderOrLog(kShaderNames[kind]);
    // Nothing is stored here, so a later call searches again.
    if (!shader)
        return nullptr;
    Material* material = Material::CreateMaterial(*shader, kHiddenAndNeverSaved);
    s_Materials[kind] = PPtr<Material>(material);
    // The colour space is read when the material is made. A material that is already kept is not
    // updated.
    material->SetFloat(s_ManualTex2SRGB, GetActiveColorSpace() == kLinearColorSpace ? 1.0F : 0.0F);
    CreateClipTexture();
    // The source counts in full, the target by one minus the source's alpha. White at half alpha
    // is stored as 0.5 and gives 0.5 over black; multiplying by alpha once more would give 0.25.
    if (kind == kGUIRoundedRectPremultipliedMaterial)
    {
        material->SetFloat(s_SrcBlend, kBlendOne);
        material->SetFloat(s_DstBlend, kBlendOneMinusSrcAlpha);
    }
    return material;
}

void ForgetGUIMaterials()
{
    std::fill(std::begin(s_Materials), std::end(s_Materials), PPtr<Material>());
    s_ClipTexture = PPtr<Texture2D>();
}
