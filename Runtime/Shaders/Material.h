#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/Math/ColorRGBAf.h"
#include "Runtime/Math/Matrix4x4f.h"
#include "Runtime/Shaders/FastPropertyName.h"

class Shader;
class SharedMaterialData;
class Texture;
struct GlobalShaderProperties;

/// A shader with the values of its properties, the keywords that choose among its variants, and settings for drawing.
///
///     Material* material = Material::CreateMaterial(*shader, kHiddenAndNeverSaved);
///     material->SetColor(FastPropertyName("_Color"), color);
///     material->SetPass(0);
///
/// Belongs to the main thread. Others draw with its SharedMaterialData, which stays as it is while they hold it.
// Provisional: is not registered: references to such an object lead nowhere. Remembers only what is drawn with, and
// nothing of it is stored.
class Material : public NamedObject
{
    DECLARE_NATIVE_CLASS(Material, NamedObject, 21)

public:
    Material(MemLabelId label, ObjectCreationMode mode);

    static Material* CreateMaterial(Shader& shader, uint32_t hideFlags);
    /// The object's own copy of the material, or of the default one: the source itself when it is that already. Unless
    /// `quiet`, the log warns while the game is not playing.
    // Provisional: materials cannot be copied yet, so that all share the source.
    static Material* InstantiateForOwner(Material* source, const Object& owner, bool quiet) { return source; }

    // The engine's own. Null when there is no shader for them.

    static Material* GetDefaultMaterial() { return nullptr; } ///< of objects that nobody gave one
    static Material* GetDefaultParticleMaterial() { return nullptr; }
    static Material* GetDefaultLineMaterial() { return nullptr; }
    static Material* GetDefaultTerrainMaterial() { return nullptr; }
    static Material* GetStencilWriteMaterial() { return nullptr; }

    // For shaders that end, or change.

    static void DetachShaderFromAllMaterials(const Shader& shader) {}
    static void ReleaseAllConstantBuffers() {}
    static void ResizeAllKeywordStates() {}

    /// The error shader when it has none. Null when there is no error shader either.
    Shader* GetShader() const { return m_Shader; }
    void SetShader(Shader* shader);

    /// With a reference for the caller.
    SharedMaterialData* AcquireSharedMaterialData();
    /// Null while something must be worked out first, which only the main thread can do.
    SharedMaterialData* AcquireSharedMaterialDataIfReady();
    /// For changing it, until others may look at it again.
    SharedMaterialData& GetWritableSharedData();

    // Properties. Values of missing ones are 0.

    void SetFloat(FastPropertyName name, float value);
    void SetInt(FastPropertyName name, int32_t value);
    void SetColor(FastPropertyName name, const ColorRGBAf& color);
    void SetVector(FastPropertyName name, const Vector4f& value);
    void SetMatrix(FastPropertyName name, const Matrix4x4f& value);
    void SetTexture(FastPropertyName name, const Texture* texture);
    float GetFloat(FastPropertyName name) const;
    int32_t GetInt(FastPropertyName name) const;
    ColorRGBAf GetColor(FastPropertyName name) const;
    bool HasProperty(FastPropertyName name) const;

    // Keywords.

    void EnableKeyword(core::string_ref name);
    void DisableKeyword(core::string_ref name);
    bool IsKeywordEnabled(core::string_ref name) const;

    // Passes are those of the shader's active subshader.

    /// What is drawn next is drawn by this pass. Gives the ShaderChannel bits of what it reads of each vertex.
    static constexpr uint32_t kCannotBeSet = 0xFFFFFFFF;
    uint32_t SetPass(int32_t pass);
    uint32_t SetPass(int32_t pass, GlobalShaderProperties& globalProperties, int32_t subShader);
    /// -1 when there is none of that name, in any case.
    int32_t FindPass(core::string_ref name) const;
    int32_t GetPassCount() const;

    /// Passes are left out by the ids of their "LightMode" tags.
    void SetShaderPassEnabled(int32_t lightModeTag, bool enabled);
    bool GetShaderPassEnabled(int32_t lightModeTag) const;

    /// The value's id, or 0. The material's own tags go before the shader's.
    int32_t GetTagValueID(int32_t tag, bool activeSubShaderOnly) const;
    void SetOverrideTag(core::string_ref name, core::string_ref value);

    /// The material's own, or the shader's.
    int32_t GetActualRenderQueue() const;
    /// -1: the shader's.
    void SetCustomRenderQueue(int32_t queue) { m_CustomRenderQueue = queue; }
    int32_t GetCustomRenderQueue() const { return m_CustomRenderQueue; }
    void SetEnableInstancingVariants(bool enable);
    bool GetEnableInstancingVariants() const { return m_EnableInstancingVariants; }

protected:
    ~Material() override;

private:
    Shader* m_Shader = nullptr;
    int32_t m_CustomRenderQueue = -1;
    bool m_EnableInstancingVariants = false;
    SharedMaterialData* m_SharedData;
};
