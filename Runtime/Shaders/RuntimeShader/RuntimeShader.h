#pragma once

#include "Runtime/Shaders/Keywords/ShaderKeywordSet.h"
#include "Runtime/Shaders/RuntimeShader/RenderQueue.h"
#include "Runtime/Shaders/RuntimeShader/SubShader.h"

struct SerializedShader;

/// A shader in the form in which it is drawn with: subshaders with their passes, for this device. Made from the stored
/// form when the shader is loaded.
///
///     const RuntimeShader* runtime = shader->GetRuntimeShader();
///     for (uint32_t pass = 0; pass < runtime->GetActiveSubShader().GetPassCount(); ++pass) ...
///
/// Drawing threads read it. It changes on the main thread, while nothing is drawn.
class RuntimeShader
{
public:
    explicit RuntimeShader(MemLabelId label);
    RuntimeShader(const RuntimeShader&) = delete;
    ~RuntimeShader();

    static void Destroy(RuntimeShader* shader) { DeleteWithLabel(shader, shader->m_Label); }

    /// Makes a shader of what is stored, without anything that it takes from other shaders. Any thread may call it.
    static RuntimeShader* Create(const SerializedShader& source, Shader& owner);
    /// Takes over what other shaders give, and leaves out what the device cannot run. Returns false when nothing is
    /// left, or as long as a shader has no subshader at all. Main thread only.
    bool Finish(const SerializedShader& source, Shader& owner);
    /// Makes a shader that draws nothing, for when there is no error shader.
    static RuntimeShader* CreateDefault();

    uint32_t GetSubShaderCount() const { return uint32_t(m_SubShaders.size()); }
    SubShader& GetSubShader(uint32_t index) const { return *m_SubShaders[index]; }
    int32_t GetActiveSubShaderIndex() const { return m_ActiveSubShader; }
    SubShader& GetActiveSubShader() const { return *m_SubShaders[m_ActiveSubShader]; }
    /// The one for a way of rendering; -1: cannot be drawn that way.
    int32_t GetSubShaderForPath(RenderPathGroup path) const { return m_SubShaderOfPath[path]; }
    /// The subshader whose shadow caster serves those without one of their own. -1 when there is none.
    int32_t GetShadowCasterSubShader() const { return m_ShadowCasterSubShader; }

    int32_t GetRenderQueue() const { return m_RenderQueue; }
    int32_t GetSubShaderRenderQueue(uint32_t index) const;
    /// The highest level of detail whose subshaders are used. -1 stands for the global one.
    int32_t GetMaximumLOD() const { return m_MaximumLOD; }
    void SetMaximumLOD(int32_t maximum, const Shader* owner);
    bool IgnoresProjectors() const { return m_IgnoresProjectors; }
    bool IsAnyVertexLitOrForward() const { return m_IsAnyVertexLitOrForward; }
    enum DisableBatching
    {
        kBatchingAllowed,
        kBatchingDisabled,
        kBatchingDisabledWhileFading ///< between levels of detail
    };
    DisableBatching GetDisableBatching() const { return m_DisableBatching; }

    /// The ID of the tag's value, or 0. It is the active subshader's, or the first that any has.
    int32_t GetTagValue(int32_t tag, bool activeSubShaderOnly) const;

    /// Every declared property with its default value.
    const ShaderPropertySheet& GetDefaultProperties() const { return *m_DefaultProperties; }
    /// The properties that decide the fixed-function state of some pass.
    const dynamic_array<FastPropertyName>& GetStateProperties() const { return m_StateProperties; }
    /// Carries keywords of this shader to the shader that the pass was borrowed from. Returns null when it is our own.
    const KeywordRemap* GetKeywordRemap(uint32_t subShader, uint32_t pass) const;

    /// The name by which the stored shader knows another one; null when it doesn't.
    const core::string* FindDependency(core::string_ref role) const;

    /// Makes the passes ready for a material whose values have this key: see ShaderState.
    void PrepareStateObjects(uint32_t key, const PropertyValueSources& properties);

    // Only the Shader that owns it calls these, on the main thread.

    /// Call it after anything that decides which subshader is used has changed. The shader is only for messages.
    void UpdateSubShaderSelection(const Shader* owner);
    /// Appends those that the level of detail and the render pipeline allow.
    void CollectUsableSubShaders(dynamic_array<int32_t>& out) const;
    void RemoveUnsupportedSubShaders();
    /// Call it after keywords have joined the owner's.
    void RebuildKeywordRemaps(const Shader& owner);
    void ForgetOwner(const Shader& owner);

private:
    friend class SubShader;

    void ResolveFallback(Shader& owner);
    void CheckDependencies(Shader& owner);
    int32_t AddKeywordRemap(KeywordRemap remap);
    /// Called after `owner` has taken the passes over from `lender`.
    void RemapBorrowedPasses(dynamic_array<SubShader::PassEntry>& passes, const Shader& owner, const Shader& lender);

    dynamic_array<SubShader*> m_SubShaders;
    int32_t m_SubShaderOfPath[kPathGroupCount];
    int32_t m_ActiveSubShader = 0;
    int32_t m_ShadowCasterSubShader = -1;
    int32_t m_RenderQueue = kRenderQueueGeometry;
    int32_t m_MaximumLOD = -1;
    bool m_IgnoresProjectors = false;
    bool m_IsAnyVertexLitOrForward = false;
    DisableBatching m_DisableBatching = kBatchingAllowed;
    dynamic_array<FastPropertyName> m_StateProperties;
    dynamic_array<KeywordRemap> m_KeywordRemaps;
    ShaderPropertySheet* m_DefaultProperties;
    core::string m_Name;
    core::string m_FallbackName;
    struct Dependency
    {
        core::string role;
        core::string shaderName;
    };
    dynamic_array<Dependency> m_Dependencies;
    const MemLabelId m_Label;
};
