#pragma once

#include "ScriptClasses/Shaders.h"
#include "ScriptClasses/Textures.h"

namespace QuarnEngine
{

/// A shader with values for its properties. Renderers with the same material change with it:
///
///     static const int32_t s_Color = Shader::PropertyToID("_Color");
///     renderer->GetMaterial()->SetColor(s_Color, {1, 0.5F, 0, 1});
///
/// A value that the shader doesn't use is kept, but not seen: ask HasProperty before you set it.
struct Material : Object
{
    Material() {}
    explicit Material(Shader* shader) { CallEngine<"QuarnEngine.Material::CreateWithShader">(this, shader); }
    /// Copies another material.
    explicit Material(Material* source) { CallEngine<"QuarnEngine.Material::CreateWithMaterial">(this, source); }

    Shader* GetShader() { return CallEngine<"QuarnEngine.Material::get_shader", Shader*>(this); }
    void SetShader(Shader* shader) { CallEngine<"QuarnEngine.Material::set_shader">(this, shader); }

    bool HasProperty(int32_t property) { return CallEngine<"QuarnEngine.Material::HasProperty", bool>(this, property); }
    float GetFloat(int32_t property) { return CallEngine<"QuarnEngine.Material::GetFloatImpl", float>(this, property); }
    void SetFloat(int32_t property, float value)
    {
        CallEngine<"QuarnEngine.Material::SetFloatImpl">(this, property, value);
    }
    Color GetColor(int32_t property)
    {
        return CallEngine<"QuarnEngine.Material::GetColorImpl_Injected", Color>(this, property);
    }
    void SetColor(int32_t property, const Color& color)
    {
        CallEngine<"QuarnEngine.Material::SetColorImpl_Injected">(this, property, color);
    }
    Texture* GetTexture(int32_t property)
    {
        return CallEngine<"QuarnEngine.Material::GetTextureImpl", Texture*>(this, property);
    }
    void SetTexture(int32_t property, Texture* texture)
    {
        CallEngine<"QuarnEngine.Material::SetTextureImpl">(this, property, texture);
    }
    /// The offset, in parts of the texture: water flows when it changes. The shader "Sprites/Default" knows neither
    /// this nor the scale.
    void SetTextureOffset(int32_t property, const Vector2& offset)
    {
        CallEngine<"QuarnEngine.Material::SetTextureOffsetImpl_Injected">(this, property, offset);
    }
    /// Sets how often the texture is repeated.
    void SetTextureScale(int32_t property, const Vector2& scale)
    {
        CallEngine<"QuarnEngine.Material::SetTextureScaleImpl_Injected">(this, property, scale);
    }

    void EnableKeyword(std::string_view name) { CallEngine<"QuarnEngine.Material::EnableKeyword">(this, name); }
    void DisableKeyword(std::string_view name) { CallEngine<"QuarnEngine.Material::DisableKeyword">(this, name); }
    bool IsKeywordEnabled(std::string_view name)
    {
        return CallEngine<"QuarnEngine.Material::IsKeywordEnabled", bool>(this, name);
    }
    /// With this, things that also share the mesh are drawn many at once. The shader must have a variant for
    /// INSTANCING_ON.
    void SetEnableInstancing(bool enable) { CallEngine<"QuarnEngine.Material::set_enableInstancing">(this, enable); }
    bool GetEnableInstancing() { return CallEngine<"QuarnEngine.Material::get_enableInstancing", bool>(this); }
    /// Sets when the material is drawn. -1 stands for the shader's own queue.
    void SetRenderQueue(int32_t queue) { CallEngine<"QuarnEngine.Material::set_renderQueue">(this, queue); }
    int32_t GetRenderQueue() { return CallEngine<"QuarnEngine.Material::get_renderQueue", int32_t>(this); }
    /// Chooses the material for whatever the script draws next. Returns false if it can't be drawn.
    bool SetPass(int32_t pass) { return CallEngine<"QuarnEngine.Material::SetPass", bool>(this, pass); }
};

/// Values that a renderer has for itself, before those of its materials.
///
///     auto* values = New<MaterialPropertyBlock>();
///     values->SetColor(s_Color, {1, 0, 0, 1});
///     renderer->SetPropertyBlock(values);
struct MaterialPropertyBlock : System::Object
{
    MaterialPropertyBlock() : m_Ptr(CallEngine<"QuarnEngine.MaterialPropertyBlock::CreateImpl", void*>()) {}
    ~MaterialPropertyBlock() noexcept(false) { CallEngine<"QuarnEngine.MaterialPropertyBlock::DestroyImpl">(m_Ptr); }

    bool IsEmpty() { return CallEngine<"QuarnEngine.MaterialPropertyBlock::get_isEmpty", bool>(this); }
    void Clear() { CallEngine<"QuarnEngine.MaterialPropertyBlock::Clear">(this, true); }
    float GetFloat(int32_t property)
    {
        return CallEngine<"QuarnEngine.MaterialPropertyBlock::GetFloatImpl", float>(this, property);
    }
    void SetFloat(int32_t property, float value)
    {
        CallEngine<"QuarnEngine.MaterialPropertyBlock::SetFloatImpl">(this, property, value);
    }
    void SetColor(int32_t property, const Color& color)
    {
        CallEngine<"QuarnEngine.MaterialPropertyBlock::SetColorImpl_Injected">(this, property, color);
    }

    /// Sets a vector for each instance that Graphics::RenderMeshInstanced draws. Colours are vectors, too, which nobody
    /// converts: in projects with linear colours they must be linear. The shader "Sprites/Default" calls them
    /// "quarn_SpriteRendererColorArray".
    void SetVectorArray(int32_t property, Array<Vector4>* values)
    {
        CallEngine<"QuarnEngine.MaterialPropertyBlock::SetVectorArrayImpl">(this, property, values,
                                                                            int32_t(values->Length()));
    }

    void* m_Ptr; ///< belongs to the engine
};

} // namespace QuarnEngine
