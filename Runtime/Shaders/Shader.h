#pragma once

#include "Runtime/BaseClasses/NamedObject.h"
#include "Runtime/BaseClasses/PPtr.h"
#include "Runtime/Shaders/Keywords/LocalKeywordSpace.h"

#include <map>

class RuntimeShader;
class ShaderBlobStore;
class ShaderPass;
class Texture;
struct SerializedProperty;
struct SerializedShader;

/// What the graphics device runs to draw something. Materials use it by its name, its properties and its keywords:
///
///     Shader* shader = GetShaderNameRegistry().FindShader("Standard");
///     const RuntimeShader* runtime = shader->GetRuntimeShader();
///
/// The shader as it was stored is its parsed form; what is drawn with is the RuntimeShader made from it. A shader that
/// this device cannot run has the error shader's.
// Provisional: is not registered, and has no runtime form.
class Shader : public NamedObject
{
    DECLARE_NATIVE_CLASS(Shader, NamedObject, 48)
    DECLARE_OBJECT_TRANSFER()

public:
    Shader(MemLabelId label, ObjectCreationMode mode);

    /// Null only while there is no error shader.
    RuntimeShader* GetRuntimeShader() const { return m_RuntimeShader; }
    /// Whether the device can run it, rather than the error shader in its place.
    bool IsSupported() const { return false; }

    LocalKeywordSpace& GetKeywordSpace() { return m_KeywordSpace; }
    const LocalKeywordSpace& GetKeywordSpace() const { return m_KeywordSpace; }

    /// Shaders run their best part up to this level of detail.
    static void SetGlobalMaximumLOD(int32_t maximum) {}

    // The engine's own: what stands in for a shader that is missing, broken, or still loading.

    static Shader* GetErrorShader() { return nullptr; }
    static void LoadDefaultShaders() {}
    static void ClearDefaultShaders() {} ///< their objects are gone
    static void ReleaseErrorRuntimeShader() {}

    /// Shaders that have failed while something was drawn look for another part that works.
    static void HandleShaderErrors() {}

protected:
    ~Shader() override;

private:
    RuntimeShader* m_RuntimeShader = nullptr;

    // As stored. Transfers fill them.
    SerializedShader* m_ParsedForm;
    ShaderBlobStore* m_BlobStore = nullptr; ///< the compiled programs for this device; null: in memory, or none
    dynamic_array<PPtr<Shader>> m_Dependencies;
    bool m_ShaderIsBaked = false; ///< other shaders are looked for among the dependencies alone

    LocalKeywordSpace m_KeywordSpace;
    std::map<core::string, PPtr<Texture>> m_NonModifiableTextures; ///< that materials must not change, by property
};
