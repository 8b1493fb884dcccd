#pragma once

#include "Host/ScriptingRuntime/QuarnEngine.h"

namespace QuarnEngine
{

/// What surfaces are drawn with. The static functions set values and keywords for all shaders:
///
///     static const int32_t s_Wind = Shader::PropertyToID("_Wind");
///     Shader::SetGlobalFloat(s_Wind, 0.5f);
///     Shader::EnableKeyword("FOG_LINEAR");
struct Shader : Object
{
    Shader() {}

    /// Null when the game has none of that name.
    static Shader* Find(std::string_view name)
    {
        return CallEngine<"QuarnEngine.ResourcesAPIInternal::FindShaderByName", Shader*>(name);
    }

    bool IsSupported() { return CallEngine<"QuarnEngine.Shader::get_isSupported", bool>(this); }
    int32_t GetRenderQueue() { return CallEngine<"QuarnEngine.Shader::get_renderQueue", int32_t>(this); }
    int32_t GetPassCount() { return CallEngine<"QuarnEngine.Shader::get_passCount", int32_t>(this); }
    int32_t GetPropertyCount() { return CallEngine<"QuarnEngine.Shader::GetPropertyCount", int32_t>(this); }
    /// -1 when there is none.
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
    /// By a global keyword of the same name.
    bool IsOverridable() const
    {
        return CallEngine<"QuarnEngine.Rendering.LocalKeyword::IsOverridable_Injected", bool>(this);
    }
    bool IsDynamic() const { return CallEngine<"QuarnEngine.Rendering.LocalKeyword::IsDynamic_Injected", bool>(this); }
    const String* GetName() const { return m_Name; }

private:
    void* m_Space = nullptr; // the player's
    String* m_Name = nullptr;
    int32_t m_Index = 0;
};

} // namespace QuarnEngine
