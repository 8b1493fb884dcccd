#pragma once

#include "ScriptClasses/QuarnEngine.h"

namespace QuarnEngine
{

struct Texture;

/// What surfaces are drawn with. The static functions set values and keywords for all shaders:
///
///     static const int32_t s_Wind = Shader::PropertyToID("_Wind");
///     Shader::SetGlobalFloat(s_Wind, 0.5F);
///     Shader::EnableKeyword("FOG_LINEAR");
struct Shader : Object
{
    Shader() {}

    /// Returns null if the game has no shader of that name.
    static Shader* Find(std::string_view name)
    {
        return CallEngine<"QuarnEngine.ResourcesAPIInternal::FindShaderByName", Shader*>(name);
    }

    bool IsSupported() { return CallEngine<"QuarnEngine.Shader::get_isSupported", bool>(this); }
    int32_t GetRenderQueue() { return CallEngine<"QuarnEngine.Shader::get_renderQueue", int32_t>(this); }
    int32_t GetPassCount() { return CallEngine<"QuarnEngine.Shader::get_passCount", int32_t>(this); }
    int32_t GetPropertyCount() { return CallEngine<"QuarnEngine.Shader::GetPropertyCount", int32_t>(this); }
    /// Returns -1 if there is no such property.
    int32_t FindPropertyIndex(std::string_view name)
    {
        return CallEngine<"QuarnEngine.Shader::FindPropertyIndex", int32_t>(this, name);
    }
    std::string GetPropertyName(int32_t index)
    {
        return CallEngine<"QuarnEngine.Shader::GetPropertyName", std::string>(this, index);
    }

    static int32_t PropertyToID(std::string_view name)
    {
        return CallEngine<"QuarnEngine.Shader::PropertyToID", int32_t>(name);
    }

    static void EnableKeyword(std::string_view name) { CallEngine<"QuarnEngine.Shader::EnableKeyword">(name); }
    static void DisableKeyword(std::string_view name) { CallEngine<"QuarnEngine.Shader::DisableKeyword">(name); }
    static bool IsKeywordEnabled(std::string_view name)
    {
        return CallEngine<"QuarnEngine.Shader::IsKeywordEnabled", bool>(name);
    }

    static void SetGlobalFloat(int32_t property, float value)
    {
        CallEngine<"QuarnEngine.Shader::SetGlobalFloatImpl">(property, value);
    }
    static float GetGlobalFloat(int32_t property)
    {
        return CallEngine<"QuarnEngine.Shader::GetGlobalFloatImpl", float>(property);
    }
    static void SetGlobalVector(int32_t property, const Vector4& value)
    {
        CallEngine<"QuarnEngine.Shader::SetGlobalVectorImpl_Injected">(property, value);
    }
    static Vector4 GetGlobalVector(int32_t property)
    {
        return CallEngine<"QuarnEngine.Shader::GetGlobalVectorImpl_Injected", Vector4>(property);
    }
};

/// A keyword of all shaders, known by its number.
struct GlobalKeyword
{
    String* name;
    int32_t index;
};

/// A keyword of one shader. Empty until it is asked for.
struct LocalKeyword
{
    LocalKeyword() = default;
    LocalKeyword(Shader* shader, std::string_view keyword)
    {
        void* space = nullptr;
        CallEngine<"QuarnEngine.Shader::get_keywordSpace_Injected">(shader, &space);
        CallEngine<"QuarnEngine.Rendering.LocalKeywordSpace::GetKeyword_Injected">(&space, keyword, this);
    }

    bool IsValid() const
    {
        return CallEngine<"QuarnEngine.Rendering.LocalKeyword::IsValid_Injected", bool>(&m_Space, m_Index);
    }
    /// Returns whether a global keyword of the same name can override it.
    bool IsOverridable() const
    {
        return CallEngine<"QuarnEngine.Rendering.LocalKeyword::IsOverridable_Injected", bool>(this);
    }
    bool IsDynamic() const { return CallEngine<"QuarnEngine.Rendering.LocalKeyword::IsDynamic_Injected", bool>(this); }
    const String* GetName() const { return m_Name; }

private:
    void* m_Space = nullptr; // belongs to the player
    String* m_Name = nullptr;
    int32_t m_Index = 0;
};

/// Computes on the graphics device. Each of its kernels has a number.
struct ComputeShader : Object
{
    ComputeShader() {}

    int32_t FindKernel(std::string_view name)
    {
        return CallEngine<"QuarnEngine.ComputeShader::FindKernel", int32_t>(this, name);
    }
    void SetFloat(int32_t property, float value)
    {
        CallEngine<"QuarnEngine.ComputeShader::SetFloat">(this, property, value);
    }
    void SetVector(int32_t property, const Vector4& value)
    {
        CallEngine<"QuarnEngine.ComputeShader::SetVector_Injected">(this, property, value);
    }
    void SetTexture(int32_t kernel, int32_t property, Texture* texture, int32_t mip = 0)
    {
        CallEngine<"QuarnEngine.ComputeShader::SetTexture">(this, kernel, property, texture, mip);
    }
    void EnableKeyword(std::string_view name) { CallEngine<"QuarnEngine.ComputeShader::EnableKeyword">(this, name); }
    bool IsKeywordEnabled(std::string_view name)
    {
        return CallEngine<"QuarnEngine.ComputeShader::IsKeywordEnabled", bool>(this, name);
    }
    /// Runs the kernel with so many groups of threads along each axis.
    void Dispatch(int32_t kernel, int32_t x, int32_t y, int32_t z)
    {
        CallEngine<"QuarnEngine.ComputeShader::Dispatch">(this, kernel, x, y, z);
    }
};

/// A list of shader variants that are going to be used.
struct ShaderVariantCollection : Object
{
    ShaderVariantCollection() { CallEngine<"QuarnEngine.ShaderVariantCollection::Internal_Create">(this); }

    bool Add(Shader* shader, int32_t passType, System::Array<String*>* keywords)
    {
        return CallEngine<"QuarnEngine.ShaderVariantCollection::AddVariant", bool>(this, shader, passType, keywords);
    }
    int32_t GetVariantCount()
    {
        return CallEngine<"QuarnEngine.ShaderVariantCollection::get_variantCount", int32_t>(this);
    }
    void WarmUp() { CallEngine<"QuarnEngine.ShaderVariantCollection::WarmUp">(this); }
    bool IsWarmedUp() { return CallEngine<"QuarnEngine.ShaderVariantCollection::get_isWarmedUp", bool>(this); }
};

} // namespace QuarnEngine
