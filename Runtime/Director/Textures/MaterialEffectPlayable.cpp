#include "Runtime/Director/Textures/MaterialEffectPlayable.h"

#include "Runtime/Camera/Blits/Blit.h"
#include "Runtime/GfxDevice/GfxDevice.h"
#include "Runtime/GfxDevice/ShaderPropertySheet.h"
#include "Runtime/Graphics/RenderTexture.h"
#include "Runtime/Graphics/RenderTextures/SavedRenderTargets.h"
#include "Runtime/Mono/CoreScriptingClasses.h"
#include "Runtime/Shaders/Material.h"

#include <algorithm>

static dynamic_array<FastPropertyName> GetTextureNames(const Material& material)
{
    const ShaderPropertySheet& properties = material.GetProperties();
    dynamic_array<FastPropertyName> names(kMemTempAlloc);
    for (uint32_t i = 0; i < properties.GetPropertyCount(kShaderPropTexture); ++i)
        names.push_back(properties.GetProperty(i, kShaderPropTexture).name);
    return names;
}

void MaterialEffectPlayable::ProcessFrame(int32_t port, const PlayableFrameInfo& frame)
{
    Material* material = m_Material;
    if (!material)
        return;
    const dynamic_array<FastPropertyName> names = GetTextureNames(*material);
    const RenderTexture* source = nullptr;
    int32_t width = 0, height = 0;
    size_t count = 0;
    for (int32_t i = 0; i < GetInputCount() && count < names.size(); ++i)
    {
        const Playable* input = GetInput(i);
        const RenderTexture* texture = input ? GetOutputTexture(*input) : nullptr;
        if (!texture)
            continue;
        material->SetTexture(names[count++], texture);
        source = source ? source : texture;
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
    Graphics::Blit(source, picture, *material, {.pass = m_Pass});
    saved.Restore();
}

ScriptingClassPtr MaterialEffectPlayable::GetScriptingType() const
{
    return GetCoreScriptingClasses().MaterialEffectPlayable;
}
