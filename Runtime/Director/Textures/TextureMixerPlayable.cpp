#include "Runtime/Director/Textures/TextureMixerPlayable.h"

#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/Camera/Blits/BuiltinShaderMaterial.h"
#include "Runtime/Core/GlobalCallbacks.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/SavedRenderTargets.h"
#include "Runtime/Logging/LogEntry.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Shaders/Material.h"
#include "Runtime/Shaders/Shader.h"
#include "Runtime/Shaders/ShaderNameRegistry.h"

#include <algorithm>

static const FastPropertyName s_MainTex("_MainTex");
static const FastPropertyName s_SecondTex("_SecondTex");
static const FastPropertyName s_AlphaParam("_AlphaParam");
static const FastPropertyName s_SecondAlphaParam("_SecondAlphaParam");

// --- The material ---

static PPtr<Material> s_Material;

static void DestroyMaterial()
{
    if (Material* material = s_Material)
        DeleteObjectInternal(material);
    s_Material = {};
}

void TextureMixerPlayable::Initialize()
{
    if (s_Material)
        return;
    EnsureBuiltinShaderMaterial(GetShaderNameRegistry().FindShader("Hidden/Compositing"), s_Material, 1);
    const Material* material = s_Material;
    if (!material)
    {
        LogError("TextureMixerPlayable::Initialize : Could not find material Hidden/Compositing");
        return;
    }
    CallbackArray<>& cleanup = GlobalCallbacks::Get().playerCleanup;
    if (!cleanup.IsRegistered(&DestroyMaterial))
        cleanup.Register(&DestroyMaterial);

    const Shader* shader = material->GetShader();
    if (!shader)
        LogError("TextureMixerPlayable::Initialize : Material %s contains no shader Hidden/Compositing",
                 material->GetName());
    else if (!shader->GetRuntimeShader())
        LogError("TextureMixerPlayable::Initialize : Shader %s in material Hidden/Compositing contains no internal "
                 "shader.",
                 shader->GetName());
}

// --- Mixing ---

void TextureMixerPlayable::ProcessFrame(int32_t port, const PlayableFrameInfo& frame)
{
    struct Layer
    {
        const RenderTexture* texture = nullptr;
        float alpha = 1;
    };
    Layer layers[2];
    int32_t count = 0, width = 0, height = 0;
    for (int32_t i = 0; i < GetInputCount() && count < 2; ++i)
    {
        const Playable* input = GetInput(i);
        const RenderTexture* texture = input ? GetOutputTexture(*input) : nullptr;
        if (!texture || !(GetInputWeight(i) > 0) || input->GetPlayState() != kPlayStatePlaying)
            continue;
        layers[count++] = {texture, GetInputWeight(i)};
        width = std::max(width, texture->GetDataWidth());
        height = std::max(height, texture->GetDataHeight());
    }
    RenderTexture* picture = GetOrCreateOutputTexture(width, height);
    if (!picture)
        return;

    GfxDevice& device = *GetGfxDevice();
    const SavedRenderTargets saved(device);
    RenderTexture::SetActive(picture);
    device.Clear(kGfxClearAll, ColorRGBAf(0, 0, 0, 1), 1, 0);
    Composite(*layers[0].texture, layers[1].texture, *picture, layers[0].alpha, layers[1].alpha);
    saved.Restore();
}

void TextureMixerPlayable::Composite(const Texture& first, const Texture* second, RenderTexture& target,
                                     float firstAlpha, float secondAlpha)
{
    Material* material = s_Material;
    if (!material)
        return;
    material->SetTexture(s_MainTex, &first);
    material->SetTexture(s_SecondTex, second);
    material->SetFloat(s_AlphaParam, firstAlpha);
    material->SetFloat(s_SecondAlphaParam, secondAlpha);
    Graphics::Blit(&first, &target, *material, {.pass = 0});
    material->SetTexture(s_MainTex, nullptr);
    material->SetTexture(s_SecondTex, nullptr);
}

ScriptingClassPtr TextureMixerPlayable::GetScriptingType() const
{
    return GetCoreScriptingClasses().TextureMixerPlayable;
}
